#include "config/node_files.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <string_view>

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
#include "config/hooks.h"
#include "config/installation.h"
#include "config/node_access.h"
#include "config/permissions.h"
#include "config/process_state.h"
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
std::string GetTextForFile(RunContext& ctx, ConfigNode* node, const std::string& path) {
  const RunOptions& runOptions = node->GetContext().State<ConfigState>().runOptions;
  const std::string old = ReadFileIfExists(path).value_or("");
  const CfgComments comments(old);
  CfgTextOptions options{.comments = &comments};
  if (!runOptions.IsEmpty()) options.runOptions = &runOptions;
  return ToConfigText(ctx, node, options);
}

void SaveProfile(RunContext& ctx, ConfigNode* profile) {
  const sstring path = profile->GetFilePath(ctx);  // refuses a name that leads elsewhere
  const sstring& installation = GetLogAnalysisInfoDirectory();
  // A profile that was marked without being used is read now: who holds its lock cannot read it.
  profile->GetSubnodeCount(ctx);
  CreateDirectoryPath(installation + "Locks");
  CreateDirectoryPath(installation + "profiles", true,
                      PermissionsOption(profile->GetContext(), "security.profiles_directory_permissions"));
  FileLock lock(installation + "Locks/profile_" + profile->GetName() + ".lock");
  WriteConfigFile(ctx, profile, path);
}

void ClearIfValueIs(RunContext& ctx, ConfigNode* group, const char* name, std::string_view value) {
  ConfigNode* node = group ? group->FindSubnode(ctx, name) : nullptr;
  if (node && node->GetText(ctx) == value) node->SetStringValue(ctx, "");
}

}  // namespace

void ReadConfigFile(RunContext& ctx, ConfigNode* node, const sstring& name, CfgKind kind) {
  if (name.empty()) return;
  sstring path = FindConfigFile(name);
  if (IsDirectory(path)) throw Error("$lang_messages.ERROR_CONFIG_FILE_IS_DIRECTORY", {path});
  if (!FileExists(path)) {
    throw Error("$lang_messages.ERROR_CONFIG_FILE_DOES_NOT_EXIST", {name});
  }
  const std::string file = ReadWholeFile(path);
  const std::string_view text = WithoutByteOrderMark(file);
  if (TrimLeadingWhitespace(text).empty()) throw Error("$lang_messages.ERROR_CONFIG_FILE_IS_EMPTY", {path});
  ParseConfigText(ctx, node, text, path, kind);
}

void WriteConfigFile(RunContext& ctx, ConfigNode* node, const sstring& path) {
  if (path.ends_with(' ')) throw Error("$lang_messages.ERROR_CONFIG_NAME_ENDS_IN_SPACE");
  const std::string text = GetTextForFile(ctx, node, path);
  FileReplacement file(path, PermissionsOption(node->GetContext(), "security.profile_permissions", 0644));
  file.Write(text);
  file.Finish();
}

// --- Groups of nodes that lie in files below LogAnalysisInfo, read when they are first used

// LogAnalysisInfo/a/b for the node a.b.
sstring ConfigNode::GetPathWithoutEnding(RunContext&) const {
  std::string path;
  for (const ConfigNode* node = this; node && node != Tree().root; node = node->parent) {
    if (!CanBeFileName(*node->name)) throw Error("$lang_messages.ERROR_NOT_A_FILE_NAME", {node->name->text()});
    if (!path.empty()) path.insert(0, "/");
    path.insert(0, *node->name);
  }
  return GetLogAnalysisInfoDirectory() + path;
}

sstring ConfigNode::GetValueFilePath(RunContext& ctx) {
  return GetPathWithoutEnding(ctx) + ".cfv";
}

sstring ConfigNode::GetFilePath(RunContext& ctx) {
  return GetPathWithoutEnding(ctx) + ".cfg";
}

void ConfigNode::Load(RunContext& ctx) {
  loaded = true;  // first, since the reader puts its nodes in here
  if (file == NodeFile::None) return;
  try {
    sstring path = GetPathWithoutEnding(ctx);
    if (file == NodeFile::Directory) {
      ListFiles(ctx, path);
    } else if (file == NodeFile::ValueFile) {
      SetStringValue(ctx, ReadWholeFile(path + ".cfv"), TextKind::Template);
    } else if (file == NodeFile::NodeFile) {
      ReadConfigFile(ctx, this, path + ".cfg");
      if (FileExists(path + ".cfga")) ReadConfigFile(ctx, this, path + ".cfga");
    }
  } catch (...) {
    // Half a group must not be taken for the whole one, and least of all be saved in its place.
    Unload(ctx);
    SetType(NodeType::String);
    throw;
  }
}

void ConfigNode::Unload(RunContext& ctx) {
  DeleteAllSubnodes(ctx);
  loaded = false;
}

// Makes a subnode for each file and folder of a directory; they are read when they are used.
void ConfigNode::ListFiles(RunContext& ctx, const sstring& path) {
  std::vector<sstring> entries = ListDirectory(path);
  if (entries.empty() && access(path.c_str(), R_OK | X_OK) != 0)
    throw PlainError("Error reading contents of directory " + std::string(path.c_str()) + ": " +
                     SystemErrorText(errno).c_str());
  for (const sstring& entry : entries) {
    std::string_view fileName = entry;
    if (!CanBeFileName(fileName) || strcasecmp(entry.c_str(), "CVS") == 0) continue;
    if (fileName.ends_with(".cfv")) {
      AddFile(ctx, fileName.substr(0, fileName.size() - 4), NodeFile::ValueFile);
    } else if (fileName.ends_with(".cfg")) {
      AddFile(ctx, fileName.substr(0, fileName.size() - 4), NodeFile::NodeFile);
    } else if (IsDirectory(path + "/" + entry)) {
      AddFile(ctx, fileName, NodeFile::Directory);
    }
  }
}

// A folder takes precedence over a value file, and that over a file with subnodes.
ConfigNode* ConfigNode::AddFile(RunContext& ctx, std::string_view subnodeName, NodeFile kind) {
  ConfigNode* node = FindSubnode(ctx, subnodeName);
  if (!node) {
    node = AddSubnode(ctx, this, subnodeName);
    node->file = kind;
  }
  node->file = std::min(node->file, kind);
  node->loaded = false;
  return node;
}

// The subnode of a directory that was not there when its files were listed, or of the root, whose files are not.
ConfigNode* ConfigNode::LoadSubnode(RunContext& ctx, std::string_view subnodeName) {
  if (!CanBeFileName(subnodeName)) return nullptr;
  sstring path = GetPathWithoutEnding(ctx);
  if (this != Tree().root) path += '/';
  path += sstring(subnodeName);
  if (IsDirectory(path)) return AddFile(ctx, subnodeName, NodeFile::Directory);
  if (FileExists(path + ".cfv")) return AddFile(ctx, subnodeName, NodeFile::ValueFile);
  if (FileExists(path + ".cfg")) {
    // Others may use the program without seeing the passwords in the preferences.
    const bool isHidden = this == Tree().root && access((path + ".cfg").c_str(), R_OK) != 0;
    ConfigNode* original = isHidden ? RestoreFromDefault(ctx, subnodeName) : nullptr;
    return original ? original : AddFile(ctx, subnodeName, NodeFile::NodeFile);
  }
  return this == Tree().root ? RestoreFromDefault(ctx, subnodeName) : nullptr;
}

// The files that users change ship a second time in the folder "default". Somebody who may not write into the
// installation reads them there.
ConfigNode* ConfigNode::RestoreFromDefault(RunContext& ctx, std::string_view subnodeName) {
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
    return AddFile(ctx, subnodeName, NodeFile::NodeFile);
  }
  ConfigNode* node = AddSubnode(ctx, this, subnodeName);
  ReadConfigFile(ctx, node, original);
  return node;
}

// --- Writing back what was changed in the tree

void ConfigNode::SaveToFile(RunContext& ctx) {
  if (file == NodeFile::ValueFile && GetSubnodeCount(ctx) == 0) {
    // Its file takes precedence over one with subnodes.
    const bool isData = GetTextKind(ctx) == TextKind::Data;
    WriteStringToFile(isData ? EscapeBracesAndDollar(GetText(ctx)) : GetText(ctx), GetValueFilePath(ctx));
    return;
  }
  sstring path = GetFilePath(ctx);
  std::string text = GetTextForFile(ctx, this, path) + "\n";
  CreateParentDirectories(path);
  WriteStringToFile(text, path);
}

void SaveModifiedNodes(RunContext& ctx) {
  ProcessState& state = ctx.processState;
  if (state.preferences->IsModified()) state.preferences->SaveToFile(ctx);
  if (state.schedule->IsModified()) {
    std::vector<ConfigNode*> entries = state.schedule->Subnodes(ctx);
    for (ConfigNode* entry : entries) {
      ConfigNode* mark = entry->FindSubnode(ctx, "delete_this_node_before_saving");
      if (mark && mark->GetBoolValue(ctx)) state.schedule->DeleteSubnode(ctx, entry);
    }
    state.schedule->SaveToFile(ctx);
  }
  if (state.profiles->IsModified()) {
    for (ConfigNode* profile : state.profiles->Subnodes(ctx)) {
      if (profile->IsModified()) SaveProfile(ctx, profile);
    }
  }
  state.root->ClearModified(true);
}

void DeleteProfileFile(RunContext& ctx, ConfigNode* profile) {
  ProcessState& state = profile->GetContext().processState;
  const char* name = profile->GetName();
  sstring file = profile->GetFilePath(ctx);  // refuses a name that leads elsewhere
  if (state.profile == profile) state.profile = nullptr;
  ClearIfValueIs(ctx, state.internal, "profile_name", name);
  ClearIfValueIs(ctx, state.internal, "config", name);
  ClearIfValueIs(ctx, state.commandLine, "profile", name);
  DeleteFileRetry(file);
}
