#include "logs/sources/rotated_parts.h"

#include <sys/stat.h>

#include <algorithm>
#include <map>
#include <set>

#include "base/directories.h"
#include "base/errors.h"
#include "base/files.h"
#include "config/config_node.h"
#include "config/node_access.h"
#include "config/profile.h"
#include "logs/entries/log_options.h"
#include "logs/sources/log_data_reader.h"
#include "logs/sources/log_source_state.h"
#include "logs/sources/rotated_files.h"
#include "tasks/safe_points.h"

namespace {

std::string GetFolder(const std::string& path) {
  return path.substr(0, path.rfind('/') + 1);
}

// A file, or all of a folder, whose path ends with "/", and of those below it.
std::unique_ptr<LogSource> CreateLocalSource(RunContext& ctx, Profile* profile, const std::string& path) {
  const OwnedNode entry(NewStringNode(ctx, ""));
  SetNodeString(entry.get(), "type", "local");
  SetNodeString(entry.get(), "pathname", path);
  SetNodeBool(entry.get(), "process_subdirectories", path.ends_with('/'));
  auto source = CreateLogSource(entry.get(), ReadMode::Sample);
  source->profile = profile;
  return source;
}

// For files that are no part of the log that the run reads, so that nothing of them is missing. False where they cannot
// be read.
template <class Look>
bool LookIntoOtherFiles(RunContext& ctx, Look look) {
  std::vector<MissingLogData>& missing = ctx.State<LogSourceState>().missingData;
  const size_t numMissing = missing.size();
  bool canRead = true;
  try {
    look();
  } catch (const Error&) {
    canRead = false;
  }
  missing.resize(numMissing);
  return canRead;
}

// The files that logs of a folder were when they were read last, by the names of the logs, as far as they have a rest
// that was not read. Those that are found nowhere stay among the logs.
std::map<std::string, std::string> FindUnreadParts(RunContext& ctx, Profile* profile, const SeenData& seen,
                                                   const std::string& folder, std::map<std::string, uint64_t>& logs) {
  const auto source = CreateLocalSource(ctx, profile, folder);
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

// How many folders two paths have in common, from the top and from their ends.
size_t CountCommonFolders(std::string_view path, std::string_view other) {
  const auto countEqual = [](auto begin, auto end, auto otherBegin, auto otherEnd) {
    return std::count(begin, std::mismatch(begin, end, otherBegin, otherEnd).first, '/');
  };
  return static_cast<size_t>(countEqual(path.begin(), path.end(), other.begin(), other.end()) +
                             countEqual(path.rbegin(), path.rend(), other.rbegin(), other.rend()));
}

}  // namespace

bool HasLeftItsPlace(RunContext& ctx, Profile* profile, const SeenData& seen, const SeenDataRecord& record) {
  if (!record.logFilename.starts_with('/')) return false;  // on another machine
  if (!FileExists(record.logFilename)) return true;
  bool isThere = true;  // also where nobody knows
  LookIntoOtherFiles(ctx, [&] {
    const auto source = CreateLocalSource(ctx, profile, record.logFilename);
    LogDataReader reader(*source);
    const SeenDataRecord* found = reader.NextFile() ? reader.FindRecord(seen) : nullptr;
    isThere = found && found->number == record.number;
  });
  return !isThere;
}

std::vector<std::string> FindMovedLogs(RunContext& ctx, Profile* profile, const SeenData& seen,
                                       const std::map<std::string, uint64_t>& begunAnew, const std::string& log) {
  std::vector<std::string> nearest;
  size_t mostCommon = 0;
  for (const SeenDataRecord* record : seen.FindNewestRecordsOfName(log.substr(GetFolder(log).size()))) {
    const size_t common = CountCommonFolders(log, record->logFilename);
    if (record->logFilename == log || common < mostCommon) continue;
    if (!begunAnew.contains(record->logFilename) && !HasLeftItsPlace(ctx, profile, seen, *record)) continue;
    if (common > mostCommon) nearest.clear();
    mostCommon = common;
    nearest.push_back(record->logFilename);
  }
  const std::set<std::string> former = seen.FindFormerLogs(log);
  std::erase_if(nearest, [&](const std::string& moved) { return former.contains(moved); });
  nearest.insert(nearest.begin(), former.begin(), former.end());
  return nearest;
}

void ReportUnreadParts(RunContext& ctx, Profile* profile, const SeenData& seen,
                       const std::map<std::string, uint64_t>& logs) {
  const bool isTable = profile && profile->Prepared<LogOptions>().format.isTable;
  std::map<std::string, std::map<std::string, uint64_t>> folders;
  for (const auto& log : logs) {
    if (log.first.starts_with('/')) {
      folders[GetFolder(log.first)].insert(log);
    } else if (isTable) {  // on another machine
      ReportLogChange(ctx, "$lang_messages.MSG_TABLE_WRITTEN_ANEW", {log.first});
    }
  }
  for (auto& [folder, logsOfFolder] : folders) {
    std::map<std::string, std::string> parts;
    const bool isKnown =
        LookIntoOtherFiles(ctx, [&] { parts = FindUnreadParts(ctx, profile, seen, folder, logsOfFolder); });
    if (!isKnown) logsOfFolder.clear();
    for (const auto& [log, part] : parts)
      ReportMissingLogData(ctx, "$lang_messages.ERROR_LOG_ROTATED", {log, part, FindPatternOfLog(part)}, false);
    for (const auto& [log, number] : logsOfFolder) {
      if (GetFileSize(log) == 0 || IsPackedPartKnown(seen, folder, log)) continue;
      ReportLogChange(ctx, isTable ? "$lang_messages.MSG_TABLE_WRITTEN_ANEW" : "$lang_messages.MSG_LOG_BEGUN_ANEW",
                      {log, log.substr(folder.size())});
    }
  }
}
