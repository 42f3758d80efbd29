#include "tables/table_info.h"

#include "config/cfg_reader.h"
#include "config/cfg_writer.h"
#include "fields/node_options.h"
#include "foundation/files.h"

TableInfo::TableInfo(RunContext& ctx, const sstring& tableDirectory, Purpose purpose)
    : path(tableDirectory + "/info.cfg"), node(ctx, NewNode(ctx, nullptr, "info")) {
  if (purpose == Change) lock.emplace(ctx, tableDirectory + "/info.lock");
  if (FileExists(ctx, path)) ReadConfigFromString(ctx, node.get(), ReadWholeFile(ctx, path), path);
}

void TableInfo::Write(RunContext& ctx) {
  WriteTemporaryFile(ctx, ToConfigText(ctx, node.get()) + "\n", path);
}

ConfigNode* TableInfo::GetOrAdd(RunContext& ctx, std::string_view name, ConfigNode* parent) {
  if (!parent) parent = node.get();
  ConfigNode* found = parent->FindSubnode(ctx, name);
  return found ? found : AddSubnode(ctx, parent, name);
}

ConfigNode* TableInfo::FindIndex(RunContext& ctx, std::string_view columnName, std::string_view type) {
  ConfigNode* indices = node->FindSubnode(ctx, "indices");
  if (!indices) return nullptr;
  for (ConfigNode* index : indices->Subnodes(ctx)) {
    if (OptionText(ctx, index, "field", "") == columnName && OptionText(ctx, index, "type", "") == type) return index;
  }
  return nullptr;
}

bool TableInfo::ForgetIndexedRows(RunContext& ctx) {
  ConfigNode* indices = node->FindSubnode(ctx, "indices");
  if (!indices || indices->GetSubnodeCount(ctx) == 0) return false;
  for (ConfigNode* index : indices->Subnodes(ctx)) RemoveSubnode(ctx, index, "rows_indexed");
  return true;
}

void RemoveSubnode(RunContext& ctx, ConfigNode* parent, std::string_view name) {
  if (ConfigNode* node = parent->FindSubnode(ctx, name)) parent->DeleteSubnode(ctx, node);
}
