#include "logs/sources/log_data_reader.h"

#include <algorithm>
#include <utility>

#include "base/debug_output.h"
#include "base/digests.h"
#include "config/messages.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "logs/sources/log_source_state.h"
#include "logs/sources/rotated_files.h"
#include "logs/sources/rotated_parts.h"
#include "tasks/safe_points.h"
#include "tasks/task_progress.h"

constexpr size_t aheadBlock = 64 << 10;
constexpr size_t searchedBlock = 256 << 10;
constexpr size_t mostRecent = 32 << 20;  // no line is so long, only a hole

// Records of earlier versions know no NULs.
static std::string ReplaceNuls(std::string_view text) {
  return ReplaceAll(text, std::string_view("\0", 1), "@");
}

LogDataReader::LogDataReader(LogSource& source)
    : ctx(source.ctx),
      source(source),
      text(source),
      seen(source.mode == ReadMode::Sample ? nullptr : &ctx.State<LogSourceState>().seenData),
      progress(source.mode == ReadMode::Sample ? nullptr : FindTaskProgress(ctx)) {
  if (seen) seen->StartRun(source.profile, source.mode);
  source.Open();
}

bool LogDataReader::NextFile() {
  if (seen) seen->UpdateSeenDataRecord();
  if (hasFile) isFinished = isFinished && source.IsComplete();
  bool opened = hasFile = source.OpenNextFile();
  if (seen) NoteFinishedFile(opened ? source.GetFileState() : "");
  if (!opened) {
    // A log that is read without its rotated parts loses what it had between the last run and the rotation.
    if (!begunAnew.empty()) ReportUnreadParts(ctx, source.profile, *seen, std::exchange(begunAnew, {}));
    return false;
  }
  StartText();
  skippedBeginning = {};
  years.clear();
  latestTimeByName = NewYears().FindLatestTimeByName(FindDateOfPart(source.GetTypeName()), GetTimeOfWriting());
  if (!seen) return true;

  sstring pathname = source.GetTypeName();
  seen->StartFile(pathname);
  SetNodeString(ctx.processState.volatileNode, "processing_log_filename", pathname);
  if (progress) progress->SetStepLabel(source.GetProgressLabel());
  if (source.GetMemory() == LogSource::Memory::LastRow) return true;
  if (source.mode != ReadMode::New) {
    // A run that begins anew knows its own files, so that a copy beside the log counts once.
    if (source.mode == ReadMode::All && source.GetFileSize() > 0) SkipSeenData();
    FindYears();
    return true;
  }
  SkipSeenData();
  if (position == 0 && seen->HasRecordOf(pathname)) begunAnew.push_back(pathname);
  FindYears();
  const bool isUnknown = position == 0 && !seen->beginning.empty();
  if (!isUnknown || source.GetMemory() == LogSource::Memory::Beginning) return true;
  ReportMissingLogData(ctx, "$lang_messages.ERROR_ODBC_UNKNOWN_ROWS", {pathname});
  seen->beginning.clear();
  return NextFile();
}

void LogDataReader::NoteFinishedFile(const sstring& nextState) {
  isFinished = isFinished && seen->processed == position;
  if (nextState == fileState) return;  // the next file of an archive
  if (isFinished && !fileState.empty()) seen->AddFinished(fileState);
  fileState = nextState;
  isFinished = true;
}

size_t LogDataReader::Read(char* buffer, size_t size) {
  size_t n = ahead.copy(buffer, size, aheadStart);
  aheadStart += n;
  // What is no file may keep its next bytes for long.
  constexpr size_t leastRead = 1024;
  if (n == 0 || (source.GetFileSize() > 0 && size - n >= leastRead)) n += text.Read(buffer + n, size - n);
  n = EndWithYear(buffer, n);
  const bool isBeginning = position < SeenData::beginningSize && seen && position == seen->beginning.size();
  if (isBeginning && source.GetMemory() != LogSource::Memory::LastRow) {
    seen->beginning += ReplaceNuls({buffer, std::min<size_t>(n, SeenData::beginningSize - position)});
  }
  position += n;
  if (seen) recent.append(buffer, n);
  if (recent.size() > 2 * mostRecent) recent.erase(0, recent.size() - mostRecent);
  if (progress) {
    progress->SetPosition(source.GetPosition());
    progress->AddLogBytes(n);
  }
  return n;
}

// Leaves what belongs to the next year to the next call.
size_t LogDataReader::EndWithYear(const char* buffer, size_t size) {
  for (const NewYears::Year& year : years) {
    if (year.end <= position || year.end >= position + size) continue;
    const size_t own = year.end - position;
    ahead.replace(0, std::exchange(aheadStart, 0), buffer + own, size - own);
    return own;
  }
  return size;
}

int64_t LogDataReader::GetLatestTime() const {
  for (const NewYears::Year& year : years) {
    if (position <= year.end) return year.latestTime;
  }
  constexpr int64_t step = 900;  // time zones differ by whole steps, so that a day ends with one
  const int64_t written = GetTimeOfWriting();
  return (latestTimeByName > 0 ? std::min(written, latestTimeByName) : written) / step * step;
}

int64_t LogDataReader::GetTimeOfWriting() const {
  const int64_t written = source.GetLatestTime();
  return written > 0 ? written : time(nullptr);
}

// Dates may lack their year. A file that goes on for longer than one is read twice, first to find where years begin.
void LogDataReader::FindYears() {
  if (!source.IsQuickToRead() || (aheadStart == ahead.size() && !ReadAhead())) return;
  if (!NewYears::BeginsWithShortDate(std::string_view(ahead).substr(aheadStart))) return;
  NewYears search;
  std::string block = ahead.substr(aheadStart);
  size_t rest = search.Add(block);
  bool isAllAhead = true;
  for (;; isAllAhead = false) {
    StopIfCancelled();
    block.erase(0, block.size() - rest);
    block.resize(rest + searchedBlock);
    const size_t n = text.Read(block.data() + rest, searchedBlock);
    if (n == 0) break;
    block.resize(rest + n);
    rest = search.Add(block);
  }
  // What a file has gained since the last run is as new as the file.
  const bool hasGrown = source.mode == ReadMode::New && position > 0;
  const int64_t named = hasGrown ? 0 : FindDateOfPart(source.GetTypeName());
  latestTimeByName = search.FindLatestTimeByName(named, GetTimeOfWriting());
  years = search.FindEarlierYears(GetLatestTime());
  for (NewYears::Year& year : years) year.end += position;
  if (isAllAhead) return;
  const uint64_t start = position;
  const std::string before = recent;
  Restart();
  SkipText(start);
  recent = before;
}

void LogDataReader::MarkProcessed(uint64_t unused) {
  if (!seen || unused > recent.size()) return;  // only a large hole is so long, and nothing new stands before it
  seen->processed = position - unused;
  const size_t used = recent.size() - unused;
  const size_t kept = std::min(used, SeenData::endSize);
  recent.erase(0, used - kept);
  seen->endOfProcessed = ReplaceNuls(std::string_view(recent).substr(0, kept));
  if (unused > 0 || !text.IsUpToDate() || source.GetMemory() != LogSource::Memory::LastRow) return;
  const LogSource::LastRow row = source.GetLastRow();
  seen->lastRows[row.table] = row.value;
}

bool LogDataReader::ReadAhead() {
  if (aheadStart == ahead.size()) {
    ahead.clear();
    aheadStart = 0;
  }
  size_t known = ahead.size();
  ahead.resize(known + aheadBlock);
  ahead.resize(known + text.Read(ahead.data() + known, aheadBlock));
  return ahead.size() > known;
}

// A log that is being written may take long to fill its beginning. The output of a command that only is slow must not
// be taken for one: it would count twice.
bool LogDataReader::HasStalled() {
  constexpr int shortWait = 100, waits = 100;
  if (ahead.empty() || !source.IsStream()) return false;
  for (int i = 0; i < waits; i++) {
    if (!source.IsSilent(shortWait)) return false;
    if (source.whenIdle) source.whenIdle();
  }
  return true;
}

void LogDataReader::SkipSeenData() {
  seen->beginning = ReadBeginning();
  const uint64_t nuls = text.GetLeadingNuls();
  const SeenDataRecord* record = FindRecord(*seen);
  seen->SetCurrentRecord(record);
  if (!record && nuls > 0) SkipTextAfter(nuls);
  if (position == 0) return;
  DebugLine(Debug::LogSources, "Seen before: ", position, " bytes of ", source.GetTypeName());
  skippedBeginning = std::string_view(seen->beginning).substr(0, position);
  MarkProcessed(0);
}

std::string LogDataReader::ReadBeginning() {
  while (ahead.size() < SeenData::beginningSize && !HasStalled() && ReadAhead()) {
  }
  return ReplaceNuls(std::string_view(ahead).substr(0, SeenData::beginningSize));
}

const SeenDataRecord* LogDataReader::FindRecord(const SeenData& records) {
  for (const SeenDataRecord* record : records.FindRecords(ReadBeginning())) {
    StopIfCancelled();
    if (progress) {
      progress->SetStepLabel(GetMessageText(ctx, "$lang_stats.progress.skipping_previously_seen_data"));
    }
    const bool isKnown = SkipKnownText(*record);
    if (progress) progress->SetStepLabel(source.GetProgressLabel());
    if (isKnown) return record;
    Restart();
  }
  return nullptr;
}

// Earlier versions took the NULs at the beginning of a file for text, and counted them. So all logs with many of them
// began alike, and what they read of one stands for all.
void LogDataReader::SkipTextAfter(uint64_t nuls) {
  const std::string beginning = std::string(std::min<uint64_t>(nuls, SeenData::beginningSize), '@') + seen->beginning;
  for (const SeenDataRecord* record : seen->FindRecords(beginning.substr(0, SeenData::beginningSize))) {
    if (record->bytesAlreadyProcessed <= nuls) continue;
    SeenDataRecord known = *record;
    known.bytesAlreadyProcessed -= nuls;
    SkipKnownText(known);
    if (position < known.bytesAlreadyProcessed) seen->beginning.clear();  // nobody knows where it ended: no record
    return;
  }
}

void LogDataReader::StartText() {
  text.StartFile();
  position = 0;
  ahead.clear();
  aheadStart = 0;
  recent.clear();
}

void LogDataReader::Restart() {
  source.Restart();
  StartText();
}

// False when the file is another one, which only begins like that of the record.
bool LogDataReader::SkipKnownText(const SeenDataRecord& record) {
  // What comes only once has to be taken for the same.
  const bool isCertain = record.endChecksum.empty() || source.GetFileSize() == 0;
  const auto length = std::min<uint64_t>(record.bytesAlreadyProcessed, SeenData::endSize);
  SkipText(record.bytesAlreadyProcessed - length);
  while (ahead.size() - aheadStart < length && ReadAhead()) {
  }
  recent.assign(ahead, aheadStart, length);
  aheadStart += recent.size();
  position += recent.size();
  if (recent.size() < length) return isCertain || MayBePartsOfOneLog(source.GetTypeName(), record.logFilename);
  if (!isCertain && ComputeMD5HexOfString(ReplaceNuls(recent)) != record.endChecksum) return false;
  SkipRestOfLine(recent.back());
  return true;
}

void LogDataReader::SkipText(uint64_t bytes) {
  while (bytes > 0) {
    if (aheadStart == ahead.size()) {
      if (text.Skip(bytes)) {
        position += bytes;
        return;
      }
      if (!ReadAhead()) return;
    }
    uint64_t n = std::min<uint64_t>(bytes, ahead.size() - aheadStart);
    aheadStart += n;
    position += n;
    bytes -= n;
  }
}

// An earlier run may have ended within a line. The rest of it, up to a line end or a hole, means nothing alone.
void LogDataReader::SkipRestOfLine(char last) {
  while (last != '\n') {
    if (aheadStart == ahead.size() && !ReadAhead()) return;
    char next = ahead[aheadStart];
    if (next == '\0' || (last == '\r' && next != '\n')) return;
    last = next;
    recent += next;
    aheadStart++;
    position++;
  }
}
