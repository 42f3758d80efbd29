#include "engine/tables/table_info.h"

#include "base/files.h"
#include "config/cfg_reader.h"
#include "config/cfg_writer.h"

TableInfo::TableInfo(RunContext& ctx, const std::string& tableDirectory, Purpose purpose)
    : path(tableDirectory + "/info.cfg"), node(ctx, NewNode(ctx, nullptr, "info")) {
  if (purpose == Change) lock.emplace(tableDirectory + "/info.lock");
  if (auto text = ReadFileIfExists(path)) ReadConfigFromString(ctx, node.get(), *text, path);
}

void TableInfo::Write(RunContext& ctx) {
  WriteTemporaryFile(ToConfigText(ctx, node.get()) + "\n", path);
}

ConfigNode* TableInfo::GetOrAdd(RunContext& ctx, std::string_view name, ConfigNode* parent) {
  if (!parent) parent = node.get();
  ConfigNode* found = parent->FindSubnode(ctx, name);
  return found ? found : AddSubnode(ctx, parent, name);
}

bool TableInfo::ForgetRows(RunContext& ctx) {
  bool isChanged = RemoveSubnode(ctx, node.get(), "rows_counted");
  for (ConfigNode* index : GetOrAdd(ctx, "indices")->Subnodes(ctx))
    isChanged |= RemoveSubnode(ctx, index, "rows_indexed");
  return isChanged;
}

bool TableInfo::CutRows(RunContext& ctx, uint64_t count) {
  bool isChanged = false;
  ConfigNode* counted = node->FindSubnode(ctx, "rows_counted");
  if (counted && counted->GetUint64Value(ctx) > count) {
    counted->SetIntValue(ctx, static_cast<int64_t>(count));
    isChanged = true;
  }
  for (ConfigNode* index : GetOrAdd(ctx, "indices")->Subnodes(ctx)) {
    ConfigNode* rows = index->FindSubnode(ctx, "rows_indexed");
    if (rows && rows->GetUint64Value(ctx) > count) isChanged |= RemoveSubnode(ctx, index, "rows_indexed");
  }
  return isChanged;
}

bool RemoveSubnode(RunContext& ctx, ConfigNode* parent, std::string_view name) {
  ConfigNode* node = parent->FindSubnode(ctx, name);
  if (node) parent->DeleteSubnode(ctx, node);
  return node;
}
