#include "logs/sources/log_data_reader.h"

#include <algorithm>
#include <utility>

#include "base/debug_output.h"
#include "base/files.h"
#include "config/messages.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "logs/sources/log_comparison.h"
#include "logs/sources/log_source_state.h"
#include "logs/sources/rotated_files.h"
#include "logs/sources/rotated_parts.h"
#include "tasks/safe_points.h"
#include "tasks/task_progress.h"

constexpr size_t aheadBlock = 64 << 10;
constexpr size_t searchedBlock = 256 << 10;
constexpr size_t mostRecent = 32 << 20;  // no line is so long, only a hole
constexpr uint64_t leastBefore = 1024;   // that KnownEnd needs

// Records know no NULs.
static std::string ReplaceNuls(std::string_view text) {
  return ReplaceAll(text, std::string_view("\0", 1), "@");
}

// When the last line of the file was written at the latest. Copies may have a later time than their name.
static int64_t FindLatestTime(const LogSource& source) {
  constexpr int64_t month = 31 * 24 * 3600;  // for which a file may be named
  const int64_t written = source.GetLatestTime(), named = FindDateOfPart(source.GetTypeName());
  return named > 0 ? std::min(written, named + month) : written;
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
  while (OpenFile()) {
    if (BeginFile()) return true;
  }
  return false;
}

bool LogDataReader::OpenFile() {
  if (seen) seen->UpdateSeenDataRecord();
  if (hasFile) isFinished = isFinished && source.IsComplete();
  ReportKnownOutput();
  bool opened = hasFile = source.OpenNextFile();
  if (seen) NoteFinishedFile(opened ? source.GetFileState() : "");
  if (!opened) {
    // A log that is read without its rotated parts loses what it had between the last run and the rotation.
    std::erase_if(begunAnew, [&](const auto& log) { return copiedElsewhere.contains(log.second); });
    if (!begunAnew.empty() && !source.HasNewFiles())
      ReportUnreadParts(ctx, source.profile, *seen, std::exchange(begunAnew, {}));
    return false;
  }
  return true;
}

// False when nothing of it can be taken now.
bool LogDataReader::BeginFile() {
  StartText();
  skippedBeginning = {};
  digests.reset();
  knownLines.reset();
  noted = endOfKnownLines = 0;
  if (!seen) return true;

  sstring pathname = source.GetTypeName();
  seen->StartFile(pathname);
  seen->hasLines = (source.mode == ReadMode::All || source.mode == ReadMode::New) &&
                   source.GetMemory() == LogSource::Memory::Beginning;
  if (seen->hasLines) {
    digests = seen->lines.GetDigests();
    seen->lines.StartLog(GetNameOfLog(), seen->readAt);
  }
  SetNodeString(ctx.processState.volatileNode, "processing_log_filename", pathname);
  if (progress) progress->SetStepLabel(source.GetProgressLabel());
  if (source.GetMemory() == LogSource::Memory::LastRow) return true;
  if (source.mode != ReadMode::New) {
    // A run that begins anew knows its own files, so that a copy beside the log counts once.
    return source.mode == ReadMode::Once || source.GetFileSize() == 0 || SkipSeenData();
  }
  if (!SkipSeenData()) return false;
  const bool isUnknown = position == 0 && !seen->beginning.empty();
  if (!isUnknown || source.GetMemory() == LogSource::Memory::Beginning) return true;
  ReportMissingLogData(ctx, "$lang_messages.ERROR_ODBC_UNKNOWN_ROWS", {pathname});
  seen->beginning.clear();
  return false;
}

void LogDataReader::NoteFinishedFile(const sstring& nextState) {
  isFinished = isFinished && (seen->end.place == position || endOfKnownLines == position);
  if (nextState == fileState) return;  // the next file of an archive
  if (isFinished && !fileState.empty()) seen->FinishCurrentFile(fileState);
  fileState = nextState;
  isFinished = true;
}

size_t LogDataReader::Read(char* buffer, size_t size) {
  SkipKnownLines();
  if (knownLines) return ReadNewLines(buffer, size);
  size_t n = ahead.copy(buffer, size, aheadStart);
  aheadStart += n;
  // What is no file may keep its next bytes for long.
  constexpr size_t leastRead = 1024;
  if (n == 0 || (source.GetFileSize() > 0 && size - n >= leastRead)) n += text.Read(buffer + n, size - n);
  if (seen && source.GetMemory() != LogSource::Memory::LastRow) NoteBeginning({buffer, n});
  position += n;
  if (seen) recent.append(buffer, n);
  // A last line that was left by the run before is here again, without its end.
  if (!skippedBeginning.empty() && std::string_view(buffer, n).find('\n') != std::string_view::npos)
    seen->hasGrown = true;
  if (recent.size() > 2 * mostRecent) recent.erase(0, recent.size() - mostRecent);
  ShowProgress(n);
  return n;
}

// Gets the text that comes next. A short log may have grown since somebody looked at its beginning.
void LogDataReader::NoteBeginning(std::string_view next) {
  const size_t known = seen->beginning.size();
  if (position > known || known >= SeenData::beginningSize || next.size() <= known - position) return;
  seen->beginning += ReplaceNuls(next.substr(known - position, SeenData::beginningSize - known));
}

void LogDataReader::ShowProgress(size_t newBytes) {
  if (!progress) return;
  progress->SetPosition(source.GetPosition());
  progress->AddLogBytes(newBytes);
}

bool LogDataReader::LookAhead(const std::function<size_t(std::string_view)>& look) {
  constexpr size_t mostInMemory = 8 << 20;
  const bool isReadTwice = source.IsQuickToRead();
  if (aheadStart == ahead.size() && !ReadAhead()) return true;
  size_t again = look(std::string_view(ahead).substr(aheadStart));
  while (!isReadTwice && again != isEnough && ahead.size() - aheadStart < mostInMemory) {
    const size_t start = ahead.size() - again;
    if (!ReadAhead()) return true;
    again = look(std::string_view(ahead).substr(start));
  }
  if (isReadTwice && again != isEnough && LookFurther(ahead.substr(ahead.size() - again), look))
    ReadAgainFrom(position);
  return isReadTwice || again == isEnough;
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
  if (!seen || (knownLines && !IsOutput())) return;
  if (unused > recent.size()) return;  // only a large hole is so long, and nothing new stands before it
  // Behind lines that were read others may follow: a file that ends with them is compared again when it has grown.
  const uint64_t end = position - unused;
  if (end <= endOfKnownLines) return;
  const std::string_view used = std::string_view(recent).substr(0, recent.size() - unused);
  if (digests && !knownLines && end > noted) NoteLines(used.substr(used.size() - (end - noted)));
  noted = std::max(noted, end);
  seen->end = KnownEnd(end, used);
  recent.erase(0, used.size() - std::min<uint64_t>(used.size(), std::max(seen->end.length, leastBefore)));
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

// False for a log whose beginning cannot be read now: nobody knows what was read of it, so the next run reads it.
bool LogDataReader::SkipSeenData() {
  seen->beginning = ReadBeginning();
  if (seen->beginning.size() < SeenData::beginningSize && source.HasFailed()) {
    seen->beginning.clear();
    return false;
  }
  seen->readAt = GetTimeOfLines(seen->beginning, FindLatestTime(source));
  if (digests) seen->lines.StartLog(GetNameOfLog(), seen->readAt);
  if (digests && IsOutput() && LeaveOutKnownOutput()) return true;
  const uint64_t nuls = text.GetLeadingNuls();
  if (const SeenDataRecord* record = FindRecord(*seen)) {
    seen->GoOnWith(*record);
    if (digests && !record->hasLines && position >= record->GetEnd()) {
      NoteLinesBefore(position);
    } else if (digests) {  // a header may tell the date, and the next line may go with the one before
      for (std::string_view known : {seen->beginning, recent})
        ForEachLine(known, [&](std::string_view line, size_t) { digests->Read(line); });
    }
  } else if (nuls > 0) {
    SkipTextAfter(nuls);
  } else if (source.GetFileSize() > 0) {
    seen->beginning = ReadBeginning();  // it may have been emptied since
  }
  noted = position;
  if (position == 0) {
    const std::string pathname = source.GetTypeName();
    const bool isNew = !LookForKnownLines() && source.mode == ReadMode::New;
    const SeenDataRecord* former = isNew ? seen->FindNewestRecordOf(pathname) : nullptr;
    if (former) begunAnew[pathname] = former->number;
    return true;
  }
  DebugLine(Debug::LogSources, "Seen before: ", position, " bytes of ", source.GetTypeName());
  skippedBeginning = std::string_view(seen->beginning).substr(0, position);
  MarkProcessed(0);
  return true;
}

// What has no name is known by its beginning: others may say nearly the same.
std::string LogDataReader::GetNameOfLog() const {
  constexpr size_t enough = 1024;
  const std::string name = source.GetNameOfLog();
  return name.empty() ? seen->beginning.substr(0, enough) : name;
}

void LogDataReader::NoteLines(std::string_view lines) {
  if (noted == 0 && IsOutput()) seen->lines.StartLog(GetNameOfLog(), seen->readAt);
  const bool hasName = !IsOutput() || !source.GetNameOfLog().empty();
  const auto note = [&](std::string_view line, size_t) {
    const std::optional<uint64_t> digest = digests->Read(line);
    if (!digest) return;
    seen->lines.Add(*digest);
    if (!hasName) sample.Add(*digest);
  };
  const size_t rest = ForEachLine(lines, note);
  if (rest > 0) note(lines.substr(lines.size() - rest), 0);
}

// Earlier versions did not note the lines that they had read.
void LogDataReader::NoteLinesBefore(uint64_t end) {
  if (!source.IsLocalFile()) return;
  const std::string before = recent;
  Restart();
  std::string block;
  while (position < end && (aheadStart < ahead.size() || ReadAhead())) {
    StopIfCancelled();
    const auto length = std::min<uint64_t>(ahead.size() - aheadStart, end - position);
    block.append(ahead, aheadStart, length);
    aheadStart += length;
    position += length;
    const size_t lines = position < end ? block.rfind('\n') + 1 : block.size();
    NoteLines(std::string_view(block).substr(0, lines));
    block.erase(0, lines);
    if (source.profile) StoreReadLines(*source.profile, false);
  }
  recent = before;
  seen->hasLines = seen->isWorthSaving = true;
}

// The text is not where it was. A log that begins with new lines is a new one. Else it was cut, edited, or come from a
// backup: then lines that were read are left out, each for itself. False where hardly any was read.
bool LogDataReader::LookForKnownLines() {
  const std::string log = GetNameOfLog();
  if (!digests || IsOutput() || !seen->lines.Has(log)) return false;
  const int64_t since = FindEarliestKnown(seen->beginning, FindLatestTime(source));
  FirstLines first(*digests, source.mode == ReadMode::New ? SIZE_MAX : FirstLines::fewest);
  LookAhead([&](std::string_view shown) { return first.Add(shown); });
  const ReadLines::Known known = seen->lines.Find(log, since, &first.Get());
  const bool beginsWithKnownLines = first.BeginWith(known.lines);
  bool countsTwice = first.AreAmong(known.lines);
  // Of a log that is too long the first lines are not looked for.
  constexpr uint64_t shortestOfTooLong = ReadLines::mostLinesOfLog * 32;
  if (beginsWithKnownLines || (!known.areAll && source.GetFileSize() > shortestOfTooLong)) {
    DigestCounts lines = seen->lines.Find(log, since, nullptr).lines;
    LogComparison comparison(*digests, lines);
    const bool isWhole = LookAhead([&](std::string_view shown) { return comparison.Add(shown); });
    const bool isMadeOfKnownLines = comparison.IsMadeOfKnownLines();
    if (isMadeOfKnownLines && beginsWithKnownLines) {
      knownLines.emplace(std::move(lines), isWhole ? comparison.GetEndOfKnown() : UINT64_MAX);
      return seen->isWorthSaving = seen->hasChangedLog = true;
    }
    countsTwice |= isMadeOfKnownLines;
  }
  if (countsTwice && source.mode == ReadMode::New)
    ReportLogChange(ctx, "$lang_messages.MSG_LOG_COUNTS_TWICE", {source.GetTypeName()});
  return countsTwice;
}

// What comes only once, as the output of a command, may be the end of a log, or several logs, each of which has grown.
// So each line counts for itself. False where nobody knows the lines.
bool LogDataReader::LeaveOutKnownOutput() {
  const std::string name = GetNameOfLog();
  const bool areNoted = seen->lines.Has(name), haveTimes = HaveYears(seen->beginning).has_value();
  const std::vector<const SeenDataRecord*> records = seen->FindRecords(seen->beginning);
  if (!haveTimes || (records.empty() && !areNoted)) return false;
  ReadLines::Known known = seen->lines.Find(name, 0, nullptr);
  if (!known.areAll) return false;
  const uint64_t endBefore = records.empty() ? 0 : records.front()->GetEnd();
  knownLines.emplace(std::move(known.lines), areNoted ? UINT64_MAX : endBefore, areNoted, endBefore);
  if (records.empty()) return true;
  seen->GoOnWith(*records.front());
  seen->hasLines = true;
  skippedBeginning = std::string_view(seen->beginning).substr(0, endBefore);
  return true;
}

// The standard input may begin with other lines than before, as that of "zcat -f access.log*" after a rotation. Nobody
// knows then whether it is the same log.
void LogDataReader::ReportKnownOutput() {
  const std::vector<uint64_t> lines = std::exchange(sample, {}).Get();
  constexpr size_t share = 4;
  if (source.mode == ReadMode::New && !lines.empty() && seen->lines.CountInOtherLogs(lines) * share > lines.size())
    ReportLogChange(ctx, "$lang_messages.MSG_LOG_COUNTS_TWICE", {source.GetTypeName()});
}

void LogDataReader::SkipKnownLines(uint64_t end) {
  while (knownLines && newAhead == 0 && position < end) {
    const size_t length = position < knownLines->end ? FindLineAhead() : 0;
    if (length == 0) return EndKnownLines();
    if (WasLineRead(std::string_view(ahead).substr(aheadStart, length))) {
      TakeAhead(nullptr, length);
      knownLines->endOfLast = position;
    } else {
      newAhead = length;
    }
  }
}

void LogDataReader::EndKnownLines() {
  endOfKnownLines = IsOutput() ? 0 : knownLines->endOfLast;
  noted = position;
  knownLines.reset();
  if (IsOutput()) MarkProcessed(0);
}

bool LogDataReader::WasLineRead(std::string_view line) {
  const bool isWhole = line.ends_with('\n') || (IsOutput() && !LeavesLastLine());  // else it comes again
  if (line.ends_with('\n')) line.remove_suffix(1);
  const bool wasCut = IsOutput() && WasLineCut(line);
  const std::optional<uint64_t> digest = digests->Read(line);
  // Headers tell about the lines behind them.
  if (!digest) return !line.starts_with('#') && (wasCut || !skippedBeginning.empty());
  const bool wasRead = knownLines->areNoted && knownLines->lines.Take(*digest);
  if (!wasRead && isWhole) seen->lines.Add(*digest);
  return wasRead || wasCut || !knownLines->areNoted;
}

// An earlier run may have found half of it at the end of the output.
bool LogDataReader::WasLineCut(std::string_view line) {
  const uint64_t end = knownLines->endBefore;
  if (end <= position || end >= position + line.size()) return false;
  LineDigests before = *digests;
  const std::optional<uint64_t> digest = before.Read(line.substr(0, end - position));
  if (!digest || !knownLines->lines.Take(*digest)) return false;
  ReportLogChange(ctx, "$lang_messages.MSG_LOG_LINE_WAS_CUT", {source.GetTypeName()});
  return true;
}

// The length of the next line, with its end; 0 at the end of the file.
size_t LogDataReader::FindLineAhead() {
  constexpr size_t longestLine = 1 << 20;
  for (size_t searched = 0;;) {
    const size_t end = ahead.find('\n', aheadStart + searched);
    if (end != ahead.npos) return end + 1 - aheadStart;
    searched = ahead.size() - aheadStart;
    ahead.erase(0, std::exchange(aheadStart, 0));
    if (searched > longestLine || !ReadAhead()) return searched;
  }
}

size_t LogDataReader::TakeAhead(char* buffer, size_t size) {
  if (buffer) ahead.copy(buffer, size, aheadStart);
  NoteBeginning(std::string_view(ahead).substr(aheadStart, size));
  recent.append(ahead, aheadStart, size);
  constexpr size_t enough = 1 << 20;
  if (recent.size() > 2 * enough) recent.erase(0, recent.size() - enough);
  aheadStart += size;
  position += size;
  return size;
}

// Goes on no further than `size` bytes in the text of the file.
size_t LogDataReader::ReadNewLines(char* buffer, size_t size) {
  const uint64_t end = position + size;
  size_t n = 0;
  while (newAhead > 0 && position < end) {
    const size_t length = std::min<uint64_t>(newAhead, end - position);
    n += TakeAhead(buffer + n, length);
    newAhead -= length;
    if (source.IsStream() && ahead.find('\n', aheadStart) == ahead.npos) break;  // the next line may take long
    SkipKnownLines(end);
  }
  ShowProgress(n);
  return n;
}

std::string LogDataReader::ReadBeginning() {
  while (ahead.size() < SeenData::beginningSize && !HasStalled() && ReadAhead()) {
  }
  return ReplaceNuls(std::string_view(ahead).substr(0, SeenData::beginningSize));
}

const SeenDataRecord* LogDataReader::FindRecord(const SeenData& records) {
  const std::string beginning = ReadBeginning();
  const std::vector<const SeenDataRecord*> found = records.FindRecords(beginning);
  const int64_t earliest = found.empty() ? 0 : FindEarliestKnown(beginning, FindLatestTime(source));
  for (const SeenDataRecord* record : found) {
    if (record->readAt > 0 && record->readAt < earliest) continue;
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
    known.end.place -= nuls;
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
  newAhead = 0;
}

void LogDataReader::Restart() {
  source.Restart();
  StartText();
}

// False when the file is another one, which only begins like that of the record, or when it has lost text.
bool LogDataReader::SkipKnownText(const SeenDataRecord& record) {
  const KnownEnd& end = record.end;
  // What comes only once has to be taken for the same.
  const bool isCertain = end.digest.empty() || source.GetFileSize() == 0;
  SkipTo(end);
  if (position < end.place) return isCertain || !source.IsComplete() || IsOldCopy(record);
  if (!isCertain && !end.IsBehind(std::string_view(recent).substr(recent.size() - std::min(recent.size(), end.length))))
    return false;
  if (SkipRestOfLine() && source.mode == ReadMode::New)
    ReportLogChange(ctx, "$lang_messages.MSG_LOG_LINE_WAS_CUT", {source.GetTypeName()});
  return true;
}

// Whether a shorter file, which was read to its end, is one. In the folder of the log its lines tell that, unless they
// have no times.
bool LogDataReader::IsOldCopy(const SeenDataRecord& record) {
  const std::string pathname = source.GetTypeName();
  if (pathname == record.logFilename) return false;
  if (MayBePartsOfOneLog(pathname, record.logFilename)) return !(seen && seen->lines.Has(source.GetNameOfLog()));
  return seen && digests && record.hasLines && IsCopyInOtherFolder(record);
}

// A rotation may copy a log into another folder just before an update reads its last lines, and then empty it.
bool LogDataReader::IsCopyInOtherFolder(const SeenDataRecord& record) {
  const int64_t since = FindEarliestKnown(seen->beginning, source.GetLatestTime());
  const std::string log = FindNameOfLog(record.logFilename, FileExists);
  const DigestCounts known = seen->lines.Find(log, since, nullptr).lines;
  LogComparison comparison(*digests, known);
  Restart();
  const bool isWhole = LookAhead([&](std::string_view shown) { return comparison.Add(shown); });
  if (!isWhole || !comparison.HasOnlyKnownLines()) return false;
  SkipTo(record.end);
  copiedElsewhere.insert(record.number);
  return true;
}

// Keeps the last text before that place.
void LogDataReader::SkipTo(const KnownEnd& end) {
  const uint64_t length = std::min(end.place, std::max(end.length, leastBefore));
  SkipText(end.place - length - position);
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
