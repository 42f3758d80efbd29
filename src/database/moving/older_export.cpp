/*
 * Turns a database of an earlier version, from a directory or from an SQL server, into an export
 * folder. Both ways fill an OlderExport inside the callback of WriteExport: first the items of the
 * fields, by ascending numbers, then the entries, and at the end Finish, which closes the files
 * and notes them. The fields and the known log data come through OlderProfile in both cases. An
 * entry with a number that has no item gets a substitute item while it is added, which is why the
 * item files stay open until the last entry.
 */
#include "database/moving/older_export.h"

#include <map>

#include "base/dates.h"
#include "config/database_fields.h"
#include "database/moving/export_folder.h"
#include "database/moving/main_table_text.h"
#include "database/moving/older_database.h"
#include "database/moving/step_progress.h"
#include "engine/items/btree.h"
#include "net/sql/sql_connection.h"

namespace {

// The items of a field on their way into the export. Numbers without an item, of which the import would have none, get
// one with another number.
class OlderItems {
 public:
  // Item 1 is written here as the empty text, so both sources start behind it.
  OlderItems(RunContext& ctx, const std::string& folder, int field) : file(ctx, folder, field) { Add(1, ""); }

  // By ascending numbers, without the first one.
  void Add(uint32_t itemnum, std::string_view text) {
    file.Add(itemnum, text);
    isKnown.resize(itemnum + 1);
    isKnown[itemnum] = true;
  }
  // Zero and known numbers pass unchanged. With items 1, 2 and 4, isKnown has 5 places: an entry
  // with 3 gets the new number 5 and the text "item#3", and later entries with 3 find 5 in
  // numbersOfMissing.
  uint32_t GetNumber(uint32_t itemnum) {
    if (itemnum == 0 || (itemnum < isKnown.size() && isKnown[itemnum])) return itemnum;
    uint32_t& number = numbersOfMissing[itemnum];
    if (number == 0) {
      // Lies behind all numbers so far, as Add needs ascending ones.
      number = static_cast<uint32_t>(isKnown.size());
      Add(number, "item#" + std::to_string(itemnum));
    }
    return number;
  }
  size_t GetNumMissing() const { return numbersOfMissing.size(); }
  ItemFileWriter& GetFile() { return file; }

 private:
  ItemFileWriter file;
  std::vector<bool> isKnown;
  BTree numbersOfMissing;
};

// Takes the items, and then the entries.
class OlderExport {
 public:
  OlderExport(RunContext& ctx, ExportFolder& folder, Profile& olderProfile)
      : folder(folder),
        fields(olderProfile.GetDatabaseFields()),
        columns(GetExportedColumns(fields)),
        mainTable(ctx, folder.GetPath() + export_names::mainTable, columns, fields),
        values(columns.size()) {
    // Only columns of items get a file. The time, which is stored as a number, has none, but its
    // day has one.
    for (const MainTableColumn& column : columns) {
      if (column.kind == MainTableColumn::Item) items.try_emplace(column.field, ctx, folder.GetPath(), column.field);
    }
    result.knowsLogData = folder.DescribeLogData(olderProfile);
    folder.WriteFields(olderProfile);
  }

  const DatabaseFieldSet& GetFields() const { return fields; }
  const std::vector<MainTableColumn>& GetColumns() const { return columns; }
  std::map<int, OlderItems>& GetItems() { return items; }  // by field
  // Adds an entry, whose values read(column, index) gives. An item keeps its old number.
  template <class Read>
  void AddEntry(const Read& read) {
    for (size_t i = 0; i < columns.size(); i++) {
      values[i] = read(columns[i], i);
      if (columns[i].kind != MainTableColumn::Item) continue;
      // The constructor made a writer for each item column, so at() finds one.
      values[i].integer = items.at(columns[i].field).GetNumber(static_cast<uint32_t>(values[i].integer));
    }
    mainTable.AddRow(values);
  }
  OlderExportResult Finish() {
    for (auto& [field, ofField] : items) {
      result.numMissingItems += ofField.GetNumMissing();
      folder.Finish(ofField.GetFile());
    }
    folder.AddFile(export_names::mainTable, mainTable.Finish());
    return result;
  }

 private:
  ExportFolder& folder;
  const DatabaseFieldSet& fields;
  // Has to be declared before mainTable, which keeps a reference to it.
  const std::vector<MainTableColumn> columns;
  std::map<int, OlderItems> items;
  MainTableWriter mainTable;
  std::vector<ExportedValue> values;
  OlderExportResult result;
};

// --- From a directory

// Some directories have the item of the time in its place.
int64_t ReadTime(OlderDatabase& database, const char* entry, int field) {
  // A value within the number of items is taken as an item, whose text is the time; any other is
  // the time in seconds. With 5'000 stored items, 12 is an item and 1'700'000'000 is a time.
  const uint32_t value = database.GetItem(entry, field);
  ItemNums& items = database.GetItems(field);
  const char* text = value > 0 && value <= items.GetNumItems() ? items.GetItemFromNum(value) : nullptr;
  return text ? ParseDateTimeToEpoch(text) : value;
}

ExportedValue ReadValue(OlderDatabase& database, const char* entry, const MainTableColumn& column, int dateField) {
  switch (column.kind) {
    case MainTableColumn::DateTime:
      return {.integer = ReadTime(database, entry, column.field)};
    case MainTableColumn::Float:
      return {.real = database.GetFloat(entry, column.field)};
    case MainTableColumn::Int:
      return {.integer = database.GetInt(entry, column.field)};
    // The 0 for the day passes GetNumber unchanged, so it needs no item.
    default:
      // The import works out the day from the time.
      return {.integer = column.field == dateField ? 0 : database.GetItem(entry, column.field)};
  }
}

// --- From a server

std::string GetServerName(const DatabaseFieldSet& fields, int field) {
  return field == fields.Numbers().dateTime ? "bottomleveldate" : fields.GetField(field).GetName();
}

void ReadServerItems(SQLConnection& server, const std::string& table, OlderItems& items) {
  // Sorted by the item number in the first column, since Add needs ascending ones.
  const auto rows = server.Query("select * from " + server.GetTableName(table) + " order by 1");
  while (rows->FetchNextRow()) {
    if (rows->GetInt(0) > 1) items.Add(static_cast<uint32_t>(rows->GetInt(0)), rows->GetText(1));
  }
}

ExportedValue ReadServerValue(const SQLQueryResult& rows, size_t column, MainTableColumn::Kind kind) {
  if (kind == MainTableColumn::Float) return {.real = rows.GetFloat(column)};
  // Whether a value is a time is decided by the type that the server reports, not by the kind of
  // the column.
  return {.integer = rows.GetColumnType(column) == SQLColumn::Time ? rows.GetTime(column) : rows.GetInt(column)};
}

}  // namespace

OlderExportResult ExportOlderDatabase(const Profile& profile, const std::string& directory,
                                      const std::string& exportFolder) {
  RunContext& ctx = profile.GetContext();
  OlderProfile olderProfile(profile, directory);
  // Raises when there are no entries or some are missing, before a new folder is made.
  OlderDatabase database(olderProfile.Get());
  OlderExportResult result;
  WriteExport(ctx, exportFolder, profile.GetName(), [&](ExportFolder& folder) {
    OlderExport written(ctx, folder, olderProfile.Get());
    const int dateField = written.GetFields().Numbers().dateTime;
    StepProgress itemProgress(ctx, itemExportStep, static_cast<double>(written.GetItems().size()));
    uint64_t numFields = 0;
    for (auto& [field, items] : written.GetItems()) {
      itemProgress.Reach(numFields++);
      // The day goes out as 0 in the entries, so its items are not needed and its file has only
      // the first one.
      if (field == dateField) continue;
      ItemNums& stored = database.GetItems(field);
      // Numbers without a text are left out here, and entries that have them get a substitute in
      // GetNumber.
      for (uint32_t itemnum = 2; itemnum <= stored.GetNumItems(); itemnum++) {
        if (const char* text = stored.GetItemFromNum(itemnum)) items.Add(itemnum, text);
      }
    }
    StepProgress progress(ctx, tableExportStep, database.GetNumEntries());
    uint64_t numEntries = 0;
    database.ForEachEntry([&](const char* entry) {
      constexpr uint64_t entriesOfBlock = 16'384;
      // The number is counted up before it is reported, which gives 1, 16'385, 32'769 and so on.
      if (numEntries++ % entriesOfBlock == 0) progress.Reach(numEntries);
      written.AddEntry(
          [&](const MainTableColumn& column, size_t) { return ReadValue(database, entry, column, dateField); });
    });
    // Must come before the callback ends, as WriteExport writes the description directly after it.
    result = written.Finish();
  });
  return result;
}

OlderExportResult ExportOlderServerDatabase(const Profile& profile, const std::string& directory,
                                            const std::string& databaseName, const std::string& exportFolder) {
  RunContext& ctx = profile.GetContext();
  OlderProfile olderProfile(profile, directory);
  SQLServer place = GetSQLServer(profile);
  place.database = databaseName;
  place.tablePrefix = place.tableSuffix = "";
  const auto server = SQLConnection::Connect(place, SQLConnection::ExistingDatabase);
  OlderExportResult result;
  WriteExport(ctx, exportFolder, profile.GetName(), [&](ExportFolder& folder) {
    OlderExport written(ctx, folder, olderProfile.Get());
    StepProgress itemProgress(ctx, itemExportStep, 1);
    for (auto& [field, items] : written.GetItems()) {
      StopIfCancelled();
      // The table has the name of the field with "itemnum" behind it, for the day
      // "bottomleveldateitemnum". Unlike with a directory, the items of the day are taken over,
      // because the entries bring its numbers.
      ReadServerItems(*server, GetServerName(written.GetFields(), field) + "itemnum", items);
    }
    // The columns are selected in the order of GetColumns, so the index that AddEntry passes on is
    // also that of the column in the result.
    std::string names;
    for (const MainTableColumn& column : written.GetColumns()) {
      const std::string name =
          column.kind == MainTableColumn::DateTime ? "date_time" : GetServerName(written.GetFields(), column.field);
      names.append(names.empty() ? "" : ", ").append(place.QuoteName(name));
    }
    StepProgress progress(ctx, tableExportStep, 1);
    const auto rows = server->Query("select " + names + " from " + server->GetTableName("logfile"));
    while (rows->FetchNextRow()) {
      StopIfCancelled();
      written.AddEntry([&](const MainTableColumn& column, size_t i) { return ReadServerValue(*rows, i, column.kind); });
    }
    result = written.Finish();
  });
  return result;
}
