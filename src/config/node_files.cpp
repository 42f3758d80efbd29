#include "config/node_files.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <string_view>

#include "base/cfg_tokenizer.h"
#include "base/directories.h"
#include "base/errors.h"
#include "base/file_lock.h"
#include "base/file_replacement.h"
#include "base/file_trees.h"
#include "base/files.h"
#include "base/system_facts.h"
#include "config/cfg_comments.h"
#include "config/cfg_writer.h"
#include "config/config_node.h"
#include "config/config_state.h"
#include "config/format_rules.h"
#include "config/hooks.h"
#include "config/installation.h"
#include "config/node_access.h"
#include "config/permissions.h"
#include "config/process_state.h"
#include "config/rights.h"
#include "config/web_text.h"

namespace {

sstring FindConfigFile(const sstring& name) {
  if (Contains(name, '/')) return name;
  for (const char* folder : {"profiles/", "Bookmarks/"}) {
    sstring path = GetLogAnalysisInfoDirectory() + folder + name;
    if (FileExists(path)) return path;
    if (FileExists(path + ".cfg")) return path + ".cfg";
  }
  return name;
}

std::string_view WithoutByteOrderMark(std::string_view text) {
  if (text.starts_with("\xEF\xBB\xBF")) text.remove_prefix(3);
  return text;
}

// Names come from URLs, too: none may lead out of its directory, or to the directory itself.
bool CanBeFileName(std::string_view name) {
  return !name.empty() && name[0] != '.' && name.find_first_of({"/\0", 2}) == name.npos;
}

// With the comments of the old file, and without the options that were given for this run.
std::string GetTextForFile(ConfigNode* node, const std::string& path) {
  const RunOptions& runOptions = node->GetContext().State<ConfigState>().runOptions;
  const std::string old = ReadFileIfExists(path).value_or("");
  const CfgComments comments(old);
  CfgTextOptions options{.comments = &comments};
  if (!runOptions.IsEmpty()) options.runOptions = &runOptions;
  return ToConfigText(node, options);
}

void SaveProfile(ConfigNode* profile) {
  const sstring path = profile->GetFilePath();  // refuses a name that leads elsewhere
  const sstring& installation = GetLogAnalysisInfoDirectory();
  // A profile that was marked without being used is read now: who holds its lock cannot read it.
  profile->GetSubnodeCount();
  CreateDirectoryPath(installation + "Locks");
  CreateDirectoryPath(installation + "profiles", true,
                      PermissionsOption(profile->GetContext(), "security.profiles_directory_permissions"));
  FileLock lock(installation + "Locks/profile_" + profile->GetName() + ".lock");
  WriteConfigFile(profile, path);
}

void ClearIfValueIs(ConfigNode* group, const char* name, std::string_view value) {
  ConfigNode* node = group ? group->FindSubnode(name) : nullptr;
  if (node && node->GetText() == value) node->SetStringValue("");
}

}  // namespace

void ReadConfigFile(ConfigNode* node, const sstring& name, CfgKind kind) {
  if (name.empty()) return;
  sstring path = FindConfigFile(name);
  if (IsDirectory(path)) throw Error("$lang_messages.ERROR_CONFIG_FILE_IS_DIRECTORY", {path});
  if (!FileExists(path)) {
    throw Error("$lang_messages.ERROR_CONFIG_FILE_DOES_NOT_EXIST", {name});
  }
  const std::string file = ReadWholeFile(path);
  const std::string_view text = WithoutByteOrderMark(file);
  if (TrimLeadingWhitespace(text).empty()) throw Error("$lang_messages.ERROR_CONFIG_FILE_IS_EMPTY", {path});
  ParseConfigText(node, text, path, kind);
}

// The files of the installation may lie elsewhere, behind links that its administrator has made.
static void WriteOwnFile(std::string_view text, const sstring& path, unsigned mode = FileReplacement::defaultMode) {
  FileReplacement file(path, mode, FileReplacement::Links::Follow);
  file.Write(text);
  file.Finish();
}

void WriteConfigFile(ConfigNode* node, const sstring& path) {
  if (path.ends_with(' ')) throw Error("$lang_messages.ERROR_CONFIG_NAME_ENDS_IN_SPACE");
  WriteOwnFile(GetTextForFile(node, path), path,
               PermissionsOption(node->GetContext(), "security.profile_permissions", 0644));
}

// --- Groups of nodes that lie in files below LogAnalysisInfo, read when they are first used

// LogAnalysisInfo/a/b for the node a.b.
sstring ConfigNode::GetPathWithoutEnding() const {
  std::string path;
  for (const ConfigNode* node = this; node && node != Tree().root; node = node->parent) {
    if (!CanBeFileName(*node->name)) throw Error("$lang_messages.ERROR_NOT_A_FILE_NAME", {node->name->text()});
    if (!path.empty()) path.insert(0, "/");
    path.insert(0, *node->name);
  }
  return GetLogAnalysisInfoDirectory() + path;
}

size_t FindFirstLine(ConfigNode* node) {
  std::vector<std::string> way;  // the names from the node that has a file
  ConfigNode* owner = node;
  for (; owner && !owner->IsFromFile(); owner = owner->GetParent()) way.insert(way.begin(), owner->GetName());
  if (!owner || owner == node || owner->GetParent() == node->GetContext().processState.profiles) return 1;
  way.insert(way.begin(), owner->GetName());
  const std::string path = owner->GetFilePath();
  const std::string text = ReadFileIfExists(path).value_or("");
  CfgTokenizer words(text, path);
  std::vector<std::string> groups;
  while (words.Next()) {
    if (words.Is("}") && !groups.empty()) {
      groups.pop_back();
      continue;
    }
    groups.emplace_back(words.Token());
    if (!words.Next() || !words.Is("=")) break;
    const size_t line = words.Line();
    if (!words.Next()) break;
    if (words.Is("{")) continue;
    if (groups == way) return line;
    groups.pop_back();
  }
  return 1;
}

sstring ConfigNode::GetValueFilePath() {
  return GetPathWithoutEnding() + ".cfv";
}

sstring ConfigNode::GetFilePath() {
  return GetPathWithoutEnding() + ".cfg";
}

void ConfigNode::Load() {
  loaded = true;  // first, since the reader puts its nodes in here
  if (file == NodeFile::None) return;
  try {
    sstring path = GetPathWithoutEnding();
    if (file == NodeFile::Directory) {
      ListFiles(path);
    } else if (file == NodeFile::ValueFile) {
      SetStringValue(ReadWholeFile(path + ".cfv"), TextKind::Template);
    } else if (file == NodeFile::NodeFile) {
      ReadConfigFile(this, path + ".cfg");
      if (FileExists(path + ".cfga")) ReadConfigFile(this, path + ".cfga");
      if (parent && parent->GetFullName() == "log_formats") InsertFormatRules(this);
    }
  } catch (...) {
    // Half a group must not be taken for the whole one, and least of all be saved in its place.
    Unload();
    SetType(NodeType::String);
    throw;
  }
}

void ConfigNode::Unload() {
  DeleteAllSubnodes();
  loaded = false;
}

// Makes a subnode for each file and folder of a directory; they are read when they are used.
void ConfigNode::ListFiles(const sstring& path) {
  std::vector<sstring> entries = ListDirectory(path);
  if (entries.empty() && access(path.c_str(), R_OK | X_OK) != 0)
    throw PlainError("Error reading contents of directory " + std::string(path.c_str()) + ": " +
                     SystemErrorText(errno).c_str());
  for (const sstring& entry : entries) {
    std::string_view fileName = entry;
    if (!CanBeFileName(fileName) || strcasecmp(entry.c_str(), "CVS") == 0) continue;
    if (fileName.ends_with(".cfv")) {
      AddFile(fileName.substr(0, fileName.size() - 4), NodeFile::ValueFile);
    } else if (fileName.ends_with(".cfg")) {
      AddFile(fileName.substr(0, fileName.size() - 4), NodeFile::NodeFile);
    } else if (IsDirectory(path + "/" + entry)) {
      AddFile(fileName, NodeFile::Directory);
    }
  }
}

// A folder takes precedence over a value file, and that over a file with subnodes.
ConfigNode* ConfigNode::AddFile(std::string_view subnodeName, NodeFile kind) {
  ConfigNode* node = FindSubnode(subnodeName);
  if (!node) {
    node = AddSubnode(this, subnodeName);
    node->file = kind;
  }
  node->file = std::min(node->file, kind);
  node->loaded = false;
  return node;
}

// The subnode of a directory that was not there when its files were listed, or of the root, whose files are not.
ConfigNode* ConfigNode::LoadSubnode(std::string_view subnodeName) {
  if (!CanBeFileName(subnodeName)) return nullptr;
  sstring path = GetPathWithoutEnding();
  if (this != Tree().root) path += '/';
  path += sstring(subnodeName);
  if (IsDirectory(path)) return AddFile(subnodeName, NodeFile::Directory);
  if (FileExists(path + ".cfv")) return AddFile(subnodeName, NodeFile::ValueFile);
  if (FileExists(path + ".cfg")) {
    // Others may use the program without seeing the passwords in the preferences.
    const bool isHidden = this == Tree().root && access((path + ".cfg").c_str(), R_OK) != 0;
    ConfigNode* original = isHidden ? RestoreFromDefault(subnodeName) : nullptr;
    return original ? original : AddFile(subnodeName, NodeFile::NodeFile);
  }
  return this == Tree().root ? RestoreFromDefault(subnodeName) : nullptr;
}

// The files that users change ship a second time in the folder "default". Somebody who may not write into the
// installation reads them there.
ConfigNode* ConfigNode::RestoreFromDefault(std::string_view subnodeName) {
  constexpr std::string_view restored[] = {"default_profile", "preferences", "schedule", "spiders"};
  if (std::ranges::find(restored, subnodeName) == std::end(restored)) return nullptr;
  sstring fileName = sstring(subnodeName) + ".cfg";
  sstring original = GetLogAnalysisInfoDirectory() + "default/" + fileName;
  if (!FileExists(original)) return nullptr;
  const bool isMissing = !FileExists(GetLogAnalysisInfoDirectory() + fileName);
  if (isMissing && access(GetLogAnalysisInfoDirectory().c_str(), W_OK) == 0) {
    const sstring copy = GetLogAnalysisInfoDirectory() + fileName;
    CopyFile(original, copy);
    if (subnodeName == "default_profile")
      chmod(copy.c_str(), PermissionsOption(GetContext(), "security.default_profile_permissions", 0640));
    return AddFile(subnodeName, NodeFile::NodeFile);
  }
  ConfigNode* node = AddSubnode(this, subnodeName);
  ReadConfigFile(node, original);
  return node;
}

// --- Writing back what was changed in the tree

void ConfigNode::SaveToFile() {
  if (file == NodeFile::ValueFile && GetSubnodeCount() == 0) {
    // Its file takes precedence over one with subnodes.
    const bool isData = GetTextKind() == TextKind::Data;
    WriteOwnFile(isData ? EscapeBracesAndDollar(GetText()) : GetText(), GetValueFilePath());
    return;
  }
  sstring path = GetFilePath();
  std::string text = GetTextForFile(this, path) + "\n";
  CreateParentDirectories(path);
  WriteOwnFile(text, path);
}

void SaveModifiedGroups(ConfigNode* node) {
  constexpr std::string_view kept[] = {"language", "internal", "webvars", "command_line", "profiles", "volatile"};
  for (ConfigNode* group : node->Subnodes()) {
    const bool isKept = std::ranges::find(kept, group->GetFullName()) != std::end(kept);
    if (group->IsModified() && !isKept) group->SaveToFile();
  }
}

void SaveModifiedNodes(RunContext& ctx) {
  ProcessState& state = ctx.processState;
  if (state.preferences->IsModified()) state.preferences->SaveToFile();
  if (state.schedule->IsModified()) {
    std::vector<ConfigNode*> entries = state.schedule->Subnodes();
    for (ConfigNode* entry : entries) {
      ConfigNode* mark = entry->FindSubnode("delete_this_node_before_saving");
      if (mark && mark->GetBoolValue()) state.schedule->DeleteSubnode(entry);
    }
    state.schedule->SaveToFile();
  }
  if (state.profiles->IsModified()) {
    for (ConfigNode* profile : state.profiles->Subnodes()) {
      if (profile->IsModified()) SaveProfile(profile);
    }
  }
  state.root->ClearModified(true);
}

sstring GetFormerFile(ConfigNode* profile) {
  return profile->GetFilePath() + ".old";
}

void DeleteProfile(ConfigNode* profile) {
  ProcessState& state = profile->GetContext().processState;
  const char* name = profile->GetName();
  const sstring file = profile->GetFilePath();  // refuses a name that leads elsewhere
  const auto deleteFiles = [&] {
    DeleteFileRetry(file);
    unlink(GetFormerFile(profile).c_str());
  };
  hooks.deleteProfile ? hooks.deleteProfile(profile, deleteFiles) : deleteFiles();
  if (state.profile == profile) state.profile = nullptr;
  ClearIfValueIs(state.internal, "profile_name", name);
  ClearIfValueIs(state.internal, "config", name);
  ClearIfValueIs(state.commandLine, "profile", name);
  DeleteDirectoryTree(GetTalkbackDirectory(name));
  TakeProfileFromUsers(profile->GetContext(), name);
  state.profiles->DeleteSubnode(profile);
}
