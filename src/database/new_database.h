#pragma once

#include <memory>

#include "config/config_node.h"
#include "config/profile.h"
#include "database/directory_beside.h"

class SQLDatabase;

// A database that is made beside the one that a profile has. It takes the place of that one when it is complete:
// whatever ends the work on it, there is always one to read. It is made on this machine, also for a profile that names
// a server for its log entries; UpdateServerTables sends them when it is in place.
class NewDatabase {
 public:
  // Raises when the profile cannot have a database there, or on the server that it names.
  explicit NewDatabase(Profile& profile);
  ~NewDatabase();

  // Without rows at first. Its profile is a copy, which leads to the new place.
  SQLDatabase& Get() { return *database; }
  // Makes what reports need beside the main table. Then the new one is in place, and Get must not be called any more;
  // the old one is deleted at the end of this object.
  void PutInPlace();

 private:
  Profile& profile;
  DirectoryBeside directory;
  const OwnedNode node;
  Profile newProfile;
  std::unique_ptr<SQLDatabase> database;  // null when it is in place
};
