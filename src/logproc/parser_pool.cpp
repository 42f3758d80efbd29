/*
 * Cuts the text of a log at line ends into blocks, has several threads parse them, and stores the
 * entries in the order of the log. The calling thread makes the blocks in HandleText and stores
 * finished ones in ReachSafePoint and FinishLogProcessing; each parser thread takes blocks from
 * TakeBlock and runs them through a LogRun with a ProcessState of its own. A new block enters two
 * queues: waiting, which the parsers empty, and blocks, which keeps the order until storing. One
 * mutex guards the queues, the reused buffers, the ending flag and the error.
 */
#include "logproc/parser_pool.h"

#include <algorithm>
#include <cstring>

#include "config/cfg_reader.h"
#include "config/cfg_writer.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "fields/profile.h"
#include "foundation/debug_output.h"
#include "foundation/errors.h"
#include "foundation/installation.h"
#include "foundation/system_facts.h"
#include "foundation/threads.h"
#include "logparse/entries/line_layout.h"
#include "logparse/entries/log_options.h"
#include "logproc/database_loader.h"
#include "logproc/entry_plan.h"
#include "tasks/safe_points.h"
#include "tasks/task_progress.h"

namespace {

// More are not faster: by then one thread has all it can do to store what they make.
constexpr size_t mostParsers = 7;

bool HasScript(RunContext& ctx, const Profile& profile, const char* path) {
  return !OptionText(ctx, profile.GetNode(), path).empty();
}

// Whether each line says by itself what becomes of it, but for the header lines that begin with "#".
bool AreLinesIndependent(RunContext& ctx, Profile& profile) {
  // Each parser has a ProcessState of its own, so what a script keeps while one parser runs it
  // would not be seen by the others.
  for (const char* script :
       {"log.filter_initialization", "log.filter_initialization_syslog", "log.filter_finalization"}) {
    if (HasScript(ctx, profile, script)) return false;
  }
  const LogFormatOptions& format = profile.Prepared<LogOptions>(ctx).format;
  // A block border could part joined lines. A date between lines, or the column names at the top
  // of a CSV file, would be seen only by the parser that got that block.
  bool joinsLines = format.allowNewlinesInsideQuotes || !format.ignoreNewlinesAfterLogLineRegexp.empty();
  bool hasDatesBetweenLines = !profile.GetOption(ctx, "log.format.global_date_regular_expression").empty();
  bool isCsv = EqualsIgnoreCase(profile.GetOption(ctx, "log.miscellaneous.log_data_type"), "csv");
  bool isWatched = ctx.processState.volatileNode->FindSubnode(ctx, "exit_at_line_number");
  for (char category : {'f', 'l', 'p', 'v'}) isWatched = isWatched || IsDebugOn(ctx, category);
  if (joinsLines || hasDatesBetweenLines || isCsv || isWatched) return false;
  return EntryPlan(ctx, profile, *GetLineLayout(ctx, profile)).linesAreIndependent;
}

// The result counts the calling thread too. A number_of_servers of 0 or less is taken as 1, which
// leads to no pool at all.
size_t GetNumberOfThreads(RunContext& ctx, const Profile& profile) {
  std::string_view method = profile.GetOption(ctx, "log.processing.distributed.method", "auto");
  if (method == "one_processor" || method == "1") return 1;
  if (method == "some_processors")
    return std::max(profile.GetOptionInt(ctx, "log.processing.distributed.number_of_servers", 1), 1);
  if (method != "auto" && method != "all_processors" && method != "listed_servers")
    RaiseText(ctx, "The option 'log.processing.distributed.method' cannot be '" + std::string(method) +
                       "': choose auto, one_processor, some_processors or all_processors");
  return GetProcessorCount();
}

// The place behind the last line end. A CR may be half of one.
size_t FindEndOfLines(const std::vector<char>& text, size_t size) {
  // "one\ntwo\nthr" gives 8. Without any LF, "a\rb\r" gives 2: the CR at the very end is passed
  // over, because its LF may come with the next text. 0 means that no line is complete yet.
  if (const void* end = memrchr(text.data(), '\n', size)) return static_cast<const char*>(end) - text.data() + 1;
  const void* end = size > 0 ? memrchr(text.data(), '\r', size - 1) : nullptr;
  return end ? static_cast<const char*>(end) - text.data() + 1 : 0;
}

}  // namespace

size_t ParserPool::GetUsefulSize(RunContext& ctx, Profile& profile) {
  size_t threads = processSwitches.singleThreaded ? 1 : GetNumberOfThreads(ctx, profile);
  if (threads < 2 || !AreLinesIndependent(ctx, profile)) return 0;
  // One thread is left for reading and storing: 4 threads give 3 parsers, 16 give 7.
  return std::min(threads - 1, mostParsers);
}

// Profile and language are kept as text and names, made here in the calling thread, so that the
// parsers build their own nodes and share none. The threads start in the body, when the other
// members are ready.
ParserPool::ParserPool(RunContext& ctx, Profile& profile, DatabaseLoader& loader, size_t size)
    : ctx(ctx),
      loader(loader),
      profileName(profile.GetName()),
      profileText(ToConfigText(ctx, profile.GetNode())),
      languageName(ctx.processState.currentLanguage->GetName()),
      mayHaveHeaders(!profile.Prepared<LogOptions>(ctx).format.ignoreFormatLines) {
  for (size_t parser = 0; parser < size; parser++)
    threads.push_back(StartThread(ctx, [this, parser] { Parse(parser); }));
}

ParserPool::~ParserPool() {
  {
    // Blocks that no parser has begun are dropped, so after an early end only those in work are
    // waited for. The flag changes under the mutex; otherwise a parser just about to wait could
    // miss the wake-up.
    std::lock_guard lock(mutex);
    isEnding = true;
    waiting.clear();
  }
  added.notify_all();
  for (std::thread& thread : threads) thread.join();
}

void ParserPool::BeginLogFile(std::string_view pathname, std::string_view skippedBeginning) {
  file = std::make_shared<LogFile>(std::string(pathname), std::string(skippedBeginning));
}

// What a header line says holds for all blocks behind it.
void ParserPool::NoteHeaders(std::string_view lines) {
  std::string headers;
  for (size_t at = lines.find('#'); at != lines.npos; at = lines.find('#', at + 1)) {
    // A "#" counts only at the beginning of a line: "a#b\n#Fields: x\n" gives just "#Fields: x\n".
    if (at > 0 && lines[at - 1] != '\n' && lines[at - 1] != '\r') continue;
    size_t end = std::min(lines.find('\n', at), lines.size());
    headers.append(lines, at, end - at).append("\n");
    at = end;
  }
  // A new object replaces the old one, which earlier blocks still share with the parsers. The new
  // pointer also tells a parser that there is more to learn before the next block.
  if (!headers.empty()) file = std::make_shared<LogFile>(file->pathname, file->headers + headers);
}

// Returns how many characters, moved to the beginning of the text, still lack their line end: of
// 11 characters with 8 used, 3 remain. With last set, an unfinished line is used too and nothing
// remains.
size_t ParserPool::HandleText(std::vector<char>& text, size_t size, bool last) {
  size_t used = last ? size : FindEndOfLines(text, size);
  if (used == 0) return size;
  auto block = std::make_shared<Block>();
  block->file = file;
  block->size = used;
  block->text.swap(text);
  // The block already holds the LogFile without its own headers, since its parser meets those in
  // the text. Only the blocks behind it get the longer list.
  if (mayHaveHeaders) NoteHeaders({block->text.data(), used});
  {
    std::lock_guard lock(mutex);
    if (!freeTexts.empty()) {
      text.swap(freeTexts.back());
      freeTexts.pop_back();
    }
    // Without a free buffer the text is empty after the swap, so it must grow to take the rest.
    text.resize(std::max(text.size(), size - used));
    std::copy(block->text.begin() + used, block->text.begin() + size, text.begin());
    blocks.push_back(block);
    waiting.push_back(std::move(block));
  }
  added.notify_one();
  return size - used;
}

// Stores the entries of the first block, when it has been parsed.
void ParserPool::StoreFirstBlock(std::unique_lock<std::mutex>& lock) {
  // An error in whichever block ends the wait and goes first, even if the front block is parsed.
  parsed.wait(lock, [this] { return blocks.front()->isParsed || error; });
  if (error) std::rethrow_exception(error);
  std::shared_ptr<Block> block = std::move(blocks.front());
  blocks.pop_front();
  // Storing happens without the mutex, so that the parsers can go on taking and finishing blocks
  // meanwhile.
  lock.unlock();
  loader.Add(ctx, block->entries, block->parser);
  counts += block->counts;
  if (TaskProgress* progress = FindTaskProgress(ctx)) progress->AddLogLines(block->counts.lines);
  lock.lock();
}

void ParserPool::ReachSafePoint() {
  StopIfCancelled(ctx);
  std::unique_lock lock(mutex);
  // With 7 parsers up to 21 blocks may stand in line. Beyond that the calling thread waits for the
  // front one, which bounds the memory when parsing falls behind.
  const size_t mostBlocks = 3 * threads.size();
  while (!blocks.empty() && (blocks.front()->isParsed || blocks.size() > mostBlocks)) StoreFirstBlock(lock);
}

LineCounts ParserPool::FinishLogProcessing() {
  std::unique_lock lock(mutex);
  while (!blocks.empty()) StoreFirstBlock(lock);
  return counts;
}

std::shared_ptr<ParserPool::Block> ParserPool::TakeBlock() {
  std::unique_lock lock(mutex);
  added.wait(lock, [this] { return !waiting.empty() || isEnding; });
  // An empty queue here means the end; the null pointer makes the parser leave its loop.
  if (waiting.empty()) return nullptr;
  std::shared_ptr<Block> block = std::move(waiting.front());
  waiting.pop_front();
  return block;
}

void ParserPool::Parse(size_t parser) {
  ProcessState state;
  RunContext own(state);
  try {
    TranslateExceptions(own, [&] {
      state.SetUpRoot(own);
      state.currentLanguage = state.language->GetSubnodeByPath(own, languageName, IfMissing::Raise);
      state.profile = state.profiles->GetSubnodeByPath(own, profileName, IfMissing::Create);
      state.profile->DeleteAllSubnodes(own);
      ReadConfigFromString(own, state.profile, profileText, profileName);

      EntryPacker packer;
      LogRun run(own, GetCurrentProfile(own), packer);
      std::shared_ptr<const LogFile> file;
      while (std::shared_ptr<Block> block = TakeBlock()) {
        if (file != block->file) {
          file = block->file;
          run.BeginLogFile(file->pathname, file->headers);
        }
        // A block holds whole lines or the end of the text, so nothing has to be kept for the next
        // one.
        run.HandleText(block->text, block->size, true);
        block->entries = packer.TakeBlocks();
        block->counts = run.TakeCounts();
        block->parser = parser;
        std::lock_guard lock(mutex);
        freeTexts.push_back(std::move(block->text));
        block->isParsed = true;
        // Only the front block can be waited for. One behind it is found parsed when its turn
        // comes.
        if (block == blocks.front()) parsed.notify_one();
      }
    });
  } catch (...) {
    std::lock_guard lock(mutex);
    // The exception cannot leave the thread, so it is kept here and thrown again by
    // StoreFirstBlock in the calling thread.
    error = std::current_exception();
    parsed.notify_one();
  }
}
