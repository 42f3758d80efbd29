#include "database/upkeep_mark.h"

#include "base/directories.h"
#include "base/errors.h"
#include "base/files.h"
#include "config/cfg_reader.h"
#include "config/cfg_writer.h"
#include "config/node_access.h"
#include "database/table_access.h"
#include "engine/items/database_files.h"

std::optional<UpkeepMark> ReadUpkeepMark(RunContext& ctx, const std::string& path, const char* key) {
  std::optional<std::string> text = ReadFileIfExists(path);
  if (!text) return std::nullopt;
  OwnedNode node(ctx, NewNode(ctx, nullptr, "progress"));
  try {
    ReadConfigFromString(ctx, node.get(), *text, path);
  } catch (const Error&) {
    return std::nullopt;  // as after a power failure: what it speaks of is made anew
  }
  auto number = [&](const char* name) -> uint64_t {
    ConfigNode* value = node->FindSubnode(ctx, name);
    return value ? value->GetUint64Value(ctx) : 0;
  };
  return UpkeepMark{.covered = number(key),
                    .tableRows = number("table_rows"),
                    .mergedRows = number("merged_rows"),
                    .settings = std::string(OptionText(ctx, node.get(), "settings"))};
}

void WriteUpkeepMark(RunContext& ctx, const std::string& path, const char* key, const UpkeepMark& mark,
                     bool waitForDisk) {
  OwnedNode node(ctx, NewNode(ctx, nullptr, "progress"));
  SetNodeInt(ctx, node.get(), key, static_cast<int64_t>(mark.covered));
  SetNodeInt(ctx, node.get(), "table_rows", static_cast<int64_t>(mark.tableRows));
  if (mark.mergedRows != 0) SetNodeInt(ctx, node.get(), "merged_rows", static_cast<int64_t>(mark.mergedRows));
  if (!mark.settings.empty()) SetNodeString(ctx, node.get(), "settings", mark.settings);
  CreateParentDirectories(path);
  (waitForDisk ? WriteStringToFile : WriteTemporaryFile)(ToConfigText(ctx, node.get()) + "\n", path);
}

UpkeepMark ReadMarkOfTable(RunContext& ctx, DatabaseFiles& files, const std::string& markName, std::string_view table,
                           const std::string& settings) {
  const UpkeepMark mark = ReadUpkeepMark(ctx, files.GetDirectory() + markName, coveredRowsKey).value_or(UpkeepMark());
  const bool isUsable = mark.settings == settings && HasRows(files, table, mark.tableRows);
  return isUsable ? mark : UpkeepMark();
}
