/*
 * Reads the table of sessions, in which the rows of one session follow each other, and hands out
 * whole sessions. With a filter, the constructor first marks the rows whose log entries pass; a
 * session is then chosen when at least one of its rows is marked. ForEach finds where sessions
 * begin and lets ReadSession gather each one. FindSessionRows goes the other way, from sessions
 * that meet a condition to the log entries that belong to them.
 */
#include "database/queries/chosen_sessions.h"

#include <algorithm>
#include <cstring>

#include "database/database.h"
#include "fields/database_fields.h"
#include "foundation/dates.h"
#include "foundation/regexp.h"
#include "foundation/system_facts.h"
#include "foundation/threads.h"

namespace {

// Tells whether the filter needs more of an entry than its time. If not, FindPassingRows can do
// without copying entries from the main table. Field -1 names no field, and nested parts are
// searched too.
bool LooksAtEntries(const FilterCondition& condition, int dateTimeField) {
  if (condition.kind == FilterCondition::Kind::IsRow) return true;
  if (condition.field != -1 && condition.field != dateTimeField) return true;
  return std::ranges::any_of(condition.parts,
                             [&](const FilterCondition& part) { return LooksAtEntries(part, dateTimeField); });
}

// Finds the stored item of the field with date and time in whose period a time lies.
class TimeItems {
 public:
  explicit TimeItems(const FieldItems& items) {
    for (uint32_t item = FieldItems::root + 1; item <= items.GetHighest(); item++) {
      // Only items without subitems count, so that a time leads to the finest period and not to a
      // month or year around it.
      if (!items.HasSubitems(item)) periods.emplace_back(ParseDateTimeToEpoch(items.GetText(item)), item);
    }
    std::sort(periods.begin(), periods.end());
  }

  uint32_t Find(int64_t time) const {
    // UINT32_MAX puts the searched pair behind an item that begins at just this time. With periods
    // beginning at 100 and 200, the times 100 and 199 find the first and 200 the second, while 99
    // finds 0. A time behind the last beginning gets the last item.
    auto next = std::upper_bound(periods.begin(), periods.end(), std::pair(time, UINT32_MAX));
    return next == periods.begin() ? 0 : std::prev(next)->second;
  }

 private:
  std::vector<std::pair<int64_t, uint32_t>> periods;  // by their beginnings
};

}  // namespace

int64_t Session::GetDuration() const {
  int64_t all = 0;
  for (const Page& page : pages) all += page.duration;
  return all;
}

ChosenSessions::ChosenSessions(RunContext& ctx, SQLDatabase& database, ReportFields& fields,
                               const FilterCondition& resolvedFilter)
    : table(OpenLocalFileTable(ctx, database.GetFiles(), "sessions", true)),
      rows(table->GetRows(ctx)),
      rowSize(table->GetRowSize()) {
  auto find = [&](const char* name) { return &table->GetColumn(table->GetColumnNumber(ctx, name)); };
  loadOrder = find("loadorder");
  id = find("ssession_id");
  sequence = find("ssession_sequence_id");
  time = find("ssession_date_time");
  page = find("ssession_page");
  visitor = find("ssession_user");
  duration = find("ssession_duration");
  entrances = find("ssession_entrances");
  begin = find("ssession_begin");
  // Without a filter "passes" stays empty, which ReadSession takes to mean that all sessions pass.
  if (resolvedFilter.kind != FilterCondition::Kind::Everything) {
    FindPassingRows(ctx, database, fields, resolvedFilter);
  }
}

// Runs the filter on copies of the log entries, in which the time is that of the session's begin.
void ChosenSessions::FindPassingRows(RunContext& ctx, SQLDatabase& database, ReportFields& fields,
                                     const FilterCondition& filter) {
  std::unique_ptr<LocalFileTable> mainTable = database.OpenMainTable(ctx);
  const FilteredColumns columns = FindColumns(ctx, *mainTable, fields.fields);
  const RowConditionPtr condition = CompileFilter(filter, columns);
  const int dateTime = fields.fields.Numbers().dateTime;
  const bool needsEntries = LooksAtEntries(filter, dateTime);
  const char* entries = mainTable->GetRows(ctx);
  const size_t entrySize = mainTable->GetRowSize();
  const TimeItems timeItems(fields.GetItems(dateTime));
  const rownum_t rowCount = table->GetNumRows();
  // All rows begin as not passing. The threads set different elements without a lock, which needs
  // elements with memory of their own, unlike those of vector<bool>.
  passes.resize(rowCount);

  // One thread for each 50,000 rows: 120,000 rows give 2 threads with up to 60,001 rows each, the
  // second one ending at the last row. The added 1 makes up for the rounding of the division.
  const size_t threads = std::clamp<size_t>(rowCount / 50'000, 1, GetProcessorCount());
  const rownum_t rowsOfThread = rowCount / threads + 1;
  RunSideBySide(ctx, threads, [&](size_t thread) {
    std::vector<char> copies(RowBlock::mostRows * entrySize);
    rownum_t numbers[RowBlock::mostRows];
    ChosenRows chosen;
    const rownum_t end = std::min(rowCount, (thread + 1) * rowsOfThread);
    for (rownum_t first = thread * rowsOfThread; first < end; first += RowBlock::mostRows) {
      const size_t count = std::min<size_t>(RowBlock::mostRows, end - first);
      for (size_t i = 0; i < count; i++) {
        const char* row = GetRow(first + i);
        char* copy = copies.data() + i * entrySize;
        // "loadorder" counts from 1, rows of the main table from 0.
        numbers[i] = ReadIntCell(row, *loadOrder) - 1;
        if (needsEntries) memcpy(copy, entries + numbers[i] * entrySize, entrySize);
        const int64_t beginTime = ReadIntCell(row, *begin);
        // Both forms of the time are replaced, so a filter by day or by time sees the begin of the
        // session. A page viewed at 00:10 in a session that began at 23:50 thus belongs to the day
        // before.
        WriteIntCell(copy, *columns.time, beginTime);
        WriteIntCell(copy, *columns.ofField[dateTime], timeItems.Find(beginTime));
      }
      chosen.ChooseAll(count);
      // The copies do not lie where their entries do, so the row numbers in the main table go
      // along with them.
      condition->Filter({copies.data(), entrySize, count, 0, numbers}, chosen);
      for (size_t i = 0; i < chosen.count; i++) passes[first + chosen.places[i]] = 1;
    }
  });
}

// Needs a row where a session begins and returns the first row that it did not take. That may be
// the rest of a session that was too long, which ForEach then skips until the next begin.
rownum_t ChosenSessions::ReadSession(rownum_t row, Session& session, bool& sessionPasses) const {
  session.begin = ReadIntCell(GetRow(row), *begin);
  session.visitor = static_cast<uint32_t>(ReadIntCell(GetRow(row), *visitor));
  session.pages.clear();
  sessionPasses = passes.empty();
  const rownum_t first = row;
  for (; row < table->GetNumRows() && (row == first || !Begins(row)); row++) {
    const char* cells = GetRow(row);
    if (ReadIntCell(cells, *id) <= 0) break;  // the rest of one that was too long
    // This comes before the check for a reload, so a reload can make its session pass although it
    // adds no page and no duration.
    if (!passes.empty() && passes[row]) sessionPasses = true;
    if (ReadIntCell(cells, *sequence) == 0) continue;  // a reload
    session.pages.push_back(
        {static_cast<uint32_t>(ReadIntCell(cells, *page)), ReadIntCell(cells, *time), ReadIntCell(cells, *duration)});
  }
  return row;
}

void ChosenSessions::ForEach(const std::function<void(const Session&, rownum_t)>& take) const {
  // The same object is filled again for each session, so "take" must copy what it wants to keep.
  Session session;
  for (rownum_t row = 0; row < table->GetNumRows();) {
    if (!Begins(row)) {
      row++;
      continue;
    }
    const rownum_t first = row;
    bool sessionPasses = false;
    row = ReadSession(row, session, sessionPasses);
    if (sessionPasses) take(session, first);
  }
}

Session ChosenSessions::Read(rownum_t firstRow) const {
  Session session;
  bool sessionPasses;
  ReadSession(firstRow, session, sessionPasses);
  return session;
}

// Gives one bit for each row of the main table, set for all entries of the sessions that meet the
// condition.
std::shared_ptr<const std::vector<bool>> FindSessionRows(RunContext& ctx, SQLDatabase& database, ReportFields& fields,
                                                         const FilterCondition& condition) {
  const int pageField = fields.fields.Numbers().sessionPage;
  // Stays empty when there is no page field or no page matches; then no session is wanted by its
  // pages. The text is resolved to items once, which leaves a lookup in the set for each page
  // view.
  ItemSet pages(0);
  if (condition.kind == FilterCondition::Kind::SessionContains && pageField != -1) {
    FilterCondition matching{.kind = FilterCondition::Kind::Matches, .field = pageField, .text = condition.text};
    matching = ResolveFilter(ctx, matching, fields, nullptr);
    if (matching.items) pages = *matching.items;
  }
  auto rows = std::make_shared<std::vector<bool>>(database.GetNumRows());
  const ChosenSessions all(ctx, database, fields, {});
  all.ForEach([&](const Session& session, rownum_t firstRow) {
    // Both ends of the time range belong to it.
    bool isWanted = condition.kind == FilterCondition::Kind::SessionStart
                        ? session.begin >= condition.time.first && session.begin <= condition.time.last
                        : std::ranges::any_of(session.pages, [&](auto& page) { return pages.Contains(page.item); });
    if (isWanted) all.MarkEntries(firstRow, *rows);
  });
  return rows;
}

// Walks the same rows as ReadSession and must end at the same place, but marks reloads too, since
// they are log entries as well. Numbers beyond the vector are passed over.
void ChosenSessions::MarkEntries(rownum_t firstRow, std::vector<bool>& entries) const {
  for (rownum_t row = firstRow; row < table->GetNumRows() && (row == firstRow || !Begins(row)); row++) {
    if (ReadIntCell(GetRow(row), *id) <= 0) break;
    const rownum_t entry = ReadIntCell(GetRow(row), *loadOrder) - 1;
    if (entry < entries.size()) entries[entry] = true;
  }
}
