#include "loading/log_reading.h"

#include <algorithm>

#include "base/errors.h"
#include "config/node_access.h"
#include "config/profile.h"
#include "logs/entries/log_options.h"
#include "logs/sources/log_data_reader.h"
#include "tasks/task_state.h"

namespace {

// Goes through the text of a log file. What a block begins and does not end waits for the next one.
class FileReader {
 public:
  FileReader(const LogOptions& options, LogDataReader& data, LineHandler& handler) : data(data), handler(handler) {
    int64_t size = options.processing.readBlockSize;
    blockSize = static_cast<size_t>(size > 0 ? std::clamp(size, smallestBlock, largestBlock) : usualBlock);
  }

  void ReadFile() {
    size_t waiting = 0;  // bytes at the front of the text that are no whole line yet
    for (;;) {
      text.resize(std::max(text.size(), waiting + blockSize));
      size_t n = data.Read(text.data() + waiting, blockSize);
      if (n == 0) break;
      bytes += n;
      waiting = handler.HandleText(text, waiting + n, false);
      data.MarkProcessed(waiting);
      handler.ReachSafePoint();
    }
    // The last line of a file may lack its end.
    if (waiting > 0 && !data.LeavesLastLine()) {
      handler.HandleText(text, waiting, true);
      data.MarkProcessed(0);
    }
  }

  uint64_t GetBytes() const { return bytes; }

 private:
  static constexpr int64_t smallestBlock = 4 << 10;
  static constexpr int64_t usualBlock = 256 << 10;
  static constexpr int64_t largestBlock = 1 << 20;

  LogDataReader& data;
  LineHandler& handler;
  size_t blockSize;
  std::vector<char> text;
  uint64_t bytes = 0;
};

}  // namespace

LineCounts ReadAllLogSources(RunContext& ctx, Profile& profile, EntrySink& sink, ReadMode mode) {
  LogRun run(ctx, profile, sink);
  return ReadAllLogSources(ctx, profile, run, mode);
}

LineCounts ReadAllLogSources(RunContext& ctx, Profile& profile, LineHandler& handler, ReadMode mode) {
  if (profile.IsMerged(ctx)) throw Error("$lang_messages.ERROR_MERGED_WITHOUT_LOG", {profile.GetName()});
  ConfigNode* sources = profile.GetNode()->GetSubnodeByPath(ctx, "log.source", IfMissing::Raise);
  auto source = CreateLogSourcesFromNode(ctx, &profile, sources, mode);
  source->whenIdle = [&handler] { handler.ReachSafePoint(); };

  LogDataReader data(ctx, *source);
  FileReader reader(profile.Prepared<LogOptions>(ctx), data, handler);
  while (data.NextFile()) {
    handler.BeginLogFile(source->GetTypeName(), data.GetSkippedBeginning());
    reader.ReadFile();
  }
  bool mayBeEmpty = mode == ReadMode::New || profile.GetOptionBool(ctx, "log.processing.allow_empty_log_source", false);
  if (reader.GetBytes() == 0 && !mayBeEmpty) {
    CheckMissingLogSources(ctx);
    throw Error("$lang_messages.ERROR_NO_DATA_IN_LOG_SOURCE", {source->GetReadingMessage(ctx)});
  }

  LineCounts counts = handler.FinishLogProcessing();
  ctx.State<TaskState>().logEntriesAccepted = counts.accepted;
  return counts;
}
