#include "logs/sources/seen_data.h"

#include <algorithm>
#include <cstdlib>
#include <span>
#include <sstream>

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

// "end sum checksum …". Earlier versions knew the end alone, and at most one digest.
static std::vector<KnownPlace> ReadPlaces(ConfigNode* node) {
  std::vector<KnownPlace> places;
  std::istringstream text{std::string(OptionText(node, "places"))};
  for (KnownPlace place; text >> place.end >> place.sum >> place.checksum;) places.push_back(place);
  if (places.empty())
    places = {{GetCount(node, "bytes_already_processed"), 0, std::string(OptionText(node, "end_checksum"))}};
  return places;
}

static std::string WritePlaces(std::span<const KnownPlace> places) {
  std::string text;
  for (const auto& [end, sum, checksum] : places) {
    if (sum > 0) text += (text.empty() ? "" : " ") + std::to_string(end) + " " + std::to_string(sum) + " " + checksum;
  }
  return text;
}

static void WriteRecord(ConfigNode* node, const SeenDataRecord& record, bool withAllPlaces) {
  const std::span<const KnownPlace> places(record.places);
  const std::string text = WritePlaces(withAllPlaces ? places : places.last(1));
  SetNodeString(node, "log_filename", record.logFilename);
  SetNodeInt(node, "bytes_checksummed", static_cast<int64_t>(record.bytesChecksummed));
  SetNodeInt(node, "bytes_already_processed", static_cast<int64_t>(record.GetEnd()));
  SetNodeString(node, "checksum", record.checksum);
  if (!text.empty()) SetNodeString(node, "places", text);
  // Of earlier versions, and not read since.
  if (places.back().sum == 0 && !places.back().checksum.empty())
    SetNodeString(node, "end_checksum", places.back().checksum);
  if (record.hasGrown) SetNodeBool(node, "has_grown", true);
}

void SeenData::Load(Profile& profile) {
  for (ConfigNode* node : GetInfoGroup(profile, "seen_data")->Subnodes()) {
    SeenDataRecord record;
    record.number = std::strtoull(node->GetName(), nullptr, 10);
    record.checksum = GetNodeString(node, "checksum");
    record.bytesChecksummed = GetCount(node, "bytes_checksummed");
    record.places = ReadPlaces(node);
    record.logFilename = GetNodeString(node, "log_filename");
    record.hasGrown = OptionBool(node, "has_grown", false);
    if (record.bytesChecksummed < beginningSize) record.places.back().end = record.bytesChecksummed;
    if (record.bytesChecksummed == 0) continue;
    lastNumber = std::max(lastNumber, record.number);
    AddRecord(ignored.IsValid() ? "" : sstring(OptionText(node, "start_checksum")), std::move(record));
  }
  for (ConfigNode* node : GetInfoGroup(profile, "finished_files")->Subnodes())
    finishedBefore[node->GetName()] = std::strtoull(node->GetStringValue(), nullptr, 10);
  for (ConfigNode* node : GetInfoGroup(profile, "last_rows")->Subnodes())
    lastRows[node->GetName()] = node->GetStringValue();
}

void SeenData::StartFile(const sstring& newPathname) {
  pathname = newPathname;
  beginning.clear();
  places = {};
  hasGrown = false;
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
  std::ranges::stable_sort(found, std::greater(), &SeenDataRecord::GetEnd);
  return found;
}

bool SeenData::HasFinishedFileOf(int64_t modified) const {
  const std::string time = "_" + std::to_string(modified);  // as DescribeFileState writes it
  return std::ranges::any_of(finishedBefore, [&](const auto& file) { return file.first.ends_with(time); });
}

const SeenDataRecord* SeenData::FindNewestRecordOf(std::string_view name) const {
  const auto found = newestOfNames.find(name);
  return found == newestOfNames.end() ? nullptr : found->second;
}

const SeenDataRecord* SeenData::AddRecord(const sstring& key, SeenDataRecord record) {
  Records::value_type& added = *records.emplace(key, std::move(record));
  byNumber[added.second.number] = &added;
  NoteName(added.second);
  return &added.second;
}

void SeenData::NoteName(const SeenDataRecord& record) {
  const SeenDataRecord*& newest = newestOfNames[record.logFilename];
  if (!newest || newest->number <= record.number) newest = &record;
}

void SeenData::ForgetName(const SeenDataRecord& record) {
  if (FindNewestRecordOf(record.logFilename) == &record) newestOfNames.erase(record.logFilename);
}

bool SeenData::SkipFinished(const sstring& fileState, const sstring& name) {
  const auto file = finishedBefore.find(fileState);
  if (file == finishedBefore.end()) return false;
  finished.insert(*file);
  const auto known = file->second == 0 ? byNumber.end() : byNumber.find(file->second);
  if (known == byNumber.end() || known->second->second.logFilename == name) return true;
  SeenDataRecord& record = known->second->second;
  ForgetName(record);
  record.logFilename = name;
  NoteName(record);
  return true;
}

void SeenData::FinishCurrentFile(const sstring& fileState) {
  const bool hasOwnRecord = current && current->logFilename == pathname;
  finished[fileState] = hasOwnRecord ? current->number : 0;
}

void SeenData::GoOnWith(const SeenDataRecord& record, uint64_t position) {
  current = &record;
  hasGrown = record.hasGrown;
  if (position >= record.GetEnd()) places = KnownPlaces(record.places);
}

void SeenData::GoOnWithPartOf(const SeenDataRecord& record, std::vector<KnownPlace> left) {
  places = KnownPlaces(std::move(left));
  // A copy with all of the text, which begins otherwise, may still turn up.
  const std::string_view start = std::string_view(beginning).substr(0, record.bytesChecksummed);
  if (start.size() < record.bytesChecksummed || ComputeChecksum(start) != record.checksum) return;
  current = &record;
  RemoveCurrentRecord();
}

// Whether only the beginning is known of a file that had more: earlier versions kept one record for all logs that begin
// alike. So it stays beside the new one, else the other logs would count twice.
static bool MayStandForOthers(const SeenDataRecord& record) {
  return record.places.back().checksum.empty() && record.GetEnd() > record.bytesChecksummed;
}

void SeenData::RemoveCurrentRecord() {
  for (const sstring& key : {sstring(), GetKey(beginning)}) {
    const auto [first, last] = records.equal_range(key);
    const auto found = std::find_if(first, last, [&](const auto& known) { return &known.second == current; });
    if (found == last) continue;
    ForgetName(*current);
    byNumber.erase(current->number);
    records.erase(found);
    break;
  }
  current = nullptr;
}

void SeenData::UpdateSeenDataRecord() {
  // The file may be an old copy.
  const uint64_t end = places.GetEnd();
  if (end == 0 || beginning.empty() || (current && end < current->GetEnd())) return;
  SeenDataRecord record;
  const bool isReplaced = current && (ignored.IsValid() || !MayStandForOthers(*current));
  const bool isSame = isReplaced && current->logFilename == pathname && current->GetEnd() == end;
  record.number = isSame ? current->number : ++lastNumber;
  record.bytesChecksummed = std::min<uint64_t>(end, beginning.size());
  record.checksum = ComputeChecksum(std::string_view(beginning).substr(0, record.bytesChecksummed));
  record.places = ignored.IsValid() ? std::vector<KnownPlace>{{end, 0, ""}} : places.Get();
  record.logFilename = pathname;
  record.hasGrown = hasGrown;
  if (isReplaced) RemoveCurrentRecord();
  const std::string_view known = std::string_view(beginning).substr(0, record.bytesChecksummed);
  current = AddRecord(GetKey(known), std::move(record));
}

void SeenData::Save(Profile& profile) {
  UpdateSeenDataRecord();
  ConfigNode* group = GetInfoGroup(profile, "seen_data");
  group->DeleteAllSubnodes();
  constexpr size_t mostWithAllPlaces = 200;  // the older ones are known by their last one
  size_t left = byNumber.size();
  for (const auto& [number, known] : byNumber) {
    ConfigNode* node = AddSubnode(group, std::to_string(number).c_str());
    WriteRecord(node, known->second, left-- <= mostWithAllPlaces);
    if (!known->first.empty()) SetNodeString(node, "start_checksum", known->first);
  }

  group = GetInfoGroup(profile, "finished_files");
  group->DeleteAllSubnodes();
  for (const auto& [fileState, number] : finished) SetNodeInt(group, fileState, static_cast<int64_t>(number));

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
