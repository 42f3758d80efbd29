#include "logs/sources/log_data_reader.h"

#include <algorithm>
#include <set>
#include <utility>

#include "base/debug_output.h"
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

// Records know no NULs.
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
  if (!seen) return true;

  sstring pathname = source.GetTypeName();
  seen->StartFile(pathname);
  SetNodeString(ctx.processState.volatileNode, "processing_log_filename", pathname);
  if (progress) progress->SetStepLabel(source.GetProgressLabel());
  if (source.GetMemory() == LogSource::Memory::LastRow) return true;
  if (source.mode != ReadMode::New) {
    // A run that begins anew knows its own files, so that a copy beside the log counts once.
    if (source.mode == ReadMode::All && source.GetFileSize() > 0) SkipSeenData();
    return true;
  }
  SkipSeenData();
  if (position == 0 && seen->FindNewestRecordOf(pathname)) begunAnew.push_back(pathname);
  const bool isUnknown = position == 0 && !seen->beginning.empty();
  if (!isUnknown || source.GetMemory() == LogSource::Memory::Beginning) return true;
  ReportMissingLogData(ctx, "$lang_messages.ERROR_ODBC_UNKNOWN_ROWS", {pathname});
  seen->beginning.clear();
  return NextFile();
}

void LogDataReader::NoteFinishedFile(const sstring& nextState) {
  isFinished = isFinished && seen->places.GetEnd() == position;
  if (nextState == fileState) return;  // the next file of an archive
  if (isFinished && !fileState.empty()) seen->FinishCurrentFile(fileState);
  fileState = nextState;
  isFinished = true;
}

size_t LogDataReader::Read(char* buffer, size_t size) {
  size_t n = ahead.copy(buffer, size, aheadStart);
  aheadStart += n;
  // What is no file may keep its next bytes for long.
  constexpr size_t leastRead = 1024;
  if (n == 0 || (source.GetFileSize() > 0 && size - n >= leastRead)) n += text.Read(buffer + n, size - n);
  const bool isBeginning = position < SeenData::beginningSize && seen && position == seen->beginning.size();
  if (isBeginning && source.GetMemory() != LogSource::Memory::LastRow) {
    seen->beginning += ReplaceNuls({buffer, std::min<size_t>(n, SeenData::beginningSize - position)});
  }
  position += n;
  if (seen) recent.append(buffer, n);
  // A last line that was left by the run before is here again, without its end.
  if (!skippedBeginning.empty() && std::string_view(buffer, n).find('\n') != std::string_view::npos)
    seen->hasGrown = true;
  if (recent.size() > 2 * mostRecent) recent.erase(0, recent.size() - mostRecent);
  if (progress) {
    progress->SetPosition(source.GetPosition());
    progress->AddLogBytes(n);
  }
  return n;
}

void LogDataReader::LookAhead(const std::function<size_t(std::string_view)>& look) {
  constexpr size_t mostInMemory = 8 << 20;
  const bool isReadTwice = source.IsQuickToRead();
  if (aheadStart == ahead.size() && !ReadAhead()) return;
  size_t again = look(std::string_view(ahead).substr(aheadStart));
  while (!isReadTwice && again != isEnough && ahead.size() - aheadStart < mostInMemory) {
    const size_t start = ahead.size() - again;
    if (!ReadAhead()) return;
    again = look(std::string_view(ahead).substr(start));
  }
  if (isReadTwice && again != isEnough && LookFurther(ahead.substr(ahead.size() - again), look))
    ReadAgainFrom(position);
}

// Shows the text behind what is ahead, and this in front of it. False where there is none.
bool LogDataReader::LookFurther(std::string shown, const std::function<size_t(std::string_view)>& look) {
  for (bool hasText = false;; hasText = true) {
    StopIfCancelled();
    const size_t again = shown.size();
    shown.resize(again + searchedBlock);
    const size_t n = text.Read(shown.data() + again, searchedBlock);
    if (n == 0) return hasText;
    shown.resize(again + n);
    const size_t rest = look(shown);
    if (rest == isEnough) return true;
    shown.erase(0, shown.size() - rest);
  }
}

void LogDataReader::ReadAgainFrom(uint64_t place) {
  const std::string before = recent;
  Restart();
  SkipText(place);
  recent = before;
}

void LogDataReader::MarkProcessed(uint64_t unused) {
  if (!seen || unused > recent.size()) return;  // only a large hole is so long, and nothing new stands before it
  const size_t used = recent.size() - unused;
  seen->places.Add(position - unused, std::string_view(recent).substr(0, used));
  recent.erase(0, used - std::min(used, KnownPlace::pieceSize));
  if (unused > 0 || !text.IsUpToDate() || source.GetMemory() != LogSource::Memory::LastRow) return;
  const LogSource::LastRow row = source.GetLastRow();
  seen->lastRows[row.table] = row.value;
}

static char GetKind(char c) {
  const bool isLetter = (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c & 0x80) != 0;
  return IsDigit(c) ? '0' : isLetter ? 'a' : c;
}

// Whether the text may end within a line: in a log that grows, or where the line before has another end. Tables that
// other programs have written often lack the last line end.
bool LogDataReader::MayBeInLine() const {
  if (seen->hasGrown) return true;
  const std::string_view known(recent);
  size_t lineEnd = known.rfind('\n');
  const size_t last = known.find_last_not_of('\0');
  if (lineEnd == known.npos || last <= lineEnd) return false;
  if (lineEnd > 0 && known[lineEnd - 1] == '\r') lineEnd--;
  return lineEnd > 0 && GetKind(known[lineEnd - 1]) != GetKind(known[last]);
}

bool LogDataReader::LeavesLastLine() const {
  const bool isFollowed = source.mode == ReadMode::All || source.mode == ReadMode::New;
  return isFollowed && (source.IsBeingWritten(MayBeInLine()) || !source.IsComplete());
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
  if (const SeenDataRecord* record = FindRecord(*seen)) {
    seen->GoOnWith(*record, position);
    const bool isOfEarlierVersion = record->places.back().sum == 0 && !record->places.back().checksum.empty();
    if (isOfEarlierVersion && position >= record->GetEnd()) FindPlaces();
  } else if (nuls > 0) {
    SkipTextAfter(nuls);
  }
  // It may have been rotated since.
  const std::string pathname = source.GetTypeName();
  for (const std::string& name : std::set<std::string>{FindNameOfLog(pathname), pathname}) {
    if (position == 0 && source.mode == ReadMode::New) SkipMovedText(seen->FindNewestRecordOf(name));
  }
  if (position == 0) return;
  DebugLine(Debug::LogSources, "Seen before: ", position, " bytes of ", source.GetTypeName());
  skippedBeginning = std::string_view(seen->beginning).substr(0, position);
  MarkProcessed(0);
}

// Earlier versions kept no places of what they had read.
void LogDataReader::FindPlaces() {
  if (!source.IsQuickToRead()) return;
  const uint64_t end = position;
  ReadAgainFrom(0);
  KnownPlaces places;
  uint64_t start = 0;
  LookAhead([&](std::string_view shown) {
    shown = shown.substr(0, end - start);
    places.Add(start + shown.size(), shown);
    const size_t again = std::min(shown.size(), KnownPlace::pieceSize);
    start += shown.size() - again;
    return start + again == end ? isEnough : again;
  });
  SkipText(end);
  seen->places = std::move(places);
}

// The text is no longer where it was: some programs cut their log from the front, and one that comes back from a backup
// lacks its last lines.
void LogDataReader::SkipMovedText(const SeenDataRecord* record) {
  if (!record || source.GetFileSize() == 0) return;
  PlaceSearch search(record->places);
  if (search.IsOver()) return;
  LookAhead([&](std::string_view shown) {
    const size_t again = search.Add(shown);
    return search.IsOver() ? isEnough : again;
  });
  const std::vector<KnownPlace> found = search.GetFound();
  if (found.empty()) {
    if (search.HasNewBeginning())
      ReportLogChange(ctx, "$lang_messages.MSG_LOG_BEGINS_WITH_NEWEST", {source.GetTypeName()});
    return;
  }
  if (found.back().checksum != record->places.back().checksum)
    ReportLogChange(ctx, "$lang_messages.MSG_LOG_LOST_TEXT", {source.GetTypeName()});
  SkipTo(found.back().end);
  SkipRestOfLine();
  seen->GoOnWithPartOf(*record, found);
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
    if (record->GetEnd() <= nuls) continue;
    SeenDataRecord known = *record;
    known.places.back().end -= nuls;
    SkipKnownText(known);
    if (position < known.GetEnd()) seen->beginning.clear();  // nobody knows where it ended: no record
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

// False when the file is another one, which only begins like that of the record, or when it has lost text.
bool LogDataReader::SkipKnownText(const SeenDataRecord& record) {
  const KnownPlace& place = record.places.back();
  // What comes only once has to be taken for the same.
  const bool isCertain = place.checksum.empty() || source.GetFileSize() == 0;
  SkipTo(place.end);
  if (position < place.end) {
    const bool isCopy = place.sum == 0 || source.GetTypeName() != record.logFilename;
    return isCertain || !source.IsComplete() ||
           (isCopy && MayBePartsOfOneLog(source.GetTypeName(), record.logFilename));
  }
  if (!isCertain && !place.EndsBehind(recent)) return false;
  if (SkipRestOfLine() && source.mode == ReadMode::New)
    ReportLogChange(ctx, "$lang_messages.MSG_LOG_LINE_WAS_CUT", {source.GetTypeName()});
  return true;
}

// Keeps the last text before that place.
void LogDataReader::SkipTo(uint64_t end) {
  const auto length = std::min<uint64_t>(end, KnownPlace::pieceSize);
  SkipText(end - length - position);
  while (ahead.size() - aheadStart < length && ReadAhead()) {
  }
  recent.assign(ahead, aheadStart, length);
  aheadStart += recent.size();
  position += recent.size();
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

// An earlier run may have ended within a line. The rest of it, up to a line end or a hole, means nothing alone. Returns
// whether there was any.
bool LogDataReader::SkipRestOfLine() {
  bool hasText = false;
  for (char last = recent.back(); last != '\n';) {
    if (aheadStart == ahead.size() && !ReadAhead()) break;
    const char next = ahead[aheadStart];
    if (next == '\0' || (last == '\r' && next != '\n')) break;
    hasText = hasText || (next != '\r' && next != '\n');
    last = next;
    recent += next;
    aheadStart++;
    position++;
  }
  return hasText;
}
