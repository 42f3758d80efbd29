#pragma once

#include <cstdint>
#include <string>
#include <vector>

class Profile;

struct ImportResult {
  uint64_t numRows = 0;
  bool knowsLogData = false;  // else the next update will read the whole log
};

// Makes the database of the profile from a folder that ExportDatabase has written. The old database stays in use until
// the new one is complete, and for good when the folder has a mistake or does not fit the profile.
ImportResult ImportDatabase(Profile& profile, const std::string& directory);
// The steps in which it shows its progress.
std::vector<std::string> GetImportSteps();
