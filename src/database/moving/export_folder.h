#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "config/config_node.h"
#include "database/moving/export_files.h"

class Profile;

// The items of a database field as a file of an exported database.
class ItemFileWriter {
 public:
  ItemFileWriter(RunContext& ctx, const std::string& folder, int field);
  // By ascending numbers.
  void Add(uint32_t itemnum, std::string_view text);

 private:
  friend class ExportFolder;

  const std::string name;
  ExportFileWriter file;
  std::string line;
  std::string changed;  // the numbers of those that were changed for their line
  uint32_t highest = 0;
};

// Writes the folder of an exported database, which export_files.cpp describes, and notes what is in it.
class ExportFolder {
 public:
  ExportFolder(RunContext& ctx, const std::string& folder, std::string_view profileName);

  const std::string& GetPath() const { return folder; }  // with a "/" at its end
  void Finish(ItemFileWriter& items);
  void AddFile(const std::string& name, const FileSum& sum);
  // The fields with which the data was stored.
  void WriteFields(const Profile& profile);
  // Takes over what the database knows of the log data that it has. False when that is nothing.
  bool DescribeLogData(Profile& profile);
  // "database_info" in the description.
  ConfigNode* GetDatabaseInfo() { return databaseInfo; }
  // Writes the description, and with it ends the export.
  void Finish();

 private:
  ConfigNode* DescribeFile(const std::string& name, const FileSum& sum);

  RunContext& ctx;
  const std::string folder;
  const OwnedNode description;
  ConfigNode* files;
  ConfigNode* databaseInfo;
};

// The steps in which exports show their progress.
inline constexpr const char* itemExportStep = "exporting_items";
inline constexpr const char* tableExportStep = "exporting_main_table";

// Makes a new folder with an export. An empty folder or an older export of the profile is replaced when the new one is
// complete; any other folder is refused.
void WriteExport(RunContext& ctx, const std::string& directory, std::string_view profileName,
                 const std::function<void(ExportFolder&)>& write);
