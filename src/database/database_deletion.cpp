#include "database/database_deletion.h"

#include "base/directories.h"
#include "base/errors.h"
#include "base/file_trees.h"
#include "base/files.h"
#include "config/config_node.h"
#include "config/hooks.h"
#include "config/messages.h"
#include "config/profile.h"
#include "database/database_place.h"
#include "database/directory_beside.h"
#include "database/server/server_tables.h"
#include "net/sql/sql_connection.h"
#include "tasks/database_outcome.h"
#include "tasks/database_writing.h"
#include "tasks/jobs.h"

namespace {

void DeleteDatabase(Profile& profile) {
  RequireOwnPlace(profile);
  ForgetDamagedInfo(profile);
  DropServerTables(profile);
  const std::string main = profile.GetMainDirectory();
  DirectoryBeside::RemoveAbandoned(main);
  MoveToDeleteMe(main);
  DeleteOutcomes(profile.GetDatabaseDirectory());
  profile.GetDatabaseInfo().Clear();
}

// For a profile that is about to be deleted.
void DeleteDatabaseOfProfile(ConfigNode* node) {
  Profile& profile = GetProfile(node);
  const std::string directory = profile.GetDatabaseDirectory();
  if (!IsDirectory(directory)) return;
  try {
    RequireOwnPlace(profile);
  } catch (const Error&) {
    return;  // what is there belongs to others, and stays
  }
  try {
    DeleteDatabase(profile);
  } catch (const ConnectionLost& error) {
    throw Error("$lang_messages.ERROR_DELETING_SERVER_TABLES",
                {profile.GetName(), GetErrorText(node->GetContext(), error)});
  }
  DeleteFileRetry(directory + "derived_tables_lock");
  DeleteDirectory(directory, false);  // unless there is something else in it
}

const bool hooksRegistered = [] {
  hooks.deleteProfile = [](ConfigNode* node, const std::function<void()>& deleteFiles) {
    ReadSchedule(node->GetContext());  // a mistake there comes to light while all is whole
    {
      const DatabaseWriting lock(GetProfile(node));  // an update that waits for it finds no profile
      DeleteDatabaseOfProfile(node);
      deleteFiles();
    }
    TakeProfileFromJobs(node->GetContext(), node->GetName());
  };
  return true;
}();

}  // namespace

void DeleteProfileDatabase(Profile& profile) {
  const DatabaseWriting lock(profile);
  DeleteDatabase(profile);
}
