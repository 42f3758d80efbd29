#pragma once

#include <memory>
#include <string>

#include "loading/database_loader.h"

// What a merged profile has fetched from its subprofiles.
struct FetchedEntries {
  std::unique_ptr<DatabaseLoader> loader;  // has them; the caller finishes it unless there are none
  uint64_t count = 0;
  bool isNewCopy = false;  // all entries were fetched, for a new database
  std::string missing;     // what could not be fetched, and why; "" when nothing is missing
  std::string deleted;     // the subprofiles whose entries a new copy has no more
};

// Fetches what is new, or everything: with ReadMode::All, and when entries that are here have been removed there. A new
// copy needs all subprofiles, and raises when it does not get them. Otherwise those that fail are passed over.
FetchedEntries FetchEntries(Profile& merged, ReadMode mode);
