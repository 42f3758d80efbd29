/*
 * Finds sessions among the page views of the main table and keeps them in a table that grows with
 * it. UpdateSessionTable takes the new rows in steps. In each step, AddRows collects the page
 * views, reads back the sessions at the end of the table that these could still change, cuts them
 * off and lets all be put into sessions anew. Views that fill several parts take a detour through
 * a table that sorts. The sessions have to stand in the order of their ends, by which the first
 * that may change is searched. The mark is absent while the table changes, so an unfinished one is
 * recognised.
 */
#include "database/session_table.h"

#include <algorithm>
#include <limits>

#include "base/file_trees.h"
#include "database/page_view_parts.h"
#include "database/table_access.h"
#include "database/upkeep_mark.h"
#include "engine/items/database_files.h"
#include "engine/tables/column_bounds.h"
#include "engine/tables/row_search.h"
#include "engine/tables/table_cells.h"

namespace {

// Used as column numbers, so the order has to be that of sessionColumns below. FirstLoadOrder is
// 13, one past them, where WriteSortedParts appends its column.
enum Columns : colnum_t {
  LoadOrder,
  Id,
  SequenceId,
  DateTime,
  Events,
  Page,
  User,
  Users,
  Duration,
  Entrances,
  Exits,
  Begin,
  End,
  FirstLoadOrder,  // only while the sessions of several parts are put in order
};
const TableSchema sessionColumns = {
    MakeColumn("loadorder", "int64"),
    MakeColumn("ssession_id", "int64", "ssession_id"),
    MakeColumn("ssession_sequence_id", "int"),
    MakeColumn("ssession_date_time", "int64", "ssession_date_time"),
    MakeColumn("ssession_events", "int8", "ssession_events"),
    MakeColumn("ssession_page", "database_itemnum", "ssession_page"),
    MakeColumn("ssession_user", "database_itemnum", "ssession_user"),
    MakeColumn("ssession_users", "database_itemnum", "ssession_users"),
    MakeColumn("ssession_duration", "int", "ssession_duration"),
    MakeColumn("ssession_entrances", "int8", "ssession_entrances"),
    MakeColumn("ssession_exits", "int8", "ssession_exits"),
    MakeColumn("ssession_begin", "int64", "ssession_begin"),
    MakeColumn("ssession_end", "int64", "ssession_end"),
};

// Times that do not fit into 32 bits without a sign are moved to the nearest limit: -5 becomes 0.
uint32_t ToSeconds(int64_t time) {
  return static_cast<uint32_t>(std::clamp<int64_t>(time, 0, std::numeric_limits<uint32_t>::max()));
}

// Finds page views in rows of the main table.
class PageViewReader {
 public:
  PageViewReader(const SessionSource& source, LocalFileTable& mainTable) {
    auto find = [&](const std::string& name) -> const TableColumn* {
      return name.empty() ? nullptr : &mainTable.RequireColumn(name);
    };
    event = find(source.event);
    dateTime = find(source.dateTime);
    visitor = find(source.visitor);
    page = find(source.page);
    // Without a session number in the log, the visitor owns the page view. Visitor, page and owner
    // read as 0 when no column is named, but the event and the time must have one, as they are
    // read without a check.
    owner = find(source.sessionId.empty() ? source.visitor : source.sessionId);
  }

  bool IsPageView(const char* row) const { return ReadIntCell(row, *event) == 1; }
  PageView Read(const char* row, rownum_t number) const {
    const uint32_t time = ToSeconds(ReadIntCell(row, *dateTime));
    // Load orders count from 1, so that row 0 gets 1. WriteSortedParts relies on 0 being free.
    return {.owner = ReadItem(row, owner),
            .visitor = ReadItem(row, visitor),
            .page = ReadItem(row, page),
            .time = time,
            .endTime = time,
            .loadOrder = number + 1};
  }

 private:
  static uint32_t ReadItem(const char* row, const TableColumn* column) {
    return column ? static_cast<uint32_t>(ReadIntCell(row, *column)) : 0;
  }

  const TableColumn *event, *dateTime, *visitor, *page, *owner;
};

class SessionWriter {
 public:
  SessionWriter(LocalFileTable& table, const SessionRules& rules, bool logGivesIds)
      : table(table), rules(rules), logGivesIds(logGivesIds) {}

  void Write(const std::vector<PageView>& views, const FoundSession& session) {
    // A session that is too long is kept as one row with its begin and end, others with a row for
    // each page view.
    char* row = table.AddRows(session.isTooLong ? 1 : session.count);
    const PageView& first = views[session.first];
    const int64_t owner = first.owner;
    // The id is negative, or 0 where the log gives none, and the users stay unset, by which
    // ReadBack tells such a row.
    if (session.isTooLong) return WriteCommon(row, session, first, session.lastPage, logGivesIds ? -owner : 0);
    // The number of the session's first row, counted from 1. The rows are already added: with 10
    // before and 3 now, it is 13 - 3 + 1 = 11.
    const int64_t id = logGivesIds ? owner : static_cast<int64_t>(table.GetNumRows() - session.count + 1);
    FindVisits(views, session, rules, visits);
    for (size_t i = 0; i < session.count; i++, row += table.GetRowSize()) {
      const PageView& view = views[session.first + i];
      WriteCommon(row, session, view, view.page, id);
      Set(row, Users, view.visitor);
      // A view without a place keeps its row, so that ReadBack finds it if the session is made
      // anew, but it counts as no event.
      if (visits[i].place == 0) continue;
      Set(row, SequenceId, visits[i].place);
      Set(row, Events, 1);
      Set(row, Duration, visits[i].duration);
      Set(row, Entrances, visits[i].place == 1);
      Set(row, Exits, visits[i].isLast);
    }
  }

 private:
  void Set(char* row, colnum_t column, int64_t value) { WriteIntCell(row, table.GetColumn(column), value); }
  void WriteCommon(char* row, const FoundSession& session, const PageView& view, uint32_t page, int64_t id) {
    Set(row, LoadOrder, static_cast<int64_t>(view.loadOrder));
    Set(row, Id, id);
    Set(row, DateTime, view.time);
    Set(row, Page, page);
    Set(row, User, view.visitor);
    Set(row, Begin, session.begin);
    Set(row, End, session.end);
  }

  LocalFileTable& table;
  const SessionRules& rules;
  bool logGivesIds;
  std::vector<Visit> visits;
};

// Undoes what SessionWriter wrote, as far as the search for sessions needs it. One page view can
// stand for a whole session, from the time of its first view to the session's end.
PageView ReadBack(const char* row, LocalFileTable& sessions, bool logGivesIds) {
  auto get = [&](colnum_t column) { return ReadIntCell(row, sessions.GetColumn(column)); };
  PageView view{.visitor = static_cast<uint32_t>(get(User)),
                .page = static_cast<uint32_t>(get(Page)),
                .time = ToSeconds(get(DateTime)),
                .loadOrder = static_cast<uint64_t>(get(LoadOrder))};
  // An id of -42 belongs to a session that was too long; its owner is 42.
  view.owner = logGivesIds ? static_cast<uint32_t>(std::abs(get(Id))) : view.visitor;
  const bool isWholeSession = get(Users) == 0;
  view.endTime = isWholeSession ? ToSeconds(get(End)) : view.time;
  return view;
}

// The sessions of several parts have to be put in order. They wait in a table of their own, which sorts any number of
// rows, and brings them into the sessions in the end.
void WriteSortedParts(DatabaseFiles& files, PageViewParts& views, size_t numParts, const SessionSource& source,
                      LocalFileTable& sessions) {
  TableSchema columns = sessionColumns;
  columns.push_back(MakeColumn("first_loadorder", "int64"));
  auto unsorted = NewLocalFileTable(files, columns, std::string(sessions.GetName()) + "_new");
  unsorted->SetDropOnClose(true);
  // Writes ids as if the log gave them, since row numbers mean nothing before the sort. The sign
  // still tells which sessions are too long.
  SessionWriter writer(*unsorted, source.rules, true);
  for (size_t part = 0; part < numParts; part++) {
    std::vector<PageView> some = views.TakePart(part);
    for (const FoundSession& session : FindSessions(some, source.rules)) {
      rownum_t first = unsorted->GetNumRows();
      writer.Write(some, session);
      for (rownum_t row = first; row < unsorted->GetNumRows(); row++)
        unsorted->SetIntCell(row, FirstLoadOrder, static_cast<int64_t>(some[session.first].loadOrder));
    }
  }
  // Sessions that end in the same second are kept apart by the load order of their first view,
  // which all rows of a session share.
  unsorted->Sort({{End, SortType::Integer}, {FirstLoadOrder, SortType::Integer}});

  int64_t id = 0, lastSession = 0;
  ForEachBlock(*unsorted, {}, [&](const char* row, rownum_t, size_t count) {
    for (size_t i = 0; i < count; i++, row += unsorted->GetRowSize()) {
      int64_t session = ReadIntCell(row, unsorted->GetColumn(FirstLoadOrder));
      char* added = sessions.AddRows(1);
      // The extra column is the last, so the shorter row size leaves it out.
      memcpy(added, row, sessions.GetRowSize());
      // The first row of a session gives its id to the others. It is already added, so the count
      // of rows is its number from 1.
      if (std::exchange(lastSession, session) != session) id = static_cast<int64_t>(sessions.GetNumRows());
      const bool isTooLong = ReadIntCell(row, unsorted->GetColumn(Id)) <= 0;
      if (source.sessionId.empty()) WriteIntCell(added, sessions.GetColumn(Id), isTooLong ? 0 : id);
    }
  });
}

void WriteSessions(DatabaseFiles& files, PageViewParts& views, const SessionSource& source, LocalFileTable& sessions) {
  const size_t numParts = views.Finish();
  if (numParts > 1) return WriteSortedParts(files, views, numParts, source, sessions);
  std::vector<PageView> all = views.TakePart(0);
  SessionWriter writer(sessions, source.rules, !source.sessionId.empty());
  for (const FoundSession& session : FindSessions(all, source.rules)) writer.Write(all, session);
}

// Sessions that ended so long before the earliest new page view that it cannot belong to them stay as they are.
rownum_t FindFirstChanged(LocalFileTable& sessions, uint32_t earliestNew, const SessionRules& rules) {
  // Without a timeout any session may still go on, so all are made anew. With 1,800 seconds and
  // the earliest new view at 100,000, sessions that ended before 98,200 stay.
  if (rules.timeout == 0) return 0;
  const int64_t earliestEnd = earliestNew - rules.timeout;
  return FindFirstRow(sessions.GetNumRows(), [&](rownum_t row) { return sessions.GetIntCell(row, End) < earliestEnd; });
}

// Makes sessions of the page views in these rows, and makes those anew to which they belong.
void AddRows(DatabaseFiles& files, LocalFileTable& mainTable, RowRange rows, const SessionSource& source,
             LocalFileTable& sessions) {
  const PageViewReader reader(source, mainTable);
  PageViewParts views(files.GetDirectory() + sessionMarkName + ".views", source.mostInMemory);
  uint32_t earliest = std::numeric_limits<uint32_t>::max();
  ForEachBlock(mainTable, rows, [&](const char* row, rownum_t first, size_t count) {
    for (rownum_t i = first; i < first + count; i++, row += mainTable.GetRowSize()) {
      if (!reader.IsPageView(row)) continue;
      const PageView view = reader.Read(row, i);
      earliest = std::min(earliest, view.time);
      views.Add(view);
    }
  });
  if (views.IsEmpty()) return;
  const rownum_t firstChanged = FindFirstChanged(sessions, earliest, source.rules);
  ForEachBlock(sessions, {firstChanged}, [&](const char* row, rownum_t, size_t count) {
    for (size_t i = 0; i < count; i++, row += sessions.GetRowSize())
      views.Add(ReadBack(row, sessions, !source.sessionId.empty()));
  });
  // Only now, as the rows cut off here had to be read back first.
  sessions.CutRows(firstChanged);
  WriteSessions(files, views, source, sessions);
}

// The end of the rows that are added together: as many as fit into memory, if the log goes on in the order of time
// behind them, so that few sessions change again. Otherwise all.
rownum_t FindEndOfStep(LocalFileTable& mainTable, rownum_t first, const SessionSource& source) {
  constexpr rownum_t block = ColumnBounds::rowsPerBlock;
  // Rounded down to the limit of a block: if one had 1,000 rows, room for 2,500 would let the
  // first step end at row 2,000.
  const rownum_t numRows = mainTable.GetNumRows(), end = (first + source.mostInMemory) / block * block;
  // When not even one block fits, or the rest does, all rows are taken at once. Past this line,
  // end is a row that exists, so its time can be read.
  if (end <= first || end >= numRows || source.rules.timeout == 0) return numRows;
  constexpr int64_t secondsOfDay = 86'400;
  const colnum_t time = mainTable.GetColumnNumber(source.dateTime);
  // Looks for times a day or more before that of row end. If some may stand behind it, later steps
  // would make many old sessions anew, so one step takes all.
  const RowRanges earlier =
      mainTable.FindRanges(time, std::numeric_limits<int64_t>::min(), mainTable.GetIntCell(end, time) - secondsOfDay);
  return Intersect(earlier, {{end, numRows}}).empty() ? end : numRows;
}

}  // namespace

// Goes into the mark, and so decides whether a table can go on: another column or rule gives
// another text, and the sessions are made anew, here as on the server. A change of the format does
// the same.
std::string SessionSource::Describe() const {
  std::string text;
  for (const std::string& column : {event, dateTime, visitor, page, sessionId}) text += column + ",";
  for (int64_t rule : {rules.timeout, rules.longestDuration, int64_t{rules.removeReloads}, int64_t{rules.logoutPage}})
    text += std::to_string(rule) + ",";
  return text;
}

static UpkeepMark ReadMark(DatabaseFiles& files, const SessionSource& source) {
  return ReadMarkOfTable(files, sessionMarkName, "sessions", source.Describe());
}

uint64_t CountCoveredRows(DatabaseFiles& files, const SessionSource& source) {
  return ReadMark(files, source).covered;
}

void UpdateSessionTable(DatabaseFiles& files, const SessionSource& source) {
  const std::string markPath = files.GetDirectory() + sessionMarkName;
  UpkeepMark mark = ReadMark(files, source);
  auto mainTable = OpenLocalFileTable(files, "main_table", true);
  const rownum_t numRows = mainTable->GetNumRows();
  // Settings are empty when no mark fits. More rows covered than there are means that the main
  // table has shrunk, so the sessions start over too.
  const bool isUsable = !mark.settings.empty() && mark.covered <= numRows;
  if (isUsable && mark.covered == numRows) return;
  auto sessions = isUsable ? OpenToContinue(files, "sessions", mark.tableRows) : nullptr;
  DeleteFileRetry(markPath);  // who is killed from here on leaves a table that must be made anew
  if (!sessions) {
    // The covered rows go back to 0 as well, so the loop below begins at the first row.
    mark = {.settings = source.Describe()};
    sessions = NewLocalFileTable(files, sessionColumns, "sessions");
  }

  for (rownum_t first = mark.covered; first < numRows;) {
    const rownum_t end = FindEndOfStep(*mainTable, first, source);
    AddRows(files, *mainTable, {first, end}, source, *sessions);
    first = end;
  }
  mark.covered = numRows;
  mark.tableRows = sessions->GetNumRows();
  // Closed before the mark is written, which vouches for a finished table.
  sessions->Close();
  WriteUpkeepMark(markPath, coveredRowsKey, mark);
}
