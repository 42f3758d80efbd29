#include "config/database_info.h"

#include "base/directories.h"
#include "base/errors.h"
#include "base/file_lock.h"
#include "base/file_replacement.h"
#include "base/files.h"
#include "base/hexadecimal.h"
#include "base/split_string.h"
#include "config/cfg_files.h"
#include "config/cfg_writer.h"
#include "config/node_access.h"
#include "config/permissions.h"
#include "config/profile.h"

constexpr const char* crossReferenceGroups = "database.cross_reference_groups";

std::string GetProcessedFileKey(const sstring& pathname) {
  std::string key;
  for (char c : pathname) {
    bool stays = (c >= 'a' && c <= 'z') || IsDigit(c);
    key += stays ? std::string(1, c) : ToHexadecimal({&c, 1});
  }
  return key;
}

ConfigNode* DatabaseInfo::GetNode(RunContext& ctx) {
  if (!node) Read(ctx);
  return node->get();
}

void DatabaseInfo::Clear(RunContext& ctx) {
  node = std::make_unique<OwnedNode>(ctx, NewNode(ctx, nullptr, "database_info"));
  AddSubnode(ctx, node->get(), "processed_filenames");
}

void DatabaseInfo::Read(RunContext& ctx) {
  Clear(ctx);
  sstring path = profile.GetMainDirectory(ctx) + "info.cfg";
  if (!FileExists(path)) return;
  try {
    ReadConfigFile(ctx, node->get(), path);
  } catch (...) {
    node.reset();  // the file is tried again, and never written over
    throw;
  }

  // Older files have the names of all processed files in one text.
  ConfigNode* processed = node->get()->FindSubnode(ctx, "processed_filenames");
  std::vector<sstring> names = SplitString(processed->GetText(ctx), "|!|");
  processed->SetStringValue(ctx, "");
  for (const sstring& name : names) {
    if (!name.empty()) SetNodeBool(ctx, processed, GetProcessedFileKey(name), true);
  }
}

void DatabaseInfo::WriteFile(RunContext& ctx, const char* name, std::string_view text) {
  const sstring path = profile.GetMainDirectory(ctx) + name;
  CreateParentDirectories(ctx, path);
  FileReplacement file(ctx, path, PermissionsOption(ctx, "security.database_file_permissions", 0644));
  file.Write(text);
  file.Finish();
}

void DatabaseInfo::Write(RunContext& ctx) {
  std::string text = ToConfigText(ctx, GetNode(ctx)) + "\n";
  sstring path = profile.GetMainDirectory(ctx) + "info.cfg";
  CreateParentDirectories(ctx, path);
  FileLock lock(ctx, path + ".lock");
  WriteFile(ctx, "info.cfg", text);
}

// They stand in one of two files. The info names the one that belongs to its rows, wherever an update is killed.
constexpr const char* collectedEntriesOption = "collected_entries";

std::string DatabaseInfo::ReadCollectedEntries(RunContext& ctx) {
  const std::string_view file = OptionText(ctx, GetNode(ctx), collectedEntriesOption);
  return file.empty() ? "" : ReadWholeFile(ctx, profile.GetMainDirectory(ctx) + sstring(file));
}

void DatabaseInfo::SaveCollectedEntries(RunContext& ctx, std::string_view entries) {
  const std::string_view before = OptionText(ctx, GetNode(ctx), collectedEntriesOption);
  if (entries.empty() && before.empty()) return;
  std::string name;
  if (!entries.empty()) {
    name = before == "collected_entries_1" ? "collected_entries_2" : "collected_entries_1";
    WriteFile(ctx, name.c_str(), entries);
  }
  SetNodeString(ctx, GetNode(ctx), collectedEntriesOption, name);
}

void DatabaseInfo::WriteConfigSnapshot(RunContext& ctx) {
  OwnedNode snapshot(ctx, NewNode(ctx, nullptr, "config"));
  for (const char* group : {"log.fields", "database.fields", crossReferenceGroups}) {
    MergeNode(ctx, snapshot->GetSubnodeByPath(ctx, group, IfMissing::Create),
              profile.GetNode()->GetSubnodeByPath(ctx, group, IfMissing::Create));
  }
  WriteFile(ctx, "config", ToConfigText(ctx, snapshot.get()));
}

void DatabaseInfo::LoadConfigSnapshot(RunContext& ctx) {
  sstring path = profile.GetMainDirectory(ctx) + "config";
  if (!FileExists(path)) return;
  ConfigNode* current = profile.GetNode();
  bool hadChanges = current->IsModified();
  // The tables of the groups are told apart by the groups' order.
  current->GetSubnodeByPath(ctx, crossReferenceGroups, IfMissing::Create)->DeleteAllSubnodes(ctx);
  ReadConfigFile(ctx, current, path, CfgKind::AnyName);
  current->MarkModified(ctx, true, true);
  if (!hadChanges) current->ClearModified(ctx, true);
}
