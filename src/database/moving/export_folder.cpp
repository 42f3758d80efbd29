/*
 * Writes an exported database into a new folder beside its target and puts it in place only when
 * it is complete. WriteExport checks the target, lets the callback add files through an
 * ExportFolder, writes the description, checks the target again and then swaps the folders. Files
 * are noted in the description with size and SHA-256 as they are finished, so the description has
 * to be written last. An older export is not replaced if it holds anything foreign or names
 * another profile.
 */
#include "database/moving/export_folder.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>
#include <optional>

#include "base/directories.h"
#include "base/errors.h"
#include "base/files.h"
#include "config/cfg_reader.h"
#include "config/cfg_writer.h"
#include "config/node_access.h"
#include "config/profile.h"
#include "database/directory_beside.h"
#include "database/moving/item_text.h"
#include "logs/sources/seen_data.h"

namespace {

// The first thing in the folder that no export has; empty when there is none.
std::string FindOtherThing(const std::string& folder) {
  for (const DirectoryEntry& entry : ListDirectoryEntries(folder)) {
    const bool isKnown = entry.name == export_names::items || entry.name == export_names::mainTable ||
                         entry.name == export_names::databaseFields || entry.name == export_names::description;
    if (!isKnown) return entry.name;
  }
  for (const sstring& name : ListDirectory(folder + "/" + export_names::items)) {
    if (!name.starts_with("dbfieldnum_")) return std::string(export_names::items) + "/" + name;
  }
  return "";
}

// Whether another folder can take its place in the one above.
bool CanBeReplaced(const std::string& folder) {
  struct statx info;
  // A mount point cannot be renamed, and renaming a folder needs write permission in its parent.
  // When statx fails, the folder counts as no mount point and only the parent decides.
  const bool isMountPoint =
      statx(AT_FDCWD, folder.c_str(), 0, 0, &info) == 0 && (info.stx_attributes & STATX_ATTR_MOUNT_ROOT) != 0;
  return !isMountPoint && access(std::filesystem::path(folder).parent_path().c_str(), W_OK) == 0;
}

// As for -p '*', which exports one after the other.
void CheckProfileOfExport(RunContext& ctx, const std::string& folder, std::string_view profile) {
  // Without a description there is nothing to compare, and the folder passes. If profiles a and b
  // export to one folder, the second finds the name of the first here and raises instead of
  // replacing its export.
  const std::string path = folder + "/" + export_names::description;
  const std::optional<std::string> text = ReadFileIfExists(path);
  if (!text) return;
  OwnedNode description(NewNode(ctx, nullptr, "export"));
  try {
    ParseConfigText(description.get(), *text, path, CfgKind::Option);
  } catch (const Error&) {
    return;  // it is damaged, and no loss
  }
  const std::string_view exported = OptionText(description.get(), "profile", profile);
  if (exported != profile) throw Error("$lang_messages.ERROR_EXPORT_OF_OTHER_PROFILE", {folder, exported});
}

void CheckMayReplace(RunContext& ctx, const std::string& folder, std::string_view profile) {
  std::error_code error;
  if (!std::filesystem::exists(folder, error)) return;
  // Opened only for its error: a target that is a file or cannot be read is refused here, before
  // the listing below.
  std::filesystem::directory_iterator(folder, error);
  if (error) throw Error("$lang_messages.ERROR_READ_DIR_CONTENTS", {folder, error.message()});
  if (!CanBeReplaced(folder)) throw Error("$lang_messages.ERROR_EXPORT_FOLDER_STAYS", {folder});
  const std::string other = FindOtherThing(folder);
  if (!other.empty()) throw Error("$lang_messages.ERROR_EXPORT_FOLDER_IN_USE", {folder, other});
  CheckProfileOfExport(ctx, folder, profile);
}

// The item files stand in a subfolder, which must exist before the file is opened. The name is
// declared before the file in the class, so this runs first.
std::string PrepareItemFile(const std::string& folder, int field) {
  const std::string name = export_names::GetItemFile(field);
  CreateParentDirectories(folder + name);
  return name;
}

}  // namespace

ItemFileWriter::ItemFileWriter(RunContext& ctx, const std::string& folder, int field)
    : name(PrepareItemFile(folder, field)), file(ctx, folder + name) {}

void ItemFileWriter::Add(uint32_t itemnum, std::string_view text) {
  line.clear();
  if (AppendItemLine(line, itemnum, text)) changed += std::to_string(itemnum) + " ";
  file.Write(line);
  // The last number is the highest only because items come by ascending numbers.
  highest = itemnum;
}

ExportFolder::ExportFolder(RunContext& ctx, const std::string& folder, std::string_view profileName)
    : ctx(ctx),
      folder(folder),
      description(NewNode(ctx, nullptr, "export")),
      files(AddSubnode(description.get(), "files")),
      databaseInfo(AddSubnode(description.get(), "database_info")) {
  SetNodeString(description.get(), "profile", profileName);
}

ConfigNode* ExportFolder::DescribeFile(const std::string& name, const FileSum& sum) {
  ConfigNode* node = AddSubnode(files, name);
  SetNodeInt(node, "size", static_cast<int64_t>(sum.size));
  SetNodeString(node, "sha256", sum.sha256);
  return node;
}

void ExportFolder::AddFile(const std::string& name, const FileSum& sum) {
  DescribeFile(name, sum);
}

void ExportFolder::Finish(ItemFileWriter& items) {
  ConfigNode* node = DescribeFile(items.name, items.file.Finish());
  // The highest number, not the count: items 1, 2 and 7 give 7.
  SetNodeInt(node, "items", items.highest);
  // Names the items that RestoreItemText has to turn back. A text with a percent sign but no line
  // end is stored as it is and must not be turned back.
  if (!items.changed.empty()) SetNodeString(node, "with_line_ends", items.changed);
}

void ExportFolder::WriteFields(const Profile& profile) {
  ExportFileWriter file(ctx, folder + export_names::databaseFields);
  file.Write(ToConfigText(profile.GetNode()->GetSubnodeByPath("database.fields")));
  DescribeFile(export_names::databaseFields, file.Finish());
  MergeNode(AddSubnode(description.get(), "log_fields"), profile.GetNode()->GetSubnodeByPath("log.fields"));
}

bool ExportFolder::DescribeLogData(Profile& profile) {
  DatabaseInfo& info = profile.GetDatabaseInfo();
  bool isKnown = false;
  for (const char* name : seenDataGroups) {
    ConfigNode* group = info.GetNode()->FindSubnode(name);
    if (!group) continue;
    MergeNode(AddSubnode(databaseInfo, name), group);
    isKnown |= group->GetSubnodeCount() > 0;
  }
  // These are copied too, but do not count for the result, which is true only if one of the groups
  // has a subnode.
  ReadConfigFromString(AddSubnode(description.get(), "collected_entries"), info.ReadCollectedEntries(),
                       "collected_entries");
  return isKnown;
}

void ExportFolder::Finish() {
  ExportFileWriter file(ctx, folder + export_names::description);
  file.Write(ToConfigText(description.get()));
  file.Finish();
}

void WriteExport(RunContext& ctx, const std::string& directory, std::string_view profileName,
                 const std::function<void(ExportFolder&)>& write) {
  // Resolves links and also works for a folder that does not exist yet, so that the folder itself
  // is replaced and not a link to it.
  const std::string target = std::filesystem::weakly_canonical(directory).string();
  CheckMayReplace(ctx, target, profileName);
  DirectoryBeside newFolder(target);
  ExportFolder folder(ctx, newFolder.GetPath(), profileName);
  write(folder);
  folder.Finish();
  // Writing can take long, and something may have been put into the target meanwhile. If the
  // callback or this check raises, PutInPlace is not reached and the old folder stays.
  CheckMayReplace(ctx, target, profileName);
  newFolder.PutInPlace();
}
