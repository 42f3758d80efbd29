#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

class DatabaseFiles;

// What a table that is made from others notes about itself, in a file of its own. The mark is written last: a table
// without one is made anew, and rows behind the marked ones were left by a run that was killed.
struct UpkeepMark {
  uint64_t covered = 0;  // rows of the main table, or items, that the table is made from
  uint64_t tableRows = 0;
  uint64_t mergedRows = 0;  // of a cross-reference table after its last merging
  std::string settings;     // with others the table would look different
};
// The usual key, for rows of the main table.
inline constexpr const char* coveredRowsKey = "last_main_table_line_number_processed_plus_one";

// The key is the name of `covered` in the file. Nothing when there is no such file, or it is damaged.
std::optional<UpkeepMark> ReadUpkeepMark(const std::string& path, const char* key);
void WriteUpkeepMark(const std::string& path, const char* key, const UpkeepMark& mark,
                     bool waitForDisk = false);

// The mark, in the directory of the database, of a table that is made from the main table by these settings. An empty
// one when the table has to be made anew.
UpkeepMark ReadMarkOfTable(DatabaseFiles& files, const std::string& markName, std::string_view table,
                           const std::string& settings);
