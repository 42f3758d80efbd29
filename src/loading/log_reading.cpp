#include "loading/log_reading.h"

#include <algorithm>
#include <chrono>

#include "base/errors.h"
#include "config/config_node.h"
#include "config/node_access.h"
#include "config/profile.h"
#include "database/database.h"
#include "loading/log_run.h"
#include "logs/entries/log_options.h"
#include "logs/formats/format_detection.h"
#include "tasks/task_state.h"

namespace {

size_t GetBlockSize(Profile& profile) {
  constexpr int64_t smallest = 4 << 10, usual = 256 << 10, largest = 1 << 20;
  const int64_t size = profile.Prepared<LogOptions>().processing.readBlockSize;
  return static_cast<size_t>(size > 0 ? std::clamp(size, smallest, largest) : usual);
}

std::unique_ptr<LogSource> CreateSource(Profile& profile, ReadMode mode) {
  if (profile.IsMerged()) throw Error("$lang_messages.ERROR_MERGED_WITHOUT_LOG", {profile.GetName()});
  ConfigNode* sources = profile.GetNode()->GetSubnodeByPath("log.source", IfMissing::Raise);
  return CreateLogSourcesFromNode(&profile, sources, mode);
}

int64_t GetMilliseconds() {
  using namespace std::chrono;
  return duration_cast<milliseconds>(steady_clock::now().time_since_epoch()).count();
}

}  // namespace

LogReading::LogReading(Profile& itsProfile, ReadMode mode)
    : ctx(itsProfile.GetContext()),
      profile(itsProfile),
      mode(mode),
      source(CreateSource(profile, mode)),
      reader(*source),
      data(reader.data),
      blockSize(GetBlockSize(profile)) {}

// What comes slowly is being written now; a command that prints an old log is left alone until its end.
bool LogReading::IsRoundOver() {
  constexpr int silence = 500;
  constexpr int64_t longestRound = 10'000;
  constexpr uint64_t mostOfSlowLog = 10 << 20;
  if (bytesOfRound == 0 || !source->IsStream()) return false;
  if (GetMilliseconds() - roundBegin >= longestRound && bytesOfRound < mostOfSlowLog) return true;
  return source->IsSilent(silence);
}

// NULs at the end wait, too: text may follow that ends a hole, and some servers keep room there for their next lines.
void LogReading::HandleWholeLines(LineHandler& handler, size_t size, size_t newBytes) {
  size = RemoveHoles(text.data(), size);
  const size_t end = std::string_view(text.data(), size).find_last_not_of('\0') + 1;
  const size_t nuls = size - end;
  nulsBehind = nuls > newBytes ? nulsBehind + newBytes : nuls;
  waiting = handler.HandleText(text, end, false);
}

// Goes through the text of a log file. What a block begins and does not end waits for the next one.
bool LogReading::ReadFile(LineHandler& handler, bool inRounds) {
  for (;;) {
    if (inRounds && IsRoundOver()) return false;
    constexpr uint64_t shortLog = 64 << 10;  // which needs no large blocks
    const size_t size = std::min(blockSize, shortLog + bytes);
    const size_t nulsInText = std::min<uint64_t>(nulsBehind, shortestHole);  // enough to know a hole by them
    const size_t known = waiting + nulsInText;
    text.resize(std::max(text.size(), known + size));
    std::fill_n(text.data() + waiting, nulsInText, '\0');
    size_t n = reader.Read(text.data() + known, size);
    if (n == 0) break;
    bytes += n;
    bytesOfRound += n;
    if (const int64_t time = reader.GetLatestTime(); time != latestTime) handler.SetLatestTime(latestTime = time);
    HandleWholeLines(handler, known + n, n);
    data.MarkProcessed(waiting + nulsBehind);
    handler.ReachSafePoint();
  }
  // The last line of a file may lack its end. Many programs write tables so.
  const bool isWholeTable =
      mode == ReadMode::All && source->IsComplete() && profile.Prepared<LogOptions>().format.isTable;
  if (waiting > 0 && !isWholeTable && data.LeavesLastLine()) {
    ctx.State<TaskState>().unfinishedLogLines++;
  } else if (waiting > 0) {
    handler.HandleText(text, waiting, true);
    data.MarkProcessed(nulsBehind);
  }
  waiting = nulsBehind = 0;
  return true;
}

void LogReading::CheckHasData() {
  const bool mayBeEmpty =
      mode == ReadMode::New || profile.GetOptionBool("log.processing.allow_empty_log_source", false);
  if (bytes > 0 || mayBeEmpty) return;
  CheckMissingLogSources(ctx);
  // The profile may be older than the first line of its log. Later on the entries that there are must not get lost.
  const bool isNew = mode == ReadMode::All && SQLDatabase::ReadExtent(profile).numRows == 0;
  if (isNew && hasFile) return;
  throw MakeNoDataError(*source);
}

void LogReading::BeginLogFile(LineHandler& handler, std::string_view skippedBeginning) {
  handler.BeginLogFile(source->GetTypeName(), skippedBeginning);
  handler.SetLatestTime(latestTime = reader.GetLatestTime());
}

LineCounts LogReading::Read(LineHandler& handler, bool inRounds) {
  source->whenIdle = [&handler] { handler.ReachSafePoint(); };
  bytesOfRound = 0;
  roundBegin = GetMilliseconds();
  if (isInFile) BeginLogFile(handler, data.GetBeginning());
  while (isInFile || reader.NextFile()) {
    hasFile = true;
    if (!isInFile) BeginLogFile(handler, data.GetSkippedBeginning());
    if (!isInFile && source->IsLocalFile() && data.GivesWholeFile()) handler.BeginWholeFile();
    isInFile = !ReadFile(handler, inRounds);
    if (isInFile) break;
  }
  if (!isInFile) CheckHasData();
  const LineCounts counts = handler.FinishLogProcessing();
  source->whenIdle = nullptr;
  TaskState& state = ctx.State<TaskState>();
  state.logEntriesAccepted += counts.accepted;
  state.filteredLogLines += counts.rejectedByFilter;
  state.logSourceDescription = source->GetReadingMessage();
  if (SharesLog(profile.GetNode())) return counts;
  state.usableLogLines += counts.lines - std::min(counts.lines, counts.headers + counts.rejectedByFilter);
  state.unreadableLogLines += counts.CountUnreadable();
  if (profile.Prepared<LogOptions>().format.isTable) state.rowsWithoutDate += counts.rejectedByDate;
  return counts;
}

LineCounts LogReading::ReadRound(LineHandler& handler, bool& goesOn) {
  const LineCounts counts = Read(handler, true);
  goesOn = isInFile;
  return counts;
}

LineCounts LogReading::ReadAll(LineHandler& handler) {
  return Read(handler, false);
}

LineCounts ReadAllLogSources(Profile& profile, EntrySink& sink, ReadMode mode) {
  LogRun run(profile, sink);
  return ReadAllLogSources(profile, run, mode);
}

LineCounts ReadAllLogSources(Profile& profile, LineHandler& handler, ReadMode mode) {
  return LogReading(profile, mode).ReadAll(handler);
}
