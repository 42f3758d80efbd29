/*
 * Counts sessions for the elements of a report that are about sessions. TakeTotals walks the
 * chosen sessions with several threads, each of which counts in its own part, and adds the parts
 * up afterwards. SessionAnswer keeps the numbers of all sessions together, by time and by hour;
 * SessionTableAnswer joins in through Add, called for each session, and keeps numbers for each
 * day, visitor or page. GetTotals, WriteMore and GiveRows read the sums, so they come after
 * TakeTotals.
 */
#include "reports/session_answers.h"

#include <algorithm>
#include <functional>
#include <numeric>

#include "config/config_node.h"
#include "config/database_fields.h"
#include "database/database.h"
#include "reports/element_nodes.h"
#include "reports/report_rows.h"
#include "reports/time_axis.h"

namespace {

constexpr size_t hoursOfDay = 24;
constexpr uint32_t everybody[] = {0};  // the only group of all visitors

}  // namespace

// --- All sessions

SessionAnswer::SessionAnswer(SQLDatabase& database, ReportFields& fields, const ReportElement& element,
                             const ReportScope& scope)
    : ElementAnswer(element.columns),
      ctx(database.GetContext()),
      fields(fields),
      element(element),
      chosen(database, fields, *scope.filter),
      sessionsOfHours(hoursOfDay) {
  // Without a time range there is no axis; sessionsOfTimes then stays empty and WriteMore leaves
  // out the graph.
  if (scope.time.first > scope.time.last) return;
  axis.emplace(fields.fields, scope.time);
  sessionsOfTimes.resize(axis->GetTimes().size());
}

void SessionAnswer::TakeTotals() {
  // The alignment keeps the counters of two threads off the same cache line, where they would slow
  // each other down.
  struct alignas(cacheLine) PartOfThread {
    SessionNumbers numbers;
    DistinctValues::Part visitors;
    std::vector<uint64_t> sessionsOfTimes, sessionsOfHours;
  };
  // Visitors are collected as values and counted at the end: one visitor may have sessions in
  // several threads, and a sum of counts would have him twice.
  DistinctValues visitors(1, fields.GetItems(fields.fields.Numbers().sessionVisitorId).GetHighest());
  const PartOfThread none = {.sessionsOfTimes = sessionsOfTimes, .sessionsOfHours = sessionsOfHours};
  std::vector<PartOfThread> parts(threads, none);
  chosen.ForEach(threads, [&](size_t thread, const Session& session, rownum_t firstRow) {
    PartOfThread& part = parts[thread];
    part.numbers.AddSession(session);
    visitors.Add(everybody, {{session.visitor}}, part.visitors);
    if (axis) part.sessionsOfTimes[axis->FindPlace(session.begin)]++;
    // The hour within the day: a session that begins at 93600 gives 26, and 26 % 24 is 2.
    part.sessionsOfHours[session.begin / secondsPerHour % hoursOfDay]++;
    // Runs on the same thread, so a derived class has to keep to its own part for `thread`.
    Add(thread, session, firstRow);
  });
  const auto addUp = [](std::vector<uint64_t>& sums, const std::vector<uint64_t>& numbers) {
    std::ranges::transform(sums, numbers, sums.begin(), std::plus());
  };
  for (PartOfThread& part : parts) {
    all.AddUp(part.numbers);
    visitors.Take(std::move(part.visitors));
    addUp(sessionsOfTimes, part.sessionsOfTimes);
    addUp(sessionsOfHours, part.sessionsOfHours);
  }
  all.visitors = visitors.Count(everybody)[0];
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
  for (size_t hour = 0; hour < hoursOfDay; hour++) {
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
      numbers(items.GetHighest() + 1, kind != EntryPages && kind != ExitPages),
      visitorsOfDays(kind == Days ? items.GetHighest() + 1 : 0,
                     fields.GetItems(fields.fields.Numbers().sessionVisitorId).GetHighest()),
      shown(element.largestFirst, element.endRow) {
  // Each thread has a copy of the numbers for all items, so many items mean fewer threads: at 100
  // MB a copy, 512 MB allow 5. At least one thread is left, however large the copy. This has to
  // happen before TakeTotals, which uses `threads` to number the parts.
  constexpr size_t mostMemory = 512 << 20;
  threads = std::clamp<size_t>(mostMemory / numbers.GetMemory(), 1, threads);
  parts.resize(threads, {numbers});
  if (kind != Days || scope.time.first > scope.time.last) return;
  days.emplace(scope.time, TimeAxis::Day);
  for (int64_t day : days->GetTimes()) itemsOfDays.push_back(items.Find(TimeAxis::GetItemText(day, TimeAxis::Day)));
}

void SessionTableAnswer::Add(size_t thread, const Session& session, rownum_t) {
  PartOfThread& part = parts[thread];
  if (kind == Days) {
    AddToDay(session, part);
  } else if (kind == Visitors) {
    part.numbers.AddSession(session.visitor, session);
  } else {
    AddToPages(session, part);
  }
}

void SessionTableAnswer::AddToDay(const Session& session, PartOfThread& part) {
  if (!days) return;
  // A session counts on the day on which it begins, even if it goes on past midnight.
  const uint32_t day = itemsOfDays[days->FindPlace(session.begin)];
  part.numbers.AddSession(day, session);
  visitorsOfDays.Add({{day}}, {{session.visitor}}, part.visitors);
}

// For the pages A, B, A, there are 2 page views for A and 1 for B, whatever the kind. EntryPages
// and ExitPages add the session to A alone, Pages to A and B once each. The session needs at least
// one page.
void SessionTableAnswer::AddToPages(const Session& session, PartOfThread& part) {
  for (const Session::Page& page : session.pages) part.numbers.AddPageView(page.item);
  if (kind == EntryPages) return part.numbers.AddSession(session.pages.front().item);
  if (kind == ExitPages) return part.numbers.AddSession(session.pages.back().item);
  part.pages.clear();
  for (const Session::Page& page : session.pages) {
    // The last page view adds no time. The address is compared and not the item, so an earlier
    // view of the same page still counts.
    if (&page != &session.pages.back()) part.numbers.AddTime(page.item, page.duration);
    part.pages.push_back(page.item);
  }
  std::ranges::sort(part.pages);
  part.pages.erase(std::ranges::unique(part.pages).begin(), part.pages.end());
  for (uint32_t page : part.pages) part.numbers.AddSession(page);
}

void SessionTableAnswer::TakeTotals() {
  SessionAnswer::TakeTotals();
  for (PartOfThread& part : parts) {
    numbers.AddUp(part.numbers);
    visitorsOfDays.Take(std::move(part.visitors));
  }
  if (kind == Days) {
    std::vector<uint32_t> all(items.GetHighest() + 1);
    // The groups are 0, 1, 2 and so on, so that each count stands at the number of its item.
    std::iota(all.begin(), all.end(), 0);
    numbers.SetVisitors(visitorsOfDays.Count(all));
  }
  std::optional<ItemSet> found;
  if (!element.find.empty()) found = FindItemsWithWords(items, fields.GetLabels(columns[0].field), element.find);
  for (uint32_t item = 0; item <= items.GetHighest(); item++) {
    // In the tables of entry and exit pages, a page that was viewed but began or ended no session
    // has page views alone and gets no row.
    if (!numbers.HasSessions(item) || (found && !found->Contains(item))) continue;
    shown.Add({numbers.Get(item).GetCell(columns[element.sortColumn].sessionNumber).AsFloat(), item});
  }
}

void SessionTableAnswer::GiveRows(const TakeRow& takeRow) {
  const bool isByText = columns[element.sortColumn].isItem;
  // When a number sorts the rows, the texts ascend even if the largest numbers come first.
  const RowOrder order{.largestFirst = element.largestFirst, .textsDescend = isByText && element.largestFirst};
  auto addSortText = [&](uint64_t row, std::string& text) {
    const std::string item = items.GetText(static_cast<uint32_t>(row));
    std::string buffer;
    AddSortText(item, fields.GetLabels(columns[0].field).GetSearchText(item, buffer), text);
  };
  // The same cells serve every row, so takeRow has to copy what it wants to keep.
  std::vector<ReportCell> cells(columns.size());
  for (const RankedRow& row : TakeRowsInOrder(shown.Get(), order, element.firstRow, element.endRow, addSortText)) {
    const auto item = static_cast<uint32_t>(row.row);
    const SessionNumbers ofItem = numbers.Get(item);
    cells[0] = ReportCell::OfItem(item);
    for (size_t i = 1; i < cells.size(); i++) cells[i] = ofItem.GetCell(columns[i].sessionNumber);
    takeRow(cells);
  }
}
