#include "database/moving/database_export.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <optional>

#include "base/directories.h"
#include "base/errors.h"
#include "base/files.h"
#include "config/cfg_reader.h"
#include "config/cfg_writer.h"
#include "config/node_access.h"
#include "database/database.h"
#include "database/derived_tables.h"
#include "database/directory_beside.h"
#include "database/moving/item_text.h"
#include "database/moving/main_table_text.h"
#include "database/moving/step_progress.h"
#include "database/server/server_main_table.h"
#include "engine/tables/table_cells.h"
#include "logs/sources/seen_data.h"

namespace {

constexpr const char* itemStep = "exporting_items";
constexpr const char* tableStep = "exporting_main_table";

// The first thing in the folder that no export has; empty when there is none.
std::string FindOtherThing(const std::string& folder) {
  for (const DirectoryEntry& entry : ListDirectoryEntries(folder)) {
    const bool isKnown = entry.name == export_names::items || entry.name == export_names::mainTable ||
                         entry.name == export_names::databaseFields || entry.name == export_names::description;
    if (!isKnown) return entry.name;
  }
  for (const sstring& name : ListDirectory(folder + "/" + export_names::items)) {
    if (!name.starts_with("dbfieldnum_")) return std::string(export_names::items) + "/" + name;
  }
  return "";
}

// Whether another folder can take its place in the one above.
bool CanBeReplaced(const std::string& folder) {
  struct statx info;
  const bool isMountPoint =
      statx(AT_FDCWD, folder.c_str(), 0, 0, &info) == 0 && (info.stx_attributes & STATX_ATTR_MOUNT_ROOT) != 0;
  return !isMountPoint && access(std::filesystem::path(folder).parent_path().c_str(), W_OK) == 0;
}

// As for -p '*', which exports one after the other.
void CheckProfileOfExport(RunContext& ctx, const std::string& folder, std::string_view profile) {
  const std::string path = folder + "/" + export_names::description;
  const std::optional<std::string> text = ReadFileIfExists(path);
  if (!text) return;
  OwnedNode description(ctx, NewNode(ctx, nullptr, "export"));
  try {
    ParseConfigText(ctx, description.get(), *text, path, CfgKind::Option);
  } catch (const Error&) {
    return;  // it is damaged, and no loss
  }
  const std::string_view exported = OptionText(ctx, description.get(), "profile", profile);
  if (exported != profile) throw Error("$lang_messages.ERROR_EXPORT_OF_OTHER_PROFILE", {folder, exported});
}

void CheckMayReplace(RunContext& ctx, const std::string& folder, std::string_view profile) {
  std::error_code error;
  if (!std::filesystem::exists(folder, error)) return;
  std::filesystem::directory_iterator(folder, error);
  if (error) throw Error("$lang_messages.ERROR_READ_DIR_CONTENTS", {folder, error.message()});
  if (!CanBeReplaced(folder)) throw Error("$lang_messages.ERROR_EXPORT_FOLDER_STAYS", {folder});
  const std::string other = FindOtherThing(folder);
  if (!other.empty()) throw Error("$lang_messages.ERROR_EXPORT_FOLDER_IN_USE", {folder, other});
  CheckProfileOfExport(ctx, folder, profile);
}

class Exporter {
 public:
  Exporter(RunContext& ctx, SQLDatabase& database, const std::string& folder)
      : ctx(ctx),
        database(database),
        fields(database.GetFields(ctx)),
        folder(folder),
        description(ctx, NewNode(ctx, nullptr, "export")),
        files(AddSubnode(ctx, description.get(), "files")) {
    // All is opened now: a build that begins meanwhile would take away what is not.
    for (int field = 0; field < static_cast<int>(fields.GetNumFields()); field++) {
      if (!HasItemFile(field)) continue;
      itemFields.push_back(field);
      numItems += database.GetItems(ctx, field).GetNumItems();
    }
    mainTable = database.OpenMainTable(ctx);
  }

  void Write() {
    DescribeDatabase();
    WriteFields();
    WriteItems();
    WriteMainTable();
    ExportFileWriter file(ctx, folder + export_names::description);
    file.Write(ToConfigText(ctx, description.get()));
    file.Finish();
  }

 private:
  bool HasItemFile(int field) const { return fields.GetField(field).HasItemNums() && !fields.IsSessionField(field); }

  ConfigNode* DescribeFile(const std::string& name, const FileSum& sum) {
    ConfigNode* node = AddSubnode(ctx, files, name);
    SetNodeInt(ctx, node, "size", static_cast<int64_t>(sum.size));
    SetNodeString(ctx, node, "sha256", sum.sha256);
    return node;
  }

  void WriteItems() {
    StepProgress progress(ctx, itemStep, numItems);
    uint64_t written = 0;
    for (int field : itemFields) {
      ItemNums& items = database.GetItems(ctx, field);
      const std::string name = export_names::GetItemFile(field);
      CreateParentDirectories(folder + name);
      ExportFileWriter file(ctx, folder + name);
      std::string changed, line;
      const uint32_t highest = items.GetNumItems();
      for (uint32_t itemnum = 1; itemnum <= highest; itemnum++) {
        progress.Reach(++written);
        const char* text = items.GetItemFromNum(itemnum);
        if (!text) continue;
        line.clear();
        if (AppendItemLine(line, itemnum, text)) changed += std::to_string(itemnum) + " ";
        file.Write(line);
      }
      ConfigNode* node = DescribeFile(name, file.Finish());
      SetNodeInt(ctx, node, "items", highest);
      if (!changed.empty()) SetNodeString(ctx, node, "with_line_ends", changed);
    }
  }

  void WriteMainTable() {
    StepProgress progress(ctx, tableStep, mainTable->GetNumRows());
    const std::vector<MainTableColumn> columns = GetExportedColumns(ctx, fields);
    MainTableWriter file(ctx, folder + export_names::mainTable, columns, fields);
    std::vector<ExportedValue> values(columns.size());
    const RowBlockBody write = [&](const char* row, rownum_t first, size_t count) {
      progress.Reach(first);
      for (size_t i = 0; i < count; i++, row += mainTable->GetRowSize()) {
        ReadValues(row, values);
        file.AddRow(values);
      }
    };
    const rownum_t firstRowHere = database.GetFirstRowHere();
    if (firstRowHere > 0) ReadServerRows(ctx, *database.GetServer(ctx), *mainTable, {0, firstRowHere}, write);
    ForEachBlock(ctx, *mainTable, {firstRowHere}, write);
    DescribeFile(export_names::mainTable, file.Finish());
  }

  void ReadValues(const char* row, std::vector<ExportedValue>& values) const {
    for (colnum_t col = 0; col < values.size(); col++) {
      const TableColumn& column = mainTable->GetColumn(col + 1);  // behind the load order
      if (column.type == tct_float) {
        values[col].real = ReadCell<double>(row, column);
      } else {
        values[col].integer = ReadIntCell(row, column);
      }
    }
  }

  void WriteFields() {
    ExportFileWriter file(ctx, folder + export_names::databaseFields);
    file.Write(ToConfigText(ctx, database.GetProfile().GetNode()->GetSubnodeByPath(ctx, "database.fields")));
    DescribeFile(export_names::databaseFields, file.Finish());
  }

  void DescribeDatabase() {
    SetNodeString(ctx, description.get(), "profile", database.GetProfile().GetName());
    DatabaseInfo& info = database.GetProfile().GetDatabaseInfo();
    ConfigNode* rows = AddSubnode(ctx, description.get(), "database_info");
    for (const char* name : seenDataGroups) {
      if (ConfigNode* group = info.GetNode(ctx)->FindSubnode(ctx, name))
        MergeNode(ctx, AddSubnode(ctx, rows, name), group);
    }
    SQLDatabase::WriteExtent(ctx, rows, database.GetExtent());
    const std::string collected = info.ReadCollectedEntries(ctx);
    ReadConfigFromString(ctx, AddSubnode(ctx, description.get(), "collected_entries"), collected, "collected_entries");
    MergeNode(ctx, AddSubnode(ctx, description.get(), "log_fields"),
              database.GetProfile().GetNode()->GetSubnodeByPath(ctx, "log.fields"));
  }

  RunContext& ctx;
  SQLDatabase& database;
  const DatabaseFieldSet& fields;
  const std::string folder;  // with a "/" at its end
  OwnedNode description;
  ConfigNode* files;
  std::vector<int> itemFields;
  uint64_t numItems = 0;
  std::unique_ptr<LocalFileTable> mainTable;
};

}  // namespace

std::vector<std::string> GetExportSteps() {
  return {itemStep, tableStep};
}

void ExportDatabase(RunContext& ctx, SQLDatabase& database, const std::string& directory) {
  const std::string target = std::filesystem::weakly_canonical(directory).string();
  CheckMayReplace(ctx, target, database.GetProfile().GetName());
  DirectoryBeside folder(target);
  {
    const DerivedTablesInUse inUse(ctx, database);
    Exporter(ctx, database, folder.GetPath()).Write();
  }
  CheckMayReplace(ctx, target, database.GetProfile().GetName());
  folder.PutInPlace();
}
