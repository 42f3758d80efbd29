/*
 * Stores how far a table has been brought, as a small text entry, and decides whether that record
 * still holds. ReadMarkOfTable returns an empty mark, with nothing covered, when the settings
 * differ or the table lacks rows, so its callers need no error path for that.
 */
#include "database/upkeep_mark.h"

#include "base/cfg_entry.h"
#include "base/directories.h"
#include "base/errors.h"
#include "base/files.h"
#include "database/table_access.h"
#include "engine/items/database_files.h"

std::optional<UpkeepMark> ReadUpkeepMark(const std::string& path, const char* key) {
  const std::optional<std::string> text = ReadFileIfExists(path);
  if (!text) return std::nullopt;
  CfgEntry entry;
  try {
    entry = ReadCfgEntry(*text, path);
  } catch (const Error&) {
    return std::nullopt;  // as after a power failure: what it speaks of is made anew
  }
  const auto number = [&](const char* name) -> uint64_t {
    // Text that does not begin with a number gives 0.
    return strtoull(std::string(entry.Get(name)).c_str(), nullptr, 10);
  };
  return UpkeepMark{.covered = number(key),
                    .tableRows = number("table_rows"),
                    .mergedRows = number("merged_rows"),
                    .settings = std::string(entry.Get("settings"))};
}

// The key must be the one that is used for reading; ReadMarkOfTable reads with coveredRowsKey.
void WriteUpkeepMark(const std::string& path, const char* key, const UpkeepMark& mark, bool waitForDisk) {
  CfgEntry entry{"progress", "", {}};
  entry.Add(key, std::to_string(mark.covered));
  entry.Add("table_rows", std::to_string(mark.tableRows));
  if (mark.mergedRows != 0) entry.Add("merged_rows", std::to_string(mark.mergedRows));
  if (!mark.settings.empty()) entry.Add("settings", mark.settings);
  CreateParentDirectories(path);
  (waitForDisk ? WriteStringToFile : WriteTemporaryFile)(entry.ToText() + "\n", path);
}

UpkeepMark ReadMarkOfTable(DatabaseFiles& files, const std::string& markName, std::string_view table,
                           const std::string& settings) {
  const UpkeepMark mark = ReadUpkeepMark(files.GetDirectory() + markName, coveredRowsKey).value_or(UpkeepMark());
  // The table may have more rows than the mark says: a mark of 500 fits a table of 520, and
  // OpenToContinue can cut off the other 20.
  const bool isUsable = mark.settings == settings && HasRows(files, table, mark.tableRows);
  return isUsable ? mark : UpkeepMark();
}
