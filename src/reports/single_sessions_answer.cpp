/*
 * Lists single sessions by the time of their begin, and their pages on request. While sessions are
 * counted, threads keep just the begin and the first row of those that match the search, and
 * TakeTotals joins these parts. GiveRows reads the sessions again through `chosen` and leaves the
 * current one in `shown`. GiveFileRows and WriteMoreOfRow take the pages from there, so they
 * depend on the row that was given last.
 */
#include "reports/single_sessions_answer.h"

#include "base/dates.h"
#include "config/config_node.h"
#include "config/database_fields.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "reports/element_nodes.h"
#include "reports/report_rows.h"

void SingleSessionsAnswer::TakeTotals() {
  if (!element.find.empty()) {
    int field = columns[0].field;
    // Has to be known before the sessions are counted, because Add tests their visitors against
    // it.
    foundVisitors = FindItemsWithWords(fields.GetItems(field), fields.GetLabels(field), element.find);
  }
  SessionAnswer::TakeTotals();
  for (const PartOfThread& part : parts) sessions.Take(part.sessions);
}

// Without a search `foundVisitors` has no value, and sessions of all visitors are taken. Each
// thread writes to its own part, so there is no lock.
void SingleSessionsAnswer::Add(size_t thread, const Session& session, rownum_t firstRow) {
  if (foundVisitors && !foundVisitors->Contains(session.visitor)) return;
  parts[thread].sessions.Add({static_cast<double>(session.begin), firstRow});
}

void SingleSessionsAnswer::GiveRows(const TakeRow& takeRow) {
  const FieldItems& visitors = fields.GetItems(columns[0].field);
  // Sessions that began at the same time are ordered by the name of their visitor, which takes
  // another read of the session.
  auto addSortText = [&](uint64_t row, std::string& text) {
    const std::string visitor = visitors.GetText(chosen.Read(row).visitor);
    AddSortText(visitor, visitor, text);
  };
  std::vector<ReportCell> cells(columns.size());
  for (const RankedRow& row : TakeRowsInOrder(sessions.Get(), {}, element.firstRow, element.endRow, addSortText)) {
    shown = chosen.Read(row.row);
    SessionNumbers numbers;
    numbers.AddSession(shown);
    cells[0] = ReportCell::OfItem(shown.visitor);
    // The numbers are those of one session, so an average for a session is its plain count: 4
    // pages in 1 session give 4.
    for (size_t i = 1; i < cells.size(); i++) cells[i] = numbers.GetCell(columns[i].sessionNumber);
    takeRow(cells);
  }
}

// The order must be that of the cells in GiveFileRows: visitor, begin, time of the page, page,
// duration.
std::vector<ReportColumn> SingleSessionsAnswer::GetFileColumns() const {
  auto getLabel = [&](const char* name) {
    return std::string(GetNodeString(ctx.processState.root, std::string("lang_stats.field_labels.") + name));
  };
  return {columns[0],
          {.label = getLabel("ssession_begin")},
          {.label = getLabel("ssession_date_time")},
          {.label = getLabel("ssession_page"), .field = fields.fields.Numbers().sessionPage},
          columns.back()};
}

// Uses GiveRows for order and range and turns one row into as many as the session has pages, with
// the visitor and begin repeated. The range therefore counts sessions, not lines of the file.
void SingleSessionsAnswer::GiveFileRows(const TakeRow& takeRow) {
  const bool hasPages = fields.fields.Numbers().sessionPage != -1;
  GiveRows([&](std::span<const ReportCell> cells) {
    for (const Session::Page& page : shown.pages) {
      // Compares addresses, since a session can have the same page more than once. `page` must
      // stay a reference for this.
      const bool isLast = &page == &shown.pages.back();
      takeRow({{cells[0], ReportCell::OfTime(shown.begin), ReportCell::OfTime(page.time),
                hasPages ? ReportCell::OfItem(page.item) : ReportCell(),
                isLast ? ReportCell() : ReportCell::OfInt(page.duration)}});
    }
  });
}

void SingleSessionsAnswer::WriteMoreOfRow(ConfigNode* row) const {
  const int pageField = fields.fields.Numbers().sessionPage;
  WriteNumberNode(row, "begin", ReportCell::OfTime(shown.begin));
  ConfigNode* pages = AddSubnode(row, "pages");
  for (size_t i = 0; i < shown.pages.size(); i++) {
    const Session::Page& page = shown.pages[i];
    ConfigNode* node = AddSubnode(pages, std::to_string(i));
    WriteNumberNode(node, "time", ReportCell::OfTime(page.time));
    // Without a field for pages, the nodes still tell time and duration.
    if (pageField != -1) {
      std::string item = fields.GetItems(pageField).GetText(page.item);
      ConfigNode* cell = AddSubnode(node, "page", item);
      AddSubnode(cell, "field", fields.fields.GetField(pageField).GetName());
      AddSubnode(cell, "label", fields.GetLabels(pageField).GetShownLabel(item));
    }
    const bool isLast = i + 1 == shown.pages.size();
    WriteNumberNode(node, "duration", isLast ? ReportCell() : ReportCell::OfInt(page.duration));
  }
}
