/*
 * Decides whether a profile may use the main folder of its database directory, from the files in
 * it and the owner noted in its info. RequireOwnPlace reads the name that NoteOwner has written,
 * and an info that cannot be read counts as one without an owner. The version tests look only at
 * which tables exist. Apart from noting the owner, the one change on disk is made by
 * PutOldDatabaseAside, which moves a database away.
 */
#include "database/database_place.h"

#include <algorithm>
#include <optional>

#include "base/directories.h"
#include "base/errors.h"
#include "base/file_trees.h"
#include "base/files.h"
#include "config/config_node.h"
#include "config/messages.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "config/profile.h"
#include "tasks/database_outcome.h"

namespace {

constexpr const char* ownerOption = "profile";  // in info.cfg

// Earlier versions keep the entries in main_table/0/table.dat, main_table/1/table.dat and so on.
bool HasTablesOfEarlierVersion(const std::string& main) {
  return std::ranges::any_of(ListDirectoryEntries(main + "main_table"),
                             [](const DirectoryEntry& entry) { return FileExists(entry.path + "/table.dat"); });
}

bool IsDatabase(const std::string& main) {
  // Tables of either layout are enough. Without them, info.cfg counts only if it begins with the
  // expected word, so a file of that name from something else does not make the folder a database.
  if (IsDirectory(main + "Tables/main_table") || HasTablesOfEarlierVersion(main)) return true;
  const std::optional<std::string> info = ReadFileIfExists(main + "info.cfg");
  return info && info->starts_with("database_info");
}

// Empty when nobody is noted, or the file is damaged.
std::string ReadOwner(Profile& profile) {
  try {
    profile.GetDatabaseInfo().Refresh();
    return std::string(OptionText(profile.GetDatabaseInfo().GetNode(), ownerOption));
  } catch (const Error&) {
    return "";
  }
}

}  // namespace

void RequireOwnPlace(Profile& profile) {
  const std::string main = profile.GetMainDirectory();
  if (!FileExists(WithoutFinalSlash(main)) || ListDirectory(main).empty()) return;
  if (!IsDatabase(main)) throw Error("$lang_messages.ERROR_FOLDER_IS_NO_DATABASE", {main, profile.GetName()});
  const std::string owner = ReadOwner(profile);
  // If "shop" is noted and the profile is "news", this goes on to raise only while a profile
  // "shop" exists.
  if (owner.empty() || owner == profile.GetName()) return;
  if (profile.GetContext().processState.profiles->FindSubnode(owner))  // else it was renamed or deleted
    throw Error("$lang_messages.ERROR_DATABASE_OF_OTHER_PROFILE", {main, owner, profile.GetName()});
}

void ForgetDamagedInfo(Profile& profile) {
  DatabaseInfo& info = profile.GetDatabaseInfo();
  try {
    info.Refresh();
    info.GetNode();
  } catch (const Error&) {
    info.Clear();
  }
}

void NoteOwner(Profile& profile) {
  DatabaseInfo& info = profile.GetDatabaseInfo();
  // Nothing is written when the name is already there.
  if (OptionText(info.GetNode(), ownerOption) == profile.GetName()) return;
  SetNodeString(info.GetNode(), ownerOption, profile.GetName());
  info.Write();
}

bool IsOfEarlierVersion(const Profile& profile) {
  const std::string main = profile.GetMainDirectory();
  // Where tables of both layouts exist, the database counts as converted.
  return !IsDirectory(main + "Tables/main_table") && HasTablesOfEarlierVersion(main);
}

void RequireKnownVersion(const Profile& profile) {
  if (IsOfEarlierVersion(profile))
    throw Error("$lang_messages.ERROR_DATABASE_OF_EARLIER_VERSION",
                {profile.GetName(), profile.GetDatabaseDirectory()});
}

ConfigNode* CopyProfileFor(const Profile& profile, const std::string& directory) {
  ConfigNode* copy = profile.GetNode()->Clone();
  SetNodeString(copy, "database.options.server.database_directory", directory);
  return copy;
}

void PutOldDatabaseAside(const Profile& profile) {
  const std::string main = profile.GetMainDirectory();
  if (!IsDatabase(main)) return;
  const std::string directory = WithoutFinalSlash(profile.GetDatabaseDirectory());
  int number = 1;
  std::string target;
  // Takes the first free number: if "data_old_1" exists, the target is "data_old_2".
  do target = directory + "_old_" + std::to_string(number++);
  while (FileExists(target));
  // Creates the target directory but not main in it, which comes into being by the renaming. Other
  // contents of the database directory stay where they are.
  CreateParentDirectories(target + "/main");
  RenameFileRetry(main, target + "/main");
  DeleteOutcomes(profile.GetDatabaseDirectory());
  ReportWarning(profile.GetContext(), "$lang_messages.MSG_DATABASE_PUT_ASIDE", {profile.GetName(), target});
}
