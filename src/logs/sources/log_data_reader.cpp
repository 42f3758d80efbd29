#include "logs/sources/log_data_reader.h"

#include <algorithm>
#include <utility>

#include "config/messages.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "logs/sources/log_source_state.h"
#include "logs/sources/rotated_parts.h"
#include "tasks/task_progress.h"

constexpr size_t aheadBlock = 64 << 10;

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
    CheckRotatedLogs();
    return false;
  }
  text.StartFile();
  position = 0;
  ahead.clear();
  aheadStart = 0;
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
  if (position == 0 && seen->HasRecordOf(pathname)) begunAnew.push_back(pathname);
  const bool isUnknown = position == 0 && !seen->beginning.empty();
  if (!isUnknown || source.GetMemory() == LogSource::Memory::Beginning) return true;
  ReportMissingLogData(ctx, "$lang_messages.ERROR_ODBC_UNKNOWN_ROWS", {pathname});
  seen->beginning.clear();
  return NextFile();
}

// A log that is read without its rotated parts loses what it had between the last run and the rotation.
void LogDataReader::CheckRotatedLogs() {
  for (const std::string& pathname : std::exchange(begunAnew, {})) {
    const std::string part = FindUnreadPart(ctx, source.profile, *seen, pathname);
    if (!part.empty()) ReportMissingLogData(ctx, "$lang_messages.ERROR_LOG_ROTATED", {pathname, part});
  }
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
  const bool isBeginning = position < SeenData::beginningSize && seen && position == seen->beginning.size();
  if (isBeginning && source.GetMemory() != LogSource::Memory::LastRow) {
    seen->beginning.append(buffer, std::min<size_t>(n, SeenData::beginningSize - position));
  }
  position += n;
  if (progress) {
    progress->SetPosition(source.GetPosition());
    progress->AddLogBytes(n);
  }
  return n;
}

void LogDataReader::MarkProcessed(size_t unused) {
  if (!seen) return;
  seen->processed = position - unused;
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
  while (ahead.size() < SeenData::beginningSize && !HasStalled() && ReadAhead()) {
  }
  seen->beginning = ahead.substr(0, SeenData::beginningSize);
  uint64_t known = seen->Recognise();
  if (known > 0) SkipKnownText(known);
  seen->processed = position;
}

void LogDataReader::SkipKnownText(uint64_t known) {
  if (progress) {
    progress->SetStepLabel(GetMessageText(ctx, "$lang_stats.progress.skipping_previously_seen_data"));
  }
  skippedBeginning = std::string_view(seen->beginning).substr(0, known);
  SkipText(known - 1);
  if (aheadStart == ahead.size() && !ReadAhead()) return;  // the file has become shorter
  position++;
  SkipRestOfLine(ahead[aheadStart++]);
  if (progress) progress->SetStepLabel(source.GetProgressLabel());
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

// An earlier run may have ended within a line. The rest of it means nothing alone.
void LogDataReader::SkipRestOfLine(char last) {
  while (last != '\n') {
    if (aheadStart == ahead.size() && !ReadAhead()) return;
    char next = ahead[aheadStart];
    if (last == '\r' && next != '\n') return;
    last = next;
    aheadStart++;
    position++;
  }
}
