/*
 * Reads sessions out of the table "sessions", where the rows of one stand together, from a row
 * that begins it up to the next such row. The constructor finds the columns and, unless the filter
 * lets everything through, the ranges of rows in question, and FindPassingRows marks the rows that
 * pass. ForEach then lets threads read in parts and hands on the sessions that have pages and a
 * marked row, or all with pages if nothing was filtered. FindSessionRows goes on from sessions to
 * log entries, which it marks by load order. Load orders count from 1, rows from 0.
 */
#include "reports/chosen_sessions.h"

#include <algorithm>
#include <atomic>
#include <cstring>

#include "base/dates.h"
#include "base/errors.h"
#include "base/regexp.h"
#include "base/threads.h"
#include "config/database_fields.h"
#include "database/database.h"
#include "engine/tables/row_search.h"
#include "reports/queried_entries.h"

namespace {

constexpr rownum_t rowsOfPart = 16 << 10;  // for which a thread goes to get work: a megabyte

// Sessions themselves know their times and pages.
bool LooksAtEntries(const FilterCondition& condition, const DatabaseFieldNumbers& fields) {
  // A condition without a field has -1 here and is decided by its parts. When the result is false,
  // the log entries need not be opened.
  if (condition.field != -1 && condition.field != fields.dateTime && condition.field != fields.sessionPage) return true;
  return std::ranges::any_of(condition.parts,
                             [&](const FilterCondition& part) { return LooksAtEntries(part, fields); });
}

// Finds the stored item of the field with date and time in whose period a time lies.
class TimeItems {
 public:
  explicit TimeItems(const FieldItems& items) {
    for (uint32_t item = FieldItems::root + 1; item <= items.GetHighest(); item++) {
      if (!items.HasSubitems(item)) periods.emplace_back(ParseDateTimeToEpoch(items.GetText(item)), item);
    }
    std::sort(periods.begin(), periods.end());
  }

  uint32_t Find(int64_t time) const {
    // UINT32_MAX puts the search behind a period that begins at this very time. With periods from
    // 0 and from 86400, the time 86399 finds the first and 86400 the second. A time before all
    // periods gives 0, and one behind the last beginning finds the last period.
    auto next = std::upper_bound(periods.begin(), periods.end(), std::pair(time, UINT32_MAX));
    return next == periods.begin() ? 0 : std::prev(next)->second;
  }

 private:
  std::vector<std::pair<int64_t, uint32_t>> periods;  // by their beginnings
};

// Reading rows is faster than finding the way to each page of their file in memory.
SomeRows CopyRows(const LocalFileTable& table, RowRange range, std::vector<char>& copy) {
  const char* rows = table.ReadRows(range.first, range.end - range.first, copy);
  if (!rows) throw Error("$lang_messages.ERROR_READ_FILE", {table.GetDirectory()});
  return {rows, table.GetRowSize(), range.first, range.end};
}

// Finds log entries by their load order.
class EntryFinder {
 public:
  // Without a table it has empty entries.
  explicit EntryFinder(const QueriedEntries& entries) {
    if (!entries.table) return;
    table = entries.table.get();
    all = {entries.table->GetManyRows(), entries.table->GetRowSize(), 0, entries.table->GetNumRows()};
    loadOrder = entries.columns.loadOrder;
  }

  size_t GetEntrySize() const { return all.rowSize; }
  // Copies the entries that these rows name, with those between them, unless they lie far apart. It makes them faster
  // to find.
  SomeRows CopyEntriesOf(const SomeRows& sessions, const TableColumn& entryOfRow, std::vector<char>& copy) const {
    if (!loadOrder) return all;
    int64_t first = INT64_MAX, last = 0;
    for (rownum_t row = sessions.first; row < sessions.end; row++) {
      const int64_t entry = ReadIntCell(sessions.Get(row), entryOfRow);
      first = std::min(first, entry);
      last = std::max(last, entry);
    }
    constexpr int64_t manyEntries = 200'000;
    if (first < 1 || last > static_cast<int64_t>(all.end) || last - first > manyEntries) return all;
    // Load orders 1001 to 1500 are looked for in rows 1000 to 1499. If entries in front of them
    // are gone from the table, others stand there, and CopyEntry has to search.
    return CopyRows(*table, {static_cast<rownum_t>(first - 1), static_cast<rownum_t>(last)}, copy);
  }
  // False when the entry is not there.
  bool CopyEntry(int64_t wanted, const SomeRows& some, char* copy) const {
    if (!loadOrder) return true;
    // In front of an entry there are at most those that were loaded before it, and mostly all of them.
    const rownum_t row = wanted - 1;
    // Looks at the likely row first. With the load orders 1, 4 and 5 in rows 0 to 2, entry 5 is
    // not in row 4, and Search finds it in row 2.
    const char* entry = some.Contains(row) && GetLoadOrder(some, row) == wanted ? some.Get(row) : Search(wanted);
    if (entry) memcpy(copy, entry, all.rowSize);
    return entry != nullptr;
  }

 private:
  int64_t GetLoadOrder(const SomeRows& some, rownum_t row) const {
    return ReadCell<int64_t>(some.Get(row), *loadOrder);
  }
  const char* Search(int64_t wanted) const {
    // Needs load orders that rise from row to row, each of them once. Then no entry can lie behind
    // row wanted - 1.
    const rownum_t end = std::min<rownum_t>(all.end, wanted);
    const rownum_t found = FindFirstRow(end, [&](rownum_t row) { return GetLoadOrder(all, row) < wanted; });
    return found < end && GetLoadOrder(all, found) == wanted ? all.Get(found) : nullptr;
  }

  const LocalFileTable* table = nullptr;
  SomeRows all;
  const TableColumn* loadOrder = nullptr;
};

uint32_t GetHighestItem(ReportFields& fields, int field) {
  return field == -1 ? 0 : fields.GetItems(field).GetHighest();
}

// Whoever counts by items and times has no place for those that a damaged table names.
uint32_t ReadItem(const char* row, const TableColumn& column, uint32_t highest) {
  const int64_t item = ReadIntCell(row, column);
  return item > 0 && item <= highest ? static_cast<uint32_t>(item) : 0;
}
int64_t ReadTime(const char* row, const TableColumn& column) {
  constexpr int64_t latest = int64_t{1} << 36;
  return std::clamp<int64_t>(ReadIntCell(row, column), 0, latest);
}

}  // namespace

int64_t Session::GetDuration() const {
  // Reloads are not among the pages, so their durations are not in the sum.
  int64_t all = 0;
  for (const Page& page : pages) all += page.duration;
  return all;
}

// In the class, the table has to be declared in front of rows and rowSize: these are made from it,
// and members are made in the order of their declaration.
ChosenSessions::ChosenSessions(SQLDatabase& database, ReportFields& fields, const FilterCondition& resolvedFilter)
    : table(OpenLocalFileTable(database.GetFiles(), "sessions", true)),
      rows(table->GetManyRows()),
      rowSize(table->GetRowSize()),
      highestPage(GetHighestItem(fields, fields.fields.Numbers().sessionPage)),
      highestVisitor(GetHighestItem(fields, fields.fields.Numbers().sessionVisitorId)) {
  auto find = [&](const char* name) { return &table->RequireColumn(name); };
  loadOrder = find("loadorder");
  id = find("ssession_id");
  sequence = find("ssession_sequence_id");
  time = find("ssession_date_time");
  page = find("ssession_page");
  visitor = find("ssession_user");
  duration = find("ssession_duration");
  entrances = find("ssession_entrances");
  begin = find("ssession_begin");
  if (resolvedFilter.kind != FilterCondition::Kind::Everything) {
    const auto [first, last] = resolvedFilter.time;
    ranges = table->FindRanges(static_cast<colnum_t>(begin - &table->GetColumn(0)), first, last);
    FindPassingRows(database, fields, resolvedFilter);
  }
}

// Runs the filter on copies of the log entries, behind which stands what the session knows itself. Their time is that
// of its begin.
void ChosenSessions::FindPassingRows(SQLDatabase& database, ReportFields& fields, const FilterCondition& filter) {
  const DatabaseFieldNumbers& numbers = fields.fields.Numbers();
  QueriedEntries entries;
  if (LooksAtEntries(filter, numbers)) {
    entries = OpenEntries(database, {.filters = {&filter}, .hasOwnTime = true});
  }
  // Must be made before loadOrder is changed below: it keeps the column of the log's own table,
  // while the one in the copies has another offset.
  const EntryFinder finder(entries);
  uint32_t copySize = static_cast<uint32_t>(finder.GetEntrySize());
  // Each column starts where the copy ended so far. With entries of 100 bytes the four begin at
  // 100, 108, 116 and 120, and a copy has 124 bytes.
  auto addColumn = [&](uint32_t bytes) {
    copySize += bytes;
    return TableColumn{.integerBytes = bytes, .offset = copySize - bytes};
  };
  const TableColumn ownLoadOrder = addColumn(8), ownTime = addColumn(8), ownDay = addColumn(4), ownPage = addColumn(4);
  entries.columns.loadOrder = &ownLoadOrder;
  entries.columns.time = &ownTime;
  entries.columns.ofField.resize(fields.fields.GetNumFields());
  entries.columns.ofField[numbers.dateTime] = &ownDay;
  if (numbers.sessionPage != -1) entries.columns.ofField[numbers.sessionPage] = &ownPage;
  const RowConditionPtr condition = entries.MakeCondition(filter);
  const TimeItems timeItems(fields.GetItems(numbers.dateTime));
  passes.resize(table->GetNumRows());

  const std::vector<RowRange> parts = CutIntoParts(ranges, table->GetNumRows(), rowsOfPart);
  std::atomic<size_t> nextPart = 0;
  RunSideBySide(std::clamp<size_t>(parts.size(), 1, GetThreadCount()), [&](size_t) {
    std::vector<char> copyOfPart, copyOfEntries, copies(RowBlock::mostRows * copySize);
    rownum_t rowOfCopy[RowBlock::mostRows];
    ChosenRows chosen;
    for (size_t number; (number = nextPart++) < parts.size();) {
      const SomeRows part = CopyRows(*table, parts[number], copyOfPart);
      const SomeRows someEntries = finder.CopyEntriesOf(part, *loadOrder, copyOfEntries);
      for (rownum_t row = part.first; row < part.end;) {
        size_t count = 0;
        for (; row < part.end && count < RowBlock::mostRows; row++) {
          char* copy = copies.data() + count * copySize;
          const int64_t entry = ReadIntCell(part.Get(row), *loadOrder);
          const int64_t beginOfSession = ReadIntCell(part.Get(row), *begin);
          // Such a row takes no place among the copies: if row 11 of the rows 10 to 12 has no
          // entry, copies 0 and 1 belong to rows 10 and 12. So rowOfCopy has to note them.
          if (!finder.CopyEntry(entry, someEntries, copy)) continue;
          WriteIntCell(copy, ownLoadOrder, entry);
          WriteIntCell(copy, ownTime, beginOfSession);
          WriteIntCell(copy, ownDay, timeItems.Find(beginOfSession));
          WriteIntCell(copy, ownPage, ReadIntCell(part.Get(row), *page));
          rowOfCopy[count++] = row;
        }
        chosen.ChooseAll(count);
        if (condition) condition->Filter({copies.data(), copySize, count, 0}, chosen);
        for (size_t i = 0; i < chosen.count; i++) passes[rowOfCopy[chosen.places[i]]] = 1;
      }
    }
  });
}

// Adds the pages of the session that begins in this row, without clearing the list. False means
// that the rows at hand ended before the end of the session was seen. The pages may then be
// incomplete, and the caller has to read again with more rows.
bool ChosenSessions::AddPages(const SomeRows& some, rownum_t row, std::vector<Session::Page>& pages,
                              bool& sessionPasses) const {
  sessionPasses = passes.empty();
  const rownum_t first = row;
  for (; row < some.end && (row == first || !Begins(some.Get(row))); row++) {
    const char* cells = some.Get(row);
    if (ReadIntCell(cells, *id) <= 0) return true;  // the rest of one that was too long
    // Comes before the test for reloads, so a session can also pass by a reload.
    if (!passes.empty() && passes[row]) sessionPasses = true;
    if (ReadIntCell(cells, *sequence) == 0) continue;  // a reload
    pages.push_back({ReadItem(cells, *page, highestPage), ReadTime(cells, *time), ReadIntCell(cells, *duration)});
  }
  return row < some.end || row == table->GetNumRows();
}

// Calls take on several threads at once, with the number of the thread. The session is used again
// for the next one, so take has to copy what it wants to keep.
void ChosenSessions::ForEach(size_t threads, const TakeSession& take) const {
  constexpr rownum_t rowsBehind = 200;  // most sessions end in these
  const std::vector<RowRange> parts = CutIntoParts(ranges, table->GetNumRows(), rowsOfPart);
  std::atomic<size_t> nextPart = 0;
  RunSideBySide(std::clamp<size_t>(parts.size(), 1, threads), [&](size_t thread) {
    std::vector<char> copy;
    Session session;
    for (size_t number; (number = nextPart++) < parts.size();) {
      const RowRange part = parts[number];
      const SomeRows some = CopyRows(*table, {part.first, std::min(part.end + rowsBehind, table->GetNumRows())}, copy);
      for (rownum_t row = part.first; row < part.end; row++) {
        // A session belongs to the part with its first row, so it is taken once even if it runs
        // into the next part.
        if (Begins(some.Get(row)) && ReadSession(some, row, session)) take(thread, session, row);
      }
    }
  });
}

// False when it does not pass.
bool ChosenSessions::ReadSession(const SomeRows& some, rownum_t firstRow, Session& session) const {
  bool sessionPasses = false;
  session.pages.clear();
  if (!AddPages(some, firstRow, session.pages, sessionPasses)) {
    // The second try begins anew with all rows of the table, so the pages found so far have to go,
    // or they would stand there twice.
    session.pages.clear();
    AddPages(GetAllRows(), firstRow, session.pages, sessionPasses);
  }
  session.begin = ReadTime(some.Get(firstRow), *begin);
  session.visitor = ReadItem(some.Get(firstRow), *visitor, highestVisitor);
  // A session has no pages if its first row has no id above 0, or if all its rows are reloads.
  return sessionPasses && !session.pages.empty();
}

// Gives the session even if the filter does not let it through. The row has to be the first of a
// session.
Session ChosenSessions::Read(rownum_t firstRow) const {
  Session session;
  ReadSession(GetAllRows(), firstRow, session);
  return session;
}

std::shared_ptr<const std::vector<bool>> FindSessionRows(SQLDatabase& database, ReportFields& fields,
                                                         const FilterCondition& condition) {
  if (!fields.fields.AreSessionsPossible()) throw PlainError("This database has no sessions to filter by");
  const int pageField = fields.fields.Numbers().sessionPage;
  ItemSet pages(0);
  if (condition.kind == FilterCondition::Kind::SessionContains && pageField != -1) {
    FilterCondition matching{
        .kind = FilterCondition::Kind::Matches, .field = pageField, .text = condition.text, .names = condition.names};
    matching = ResolveFilter(matching, fields, nullptr);
    if (matching.items) pages = *matching.items;
  }
  auto rows = std::make_shared<std::vector<bool>>(database.GetNumRows());
  const ChosenSessions all(database, fields, {});
  std::vector<std::vector<rownum_t>> wanted(GetThreadCount());
  all.ForEach(wanted.size(), [&](size_t thread, const Session& session, rownum_t firstRow) {
    bool isWanted = condition.kind == FilterCondition::Kind::SessionStart
                        ? session.begin >= condition.time.first && session.begin <= condition.time.last
                        : std::ranges::any_of(session.pages, [&](auto& page) { return pages.Contains(page.item); });
    if (isWanted) wanted[thread].push_back(firstRow);
  });
  // Elements of a vector<bool> share bytes, so two threads must not write them at once. One thread
  // does it here, after the others have ended.
  for (const std::vector<rownum_t>& ofThread : wanted) {
    for (rownum_t firstRow : ofThread) all.MarkEntries(firstRow, *rows);
  }
  return rows;
}

void ChosenSessions::MarkEntries(rownum_t firstRow, std::vector<bool>& entries) const {
  // Follows the rows as AddPages does, but the entries of reloads are marked, too.
  for (rownum_t row = firstRow; row < table->GetNumRows() && (row == firstRow || !Begins(GetRow(row))); row++) {
    if (ReadIntCell(GetRow(row), *id) <= 0) break;
    // A load order of 0 becomes a huge number in the comparison below and is left out.
    const rownum_t entry = ReadIntCell(GetRow(row), *loadOrder) - 1;
    if (entry < entries.size()) entries[entry] = true;
  }
}
