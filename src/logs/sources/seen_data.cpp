#include "logs/sources/seen_data.h"

#include <algorithm>
#include <cstdlib>

#include "base/debug_output.h"
#include "base/digests.h"
#include "config/config_node.h"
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

// Less than this may be a header that many files have in common, or grow.
constexpr size_t keySize = 64;

sstring SeenData::GetKey(std::string_view text) const {
  return text.size() < keySize || ignored.IsValid() ? "" : ComputeMD5HexOfString(text.substr(0, keySize));
}

void SeenData::Load(Profile& profile) {
  for (ConfigNode* node : GetInfoGroup(profile, "seen_data")->Subnodes()) {
    SeenDataRecord record;
    record.checksum = GetNodeString(node, "checksum");
    record.bytesChecksummed = GetCount(node, "bytes_checksummed");
    record.bytesAlreadyProcessed = GetCount(node, "bytes_already_processed");
    record.endChecksum = OptionText(node, "end_checksum");
    record.logFilename = GetNodeString(node, "log_filename");
    if (record.bytesChecksummed < beginningSize) record.bytesAlreadyProcessed = record.bytesChecksummed;
    if (record.bytesChecksummed == 0) continue;
    records.emplace(ignored.IsValid() ? "" : OptionText(node, "start_checksum"), std::move(record));
  }
  for (ConfigNode* node : GetInfoGroup(profile, "finished_files")->Subnodes()) finishedBefore.insert(node->GetName());
  for (ConfigNode* node : GetInfoGroup(profile, "last_rows")->Subnodes())
    lastRows[node->GetName()] = node->GetStringValue();
}

void SeenData::StartFile(const sstring& newPathname) {
  pathname = newPathname;
  beginning.clear();
  processed = 0;
  endOfProcessed.clear();
  current = nullptr;
}

std::vector<const SeenDataRecord*> SeenData::FindRecords(std::string_view text) const {
  std::map<size_t, std::vector<const SeenDataRecord*>> byLength;
  for (const sstring& key : std::set<sstring>{"", GetKey(text)}) {
    const auto [first, last] = records.equal_range(key);
    for (auto record = first; record != last; ++record) {
      const size_t length = record->second.bytesChecksummed;
      if (length <= text.size()) byLength[length].push_back(&record->second);
    }
  }
  std::vector<size_t> lengths;
  for (const auto& [length, sameLength] : byLength) lengths.push_back(length);
  const std::vector<sstring> checksums = ComputeChecksums(text, lengths);
  std::vector<const SeenDataRecord*> found;
  for (size_t i = 0; i < lengths.size(); i++) {
    std::ranges::copy_if(byLength[lengths[i]], std::back_inserter(found),
                         [&](const SeenDataRecord* record) { return record->checksum == checksums[i]; });
  }
  std::ranges::stable_sort(found, std::greater(), &SeenDataRecord::bytesAlreadyProcessed);
  return found;
}

bool SeenData::HasFinishedFileOf(int64_t modified) const {
  const std::string time = "_" + std::to_string(modified);  // as DescribeFileState writes it
  return std::ranges::any_of(finishedBefore, [&](const std::string& state) { return state.ends_with(time); });
}

bool SeenData::HasRecordOf(std::string_view name) const {
  return std::ranges::any_of(records, [&](const auto& known) { return known.second.logFilename == name; });
}

// Whether only the beginning is known of a file that had more: earlier versions kept one record for all logs that begin
// alike. So it stays beside the new one, else the other logs would count twice.
static bool MayStandForOthers(const SeenDataRecord& record) {
  return record.endChecksum.empty() && record.bytesAlreadyProcessed > record.bytesChecksummed;
}

void SeenData::RemoveCurrentRecord() {
  for (const sstring& key : {sstring(), GetKey(beginning)}) {
    const auto [first, last] = records.equal_range(key);
    const auto found = std::find_if(first, last, [&](const auto& known) { return &known.second == current; });
    if (found == last) continue;
    records.erase(found);
    break;
  }
  current = nullptr;
}

void SeenData::UpdateSeenDataRecord() {
  // The file may be an old copy.
  if (processed == 0 || beginning.empty() || (current && processed < current->bytesAlreadyProcessed)) return;
  SeenDataRecord record;
  record.bytesChecksummed = std::min<uint64_t>(processed, beginning.size());
  record.checksum = ComputeChecksum(std::string_view(beginning).substr(0, record.bytesChecksummed));
  record.bytesAlreadyProcessed = processed;
  if (processed > record.bytesChecksummed && !ignored.IsValid())
    record.endChecksum = ComputeMD5HexOfString(endOfProcessed);
  record.logFilename = pathname;
  if (current && (ignored.IsValid() || !MayStandForOthers(*current))) RemoveCurrentRecord();
  const std::string_view known = std::string_view(beginning).substr(0, record.bytesChecksummed);
  current = &records.emplace(GetKey(known), std::move(record))->second;
}

void SeenData::Save(Profile& profile) {
  UpdateSeenDataRecord();
  ConfigNode* group = GetInfoGroup(profile, "seen_data");
  group->DeleteAllSubnodes();
  unsigned number = 0;
  for (const auto& [key, record] : records) {
    ConfigNode* node = AddSubnode(group, std::to_string(number++).c_str());
    SetNodeString(node, "log_filename", record.logFilename);
    SetNodeInt(node, "bytes_checksummed", static_cast<int64_t>(record.bytesChecksummed));
    SetNodeInt(node, "bytes_already_processed", static_cast<int64_t>(record.bytesAlreadyProcessed));
    SetNodeString(node, "checksum", record.checksum);
    if (!record.endChecksum.empty()) SetNodeString(node, "end_checksum", record.endChecksum);
    if (!key.empty()) SetNodeString(node, "start_checksum", key);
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
