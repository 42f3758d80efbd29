#include "config/database_info.h"

#include <algorithm>

#include "base/directories.h"
#include "base/errors.h"
#include "base/file_lock.h"
#include "base/file_replacement.h"
#include "base/files.h"
#include "base/hexadecimal.h"
#include "base/split_string.h"
#include "config/cfg_reader.h"
#include "config/cfg_writer.h"
#include "config/config_node.h"
#include "config/node_access.h"
#include "config/permissions.h"
#include "config/profile.h"
#include "engine/items/text_hash.h"

namespace {

constexpr const char* logFields = "log.fields";
constexpr const char* databaseFields = "database.fields";
constexpr const char* crossReferenceGroups = "database.cross_reference_groups";

ConfigNode* GetOrCreate(ConfigNode* profile, const char* group) {
  return profile->GetSubnodeByPath(group, IfMissing::Create);
}

bool HaveSameText(ConfigNode* one, ConfigNode* other) {
  return ToConfigText(one) == ToConfigText(other);
}

// Puts a copy of the subnode in the place of the one that has its name. False when there is no difference.
bool TakeSubnode(ConfigNode* target, ConfigNode* subnode) {
  ConfigNode* old = target->FindSubnode(subnode->GetName());
  if (old && HaveSameText(old, subnode)) return false;
  target->InsertSubnode(subnode->Clone(), old);
  if (old) target->DeleteSubnode(old);
  return true;
}

bool TakeSubnodes(ConfigNode* target, ConfigNode* source) {
  bool changes = false;
  for (ConfigNode* subnode : source->Subnodes()) changes |= TakeSubnode(target, subnode);
  return changes;
}

// In a list for people.
bool HasName(const std::string& names, std::string_view name) {
  return Contains(", " + names + ", ", ", " + std::string(name) + ", ");
}

// Adds a name, unless it is there.
void AddName(std::string& names, std::string_view name) {
  if (HasName(names, name)) return;
  names.append(names.empty() ? "" : ", ").append(name);
}

using Parts = std::initializer_list<const char*>;

bool HaveSameParts(ConfigNode* one, ConfigNode* other, Parts parts) {
  const auto getText = [](ConfigNode* node, const char* part) {
    ConfigNode* found = node->FindSubnode(part);
    return found ? ToConfigText(found) : "";
  };
  return std::ranges::all_of(parts, [&](const char* part) { return getText(one, part) == getText(other, part); });
}

// Notes the names of the subnodes that are not stored, or not with the same text of these parts. Leaves the names as
// they are when nothing differs: the stored ones may have taken their places before.
void NoteNewSubnodes(ConfigNode* current, ConfigNode* stored, Parts parts, std::string& names) {
  if (HaveSameText(current, stored)) return;
  names.clear();
  for (ConfigNode* subnode : current->Subnodes()) {
    ConfigNode* old = stored->FindSubnode(subnode->GetName());
    if (!old || !HaveSameParts(old, subnode, parts)) AddName(names, subnode->GetName());
  }
}

// With another format, numbers may have another unit; with another condition, visitors are others.
constexpr Parts kindOfField = {"type", "display_format_type", "only_with"};

// Nothing that is stored depends on what a field is called. One of another kind keeps its name with its numbers.
void TakeLabels(ConfigNode* stored, ConfigNode* current) {
  for (ConfigNode* field : stored->Subnodes()) {
    ConfigNode* now = current->FindSubnode(field->GetName());
    ConfigNode* label = now ? now->FindSubnode("label") : nullptr;
    if (label && HaveSameParts(field, now, kindOfField)) TakeSubnode(field, label);
  }
}

// Notes the fields that are derived from others in the profile, and were read from the log when the data was stored.
void NoteDerivedFields(ConfigNode* current, ConfigNode* snapshot, std::string& names) {
  ConfigNode *now = GetOrCreate(current, logFields), *then = GetOrCreate(snapshot, logFields);
  for (ConfigNode* field : GetOrCreate(current, databaseFields)->Subnodes()) {
    const std::string_view name = OptionText(field, "log_field", field->GetName());
    ConfigNode *logField = now->FindSubnode(name), *stored = then->FindSubnode(name);
    const bool isDerived = logField && logField->HasSubnode("derived_from_1");
    if (isDerived && stored && !stored->HasSubnode("derived_from_1")) AddName(names, field->GetName());
  }
}

void RenameLogField(ConfigNode* snapshot, const std::string& before, const std::string& name) {
  if (ConfigNode* field = GetOrCreate(snapshot, logFields)->FindSubnode(before)) field->SetName(name);
  const std::pair<const char*, const char*> references[] = {
      {logFields, "derived_from_1"}, {logFields, "derived_from_2"}, {databaseFields, "log_field"}};
  for (const auto& [group, option] : references) {
    for (ConfigNode* field : GetOrCreate(snapshot, group)->Subnodes()) {
      if (OptionText(field, option) == before) SetNodeString(field, option, name);
    }
  }
}

// A profile that was made anew may call log fields otherwise than the database does. With both names, updates would
// read nothing into the old one.
void FollowLogFieldNames(ConfigNode* snapshot, ConfigNode* current) {
  ConfigNode* names = GetOrCreate(current, logFields);
  for (ConfigNode* field : GetOrCreate(snapshot, databaseFields)->Subnodes()) {
    const std::string before(OptionText(field, "log_field"));
    const std::string name(
        OptionText(GetOrCreate(current, databaseFields)->FindSubnode(field->GetName()), "log_field"));
    if (!before.empty() && !names->FindSubnode(before) && names->FindSubnode(name)) {
      RenameLogField(snapshot, before, name);
    }
  }
}

// info.cfg ends with a comment, the digest of all before it. Earlier versions of the program leave it out.
constexpr std::string_view digestMark = "\n# digest ";

std::string AddDigest(const std::string& text) {
  constexpr HashSeeds seeds = {0x9B05'688C'2B3E'6C1F, 0x1F83'D9AB'FB41'BD6B};
  const uint64_t digest = HashText64(text, std::array<HashSeeds, 1>{seeds})[0];
  return text + std::string(digestMark) + std::to_string(digest) + "\n";
}

bool IsAsWritten(const std::string& text) {
  const size_t end = text.rfind(digestMark);
  return end == text.npos || AddDigest(text.substr(0, end)) == text;
}

// A power failure can leave nothing of it, or zeros in it, and the disk can change any byte.
void ReadDatabaseFile(ConfigNode* node, const Profile& profile, const char* name, CfgKind kind) {
  const sstring path = profile.GetMainDirectory() + name;
  const std::string text = ReadWholeFile(path);
  try {
    if (!text.empty() && !Contains(text, '\0') && IsAsWritten(text)) return ParseConfigText(node, text, path, kind);
  } catch (const Error&) {
  }
  throw Error("$lang_messages.ERROR_DATABASE_FILE_DAMAGED", {path, profile.GetName()});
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

DatabaseInfo::DatabaseInfo(const Profile& profile) : profile(profile) {}

DatabaseInfo::~DatabaseInfo() = default;

ConfigNode* DatabaseInfo::GetNode() {
  if (!node) Read();
  return node->get();
}

// With thousands of log files the file is large, and a page asks for it several times.
void DatabaseInfo::Refresh() {
  if (node && (node->get()->IsModified() || fileIdentity != GetFileIdentity({profile.GetMainDirectory() + "info.cfg"})))
    node.reset();
}

void DatabaseInfo::Clear() {
  fileIdentity.clear();
  node = std::make_unique<OwnedNode>(NewNode(profile.GetContext(), nullptr, "database_info"));
  AddSubnode(node->get(), "processed_filenames");
}

void DatabaseInfo::Read() {
  Clear();
  sstring path = profile.GetMainDirectory() + "info.cfg";
  if (!FileExists(path)) return;
  const std::string identity = GetFileIdentity({path});
  try {
    ReadDatabaseFile(node->get(), profile, "info.cfg", CfgKind::Text);
  } catch (...) {
    node.reset();  // the file is tried again, and never written over
    throw;
  }

  // Older files have the names of all processed files in one text.
  ConfigNode* processed = node->get()->FindSubnode("processed_filenames");
  std::vector<sstring> names = SplitString(processed->GetText(), "|!|");
  processed->SetStringValue("");
  for (const sstring& name : names) {
    if (!name.empty()) SetNodeBool(processed, GetProcessedFileKey(name), true);
  }
  node->get()->ClearModified();
  fileIdentity = identity;
}

void DatabaseInfo::WriteFile(const char* name, std::string_view text) {
  const sstring path = profile.GetMainDirectory() + name;
  CreateParentDirectories(path);
  FileReplacement file(path, PermissionsOption(profile.GetContext(), "security.database_file_permissions", 0644));
  file.Write(text);
  file.Finish();
}

void DatabaseInfo::Write() {
  const std::string text = AddDigest(ToConfigText(GetNode()));
  sstring path = profile.GetMainDirectory() + "info.cfg";
  CreateParentDirectories(path);
  FileLock lock(path + ".lock");
  WriteFile("info.cfg", text);
}

// They stand in one of two files. The info names the one that belongs to its rows, wherever an update is killed.
constexpr const char* collectedEntriesOption = "collected_entries";

std::string DatabaseInfo::ReadCollectedEntries() {
  const std::string_view file = OptionText(GetNode(), collectedEntriesOption);
  return file.empty() ? "" : ReadWholeFile(profile.GetMainDirectory() + sstring(file));
}

void DatabaseInfo::SaveCollectedEntries(std::string_view entries) {
  const std::string_view before = OptionText(GetNode(), collectedEntriesOption);
  if (entries.empty() && before.empty()) return;
  std::string name;
  if (!entries.empty()) {
    name = before == "collected_entries_1" ? "collected_entries_2" : "collected_entries_1";
    WriteFile(name.c_str(), entries);
  }
  SetNodeString(GetNode(), collectedEntriesOption, name);
}

void DatabaseInfo::WriteConfigSnapshot() {
  OwnedNode snapshot(NewNode(profile.GetContext(), nullptr, "config"));
  for (const char* group : {logFields, databaseFields, crossReferenceGroups}) {
    MergeNode(snapshot->GetSubnodeByPath(group, IfMissing::Create),
              profile.GetNode()->GetSubnodeByPath(group, IfMissing::Create));
  }
  WriteFile("config", ToConfigText(snapshot.get()));
}

bool DatabaseInfo::LacksFieldOfProfile(std::string_view name) const {
  return HasName(fieldsOfNextBuild, name) && !profile.GetNode()->GetSubnodeByPath(databaseFields)->FindSubnode(name);
}

void DatabaseInfo::LoadConfigSnapshot() {
  if (!FileExists(profile.GetMainDirectory() + "config")) return;
  OwnedNode snapshot(NewNode(profile.GetContext(), nullptr, "config"));
  ReadDatabaseFile(snapshot.get(), profile, "config", CfgKind::AnyName);
  ConfigNode* current = profile.GetNode();
  const bool hadChanges = current->IsModified();
  auto noteNew = [&](const char* group, Parts parts, std::string& names) {
    NoteNewSubnodes(GetOrCreate(current, group), GetOrCreate(snapshot.get(), group), parts, names);
  };
  FollowLogFieldNames(snapshot.get(), current);
  TakeLabels(GetOrCreate(snapshot.get(), databaseFields), GetOrCreate(current, databaseFields));
  noteNew(databaseFields, kindOfField, fieldsOfNextBuild);
  GetProfile(current).GetLogFields();  // which says what is derived
  NoteDerivedFields(current, snapshot.get(), fieldsOfNextBuild);
  noteNew(crossReferenceGroups, {"fields"}, groupsOfNextBuild);
  // Log filters may name fields that are newer than the database: these stay.
  bool changes = TakeSubnodes(GetOrCreate(current, logFields), GetOrCreate(snapshot.get(), logFields));
  // The others have their places in the tables by their order.
  for (const char* group : {databaseFields, crossReferenceGroups}) {
    if (HaveSameText(GetOrCreate(current, group), GetOrCreate(snapshot.get(), group))) continue;
    GetOrCreate(current, group)->DeleteAllSubnodes();
    changes |= TakeSubnodes(GetOrCreate(current, group), GetOrCreate(snapshot.get(), group));
  }
  if (changes) current->MarkModified(true, true);
  if (!hadChanges) current->ClearModified(true);
}
