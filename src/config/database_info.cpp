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

namespace {

constexpr const char* logFields = "log.fields";
constexpr const char* databaseFields = "database.fields";
constexpr const char* crossReferenceGroups = "database.cross_reference_groups";

bool HaveSameText(RunContext& ctx, ConfigNode* one, ConfigNode* other) {
  return ToConfigText(ctx, one) == ToConfigText(ctx, other);
}

// Puts copies of the subnodes in the place of those that have the same names. False when there is no difference.
bool TakeSubnodes(RunContext& ctx, ConfigNode* target, ConfigNode* source) {
  bool changes = false;
  for (ConfigNode* subnode : source->Subnodes(ctx)) {
    ConfigNode* old = target->FindSubnode(ctx, subnode->GetName());
    if (old && HaveSameText(ctx, old, subnode)) continue;
    target->InsertSubnode(ctx, subnode->Clone(ctx), old);
    if (old) target->DeleteSubnode(ctx, old);
    changes = true;
  }
  return changes;
}

}  // namespace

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
  node = std::make_unique<OwnedNode>(ctx, NewNode(profile.GetContext(), nullptr, "database_info"));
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
  CreateParentDirectories(path);
  FileReplacement file(path, PermissionsOption(profile.GetContext(), "security.database_file_permissions", 0644));
  file.Write(text);
  file.Finish();
}

void DatabaseInfo::Write(RunContext& ctx) {
  std::string text = ToConfigText(ctx, GetNode(ctx)) + "\n";
  sstring path = profile.GetMainDirectory(ctx) + "info.cfg";
  CreateParentDirectories(path);
  FileLock lock(path + ".lock");
  WriteFile(ctx, "info.cfg", text);
}

// They stand in one of two files. The info names the one that belongs to its rows, wherever an update is killed.
constexpr const char* collectedEntriesOption = "collected_entries";

std::string DatabaseInfo::ReadCollectedEntries(RunContext& ctx) {
  const std::string_view file = OptionText(ctx, GetNode(ctx), collectedEntriesOption);
  return file.empty() ? "" : ReadWholeFile(profile.GetMainDirectory(ctx) + sstring(file));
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
  OwnedNode snapshot(ctx, NewNode(profile.GetContext(), nullptr, "config"));
  for (const char* group : {logFields, databaseFields, crossReferenceGroups}) {
    MergeNode(ctx, snapshot->GetSubnodeByPath(ctx, group, IfMissing::Create),
              profile.GetNode()->GetSubnodeByPath(ctx, group, IfMissing::Create));
  }
  WriteFile(ctx, "config", ToConfigText(ctx, snapshot.get()));
}

void DatabaseInfo::LoadConfigSnapshot(RunContext& ctx) {
  const sstring path = profile.GetMainDirectory(ctx) + "config";
  if (!FileExists(path)) return;
  OwnedNode snapshot(ctx, NewNode(profile.GetContext(), nullptr, "config"));
  ReadConfigFile(ctx, snapshot.get(), path, CfgKind::AnyName);
  ConfigNode* current = profile.GetNode();
  const bool hadChanges = current->IsModified();
  auto find = [&](ConfigNode* node, const char* group) {
    return node->GetSubnodeByPath(ctx, group, IfMissing::Create);
  };
  NoteFieldsOfNextBuild(ctx, find(current, databaseFields), find(snapshot.get(), databaseFields));
  // Log filters may name fields that are newer than the database: these stay.
  bool changes = TakeSubnodes(ctx, find(current, logFields), find(snapshot.get(), logFields));
  // The others have their places in the tables by their order.
  for (const char* group : {databaseFields, crossReferenceGroups}) {
    if (HaveSameText(ctx, find(current, group), find(snapshot.get(), group))) continue;
    find(current, group)->DeleteAllSubnodes(ctx);
    changes |= TakeSubnodes(ctx, find(current, group), find(snapshot.get(), group));
  }
  if (changes) current->MarkModified(ctx, true, true);
  if (!hadChanges) current->ClearModified(true);
}

void DatabaseInfo::NoteFieldsOfNextBuild(RunContext& ctx, ConfigNode* fields, ConfigNode* storedFields) {
  if (HaveSameText(ctx, fields, storedFields)) return;  // also when they have been replaced before
  fieldsOfNextBuild.clear();
  for (ConfigNode* field : fields->Subnodes(ctx)) {
    ConfigNode* stored = storedFields->FindSubnode(ctx, field->GetName());
    if (!stored || OptionText(ctx, stored, "type") != OptionText(ctx, field, "type"))
      fieldsOfNextBuild.append(fieldsOfNextBuild.empty() ? "" : ", ").append(field->GetName());
  }
}
