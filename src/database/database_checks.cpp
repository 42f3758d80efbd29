/*
 * Scans the main table and the tables derived from it for item numbers above the highest one of
 * their field, has the items of each field check themselves, and counts what it finds. A table is
 * first asked for changed files; then its rows are read block by block, and a callback gets each
 * unknown number, to print or count it and, when repairing, to add an item. Numbers that are too
 * high for an item are replaced in the main table by a second pass. Derived tables with errors are
 * not mended but forgotten, so a repair is complete only after they have been built again.
 */
#include "database/database_checks.h"

#include <algorithm>
#include <vector>

#include "config/display_format.h"
#include "database/database.h"
#include "database/derived_tables.h"
#include "database/main_table.h"
#include "database/table_access.h"
#include "database/upkeep_plan.h"
#include "database/xref_groups.h"
#include "engine/items/file_sums.h"
#include "engine/tables/table_cells.h"

namespace {

// The column pointer belongs to the table that the list was built from, so that table has to stay
// open as long as the list is used. The highest number is noted once, before the scan: items that
// a repair adds do not raise it, so a later pass with the same list finds the same numbers again.
struct ItemColumn {
  const TableColumn* column;
  int field;         // of the database
  uint32_t highest;  // item of the field
};

std::string GetFieldName(const DatabaseCheck& check, int field) {
  return check.database.GetFields().GetField(field).GetName();
}

// Gives each unknown number to the body.
using FoundNumber = std::function<void(rownum_t row, const ItemColumn& column, uint32_t itemnum)>;
// A number equal to the highest is still known: with 56 as the highest, 56 passes and 57 is given
// to the body. Within a block one column is read to its end before the next, so the calls do not
// come in the order of rows when there are several columns.
void FindUnknownNumbers(const LocalFileTable& table, const std::vector<ItemColumn>& columns, const FoundNumber& found) {
  ForEachBlock(table, {}, [&](const char* rows, rownum_t first, size_t count) {
    for (const ItemColumn& column : columns) {
      for (size_t i = 0; i < count; i++) {
        const auto itemnum = ReadCell<uint32_t>(rows + i * table.GetRowSize(), *column.column);
        if (itemnum > column.highest) found(first + i, column, itemnum);
      }
    }
  });
}

std::string DescribeNumber(const DatabaseCheck& check, const ItemColumn& column, uint32_t itemnum) {
  return "itemnum=" + std::to_string(itemnum) + " but numitem=" + std::to_string(column.highest) + ", for the " +
         GetFieldName(check, column.field) + " field";
}

void PrintErrorCount(const DatabaseCheck& check, uint64_t errors) {
  check.out << (errors > 0 ? "!!! " : "") << errors << " errors found\n";
}

// The place of an item's text takes room for all numbers below it, too. A number that no database of this size can have
// gets none.
bool IsTooHigh(const DatabaseCheck& check, const ItemColumn& column, uint32_t itemnum) {
  // With 50 as the highest number and 1000 rows, the limit is 50 + 10 * 1000 = 10050: number 10050
  // still gets an item, 10051 does not.
  return itemnum > column.highest + 10 * check.database.GetNumRows();
}

void AddMissingItem(const DatabaseCheck& check, const ItemColumn& column, uint32_t itemnum) {
  ItemNums& items = check.database.GetItems(column.field);
  // The same unknown number can stand in many rows, and only the first one adds the item. The
  // count alone does not decide: if 60 was added before 57 turns up, 57 may lie within the count
  // and still have no text.
  if (itemnum <= items.GetNumItems() && items.GetItemFromNum(itemnum)) return;  // added before
  const std::string item = "item#" + std::to_string(itemnum);
  check.out << "        REPAIRING: Adding item '" << item << "' as itemnum " << itemnum << ", in the "
            << GetFieldName(check, column.field) << " field\n";
  items.AddItemWithNum(itemnum, item);
  // Shows the number below as well, whose text may be missing and is then printed as empty. The
  // subtraction cannot wrap around, since an unknown number is greater than the highest one and so
  // at least 1.
  for (uint32_t n : {itemnum, itemnum - 1}) {
    const char* text = items.GetItemFromNum(n);
    check.out << "        REPAIRED: NOW itemnum " << n << " is '" << (text ? text : "") << "'\n";
  }
}

// The number of files that the disk has changed.
uint64_t FindChangedFiles(const DatabaseCheck& check, LocalFileTable& table) {
  const std::vector<std::string> changed = table.FindChangedFiles();
  for (const std::string& path : changed) check.out << "    !!! The disk has changed " << path << "\n";
  return changed.size();
}

// --- The main table

std::vector<ItemColumn> GetItemColumns(const DatabaseCheck& check, LocalFileTable& mainTable) {
  std::vector<ItemColumn> columns;
  for (const MainTableColumn& column : GetMainTableColumns(check.database.GetFields())) {
    // Columns of other kinds hold values that cannot be compared with a number of items.
    if (column.kind != MainTableColumn::Item) continue;
    columns.push_back(
        {&mainTable.RequireColumn(column.name), column.field, check.database.GetItems(column.field).GetNumItems()});
  }
  return columns;
}

// The number of errors.
uint64_t FindErrorsInMainTable(const DatabaseCheck& check, const LocalFileTable& table,
                               const std::vector<ItemColumn>& columns) {
  uint64_t errors = 0;
  FindUnknownNumbers(table, columns, [&](rownum_t row, const ItemColumn& column, uint32_t itemnum) {
    // Each cell counts as an error, so one unknown number in three rows gives three, but only the
    // first is printed. The repair below is not limited in this way and runs for each of them.
    if (errors++ == 0) {
      check.out << "    !!! Found unknown itemnum in main table, segment 0, row " << row << "; "
                << DescribeNumber(check, column, itemnum) << "\n    !!! (Further unknown itemnums suppressed)\n";
    }
    if (check.repairs && !IsTooHigh(check, column, itemnum)) AddMissingItem(check, column, itemnum);
  });
  return errors;
}

// The second pass of a repair. It needs the column list of the first pass with its old highest
// numbers, since both passes must draw the line for numbers that are too high at the same place.
void TakeOutNumbersThatAreTooHigh(const DatabaseCheck& check, const std::vector<ItemColumn>& columns) {
  auto table = OpenLocalFileTable(check.database.GetFiles(), "main_table", false);
  table->CutRows(check.database.GetNumRows());
  // Rows are read through one table object while cells are changed through another.
  const auto reader = check.database.OpenMainTable();
  FindUnknownNumbers(*reader, columns, [&](rownum_t row, const ItemColumn& column, uint32_t itemnum) {
    // Numbers that got an item in the first pass are found here again, because the list still has
    // the old highest number. They stay as they are.
    if (!IsTooHigh(check, column, itemnum)) return;
    check.out << "        REPAIRING: Row " << row << " gets the item '(empty)' in place of itemnum " << itemnum
              << ", in the " << GetFieldName(check, column.field) << " field\n";
    const uint32_t empty = check.database.AddItem(column.field, "(empty)");
    // The column is looked up by name, because the list points into a different table object than
    // the one that is written.
    table->SetIntCell(row, table->GetColumnNumber(column.column->name), empty);
  });
  // Has to be closed before the caller goes on to rewrite the rows.
  table->Close();
}

}  // namespace

uint64_t CheckMainTable(const DatabaseCheck& check) {
  SQLDatabase& database = check.database;
  check.out << "Checking integrity of main table for '" << database.GetProfile().GetName() << "\n";
  const std::unique_ptr<LocalFileTable> table = database.OpenMainTable();
  const std::vector<ItemColumn> columns = GetItemColumns(check, *table);
  uint64_t errors = FindChangedFiles(check, *table);
  // Changed contents are accepted as they are, so the old sums must go, or the files would count
  // as changed again.
  if (check.repairs && errors > 0) table->DeleteSums();
  // Without repairs, changed files end the check early: two of them give two errors, and no
  // unknown numbers are looked for. A repair goes through the rows in any case, since it has to
  // find all numbers that need an item.
  if (check.repairs || errors == 0) errors += FindErrorsInMainTable(check, *table, columns);
  check.out << "Done checking main table integrity: " << table->GetNumRows() << " rows checked\n";
  PrintErrorCount(check, errors);
  // Changed files alone are enough to go on to the rewriting below, even if all item numbers are
  // known.
  if (!check.repairs || errors == 0) return errors;
  ChangeRowNumbers(database, [&] {
    TakeOutNumbersThatAreTooHigh(check, columns);
    // Saved after the second pass, so that both the items added during the scan and '(empty)' are
    // included.
    database.GetFiles().SaveItems();
    database.KeepRows([](rownum_t) { return true; });  // what indices know of the old ones is wrong
  });
  return errors;
}

// --- The tables that are made from it

// The number of errors that the work finds. A table whose columns are lost cannot even be opened.
static uint64_t CountErrors(const DatabaseCheck& check, const std::function<uint64_t()>& work) {
  // A damaged file counts as one error, whatever the work had counted before it was thrown. Other
  // errors go on to the caller.
  try {
    return work();
  } catch (const DamagedFile& error) {
    check.out << "    !!! The disk has changed " << error.parameters[0] << "\n";
    return 1;
  }
}

static uint64_t CheckXrefTable(const DatabaseCheck& check, size_t number, uint64_t& slots) {
  SQLDatabase& database = check.database;
  const XrefGroup& group = GetXrefGroup(database.GetProfile(), number);
  const std::string name = group.Describe(database.GetFields());
  check.out << "  Checking integrity of xref table " << name << "\n";
  const XrefTable xref = GetXrefTable(database, group);
  // A table that has not been built yet is no error and adds no slots.
  if (!Table::TableExists(database.GetFiles(), xref.name)) return 0;
  check.out << "    Checking segment 0 of xref table " << name << "\n";

  const FileLock lock = LockDerivedTables(database.GetProfile());
  const auto table = OpenLocalFileTable(database.GetFiles(), xref.name, true);
  std::vector<ItemColumn> columns;
  for (size_t i = 0; i < group.fields.size(); i++) {
    // Relies on the table's columns beginning with the fields of the group, in the same order.
    const XrefTable::Column& column = xref.columns[i];
    // An aggregated column holds a computed value and not an item number, so it has no highest
    // number to compare with.
    if (column.aggregation != Aggregation::None || !column.isItem) continue;
    columns.push_back(
        {&table->RequireColumn(column.name), group.fields[i], database.GetItems(group.fields[i]).GetNumItems()});
  }
  uint64_t errors = FindChangedFiles(check, *table);
  // The rows of a changed table are neither searched nor added to the slots.
  if (errors > 0) return errors;  // it is made anew
  FindUnknownNumbers(*table, columns, [&](rownum_t row, const ItemColumn& column, uint32_t itemnum) {
    // Unlike in the main table, each unknown number is printed here.
    errors++;
    check.out << "    !!! Found unknown itemnum in xref table " << name << ", segment 0, slot " << row << "; "
              << DescribeNumber(check, column, itemnum) << "\n";
    if (check.repairs && !IsTooHigh(check, column, itemnum)) AddMissingItem(check, column, itemnum);
  });
  slots += table->GetNumRows();
  return errors;
}

// Hierarchies and sessions.
static uint64_t CheckOtherTables(const DatabaseCheck& check) {
  SQLDatabase& database = check.database;
  const FileLock lock = LockDerivedTables(database.GetProfile());
  const UpkeepPlan plan(database, UpkeepPlan::LeaveToUpdates);
  std::vector<std::string> names;
  for (const Hierarchy& hierarchy : plan.hierarchies) {
    names.insert(names.end(), {hierarchy.subitems, hierarchy.bottomLevelItems});
  }
  if (plan.sessions) names.emplace_back("sessions");
  uint64_t errors = 0;
  for (const std::string& name : names) {
    if (!Table::TableExists(database.GetFiles(), name)) continue;
    // Each table has its own call, so that one that cannot be opened counts as an error and the
    // rest are still checked.
    errors += CountErrors(
        check, [&] { return FindChangedFiles(check, *OpenLocalFileTable(database.GetFiles(), name, true)); });
  }
  return errors;
}

static bool IsGroup(std::string_view text, size_t numGroups) {
  // Compares with the decimal form of each number, so of five groups "4" is accepted, but "5",
  // "04" and "+4" are not. The loop over the groups compares in the same way, so a text accepted
  // here selects exactly one group.
  size_t group = 0;
  while (group < numGroups && text != std::to_string(group)) group++;
  return group < numGroups;
}

uint64_t CheckXrefTables(const DatabaseCheck& check, std::string_view onlyGroup) {
  SQLDatabase& database = check.database;
  const size_t numGroups = GetXrefGroupCount(database.GetProfile());
  if (!onlyGroup.empty() && !IsGroup(onlyGroup, numGroups)) {
    throw PlainError("There is no cross-reference table '" + std::string(onlyGroup) + "'. Use a number below " +
                     std::to_string(numGroups));
  }
  check.out << "Checking integrity of cross-reference tables for '" << database.GetProfile().GetName() << "\n";
  uint64_t slots = 0, allErrors = 0;
  for (size_t group = 0; group < numGroups; group++) {
    if (!onlyGroup.empty() && onlyGroup != std::to_string(group)) {
      check.out << "Not checking xref group "
                << GetXrefGroup(database.GetProfile(), group).Describe(database.GetFields())
                << ", because volatile.check_only_xref_group=" << onlyGroup << "\n";
      continue;
    }
    const uint64_t errors = CountErrors(check, [&] { return CheckXrefTable(check, group, slots); });
    // Only the group with errors is forgotten. For hierarchies and sessions there is one count for
    // all of them, and an error there makes all derived tables go.
    if (check.repairs && errors > 0) ForgetXrefTable(database, group);
    allErrors += errors;
  }
  // With a single group selected, hierarchies and sessions are left out.
  const uint64_t otherErrors = onlyGroup.empty() ? CheckOtherTables(check) : 0;
  if (check.repairs && otherErrors > 0) ForgetAllTables(database);
  allErrors += otherErrors;
  check.out << "Done checking xref integrity: " << slots << " slots checked\n";
  PrintErrorCount(check, allErrors);
  return allErrors;
}

// --- The items

uint64_t CheckItems(const DatabaseCheck& check, std::string_view onlyField) {
  uint64_t errors = 0;
  // Stays false when the named field does not exist or is one that the loop passes over, such as a
  // session field. Both end in the error after the loop, before anything has been repaired.
  bool isFound = onlyField.empty();
  const DatabaseFieldSet& fields = check.database.GetFields();
  check.out << "Checking integrity of itemnums for '" << check.database.GetProfile().GetName() << "\n";
  for (int field = 0; field < static_cast<int>(fields.GetNumFields()); field++) {
    if (!fields.GetField(field).HasItemNums() || fields.IsSessionField(field)) continue;
    const std::string name = GetFieldName(check, field);
    if (!onlyField.empty() && onlyField != name) {
      check.out << "Not checking field " << name << ", because volatile.check_only_dbfield=" << onlyField << "\n";
      continue;
    }
    isFound = true;
    check.out << "Checking itemnums for " << name << "\n";
    errors += check.database.GetItems(field).CheckAndRepair(check.repairs, check.out);
  }
  if (!isFound) throw Error("$lang_messages.ERROR_CHECK_WITHOUT_ITEMS", {onlyField});
  // Saved once for all fields, also when no errors were found.
  if (check.repairs) check.database.GetFiles().SaveItems();
  return errors;
}
