/*
 * Builds a new database from an exported folder and puts it in the place of the profile's old one.
 * The fields are checked before anything is made. Then an Importer reads the items, whose new
 * numbers it keeps in numbersOfItems, and after them the rows, which are translated with these
 * numbers; the order cannot be turned around. The sum of a file is compared once it is read to its
 * end, and an error on the way leaves before PutInPlace. The derived tables are made last, from
 * the database opened again.
 */
#include "database/moving/database_import.h"

#include <algorithm>
#include <iterator>
#include <optional>
#include <sstream>
#include <unordered_set>

#include "base/dates.h"
#include "base/errors.h"
#include "base/file_trees.h"
#include "base/files.h"
#include "config/cfg_reader.h"
#include "config/cfg_writer.h"
#include "config/config_node.h"
#include "config/node_access.h"
#include "database/build_follower.h"
#include "database/database.h"
#include "database/derived_tables.h"
#include "database/moving/exported_fields.h"
#include "database/moving/item_text.h"
#include "database/moving/main_table_text.h"
#include "database/moving/step_progress.h"
#include "database/new_database.h"
#include "database/upkeep.h"
#include "engine/tables/table_cells.h"
#include "logs/sources/seen_data.h"

namespace {

constexpr const char* itemStep = "importing_items";
constexpr const char* tableStep = "importing_main_table";

// The folder, with what its description says.
class ExportedFolder {
 public:
  ExportedFolder(RunContext& ctx, const std::string& directory)
      : folder(directory.ends_with('/') ? directory : directory + "/"), description(NewNode(ctx, nullptr, "export")) {
    const std::string path = GetPath(export_names::description);
    const std::optional<std::string> text = ReadFileIfExists(path);
    // Without a description `files` stays null: no sums are compared, and no item has its line
    // ends restored. A description that is there must have a "files" group.
    if (!text) return;
    ParseConfigText(description.get(), *text, path, CfgKind::Option);
    files = description->GetSubnodeByPath("files", IfMissing::Raise);
  }

  std::string GetPath(const std::string& name) const { return folder + name; }
  // Null when the export has no such group.
  ConfigNode* FindGroup(const char* name) const { return description->FindSubnode(name); }
  // What is noted of a file; null when there is no description.
  ConfigNode* FindFile(const std::string& name) const { return files ? files->FindSubnode(name) : nullptr; }
  void CheckSum(const std::string& name, const FileSum& sum) const {
    if (!files) return;
    ConfigNode* file = FindFile(name);
    // The size is compared as text, the way the description holds it: 5120 bytes must stand there
    // as "5120".
    if (OptionText(file, "size") != std::to_string(sum.size) || OptionText(file, "sha256") != sum.sha256)
      throw Error("$lang_messages.ERROR_IMPORT_SUM", {GetPath(name)});
  }
  bool HasDescription() const { return files != nullptr; }

 private:
  const std::string folder;
  OwnedNode description;
  ConfigNode* files = nullptr;
};

void CheckFields(Profile& profile, const ExportedFolder& folder) {
  ExportFileReader file(folder.GetPath(export_names::databaseFields));
  std::string text;
  // Puts back the line feeds that ReadLine takes off. The file has to be read to its end anyway,
  // as its sum covers only what was read.
  for (std::string_view line; file.ReadLine(line);) text.append(line) += '\n';
  // Comes before the comparison of the fields, so that a damaged file is reported as such and not
  // as a profile that does not fit.
  folder.CheckSum(export_names::databaseFields, file.GetSum());
  CheckExportedFields(profile, text, folder.FindGroup("log_fields"), folder.GetPath(""));
}

// Fills an empty database.
class Importer {
 public:
  Importer(SQLDatabase& database, const ExportedFolder& folder)
      : ctx(database.GetContext()),
        database(database),
        folder(folder),
        fields(database.GetFields()),
        columns(GetExportedColumns(fields)),
        numbersOfItems(fields.GetNumFields()) {}

  void ReadItems() {
    StepProgress progress(ctx, itemStep, columns.size());
    for (size_t i = 0; i < columns.size(); i++) {
      progress.Reach(i);
      if (columns[i].kind == MainTableColumn::Item) ReadItemsOf(columns[i].field);
    }
    database.GetFiles().SaveItems();
  }

  void ReadRows() {
    const std::string path = folder.GetPath(export_names::mainTable);
    MainTableReader file(path, columns, fields);
    // Measured in bytes, as the number of rows is known only at the end.
    StepProgress progress(ctx, tableStep, GetFileSize(path));
    std::unique_ptr<LocalFileTable> table = OpenLocalFileTable(database.GetFiles(), "main_table", false);
    BuildFollower follower(database);
    SQLDatabase::Extent extent;
    std::vector<ExportedValue> values(columns.size());
    while (file.ReadRow(values)) {
      // Must come before AddRow, which writes the numbers as they stand in `values`.
      TranslateItems(file, values);
      AddRow(file, values, *table, extent);
      // Progress and follower hear only of whole blocks. Of 40,000 rows they are told at 16,384
      // and 32,768; the last 7,232 are left to the Finish below.
      if (extent.numRows % rowsOfBlock != 0) continue;
      progress.Reach(file.GetFile().GetPosition());
      follower.ReachRow(table->GetNumRowsInFile());
    }
    // A wrong sum throws here, before the extent is set.
    folder.CheckSum(export_names::mainTable, file.GetFile().GetSum());
    table->Close();
    follower.Finish();
    database.SetExtent(extent);
  }

  void WriteInfo() {
    DatabaseInfo& info = database.GetProfile().GetDatabaseInfo();
    for (const char* name : seenDataGroups) {
      // Without a description or this group there is nothing to merge, and the loop passes over
      // the name.
      ConfigNode* group = folder.FindGroup("database_info");
      if (group) group = group->FindSubnode(name);
      if (group) MergeNode(info.GetNode()->GetSubnodeByPath(name, IfMissing::Create), group);
    }
    ConfigNode* collected = folder.FindGroup("collected_entries");
    if (collected && collected->GetSubnodeCount() > 0) info.SaveCollectedEntries(ToConfigText(collected));
    SetNodeBool(info.GetNode(), "initial_build_done", true);
    info.Write();
  }

 private:
  static constexpr uint64_t rowsOfBlock = 16'384;

  // Exports of other programs may lack items above others, or name them later than these: AddItem adds them in time.
  void ReadItemsOf(int field) {
    const std::string name = export_names::GetItemFile(field);
    ConfigNode* description = folder.FindFile(name);
    std::istringstream list{std::string(OptionText(description, "with_line_ends"))};
    // Reads numbers parted by blanks: "17 23" gives the set of 17 and 23. Only these items are
    // restored, as another may have "%0A" as its own text.
    const std::unordered_set<uint32_t> withLineEnds{std::istream_iterator<uint32_t>(list), {}};

    std::vector<uint32_t>& numbers = numbersOfItems[field];
    // Bounds the resize below. In a file of 5,120 bytes a damaged number such as 4000000000 is
    // refused, where it would otherwise ask for 16 GB.
    const uint64_t highest = GetFileSize(folder.GetPath(name));  // as each item takes some bytes
    ExportFileReader file(folder.GetPath(name));
    uint32_t itemnum;
    for (std::string_view line, text; file.ReadLine(line);) {
      StopIfCancelled();
      // SplitItemLine goes first because it sets itemnum. The numbers must rise: after item 17 the
      // vector has 18 entries, so 17 or less is refused, and 0 is refused from the start.
      const bool isGood =
          SplitItemLine(line, itemnum, text) && itemnum >= std::max<size_t>(numbers.size(), 1) && itemnum <= highest;
      if (!isGood) file.RaiseDamagedLine();
      // Declared outside the condition because `text` is only a view, which must stay good until
      // AddItem has read it.
      std::string restored;
      if (withLineEnds.contains(itemnum)) text = restored = RestoreItemText(text);
      // Numbers that were skipped become 0, the sign for no item: when 5 follows 3, entry 4 is 0,
      // and a row that names item 4 is refused.
      numbers.resize(itemnum + 1);
      numbers[itemnum] = database.AddItem(field, text);
    }
    folder.CheckSum(name, file.GetSum());
  }

  // The database may have other numbers for items than the export. No item (0) stays none, but for days: older exports
  // leave these out.
  void TranslateItems(MainTableReader& file, std::vector<ExportedValue>& values) {
    for (size_t i = 0; i < columns.size(); i++) {
      if (columns[i].kind != MainTableColumn::Item) continue;
      if (values[i].integer == 0) {
        // The column before that of the day is always the time of the same field, so i - 1 exists
        // here.
        if (columns[i].field == fields.Numbers().dateTime) values[i].integer = AddDay(values[i - 1].integer);
        continue;
      }
      const std::vector<uint32_t>& numbers = numbersOfItems[columns[i].field];
      // A negative number becomes a huge one here, so the one comparison with the size refuses it,
      // too.
      const uint64_t itemnum = static_cast<uint64_t>(values[i].integer);
      if (itemnum >= numbers.size() || numbers[itemnum] == 0) file.RaiseBadValue(i);
      values[i].integer = numbers[itemnum];
    }
  }

  uint32_t AddDay(int64_t time) {
    const int field = fields.Numbers().dateTime;
    // Makes the text that a log would have for this time and takes from it the item that is stored
    // for log entries.
    return database.AddItem(field, fields.GetField(field).GetLevels().GetStoredItem(FormatLogDateTime(time)));
  }

  void AddRow(MainTableReader& file, const std::vector<ExportedValue>& values, LocalFileTable& table,
              SQLDatabase::Extent& extent) {
    char* row = table.AddRows(1);
    // The count of rows serves as the load order as well: raised before it is written, it gives
    // the first row 1.
    WriteCell<int64_t>(row, table.GetColumn(0), static_cast<int64_t>(++extent.numRows));
    for (size_t i = 0; i < columns.size(); i++) {
      // Table column 0 is the load order, which the file lacks, so each value goes one column
      // further on.
      const TableColumn& column = table.GetColumn(static_cast<colnum_t>(i + 1));
      if (columns[i].kind == MainTableColumn::Float) {
        WriteCell(row, column, values[i].real);
        continue;
      }
      WriteIntCell(row, column, values[i].integer);
      // A narrow cell drops the upper bits, which shows when it is read back: 5,000,000,000 in
      // four bytes comes back as 705,032,704, and the line is refused.
      if (ReadIntCell(row, column) != values[i].integer) file.RaiseBadValue(i);  // too large
      if (columns[i].kind == MainTableColumn::DateTime) extent.IncludeTimes(values[i].integer, values[i].integer);
    }
  }

  RunContext& ctx;
  SQLDatabase& database;
  const ExportedFolder& folder;
  const DatabaseFieldSet& fields;
  // Stands behind `fields`, as members are initialized in this order and its initializer reads
  // them.
  const std::vector<MainTableColumn> columns;
  std::vector<std::vector<uint32_t>> numbersOfItems;  // by field, and by the number in the export; 0 where it has none
};

}  // namespace

std::vector<std::string> GetImportSteps() {
  std::vector<std::string> steps = GetDerivedTableSteps();
  // In the order in which they run: the derived tables need the items and rows.
  steps.insert(steps.begin(), {itemStep, tableStep});
  return steps;
}

ImportResult ImportDatabase(Profile& profile, const std::string& directory) {
  SQLDatabase::CheckKind(profile);
  const ExportedFolder folder(profile.GetContext(), directory);
  CheckFields(profile, folder);
  {
    // This block ends the life of the new database object before the same profile is opened for
    // writing below.
    NewDatabase newDatabase(profile);
    {
      Importer importer(newDatabase.Get(), folder);
      importer.ReadItems();
      importer.ReadRows();
      importer.WriteInfo();
    }
    newDatabase.PutInPlace();
  }
  SQLDatabase database(profile, DatabaseFiles::ReadWrite);
  UpdateAllTables(database);
  // Counted in the database that was opened again, not taken from the importer.
  return {.numRows = database.GetNumRows(), .knowsLogData = folder.HasDescription()};
}
