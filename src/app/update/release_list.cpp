/*
 * Turns the text of a checksum list into a ReleaseList, and compares version numbers.
 * ReadReleaseList has the text parsed into a config tree, copies version, programs and files out
 * of it and judges the paths on the way. ReadInstalledList runs the list of the installation
 * through the same steps, so both lists obey the same rules.
 */
#include "app/update/release_list.h"

#include <algorithm>
#include <filesystem>
#include <vector>

#include "base/errors.h"
#include "base/files.h"
#include "base/split_string.h"
#include "config/cfg_reader.h"
#include "config/config_node.h"
#include "config/installation.h"
#include "config/node_access.h"

namespace {

// Compares the first part of the path: "users/ann.cfg" is cut to "users" and matches,
// "templates/users.cfg" is cut to "templates" and does not.
bool IsOfUsers(std::string_view path) {
  constexpr std::string_view names[] = {
      "preferences.cfg", "schedule.cfg", "users.cfg",  "users",     "profiles",
      "Databases",       "server.crt",   "server.key", "SetupCode", "EncryptionKey",
      "auth_sessions",   "Locks",        "IPC",        "update",    "ssh_known_hosts"};
  return std::ranges::find(names, path.substr(0, path.find('/'))) != std::end(names);
}

// Its own name is the only one that a path can have, so that nothing else can be meant by it.
bool IsPathInside(const std::string& path) {
  // Normalising resolves dots inside a path: "a/../users.cfg" becomes "users.cfg", differs from
  // what was given and is refused. A leading "/" or ".." survives it and needs its own test.
  const std::filesystem::path plain = std::filesystem::path(path).lexically_normal();
  return !path.empty() && plain == path && !path.starts_with('/') && !path.starts_with("..") && path != "." &&
         !HasControlCharacter(path);
}

std::vector<int> GetNumbers(std::string_view version) {
  std::vector<int> numbers;
  for (const std::string& number : SplitString(version, ".")) numbers.push_back(atoi(number.c_str()));
  return numbers;
}

}  // namespace

ReleaseList ReadReleaseList(RunContext& ctx, std::string_view text, const std::string& sourceName) {
  const OwnedNode node(NewNode(ctx, nullptr, "checksums"));
  ParseConfigText(node.get(), text, sourceName, CfgKind::Option, TextKind::Data);
  ReleaseList list{.version = std::string(OptionText(node.get(), "version"))};
  if (ConfigNode* programs = node->FindSubnode("programs")) {
    for (ConfigNode* program : programs->Subnodes()) list.programs[program->GetName()] = program->GetText();
  }
  for (ConfigNode* file : node->GetSubnodeByPath("files", IfMissing::Raise)->Subnodes()) {
    const std::string path = GetNodeString(file, "pathname");
    // Comes before the filter, so that a path such as "users/../x" raises instead of being skipped
    // as one of the users.
    if (!IsPathInside(path)) throw Error("$lang_messages.ERROR_UPDATE_PATH", {sourceName, path});
    if (!IsOfUsers(path)) list.files[path] = GetNodeString(file, "checksum");
  }
  return list;
}

std::optional<ReleaseList> ReadInstalledList(RunContext& ctx) {
  const std::string path = GetLogAnalysisInfoDirectory() + releaseListName;
  const std::optional<std::string> text = ReadFileIfExists(path);
  if (!text) return {};
  return ReadReleaseList(ctx, *text, path);
}

bool IsLaterVersion(std::string_view version, std::string_view other) {
  // Vectors compare number by number: {8, 10} is greater than {8, 9, 1} because 10 > 9. Equal
  // versions give false.
  return GetNumbers(version) > GetNumbers(other);
}
