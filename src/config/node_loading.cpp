// Groups of nodes that lie in files below LogAnalysisInfo, read when they are first used.

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "base/directories.h"
#include "base/errors.h"
#include "base/files.h"
#include "base/system_facts.h"
#include "config/cfg_files.h"
#include "config/config_node.h"
#include "config/config_state.h"
#include "config/installation.h"
#include "config/permissions.h"
#include "config/process_state.h"

namespace {

// Names come from URLs, too: none may lead out of its directory, or to the directory itself.
bool CanBeFileName(std::string_view name) {
  return !name.empty() && name[0] != '.' && name.find_first_of({"/\0", 2}) == name.npos;
}

}  // namespace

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
