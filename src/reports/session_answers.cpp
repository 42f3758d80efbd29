#include "reports/session_answers.h"

#include <algorithm>

#include "config/config_node.h"
#include "config/database_fields.h"
#include "database/database.h"
#include "reports/element_nodes.h"
#include "reports/report_rows.h"
#include "reports/time_axis.h"

namespace {

ReportCell Divide(double number, uint64_t divider) {
  return divider == 0 ? ReportCell() : ReportCell::OfFloat(number / static_cast<double>(divider));
}

}  // namespace

void SessionNumbers::AddSession(const Session& session) {
  sessions++;
  pageViews += session.pages.size();
  pagesWithTime += session.pages.size() - 1;
  duration += session.GetDuration();
}

ReportCell SessionNumbers::GetCell(SessionNumber number) const {
  switch (number) {
    case SessionNumber::Sessions:
      return ReportCell::OfInt(static_cast<int64_t>(sessions));
    case SessionNumber::Visitors:
      return ReportCell::OfInt(static_cast<int64_t>(visitors));
    case SessionNumber::PageViews:
      return ReportCell::OfInt(static_cast<int64_t>(pageViews));
    case SessionNumber::PagesASession:
      return Divide(static_cast<double>(pageViews), sessions);
    case SessionNumber::TimeASession:
      return Divide(static_cast<double>(duration), sessions);
    case SessionNumber::TimeAPage:
      return Divide(static_cast<double>(duration), pagesWithTime);
    case SessionNumber::None:
      break;
  }
  return {};
}

// --- All sessions

SessionAnswer::SessionAnswer(SQLDatabase& database, ReportFields& fields, const ReportElement& element,
                             const ReportScope& scope)
    : ElementAnswer(element.columns),
      ctx(database.GetContext()),
      fields(fields),
      element(element),
      chosen(database, fields, *scope.filter),
      visitors(fields.GetItems(fields.fields.Numbers().sessionVisitorId).GetHighest()) {
  if (scope.time.first > scope.time.last) return;
  axis.emplace(fields.fields, scope.time);
  sessionsOfTimes.resize(axis->GetTimes().size());
}

void SessionAnswer::TakeTotals() {
  chosen.ForEach([&](const Session& session, rownum_t firstRow) {
    all.AddSession(session);
    if (!visitors.Contains(session.visitor)) {
      visitors.Add(session.visitor);
      all.visitors++;
    }
    if (axis) sessionsOfTimes[axis->FindPlace(session.begin)]++;
    sessionsOfHours[session.begin / secondsPerHour % 24]++;
    Add(session, firstRow);
  });
}

std::vector<ReportCell> SessionAnswer::GetTotals() const {
  std::vector<ReportCell> cells;
  for (const ReportColumn& column : columns) cells.push_back(all.GetCell(column.sessionNumber));
  return cells;
}

void SessionAnswer::WriteMore(ConfigNode* result) const {
  ConfigNode* overview = AddSubnode(result, "overview");
  WriteNumberNode(overview, "sessions", all.GetCell(SessionNumber::Sessions));
  WriteNumberNode(overview, "visitors", all.GetCell(SessionNumber::Visitors));
  WriteNumberNode(overview, "events", all.GetCell(SessionNumber::PagesASession));
  WriteNumberNode(overview, "duration", all.GetCell(SessionNumber::TimeASession));
  if (axis) {
    std::vector<ReportCell> numbers;
    for (uint64_t sessions : sessionsOfTimes) numbers.push_back(ReportCell::OfInt(static_cast<int64_t>(sessions)));
    axis->WriteGraph(result, fields, "sessions", numbers);
  }
  ConfigNode* hours = AddSubnode(result, "hours");
  for (int hour = 0; hour < 24; hour++) {
    WriteNumberNode(hours, std::to_string(hour), ReportCell::OfInt(static_cast<int64_t>(sessionsOfHours[hour])));
  }
}

// --- Tables

SessionTableAnswer::SessionTableAnswer(SQLDatabase& database, ReportFields& fields, const ReportElement& element,
                                       const ReportScope& scope)
    : SessionAnswer(database, fields, element, scope),
      kind(element.type == "sessions_overview" ? Days
           : element.type == "entry_pages"     ? EntryPages
           : element.type == "exit_pages"      ? ExitPages
           : element.type == "session_pages"   ? Pages
                                               : Visitors),
      items(fields.GetItems(columns[0].field)),
      numbers(items.GetHighest() + 1),
      lastSession(items.GetHighest() + 1),
      visitorsOfDays(kind == Days ? items.GetHighest() + 1 : 0),
      shown(element.largestFirst, element.endRow) {}

void SessionTableAnswer::Add(const Session& session, rownum_t) {
  if (kind == Days) return AddDay(session);
  if (kind == Visitors) return numbers[session.visitor].AddSession(session);
  AddPages(session);
}

void SessionTableAnswer::AddDay(const Session& session) {
  if (session.begin / secondsPerDay != day) {
    day = session.begin / secondsPerDay;
    dayItem = items.Find(TimeAxis::GetItemText(session.begin, TimeAxis::Day));
  }
  numbers[dayItem].AddSession(session);
  if (session.visitor != 0) visitorsOfDays[dayItem].push_back(session.visitor);
}

void SessionTableAnswer::AddPages(const Session& session) {
  for (const Session::Page& page : session.pages) {
    SessionNumbers& ofPage = numbers[page.item];
    ofPage.pageViews++;
    if (&page != &session.pages.back()) ofPage.pagesWithTime++;
    ofPage.duration += page.duration;
    if (kind == Pages && lastSession[page.item] != all.sessions) {
      lastSession[page.item] = all.sessions;
      ofPage.sessions++;
    }
  }
  if (kind == EntryPages) numbers[session.pages.front().item].sessions++;
  if (kind == ExitPages) numbers[session.pages.back().item].sessions++;
}

void SessionTableAnswer::CountVisitorsOfDays() {
  std::vector<uint32_t> lastDays(fields.GetItems(fields.fields.Numbers().sessionVisitorId).GetHighest() + 1);
  for (uint32_t day = 0; day < visitorsOfDays.size(); day++) {
    for (uint32_t visitor : visitorsOfDays[day]) {
      numbers[day].visitors += lastDays[visitor] != day + 1;
      lastDays[visitor] = day + 1;
    }
  }
}

void SessionTableAnswer::TakeTotals() {
  SessionAnswer::TakeTotals();
  if (kind == Days) CountVisitorsOfDays();
  std::optional<ItemSet> found;
  if (!element.find.empty()) found = FindItemsWithWords(items, fields.GetLabels(columns[0].field), element.find);
  for (uint32_t item = 0; item < numbers.size(); item++) {
    if (numbers[item].sessions == 0 || (found && !found->Contains(item))) continue;
    shown.Add({numbers[item].GetCell(columns[element.sortColumn].sessionNumber).AsFloat(), item});
  }
}

void SessionTableAnswer::GiveRows(const TakeRow& takeRow) {
  const bool isByText = columns[element.sortColumn].isItem;
  const RowOrder order{.largestFirst = element.largestFirst, .textsDescend = isByText && element.largestFirst};
  auto addSortText = [&](uint64_t row, std::string& text) {
    const std::string item = items.GetText(static_cast<uint32_t>(row));
    std::string buffer;
    AddSortText(item, fields.GetLabels(columns[0].field).GetSearchText(item, buffer), text);
  };
  std::vector<ReportCell> cells(columns.size());
  for (const RankedRow& row : TakeRowsInOrder(shown.Get(), order, element.firstRow, element.endRow, addSortText)) {
    cells[0] = ReportCell::OfItem(static_cast<uint32_t>(row.row));
    for (size_t i = 1; i < cells.size(); i++) cells[i] = numbers[row.row].GetCell(columns[i].sessionNumber);
    takeRow(cells);
  }
}
