#include "logs/sources/rotated_parts.h"

#include <sys/stat.h>

#include <algorithm>
#include <map>

#include "base/directories.h"
#include "base/errors.h"
#include "base/files.h"
#include "config/config_node.h"
#include "config/node_access.h"
#include "logs/sources/log_data_reader.h"
#include "logs/sources/log_source_state.h"
#include "logs/sources/rotated_files.h"
#include "tasks/safe_points.h"

namespace {

std::string GetFolder(const std::string& path) {
  return path.substr(0, path.rfind('/') + 1);
}

// The files that logs of a folder were when they were read last, by the names of the logs, as far as they have a rest
// that was not read. Those that are found nowhere stay among the logs.
std::map<std::string, std::string> FindUnreadParts(RunContext& ctx, Profile* profile, const SeenData& seen,
                                                   const std::string& folder, std::map<std::string, uint64_t>& logs) {
  const OwnedNode entry(NewStringNode(ctx, ""));
  SetNodeString(entry.get(), "type", "local");
  SetNodeString(entry.get(), "pathname", folder);
  SetNodeBool(entry.get(), "process_subdirectories", true);
  const auto source = CreateLogSource(entry.get(), ReadMode::Sample);
  source->profile = profile;
  LogDataReader reader(*source);
  std::map<std::string, std::string> parts;
  std::string rest(1024, '\0');
  constexpr int mostFiles = 1000;
  // The newest ones come first: the older ones were looked at in their time.
  int files = 0;
  for (; !logs.empty() && files < mostFiles && reader.NextFile(); files++) {
    StopIfCancelled();
    const std::string path = source->GetTypeName();
    if (logs.contains(path)) continue;
    const SeenDataRecord* record = reader.FindRecord(seen);
    const auto log = record ? logs.find(record->logFilename) : logs.end();
    if (log == logs.end() || log->second != record->number) continue;
    logs.erase(log);
    if (reader.Read(rest.data(), rest.size()) > 0) parts[record->logFilename] = path;
  }
  if (files == mostFiles) logs.clear();  // nobody knows
  return parts;
}

// Whether another file of the folder is the log as it was when it had been read to its end, packed in a form that
// cannot be read.
bool IsPackedPartKnown(const SeenData& seen, const std::string& folder, const std::string& log) {
  return std::ranges::any_of(ListDirectoryEntries(folder), [&](const DirectoryEntry& entry) {
    struct stat status {};
    return MayBePartsOfOneLog(entry.path, log) && stat(entry.path.c_str(), &status) == 0 &&
           seen.WasFinished(DescribeFileState(status),
                            status.st_mtim.tv_sec * int64_t{1'000'000'000} + status.st_mtim.tv_nsec);
  });
}

}  // namespace

void ReportUnreadParts(RunContext& ctx, Profile* profile, const SeenData& seen,
                       const std::map<std::string, uint64_t>& logs) {
  std::map<std::string, std::map<std::string, uint64_t>> folders;
  for (const auto& log : logs) {
    if (log.first.starts_with('/')) folders[GetFolder(log.first)].insert(log);  // others are on another machine
  }
  std::vector<MissingLogData>& missing = ctx.State<LogSourceState>().missingData;
  for (auto& [folder, logsOfFolder] : folders) {
    const size_t numMissing = missing.size();
    std::map<std::string, std::string> parts;
    try {
      parts = FindUnreadParts(ctx, profile, seen, folder, logsOfFolder);
    } catch (const Error&) {
      logsOfFolder.clear();  // nobody knows
    }
    missing.resize(numMissing);  // these files are no part of the log
    for (const auto& [log, part] : parts)
      ReportMissingLogData(ctx, "$lang_messages.ERROR_LOG_ROTATED", {log, part, FindPatternOfLog(part)}, false);
    for (const auto& [log, number] : logsOfFolder) {
      if (GetFileSize(log) == 0 || IsPackedPartKnown(seen, folder, log)) continue;
      ReportLogChange(ctx, "$lang_messages.MSG_LOG_BEGUN_ANEW", {log, log.substr(folder.size())});
    }
  }
}
