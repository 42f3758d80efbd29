#include "logs/sources/seen_data.h"

#include <algorithm>
#include <cstdlib>

#include "base/debug_output.h"
#include "base/digests.h"
#include "config/node_access.h"
#include "config/profile.h"
#include "logs/sources/log_source_state.h"

static ConfigNode* GetInfoGroup(Profile& profile, const char* name) {
  return profile.GetDatabaseInfo().GetNode()->GetSubnodeByPath(name, IfMissing::Create);
}

// ConfigNode::GetInt64Value takes a number without a unit for kilobytes.
static uint64_t GetCount(ConfigNode* node, const char* name) {
  return std::strtoull(GetNodeString(node, name), nullptr, 10);
}

void SeenData::StartRun(Profile* profile, ReadMode newMode) {
  *this = SeenData();
  mode = newMode;
  if (!profile) return;
  std::string_view expression = profile->GetOption("log.processing.ignore_regexp_for_skip_checksum");
  if (!expression.empty()) ignored = CompileRegexp(expression);
  if (mode == ReadMode::New) Load(*profile);
}

sstring SeenData::ComputeChecksum(std::string_view text) const {
  RegexpMatch match;
  if (!ignored.Search(text, match)) return ComputeMD5HexOfString(text);
  std::string changed(text);
  changed.replace(match.Start(0), match[0].size(), "[MATCHED_IGNORE_REGEXP_FOR_SKIP_CHECKSUM]");
  return ComputeMD5HexOfString(changed);
}

// Of the beginnings of the text that have these lengths, in ascending order.
std::vector<sstring> SeenData::ComputeChecksums(std::string_view text, const std::vector<size_t>& lengths) const {
  if (!ignored.IsValid()) return ComputeMD5HexOfBeginnings(text, lengths);
  std::vector<sstring> checksums;
  for (size_t length : lengths) checksums.push_back(ComputeChecksum(text.substr(0, length)));
  return checksums;
}

void SeenData::Load(Profile& profile) {
  for (ConfigNode* node : GetInfoGroup(profile, "seen_data")->Subnodes()) {
    SeenDataRecord record;
    record.checksum = GetNodeString(node, "checksum");
    record.bytesChecksummed = GetCount(node, "bytes_checksummed");
    record.bytesAlreadyProcessed = GetCount(node, "bytes_already_processed");
    record.logFilename = GetNodeString(node, "log_filename");
    if (record.bytesChecksummed < beginningSize) record.bytesAlreadyProcessed = record.bytesChecksummed;
    records[record.bytesChecksummed][record.checksum] = record;
  }
  for (ConfigNode* node : GetInfoGroup(profile, "finished_files")->Subnodes()) finishedBefore.insert(node->GetName());
  for (ConfigNode* node : GetInfoGroup(profile, "last_rows")->Subnodes())
    lastRows[node->GetName()] = node->GetStringValue();
}

void SeenData::StartFile(const sstring& newPathname) {
  pathname = newPathname;
  beginning.clear();
  processed = 0;
  current = {};
}

const SeenDataRecord* SeenData::FindRecord(std::string_view text) const {
  const SeenDataRecord* found = nullptr;
  auto find = [&](size_t length, const sstring& checksum) {
    auto sameLength = records.find(length);
    if (sameLength == records.end()) return;
    auto record = sameLength->second.find(checksum);
    if (record != sameLength->second.end()) found = &record->second;
  };
  // Most files have not changed, or have grown behind their beginning.
  find(text.size(), ComputeChecksum(text));
  if (found) return found;

  std::vector<size_t> lengths;
  for (auto& [length, sameLength] : records) {
    if (length < text.size()) lengths.push_back(length);
  }
  std::vector<sstring> checksums = ComputeChecksums(text, lengths);
  for (size_t i = 0; i < lengths.size(); i++) find(lengths[i], checksums[i]);  // the longest stays
  return found;
}

bool SeenData::HasFinishedFileOf(int64_t modified) const {
  const std::string time = "_" + std::to_string(modified);  // as DescribeFileState writes it
  return std::ranges::any_of(finishedBefore, [&](const std::string& state) { return state.ends_with(time); });
}

bool SeenData::HasRecordOf(std::string_view name) const {
  return std::ranges::any_of(records, [&](const auto& sameLength) {
    return std::ranges::any_of(sameLength.second, [&](const auto& known) { return known.second.logFilename == name; });
  });
}

uint64_t SeenData::Recognise() {
  const SeenDataRecord* record = beginning.empty() ? nullptr : FindRecord(beginning);
  if (!record) return 0;
  current = *record;
  DebugLine(Debug::LogSources, "Seen before: ", current.bytesAlreadyProcessed, " bytes of ", pathname, ", then called ",
            current.logFilename);
  return current.bytesAlreadyProcessed;
}

void SeenData::UpdateSeenDataRecord() {
  uint64_t length = std::min<uint64_t>(processed, beginning.size());
  if (length == 0) return;
  SeenDataRecord record{ComputeChecksum(std::string_view(beginning).substr(0, length)), length, processed, pathname};
  // The file may have grown since its beginning was shorter than usual.
  if (current.bytesChecksummed != 0) records[current.bytesChecksummed].erase(current.checksum);
  SeenDataRecord& known = records[length][record.checksum];
  record.bytesAlreadyProcessed = std::max({processed, known.bytesAlreadyProcessed, current.bytesAlreadyProcessed});
  known = current = record;
}

void SeenData::Save(Profile& profile) {
  UpdateSeenDataRecord();
  ConfigNode* group = GetInfoGroup(profile, "seen_data");
  group->DeleteAllSubnodes();
  unsigned number = 0;
  for (auto& [length, sameLength] : records) {
    for (auto& [checksum, record] : sameLength) {
      ConfigNode* node = AddSubnode(group, std::to_string(number++).c_str());
      SetNodeString(node, "log_filename", record.logFilename);
      SetNodeInt(node, "bytes_checksummed", static_cast<int64_t>(length));
      SetNodeInt(node, "bytes_already_processed", static_cast<int64_t>(record.bytesAlreadyProcessed));
      SetNodeString(node, "checksum", checksum);
    }
  }

  group = GetInfoGroup(profile, "finished_files");
  group->DeleteAllSubnodes();
  for (const sstring& fileState : finished) SetNodeBool(group, fileState, true);

  group = GetInfoGroup(profile, "last_rows");
  group->DeleteAllSubnodes();
  for (const auto& [table, value] : lastRows) SetNodeString(group, table, value);

  ConfigNode* names = GetInfoGroup(profile, "processed_filenames");
  if (mode == ReadMode::All) names->DeleteAllSubnodes();
  for (const sstring& name : pathnames) SetNodeBool(names, GetProcessedFileKey(name), true);
}

void SaveSeenDataRecords(Profile& profile) {
  profile.GetContext().State<LogSourceState>().seenData.Save(profile);
  profile.GetDatabaseInfo().Write();
}

bool IsFileAlreadyProcessed(Profile& profile, const sstring& pathname) {
  if (profile.GetContext().State<LogSourceState>().seenData.pathnames.contains(pathname)) return true;
  return GetInfoGroup(profile, "processed_filenames")->FindSubnode(GetProcessedFileKey(pathname)) != nullptr;
}
