/*
 * Remembers how far log files were read, so that a later run can find a file by its contents, even
 * under another name, and go on from there. Load fills the records from the profile's database
 * info, and FindRecords matches a text against them by checksums of its beginning. For one file,
 * StartFile clears the state, GoOnWith takes over a known record, and UpdateSeenDataRecord makes a
 * new record of the result. Save puts all of it back. The members byNumber, newestOfNames and
 * current point into records, so whatever adds, renames or removes a record must keep them in
 * step.
 */
#include "logs/sources/seen_data.h"

#include <algorithm>
#include <cstdlib>
#include <ctime>
#include <sstream>

#include "base/base64.h"
#include "base/digests.h"
#include "base/files.h"
#include "config/config_node.h"
#include "config/node_access.h"
#include "config/permissions.h"
#include "config/profile.h"
#include "logs/formats/header_line.h"
#include "logs/sources/log_source_state.h"
#include "logs/sources/rotated_files.h"

constexpr const char* databaseFilePermissions = "security.database_file_permissions";

// The seeds are fixed because the digests are stored: with other seeds no stored end would match
// any more. A 64-bit number has at most 20 digits, by which IsBehind tells it from an MD5 sum.
static std::string ComputeDigest(std::string_view text) {
  constexpr HashSeeds seeds = {0x6A09'E667'F3BC'C909, 0xBB67'AE85'84CA'A73B};
  return std::to_string(HashText64(text, std::array<HashSeeds, 1>{seeds})[0]);
}

// The text is what lies before the place. Its last leastLength bytes are the least that the digest
// covers; from there the start moves back to the nearest line in which a time is found. If that
// line begins 300 bytes earlier, length is leastLength + 300. Without such a line the start stays
// where it was, and a text that is too short leaves the end without a digest.
KnownEnd::KnownEnd(uint64_t place, std::string_view text) : KnownEnd(place) {
  if (text.size() < leastLength) return;
  constexpr size_t longest = 1 << 20;
  text = text.substr(text.size() - std::min(text.size(), longest));
  size_t start = text.size() - leastLength;
  LineTimes times;
  // The first line looked at is the one that holds the byte at start, or begins there; then the
  // search goes back line by line.
  for (size_t lineEnd = start; lineEnd > 0;) {
    lineEnd = text.rfind('\n', lineEnd - 1);
    const size_t line = lineEnd == text.npos ? 0 : lineEnd + 1;
    if (times.Find(text.substr(line, text.find('\n', line) - line))) {
      start = line;
      break;
    }
    // Here lineEnd may be npos, from which rfind would begin again at the end of the text and
    // never stop.
    if (line == 0) break;
  }
  length = text.size() - start;
  digest = ComputeDigest(text.substr(start));
}

// Needs the same stretch of text that the digest was made of, so the caller has to cut it by
// length. An end without a digest matches nothing, since ComputeDigest gives at least one digit.
bool KnownEnd::IsBehind(std::string_view text) const {
  constexpr size_t lengthOfMD5 = 32;
  if (digest.size() < lengthOfMD5) return ComputeDigest(text) == digest;
  return ComputeMD5HexOfString(ReplaceAll(text, std::string_view("\0", 1), "@")) == digest;  // of earlier versions
}

// Creates the group where it is missing, so even a mere lookup may add an empty one.
static ConfigNode* GetInfoGroup(Profile& profile, const char* name) {
  return profile.GetDatabaseInfo().GetNode()->GetSubnodeByPath(name, IfMissing::Create);
}

// ConfigNode::GetInt64Value takes a number without a unit for kilobytes.
static uint64_t GetCount(ConfigNode* node, const char* name) {
  // Text that does not begin with a number counts as 0.
  return std::strtoull(std::string(OptionText(node, name)).c_str(), nullptr, 10);
}

void SeenData::StartRun(Profile* profile, ReadMode newMode) {
  noting.reset();  // it may still be at work
  *this = SeenData();
  mode = newMode;
  if (!profile) return;
  std::string_view expression = profile->GetOption("log.processing.ignore_regexp_for_skip_checksum");
  if (!expression.empty()) ignored = CompileRegexp(expression);
  // Load needs the pattern compiled already, since it files records without their start checksums
  // when there is one. In the other modes the run begins without any records.
  if (mode == ReadMode::New) Load(*profile);
}

// Only the first match is replaced. With the pattern "id=[0-9]+", texts that differ just in "id=7"
// and "id=8" there get the same sum. The replacement is part of the stored sums, so changing it
// would make those records unknown.
sstring SeenData::ComputeChecksum(std::string_view text) const {
  RegexpMatch match;
  if (!ignored.Search(text, match)) return ComputeMD5HexOfString(text);
  std::string changed(text);
  changed.replace(match.Start(0), match[0].size(), "[MATCHED_IGNORE_REGEXP_FOR_SKIP_CHECKSUM]");
  return ComputeMD5HexOfString(changed);
}

// Of the beginnings of the text that have these lengths, in ascending order.
std::vector<sstring> SeenData::ComputeChecksums(std::string_view text, const std::vector<size_t>& lengths) const {
  // A pattern may match otherwise where the text is cut shorter, so with one each beginning is
  // summed by itself. Either way the sums stand in the order of the lengths, on which FindRecords
  // relies.
  if (!ignored.IsValid()) return ComputeMD5HexOfBeginnings(text, lengths);
  std::vector<sstring> checksums;
  for (size_t length : lengths) checksums.push_back(ComputeChecksum(text.substr(0, length)));
  return checksums;
}

// Less than this may be a header that many files have in common, or grow.
constexpr size_t keySize = 64;

// Short texts share one key. So do all texts while a pattern is set, since a difference that is to
// be ignored may lie within the first 64 bytes and would change the key.
sstring SeenData::GetKey(std::string_view text) const {
  return text.size() < keySize || ignored.IsValid() ? "" : ComputeMD5HexOfString(text.substr(0, keySize));
}

// Earlier versions kept several places, each with a sum and a digest of the 1 KB before it, or one with an MD5 sum.
static KnownEnd ReadEnd(ConfigNode* node) {
  const uint64_t place = GetCount(node, "bytes_already_processed");
  uint64_t length = 0;
  std::string digest;
  if (std::istringstream(std::string(OptionText(node, "end_digest"))) >> length >> digest)
    return {place, length, digest};
  std::istringstream places{std::string(OptionText(node, "places"))};
  // Only the last digest is wanted, so the loop has no body: "100 7 aa 250 9 bb" leaves "bb", as
  // the read that fails at the end does not touch it.
  for (uint64_t end, sum; places >> end >> sum >> digest;) {
  }
  if (digest.empty()) digest = OptionText(node, "end_checksum");
  return {place, digest.empty() ? 0 : KnownEnd::leastLength, digest};
}

// The former program can go on with these records. It would take the digest for another one under the name that it
// gave to its own.
static void WriteRecord(ConfigNode* node, const SeenDataRecord& record) {
  SetNodeString(node, "log_filename", record.logFilename);
  SetNodeInt(node, "bytes_checksummed", static_cast<int64_t>(record.bytesChecksummed));
  SetNodeInt(node, "bytes_already_processed", static_cast<int64_t>(record.GetEnd()));
  SetNodeString(node, "checksum", record.checksum);
  // ReadEnd takes this apart again: the length, a blank, the digest.
  if (!record.end.digest.empty())
    SetNodeString(node, "end_digest", std::to_string(record.end.length) + " " + record.end.digest);
  if (record.hasGrown) SetNodeBool(node, "has_grown", true);
  if (record.hasLines) SetNodeBool(node, "has_lines", true);
  if (record.readAt > 0) SetNodeInt(node, "read_at", record.readAt);
  if (!record.movedFrom.empty()) SetNodeString(node, "moved_from", record.movedFrom);
  if (!record.headers.empty()) SetNodeString(node, "headers", EncodeBase64(record.headers));  // any bytes
}

void SeenData::Load(Profile& profile) {
  const uint64_t sizeOfLines = GetCount(profile.GetDatabaseInfo().GetNode(), "read_lines");
  const bool areLinesKnown = lines.Open(profile.GetMainDirectory(), sizeOfLines);
  if (!areLinesKnown && sizeOfLines > 0) {  // what a run writes in its place must not count when that is killed
    SetNodeInt(profile.GetDatabaseInfo().GetNode(), "read_lines", 0);
    profile.GetDatabaseInfo().Write();
  }
  for (ConfigNode* node : GetInfoGroup(profile, "seen_data")->Subnodes()) {
    SeenDataRecord record;
    record.number = std::strtoull(node->GetName(), nullptr, 10);
    record.checksum = GetNodeString(node, "checksum");
    record.bytesChecksummed = GetCount(node, "bytes_checksummed");
    record.end = ReadEnd(node);
    record.logFilename = GetNodeString(node, "log_filename");
    record.hasGrown = OptionBool(node, "has_grown", false);
    // Without the stored lines the flag would promise something that nobody can compare with.
    record.hasLines = areLinesKnown && OptionBool(node, "has_lines", false);
    record.readAt = static_cast<int64_t>(GetCount(node, "read_at"));
    record.movedFrom = OptionText(node, "moved_from");
    record.headers = DecodeBase64(OptionText(node, "headers"));
    if (record.bytesChecksummed < beginningSize) record.end.place = record.bytesChecksummed;
    // A sum of no bytes would fit the beginning of every file.
    if (record.bytesChecksummed == 0) continue;
    // Keeps the numbers of new records above all that are in use.
    lastNumber = std::max(lastNumber, record.number);
    AddRecord(ignored.IsValid() ? "" : sstring(OptionText(node, "start_checksum")), std::move(record));
  }
  // These go to finishedBefore, not to finished. Save writes finished alone, so a file that is
  // neither skipped nor read to its end in this run is forgotten.
  for (ConfigNode* node : GetInfoGroup(profile, "finished_files")->Subnodes())
    finishedBefore[node->GetName()] = std::strtoull(node->GetStringValue(), nullptr, 10);
  for (ConfigNode* node : GetInfoGroup(profile, "last_rows")->Subnodes())
    lastRows[node->GetName()] = node->GetStringValue();
}

// Drops what is known of the file before, so UpdateSeenDataRecord must have run for that one.
// GoOnWith comes after this, as it needs the new pathname.
void SeenData::StartFile(const sstring& newPathname) {
  pathname = newPathname;
  beginning.clear();
  end = KnownEnd();
  hasGrown = hasLines = false;
  movedFrom.clear();
  headers.clear();
  readAt = time(nullptr);
  current = nullptr;
}

// Grouping by length means that each beginning is summed once, however many records share it. The
// record that was read furthest comes first. The pointers lead into records and end with the
// removal of their record.
std::vector<const SeenDataRecord*> SeenData::FindRecords(std::string_view text) const {
  std::map<size_t, std::vector<const SeenDataRecord*>> byLength;
  // A set, because GetKey may give the shared key itself, and its records would then be found
  // twice.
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

// Packing commonly keeps the time of a file while its size changes, so another state with the same
// time points to the same log. The time is in nanoseconds: 1700000000 s and 5 ns make
// "_1700000000000000005". The "_" keeps a number from matching the tail of a longer one.
bool SeenData::WasFinished(const sstring& stateOfPackedFile, int64_t modified) const {
  const std::string time = "_" + std::to_string(modified);  // as DescribeFileState writes it
  return std::ranges::any_of(
      finishedBefore, [&](const auto& file) { return file.first != stateOfPackedFile && file.first.ends_with(time); });
}

const SeenDataRecord* SeenData::FindNewestRecordOf(std::string_view name) const {
  const auto found = newestOfNames.find(name);
  return found == newestOfNames.end() ? nullptr : found->second;
}

std::vector<const SeenDataRecord*> SeenData::FindNewestRecordsOfName(std::string_view fileName) const {
  std::vector<const SeenDataRecord*> found;
  for (const auto& [path, record] : newestOfNames) {
    // Without a "/", rfind gives npos, and adding 1 makes that 0: the whole path is the name.
    if (std::string_view(path).substr(path.rfind('/') + 1) == fileName) found.push_back(record);
  }
  return found;
}

// Several parts may have come from the same log; the set names it once.
std::set<sstring> SeenData::FindFormerLogs(const sstring& newestPart) const {
  std::set<sstring> found;
  for (const auto& [number, known] : byNumber) {
    const SeenDataRecord& record = known->second;
    if (!record.movedFrom.empty() && FindNewestPart(record.logFilename) == newestPart) found.insert(record.movedFrom);
  }
  return found;
}

bool SeenData::IsRecordOf(uint64_t number, const sstring& name) const {
  const auto known = byNumber.find(number);
  return known != byNumber.end() && known->second->second.logFilename == name;
}

// See SeenDataRecord::movedFrom. The file of the record has this path now.
static sstring FindFormerLog(const SeenDataRecord& record, const sstring& path) {
  // When the file of /a/access.log is found as /b/access.log.1, the newest parts differ and the
  // former log is /a/access.log. When it is found as /a/access.log.1, they are equal and nothing
  // is noted. A file that bears the newest name itself has no former log.
  const sstring newestPart = FindNewestPart(path);
  if (!path.starts_with('/') || path == newestPart) return "";
  // A former log that is already noted stays, so later renames of the part do not replace it.
  const bool isMoved = record.movedFrom.empty() && FindNewestPart(record.logFilename) != newestPart;
  return isMoved ? FindNameOfLog(record.logFilename, FileExists) : record.movedFrom;
}

void SeenData::Rename(uint64_t number, const std::string& newName) {
  const auto known = byNumber.find(number);
  if (known == byNumber.end()) return;
  SeenDataRecord& record = known->second->second;
  // ForgetName and FindFormerLog both need the old name, so they come before it is overwritten,
  // and NoteName after it. A number without a record changes nothing.
  ForgetName(record);
  record.movedFrom = FindFormerLog(record, newName);
  record.logFilename = newName;
  NoteName(record);
}

// The indexes keep the address of the entry, so Records must be a container that never moves its
// elements.
const SeenDataRecord* SeenData::AddRecord(const sstring& key, SeenDataRecord record) {
  Records::value_type& added = *records.emplace(key, std::move(record));
  byNumber[added.second.number] = &added;
  NoteName(added.second);
  return &added.second;
}

void SeenData::NoteName(const SeenDataRecord& record) {
  const SeenDataRecord*& newest = newestOfNames[record.logFilename];
  // The highest number wins in whatever order records come: 7 after 12 leaves 12 in place.
  if (!newest || newest->number <= record.number) newest = &record;
}

// The name may belong to a newer record by now, which must stay. Call this while the record still
// exists and has its old name.
void SeenData::ForgetName(const SeenDataRecord& record) {
  if (FindNewestRecordOf(record.logFilename) == &record) newestOfNames.erase(record.logFilename);
}

bool SeenData::SkipFinished(const sstring& fileState, const sstring& name, bool mayLackLines) {
  const auto file = finishedBefore.find(fileState);
  if (file == finishedBefore.end()) return false;
  const auto known = file->second == 0 ? byNumber.end() : byNumber.find(file->second);
  // Returns before the file is noted as finished, so that it is read again to get its lines.
  if (known != byNumber.end() && !known->second->second.hasLines && !mayLackLines) return false;
  // Carries the entry over, else the next Save would drop it.
  finished.insert(*file);
  if (known != byNumber.end() && known->second->second.logFilename != name) Rename(file->second, name);
  return true;
}

// The current record may be that of another file with the same beginning, as when this one is an
// old copy. Then 0 is noted, so that SkipFinished does not rename the other's record. Before
// UpdateSeenDataRecord has run, current is still the record taken by GoOnWith.
void SeenData::FinishCurrentFile(const sstring& fileState) {
  const bool hasOwnRecord = current && current->logFilename == pathname;
  finished[fileState] = hasOwnRecord ? current->number : 0;
}

// The record must be an element of records, since RemoveCurrentRecord finds it by its address.
void SeenData::GoOnWith(const SeenDataRecord& record) {
  current = &record;
  hasGrown = record.hasGrown;
  hasLines = record.hasLines;
  movedFrom = FindFormerLog(record, pathname);
  headers = record.headers;
}

// Whether only the beginning is known of a file that had more: earlier versions kept one record for all logs that begin
// alike. So it stays beside the new one, else the other logs would count twice.
static bool MayStandForOthers(const SeenDataRecord& record) {
  return record.end.digest.empty() && record.GetEnd() > record.bytesChecksummed;
}

void SeenData::RemoveCurrentRecord() {
  for (const sstring& key : {sstring(), GetKey(beginning)}) {
    const auto [first, last] = records.equal_range(key);
    // Compares addresses, as other records may have the same key and even the same checksum.
    const auto found = std::find_if(first, last, [&](const auto& known) { return &known.second == current; });
    if (found == last) continue;
    // Both of these read the current record, so its entry in records is erased last.
    ForgetName(*current);
    byNumber.erase(current->number);
    records.erase(found);
    break;
  }
  current = nullptr;
}

static std::string FindHeaders(std::string_view text) {
  std::string headers;
  ForEachLine(text, [&](std::string_view line, size_t) {
    if (IsW3cHeader(line)) AddHeader(headers, line);
  });
  return headers;
}

void SeenData::UpdateSeenDataRecord() {
  noting->Finish();
  // The file may be an old copy.
  if (end.place == 0 || beginning.empty() || (current && end.place < current->GetEnd())) return;
  SeenDataRecord record;
  // With a pattern, records are stored without a digest, and MayStandForOthers would take them for
  // shared ones and keep them all.
  const bool isReplaced = current && (ignored.IsValid() || !MayStandForOthers(*current));
  // A file read again without growth keeps its number and time: record 7 with its end at 5000
  // stays 7, while an end at 6000 gets the next free number.
  const bool isSame = isReplaced && current->logFilename == pathname && current->GetEnd() == end.place;
  record.number = isSame ? current->number : ++lastNumber;
  // The beginning may reach beyond the place: with 4096 bytes of it and a place of 300, only 300
  // are summed.
  record.bytesChecksummed = std::min<uint64_t>(end.place, beginning.size());
  record.checksum = ComputeChecksum(std::string_view(beginning).substr(0, record.bytesChecksummed));
  // The digest is made of the unchanged text, so it would differ where just the ignored part does.
  record.end = ignored.IsValid() ? KnownEnd(end.place) : end;
  record.logFilename = pathname;
  record.hasGrown = hasGrown;
  record.hasLines = hasLines;
  record.readAt = isSame ? current->readAt : readAt;
  record.movedFrom = movedFrom;
  if (headers != FindHeaders(beginning)) record.headers = headers;
  // Has to follow the last use of the old record's fields, and to precede AddRecord: with the same
  // number, it would otherwise take the new entry out of byNumber.
  if (isReplaced) RemoveCurrentRecord();
  const std::string_view known = std::string_view(beginning).substr(0, record.bytesChecksummed);
  current = AddRecord(GetKey(known), std::move(record));
}

// The current file is turned into a record first, so that it is among those written. This changes
// only the nodes; SaveSeenDataRecords writes them out.
void SeenData::Save(Profile& profile) {
  UpdateSeenDataRecord();
  isWorthSaving = false;
  lines.NoteOutput();
  StoreLines(profile);
  if (mode == ReadMode::New)
    lines.ForgetOldLines(profile.GetMainDirectory(),
                         PermissionsOption(profile.GetContext(), databaseFilePermissions, 0644));
  // Taken after the lines are stored, since Load passes this size to lines.Open to tell whether
  // they are the ones it expects.
  SetNodeInt(profile.GetDatabaseInfo().GetNode(), "read_lines", static_cast<int64_t>(lines.GetSize()));

  ConfigNode* group = GetInfoGroup(profile, "seen_data");
  group->DeleteAllSubnodes();
  for (const auto& [number, known] : byNumber) {
    ConfigNode* node = AddSubnode(group, std::to_string(number).c_str());
    WriteRecord(node, known->second);
    if (!known->first.empty()) SetNodeString(node, "start_checksum", known->first);
  }

  group = GetInfoGroup(profile, "finished_files");
  group->DeleteAllSubnodes();
  for (const auto& [fileState, number] : finished) SetNodeInt(group, fileState, static_cast<int64_t>(number));

  group = GetInfoGroup(profile, "last_rows");
  group->DeleteAllSubnodes();
  for (const auto& [table, value] : lastRows) SetNodeString(group, table, value);

  ConfigNode* names = GetInfoGroup(profile, "processed_filenames");
  // Reading everything starts the list afresh; in other modes the names add up over the runs.
  if (mode == ReadMode::All) names->DeleteAllSubnodes();
  for (const sstring& name : pathnames) SetNodeBool(names, GetProcessedFileKey(name), true);
}

void SeenData::StoreLines(Profile& profile) {
  noting->Finish();
  waitingText = 0;
  lines.Store(profile.GetMainDirectory(), PermissionsOption(profile.GetContext(), databaseFilePermissions, 0644));
}

// Writes the lines out once 32 MB of text are waiting, or at once with all. StoreLines sets the
// count back to 0.
void StoreReadLines(Profile& profile, bool all) {
  constexpr uint64_t enough = 32 << 20;  // the digests of 130,000 lines take a megabyte
  SeenData& seen = profile.GetContext().State<LogSourceState>().seenData;
  if (all || seen.waitingText >= enough) seen.StoreLines(profile);
}

void SaveSeenDataRecords(Profile& profile) {
  profile.GetContext().State<LogSourceState>().seenData.Save(profile);
  profile.GetDatabaseInfo().Write();
}

// The names of this run are in pathnames until Save copies them to the group, so both have to be
// asked.
bool IsFileAlreadyProcessed(Profile& profile, const sstring& pathname) {
  if (profile.GetContext().State<LogSourceState>().seenData.pathnames.contains(pathname)) return true;
  return GetInfoGroup(profile, "processed_filenames")->FindSubnode(GetProcessedFileKey(pathname)) != nullptr;
}
