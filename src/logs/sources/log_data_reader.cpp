#include "logs/sources/log_data_reader.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "base/debug_output.h"
#include "base/files.h"
#include "config/messages.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "logs/sources/log_source_state.h"
#include "logs/sources/rotated_files.h"
#include "logs/sources/rotated_parts.h"
#include "tasks/safe_points.h"
#include "tasks/task_progress.h"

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
  if (seen) {
    seen->StartRun(source.profile, source.mode);
    lines.emplace(source, text, *seen);
  }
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
  if (lines) lines->EndFile();
  const bool opened = hasFile = source.OpenNextFile();
  if (seen) NoteFinishedFile(opened ? source.GetFileState() : "");
  if (!opened) {
    for (const auto& [number, part] : changedParts) seen->Rename(number, part);
    // A log that is read without its rotated parts loses what it had between the last run and the rotation.
    std::erase_if(begunAnew, [&](const auto& log) {
      return copiedElsewhere.contains(log.second) || !seen->IsRecordOf(log.second, log.first);
    });
    if (!begunAnew.empty() && !source.HasNewFiles())
      ReportUnreadParts(ctx, source.profile, *seen, std::exchange(begunAnew, {}));
    return false;
  }
  return true;
}

// False when nothing of it can be taken now.
bool LogDataReader::BeginFile() {
  text.StartFile();
  skippedBeginning.clear();
  if (!seen) return true;

  const std::string pathname = source.GetTypeName();
  seen->StartFile(pathname);
  lines->StartFile();
  SetNodeString(ctx.processState.volatileNode, "processing_log_filename", pathname);
  if (progress) progress->SetStepLabel(source.GetProgressLabel());
  if (source.GetMemory() == LogSource::Memory::LastRow) return true;
  if (source.mode != ReadMode::New) {
    // A run that begins anew knows its own files, so that a copy beside the log counts once.
    return source.mode == ReadMode::Once || source.GetFileSize() == 0 || SkipSeenData();
  }
  if (!SkipSeenData()) return false;
  const bool isUnknown = text.GetPosition() == 0 && !text.GetBeginning().empty();
  if (!isUnknown || source.GetMemory() == LogSource::Memory::Beginning) return true;
  ReportMissingLogData(ctx, "$lang_messages.ERROR_ODBC_UNKNOWN_ROWS", {pathname});
  return false;
}

void LogDataReader::NoteFinishedFile(const std::string& nextState) {
  isFinished = isFinished && (seen->end.place == text.GetPosition() || lines->IsAtEndOfKnown());
  if (nextState == fileState) return;  // the next file of an archive
  if (isFinished && !fileState.empty()) seen->FinishCurrentFile(fileState);
  fileState = nextState;
  isFinished = true;
}

void LogDataReader::SkipKnownLines() {
  if (lines) lines->SkipKnownLines();
}

size_t LogDataReader::Read(char* buffer, size_t size) {
  SkipKnownLines();
  const bool isLeavingOut = lines && lines->IsLeavingOut();
  const size_t n = isLeavingOut ? lines->Read(buffer, size) : text.Read(buffer, size);
  // A last line that was left by the run before is here again, without its end.
  if (!isLeavingOut && !skippedBeginning.empty() && std::string_view(buffer, n).find('\n') != std::string_view::npos)
    seen->hasGrown = true;
  ShowProgress(n);
  return n;
}

void LogDataReader::ShowProgress(size_t newBytes) {
  if (!progress) return;
  progress->SetPosition(source.GetPosition());
  progress->AddLogBytes(newBytes);
}

void LogDataReader::MarkProcessed(uint64_t unused) {
  if (!lines) return;
  lines->MarkProcessed(unused);
  if (unused > 0 || !text.IsUpToDate() || source.GetMemory() != LogSource::Memory::LastRow) return;
  const LogSource::LastRow row = source.GetLastRow();
  seen->lastRows[row.table] = row.value;
}

// False for a log whose beginning cannot be read now: nobody knows what was read of it, so the next run reads it.
bool LogDataReader::SkipSeenData() {
  if (text.FindBeginning().size() < SeenData::beginningSize && source.HasFailed()) return false;
  seen->readAt = GetTimeOfLines(text.GetBeginning(), FindLatestTime(source));
  lines->StartLog();
  if (lines->LeaveOutKnownOutput()) {
    skippedBeginning = text.GetBeginning().substr(0, lines->GetEndOfFormerOutput());
    return true;
  }
  const uint64_t nuls = text.GetLeadingNuls();
  const SeenDataRecord* record = FindRecord(*seen);
  if (record) {
    lines->GoOnBehind(*record);
  } else if (nuls > 0) {
    SkipTextAfter(nuls);
  } else if (source.GetFileSize() > 0) {
    text.FindBeginning();  // it may have been emptied since
  }
  if (text.GetPosition() == 0) {
    const std::string pathname = source.GetTypeName();
    const LineMemory::Found found = LookForKnownLines();
    ReportKnownLines(found);
    const bool isNew = found == LineMemory::Found::Nothing && source.mode == ReadMode::New;
    const SeenDataRecord* former = isNew ? seen->FindNewestRecordOf(pathname) : nullptr;
    if (former) begunAnew[pathname] = former->number;
    return true;
  }
  DebugLine(Debug::LogSources, "Seen before: ", text.GetPosition(), " bytes of ", source.GetTypeName());
  skippedBeginning = text.GetBeginning().substr(0, text.GetPosition());
  if (!seen->headers.empty())
    skippedBeginning.replace(skippedBeginning.rfind('\n') + 1, std::string::npos, seen->headers);
  lines->MarkKnown();
  if (record && source.mode == ReadMode::New) LookBehindKnownText(*record);
  return true;
}

// The rest of a file may have been read elsewhere, too: that of a backup which is back in place of a log that was
// changed since then, and that of an archive to which a rotation adds the log each time.
void LogDataReader::LookBehindKnownText(const SeenDataRecord& record) {
  const std::string pathname = source.GetTypeName();
  const std::string log = seen->movedFrom.empty() ? source.GetNameOfLog() : seen->movedFrom;
  const auto anew = begunAnew.find(record.logFilename);
  const bool isRotated = anew != begunAnew.end() && anew->second == record.number;
  const bool isBack = !isRotated && seen->FindNewestRecordOf(record.logFilename) != &record;
  const SeenDataRecord* newest = seen->FindNewestRecordOf(log);
  const bool isArchive = log != pathname && record.logFilename == pathname && newest;
  if (!isBack && !isArchive) return;
  ReportKnownLines(lines->LookForKnownLines(log, FindStartOfMemory(), isArchive && GoesOnAs(*newest)));
  if (isArchive && lines->IsLeavingOut()) NoteChangedPart(log);
}

// Whether the text that comes next begins as this log did.
bool LogDataReader::GoesOnAs(const SeenDataRecord& log) {
  bool isSame = false;
  text.LookAhead([&](std::string_view shown) {
    isSame = std::ranges::count(seen->FindRecords(shown.substr(0, SeenData::beginningSize)), &log) > 0;
    return isSame || shown.size() >= SeenData::beginningSize ? FileText::isEnough : shown.size();
  });
  return isSame;
}

void LogDataReader::ReportKnownLines(LineMemory::Found found) {
  if (found == LineMemory::Found::Some && source.mode == ReadMode::New)
    ReportLogChange(ctx, "$lang_messages.MSG_LOG_COUNTS_TWICE", {source.GetTypeName()});
}

// When the lines of the file can have been read at the earliest.
int64_t LogDataReader::FindStartOfMemory() const {
  return FindEarliestKnown(text.GetBeginning(), FindLatestTime(source));
}

// In a file that is read from its start: under the name of its log, and where it has come from another folder under
// that which it had there.
LineMemory::Found LogDataReader::LookForKnownLines() {
  const std::string log = source.GetNameOfLog();
  const int64_t since = FindStartOfMemory();
  const LineMemory::Found found = lines->LookForKnownLines(log, since);
  if (source.mode != ReadMode::New || !source.IsLocalFile()) return found;
  if (found != LineMemory::Found::Lines) return std::max(found, LookInOtherFolders(since));
  if (log != source.GetTypeName()) NoteChangedPart(log);
  return found;
}

LineMemory::Found LogDataReader::LookInOtherFolders(int64_t since) {
  LineMemory::Found found = LineMemory::Found::Nothing;
  const std::string newestPart = FindNewestPart(source.GetTypeName());
  if (FileExists(newestPart)) return found;
  const auto [known, isFirst] = movedLogs.try_emplace(newestPart);
  if (isFirst) known->second = FindMovedLogs(ctx, source.profile, *seen, begunAnew, newestPart);
  for (const std::string& log : known->second) {
    found = std::max(found, lines->LookForKnownLines(log, since));
    if (found < LineMemory::Found::Lines) continue;
    seen->movedFrom = log;
    NoteChangedPart(log);
    break;
  }
  return found;
}

// The file is what this log was, unless that is still in its place.
void LogDataReader::NoteChangedPart(const std::string& log) {
  const auto anew = begunAnew.find(log);
  const SeenDataRecord* newest = seen->FindNewestRecordOf(log);
  if (anew != begunAnew.end()) {
    changedParts[anew->second] = source.GetTypeName();
  } else if (newest && HasLeftItsPlace(ctx, source.profile, *seen, *newest)) {
    changedParts[newest->number] = source.GetTypeName();
  }
}

const SeenDataRecord* LogDataReader::FindRecord(const SeenData& records) {
  const std::string beginning = text.FindBeginning();
  const std::vector<const SeenDataRecord*> found = records.FindRecords(beginning);
  const int64_t earliest = found.empty() ? 0 : FindStartOfMemory();
  for (const SeenDataRecord* record : found) {
    if (record->readAt > 0 && record->readAt < earliest) continue;
    StopIfCancelled();
    if (progress) {
      progress->SetStepLabel(GetMessageText(ctx, "$lang_stats.progress.skipping_previously_seen_data"));
    }
    const bool isKnown = SkipKnownText(*record);
    if (progress) progress->SetStepLabel(source.GetProgressLabel());
    if (isKnown) return record;
    text.Restart();
  }
  return nullptr;
}

// Earlier versions took the NULs at the beginning of a file for text, and counted them. So all logs with many of them
// began alike, and what they read of one stands for all.
void LogDataReader::SkipTextAfter(uint64_t nuls) {
  const std::string beginning =
      std::string(std::min<uint64_t>(nuls, SeenData::beginningSize), '@') + text.GetBeginning();
  for (const SeenDataRecord* record : seen->FindRecords(beginning.substr(0, SeenData::beginningSize))) {
    if (record->GetEnd() <= nuls) continue;
    SeenDataRecord known = *record;
    known.end.place -= nuls;
    SkipKnownText(known);
    if (text.GetPosition() < known.GetEnd()) text.ForgetBeginning();  // nobody knows where it ended: no record
    return;
  }
}

// False when the file is another one, which only begins like that of the record, or when it has lost text.
bool LogDataReader::SkipKnownText(const SeenDataRecord& record) {
  const KnownEnd& end = record.end;
  // What comes only once has to be taken for the same.
  const bool isCertain = end.digest.empty() || source.GetFileSize() == 0;
  text.SkipTo(end);
  if (text.GetPosition() < end.place) return isCertain || !source.IsComplete() || IsOldCopy(record);
  const std::string_view before = text.GetRecent();
  if (!isCertain && !end.IsBehind(before.substr(before.size() - std::min<uint64_t>(before.size(), end.length))))
    return false;
  if (text.SkipRestOfLine() && source.mode == ReadMode::New)
    ReportLogChange(ctx, "$lang_messages.MSG_LOG_LINE_WAS_CUT", {source.GetTypeName()});
  return true;
}

// Whether a shorter file, which was read to its end, is one. In the folder of the log its lines tell that, unless they
// have no times.
bool LogDataReader::IsOldCopy(const SeenDataRecord& record) {
  const std::string pathname = source.GetTypeName();
  if (pathname == record.logFilename) return false;
  if (MayBePartsOfOneLog(pathname, record.logFilename)) return !(seen && seen->lines.Has(source.GetNameOfLog()));
  return lines && record.hasLines && IsCopyInOtherFolder(record);
}

// A rotation may copy a log into another folder just before an update reads its last lines, and then empty it.
bool LogDataReader::IsCopyInOtherFolder(const SeenDataRecord& record) {
  const int64_t since = FindEarliestKnown(text.GetBeginning(), source.GetLatestTime());
  text.Restart();
  if (!lines->HasOnlyKnownLines(FindNameOfLog(record.logFilename, FileExists), since)) return false;
  text.SkipTo(record.end);
  copiedElsewhere.insert(record.number);
  return true;
}
