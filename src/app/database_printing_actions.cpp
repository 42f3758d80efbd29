// Actions that print what the database of a profile holds, for inspection from the shell.

#include <cinttypes>
#include <cstdio>
#include <map>
#include <set>

#include "app/actions.h"
#include "base/dates.h"
#include "base/debug_output.h"
#include "base/errors.h"
#include "base/threads.h"
#include "config/config_node.h"
#include "config/display_format.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "database/database.h"
#include "database/derived_tables.h"
#include "database/main_table.h"
#include "engine/items/item_nums.h"
#include "reports/chosen_sessions.h"
#include "reports/entry_search.h"
#include "reports/report_query.h"
#include "reports/session_numbers.h"

namespace {

// Turns the field_name option into a field number. The caller supplies the message for an unknown
// name; a field without item numbers, or one of the sessions, is refused with a common message, as
// there would be no items to print.
int GetFieldOption(SQLDatabase& database, const char* unknownField) {
  int field = database.GetFields().FindField(OptionText(database.GetContext().processState.commandLine, "field_name"));
  if (field == -1) throw Error(unknownField);
  if (!database.GetFields().GetField(field).HasItemNums() || database.GetFields().IsSessionField(field)) {
    throw Error("$lang_messages.ERROR_CHECK_WITHOUT_ITEMS", {database.GetFields().GetField(field).GetName()});
  }
  return field;
}

// The items of a field by their levels: below each that has some, those right below it.
void PrintSubitems(SQLDatabase& database, int field) {
  const char* fieldName = database.GetFields().GetField(field).GetName();
  ReportFields fields(database);
  const FieldItems& items = fields.GetItems(field);
  // One list for each item number up to the highest, hence the one more: with 5 as the highest the
  // indices 0 to 5 are needed.
  std::vector<std::vector<uint32_t>> subitems(items.GetHighest() + 1);
  // Begins behind the root, where the walk below starts. If the root stood in a list itself, the
  // walk would come back to it.
  for (uint32_t item = FieldItems::root + 1; item <= items.GetHighest(); item++) {
    subitems[items.GetAbove(item)].push_back(item);
  }
  printf("Hierarchy for %s:\n", fieldName);
  // A stack in place of recursion, so deep hierarchies cost no call depth.
  std::vector<uint32_t> waiting = {FieldItems::root};
  while (!waiting.empty()) {
    const uint32_t item = waiting.back();
    waiting.pop_back();
    // An item with nothing below it gets no heading of its own; it was already printed in the list
    // of the item above it.
    if (subitems[item].empty()) continue;
    printf("Sub%ss of \"%s\":\n", fieldName, items.GetText(item).c_str());
    for (uint32_t subitem : subitems[item]) printf("  \"%s\"\n", items.GetText(subitem).c_str());
    printf("\n");
    // Pushed in reverse, so that the first subitem is taken next: a, b, c go on as c, b, a, and a
    // is printed with all below it before b has its turn.
    waiting.insert(waiting.end(), subitems[item].rbegin(), subitems[item].rend());
  }
}

void PrintSubitemsAction(RunContext& ctx) {
  SQLDatabase& database = GetCurrentDatabase(ctx);
  const int field = GetFieldOption(database, "$lang_messages.ERROR_UNKNOWN_PRINT_SUBITEMS_FIELD");
  WithWholeTables(database, [&] { PrintSubitems(database, field); });
}

void PrintItemsAction(RunContext& ctx) {
  SQLDatabase& database = GetCurrentDatabase(ctx);
  const int field = GetFieldOption(database, "$lang_messages.ERROR_UNKNOWN_PRINT_ITEMS_FIELD");
  database.GetItems(field).Dump(OutputStream());
  OutputStream().flush();
}

// The total comes as text, and the display_format_type of the field's node decides how it is
// shown.
void PrintTotal(RunContext& ctx, const DatabaseFieldDef& field, std::string_view total) {
  std::string text = FormatByDisplayType(ctx, total, OptionText(field.GetNode(), "display_format_type"));
  printf("%s: %s\n", field.GetName(), text.c_str());
}

// The totals of the sessions that the filters choose, by their fields. Without sessions there is no first and last
// time.
std::map<int, int64_t> SumSessions(SQLDatabase& database) {
  const DatabaseFieldNumbers& numbers = database.GetFields().Numbers();
  // The map must not be empty even here, because the caller takes an empty one as not yet
  // calculated. The missing keys are read there as 0, or as NULL for the two times.
  if (!database.GetFields().AreSessionsPossible()) return {{numbers.ssessions, 0}};
  const DerivedTablesInUse inUse(database);
  ReportFields fields(database);
  const FilterCondition filter =
      ResolveFilter(database, fields, MakeFilter(database.GetProfile(), GetCurrentView(database.GetContext()), {}));
  // Each thread adds to its own part, so no lock is needed. The alignment keeps the parts on
  // separate cache lines, or threads would slow each other down by writing to neighbouring parts.
  struct alignas(cacheLine) PartOfThread {
    SessionNumbers numbers;
    std::set<uint32_t> visitors;
    TimeRange time = noTime;
  };
  std::vector<PartOfThread> parts(GetThreadCount());
  ChosenSessions(database, fields, filter).ForEach(parts.size(), [&](size_t thread, const Session& session, rownum_t) {
    parts[thread].numbers.AddSession(session);
    // A set, since one visitor can have several sessions and counts once.
    parts[thread].visitors.insert(session.visitor);
    // A session reaches from its begin to the time of its last page, so it must have at least one
    // page. Begun at 10:00 with the last page at 10:20, it widens the range to cover both.
    parts[thread].time.Include({session.begin, session.pages.back().time});
  });
  PartOfThread all;
  for (PartOfThread& part : parts) {
    all.numbers.AddUp(part.numbers);
    // The sessions of one visitor can be in the parts of two threads, so the sets are joined and
    // not their sizes added: {3, 7} and {7, 9} make 3 visitors, not 4.
    all.visitors.merge(part.visitors);
    all.time.Include(part.time);
  }
  const auto sessions = static_cast<int64_t>(all.numbers.sessions);
  // Each session has one entrance and one exit, so both totals equal the number of sessions.
  std::map<int, int64_t> totals = {{numbers.ssessions, sessions},
                                   {numbers.ssessionEntrances, sessions},
                                   {numbers.ssessionExits, sessions},
                                   {numbers.ssessionEvents, all.numbers.pageViews},
                                   {numbers.ssessionDuration, all.numbers.duration},
                                   {numbers.ssessionUsers, all.visitors.size()}};
  // Without sessions the range was never widened from noTime; the keys are left out so that the
  // caller can tell.
  if (sessions > 0) totals.insert({{numbers.ssessionBegin, all.time.first}, {numbers.ssessionEnd, all.time.last}});
  return totals;
}

// The totals of all numbers.
void PrintValuesAction(RunContext& ctx) {
  if (!ctx.processState.profile) throw Error("$lang_messages.ERROR_NO_PROFILE_SPECIFIED2");
  SQLDatabase& database = GetCurrentDatabase(ctx);
  const DatabaseFieldSet& fields = database.GetFields();
  OwnedNode element(NewNode(ctx, nullptr, "element"));
  OwnedNode totals(NewNode(ctx, nullptr, "totals"));
  SetNodeString(element.get(), "report_element_type", "overview");
  WithWholeTables(database, [&] { ReportQuery(database, element.get(), GetCurrentView(ctx)).WriteTo(totals.get()); });
  std::map<int, int64_t> sessions;
  for (int i = 0; i < static_cast<int>(fields.GetNumFields()); i++) {
    const DatabaseFieldDef& field = fields.GetField(i);
    if (field.GetAggregation() == Aggregation::None || field.CountsValues()) continue;
    if (!fields.IsSessionField(i)) {
      // The report leaves each total under the name of its field.
      PrintTotal(ctx, field, GetNodeString(totals.get(), field.GetName()));
      continue;
    }
    // Calculated at the first session field and kept for the others, so a profile without such
    // fields never walks through the sessions.
    if (sessions.empty()) WithWholeTables(database, [&] { sessions = SumSessions(database); });
    const bool isTime = i == fields.Numbers().ssessionBegin || i == fields.Numbers().ssessionEnd;
    if (!isTime) {
      // A key that is not in the map reads as 0, which is right for a count. A time would become a
      // false date, so the branch below asks for the key first.
      PrintTotal(ctx, field, std::to_string(sessions[i]));
    } else {
      printf("%s: %s\n", field.GetName(), sessions.contains(i) ? FormatLogDateTime(sessions[i]).c_str() : "NULL");
    }
  }
}

// The load order and the time have places of their own among the columns found; any other kind is
// looked up by its field number, which must then be a valid index.
const TableColumn* FindColumn(const FilteredColumns& columns, const MainTableColumn& column) {
  if (column.kind == MainTableColumn::LoadOrder) return columns.loadOrder;
  return column.kind == MainTableColumn::DateTime ? columns.time : columns.ofField[column.field];
}

std::string GetCellText(SQLDatabase& database, LocalFileTable& table, rownum_t row, colnum_t col,
                        const MainTableColumn& column) {
  if (column.kind == MainTableColumn::DateTime) return FormatLogDateTime(table.GetIntCell(row, col)).c_str();
  if (column.kind != MainTableColumn::Item) return table.GetCellText(row, col, ItemsAs::Numbers);
  const int64_t item = table.GetIntCell(row, col);
  // Numbers that stand for no item, which are 0, negative ones and nullInt, are not looked up.
  // They print as empty text, like a number for which no item is found.
  const char* text = item > 0 && item != nullInt ? database.GetItems(column.field).GetItemFromNum(item) : nullptr;
  return text ? text : "";
}

// The log entries that the filters let through. Each value has a tab behind it.
void DumpMainTableAction(RunContext& ctx) {
  SQLDatabase& database = GetCurrentDatabase(ctx);
  const DerivedTablesInUse inUse(database);
  const std::vector<MainTableColumn> columns = GetMainTableColumns(database.GetFields());
  std::vector<int> fields;
  for (const MainTableColumn& column : columns) {
    printf("%s\t", column.name.c_str());
    // Columns with -1 belong to no field: they get a heading, but are not among the fields asked
    // for.
    if (column.field != -1) fields.push_back(column.field);
  }
  printf("\n");
  const auto [source, rows] = FindEntries(database, GetCurrentView(ctx), std::move(fields));
  std::vector<colnum_t> places;
  // Looked up once for each column and not again for each row. places[i] belongs to columns[i], so
  // both must keep the same order.
  for (const MainTableColumn& column : columns) places.push_back(source.GetNumber(*FindColumn(source.columns, column)));
  for (rownum_t row : rows) {
    for (size_t i = 0; i < columns.size(); i++) {
      printf("%s\t", GetCellText(database, *source.table, row, places[i], columns[i]).c_str());
    }
    printf("\n");
  }
}

const ActionFamily databasePrintingActions({
    {"print_subitems", "ps", PrintSubitemsAction},
    {"print_items", "pi", PrintItemsAction},
    {"print_values", "pv", PrintValuesAction, DatabaseChange::None, true},
    {"dump_main_table", "dmt", DumpMainTableAction, DatabaseChange::None, true},
});

}  // namespace
