/*
 * Loads info.cfg into plain fields, which callers change in memory and turn into text again with
 * Write. An object for Change takes the lock before it reads and keeps it while it lives, so that
 * reading, changing and writing are one step for others who do the same. One for Look takes no
 * lock, and what it has read may soon be out of date.
 */
#include "engine/tables/table_info.h"

#include <algorithm>

#include "base/cfg_entry.h"
#include "base/files.h"

static uint64_t ToNumber(std::string_view text) {
  return strtoull(std::string(text).c_str(), nullptr, 10);
}

TableInfo::TableInfo(const std::string& tableDirectory, Purpose purpose) : path(tableDirectory + "/info.cfg") {
  if (purpose == Change) lock.emplace(tableDirectory + "/info.lock");
  const std::optional<std::string> text = ReadFileIfExists(path);
  // A missing or empty file leaves the defaults: no counters, no rows counted, no indices.
  if (!text || text->empty()) return;
  const CfgEntry info = ReadCfgEntry(*text, path);
  if (const CfgEntry* counters = info.Find("autoincrement_counters")) {
    for (const CfgEntry& counter : counters->entries)
      nextNumbers[counter.name] = static_cast<int64_t>(ToNumber(counter.value));
  }
  rowsCounted = ToNumber(info.Get("rows_counted"));
  if (const CfgEntry* stored = info.Find("indices")) {
    for (const CfgEntry& index : stored->entries) {
      indices.push_back({.name = index.name,
                         .column = std::string(index.Get("field")),
                         .isUnique = index.Get("type") == "unique",
                         .rowsIndexed = ToNumber(index.Get("rows_indexed"))});
    }
  }
}

void TableInfo::Write() const {
  CfgEntry info{"info", "", {}};
  if (!nextNumbers.empty()) {
    CfgEntry& counters = info.Add("autoincrement_counters");
    for (const auto& [column, number] : nextNumbers) counters.Add(column, std::to_string(number));
  }
  if (rowsCounted > 0) info.Add("rows_counted", std::to_string(rowsCounted));
  if (!indices.empty()) {
    CfgEntry& stored = info.Add("indices");
    for (const Index& index : indices) {
      CfgEntry& entry = stored.Add(index.name);
      entry.Add("field", index.column);
      entry.Add("type", index.isUnique ? "unique" : "nonunique");
      // A zero is left out, since ToNumber makes 0 of an empty text when the file is read again.
      if (index.rowsIndexed > 0) entry.Add("rows_indexed", std::to_string(index.rowsIndexed));
    }
  }
  WriteTemporaryFile(info.ToText(), path);
}

TableInfo::Index* TableInfo::FindIndex(const std::string& name) {
  const auto found = std::ranges::find(indices, name, &Index::name);
  // Points into the vector, so it must not be used after an index has been added or erased.
  return found == indices.end() ? nullptr : &*found;
}

bool TableInfo::CutRows(uint64_t count) {
  bool isChanged = rowsCounted > count;
  rowsCounted = std::min(rowsCounted, count);
  for (Index& index : indices) {
    // An index cannot be shortened, only begun anew. With a count of 3000, one that knows 5000
    // rows falls to 0 and one that knows 2000 stays, while rowsCounted goes from 5000 to 3000.
    if (index.rowsIndexed <= count) continue;
    index.rowsIndexed = 0;
    isChanged = true;
  }
  return isChanged;
}
