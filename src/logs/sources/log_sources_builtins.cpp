// What scripts ask about log sources.

#include <algorithm>

#include "base/errors.h"
#include "config/config_node.h"
#include "config/node_access.h"
#include "config/profile.h"
#include "logs/sources/log_source.h"
#include "logs/sources/rotated_files.h"
#include "net/remote_file_client.h"
#include "net/server_address.h"
#include "script/interp/builtin.h"

// Fills the second node with one subnode for each path, named "0", "1" and so on in the order in
// which the files would be read.
static Value GetFilesMatchingLogSource(Call& call) {
  RunContext& ctx = call.ctx;
  ConfigNode* source = call.Node(0);
  ConfigNode* result = call.NodeToFill(1);
  result->SetStringValue("");
  auto sources = CreateLogSourcesFromNode(FindCurrentProfile(ctx), source, ReadMode::All);
  // Only looks for the files. Open may raise when one is missing, whereas here a script just gets
  // a shorter list.
  sources->ScanForMatches();
  unsigned number = 0;
  for (const sstring& path : sources->GetFileList()) {
    result->GetSubnodeByPath(std::to_string(number++), IfMissing::Create)->SetStringValue(path);
  }
  return {};
}

// The folder that an "ftp" or "sftp" source names, or in which its files lie, to choose among them.
static Value GetLogSourceDirectoryContents(Call& call) {
  ConfigNode* source = call.Node(0);
  ConfigNode* result = call.NodeToFill(1);
  const std::string type = GetNodeString(source, "type");
  if (type != "ftp" && type != "sftp") {
    throw PlainError("Unsupported type '" + type + "' in get_log_source_directory_contents()");
  }
  const auto client = CreateRemoteFileClient(source);
  std::string path = client->address.pathname;
  const auto named = client->Locate(path);
  if (!named || !named->isDirectory) {
    // What is named is no folder, so the last part is cut off: "/logs/access.log" becomes
    // "/logs/". Without a slash, rfind gives npos, adding 1 makes it 0, and the path becomes
    // empty.
    path = client->address.pathname.substr(0, client->address.pathname.rfind('/') + 1);
    client->Locate(path);
  }
  // The full paths below are made by appending the name, so exactly one slash must stand between.
  if (!path.ends_with('/')) path += '/';
  std::vector<RemoteFile> files = client->ListDirectory(path);
  // The numbers of the subnodes follow this order, and thus do not depend on how the server lists
  // its files.
  std::ranges::sort(files, {}, &RemoteFile::name);
  result->SetStringValue("");
  unsigned number = 0;
  for (const RemoteFile& file : files) {
    ConfigNode* entry = result->GetSubnodeByPath(std::to_string(number++), IfMissing::Create);
    entry->SetStringValue("");
    SetNodeString(entry, "label", file.name);
    SetNodeString(entry, "pathname", path + file.name);
    SetNodeBool(entry, "is_directory", file.isDirectory);
    SetNodeString(entry, "type", file.isDirectory ? "directory" : "file");
    SetNodeInt(entry, "file_size", static_cast<int64_t>(file.size));
  }
  return {};
}

// find_pattern_of_log('/var/log/access.log'): see FindPatternOfLog.
static Value FindPattern(Call& call) {
  return FindPatternOfLog(std::string(call.Text(0)));
}

// take_login_from_address('volatile.new_profile.log_source.0'): see TakeLoginFromAddress.
static Value TakeLogin(Call& call) {
  TakeLoginFromAddress(call.Node(0));
  return {};
}

// Scripts call the functions by these names, so a changed name breaks the scripts that use it.
static const BuiltinFamily logSourcesBuiltins{
    {"get_files_matching_log_source", GetFilesMatchingLogSource},
    {"get_log_source_directory_contents", GetLogSourceDirectoryContents},
    {"find_pattern_of_log", FindPattern},
    {"take_login_from_address", TakeLogin},
};
