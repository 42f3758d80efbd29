#pragma once

#include <cstdint>
#include <string>

class Profile;

struct OlderExportResult {
  uint64_t numMissingItems = 0;  // which entries name: they got texts such as "item#57"
  bool knowsLogData = false;     // else the next update will read the whole log
};

// Write the database that version 7 made for a profile as a folder that ImportDatabase reads: from its directory, which
// has the folder main/, or from a MySQL server, where only the notes come from the directory.
OlderExportResult ExportOlderDatabase(const Profile& profile, const std::string& directory,
                                      const std::string& exportFolder);
OlderExportResult ExportOlderServerDatabase(const Profile& profile, const std::string& directory,
                                            const std::string& databaseName, const std::string& exportFolder);
