#include "loading/parser_pool.h"

#include <algorithm>
#include <chrono>

#include "base/errors.h"
#include "base/terminal_text.h"
#include "base/threads.h"
#include "config/messages.h"
#include "config/process_state.h"
#include "config/profile.h"
#include "loading/database_loader.h"
#include "loading/header_lines.h"
#include "logs/entries/line_layout.h"
#include "logs/entries/log_options.h"
#include "logs/formats/header_line.h"
#include "tasks/safe_points.h"
#include "tasks/task_progress.h"

// The place behind the last line end, 0 without any. A CR may be half of one. The text has none before `searched`, but
// for such a CR.
static size_t FindEndOfLines(std::string_view text, size_t searched = 0) {
  const size_t start = searched - std::min<size_t>(searched, 1);
  text.remove_prefix(start);
  size_t end = text.rfind('\n');
  if (end == text.npos) end = text.substr(0, text.size() - std::min<size_t>(text.size(), 1)).rfind('\r');
  return end == text.npos ? 0 : start + end + 1;
}

static std::string AddHeaders(std::string headers, std::string_view lines, bool readsFormat) {
  const char lineEnd = Contains(lines, '\n') ? '\n' : '\r';
  while (!lines.empty()) {
    const size_t end = std::min(lines.find(lineEnd), lines.size());
    std::string_view line = lines.substr(0, end);
    lines.remove_prefix(std::min(end + 1, lines.size()));
    if (line.ends_with('\r')) line.remove_suffix(1);
    if (ConcernsLinesBehind(line, readsFormat)) AddHeader(headers, line);
  }
  return headers;
}

struct ParserPool::OwnParser {
  explicit OwnParser(const ParserSettings& settings) : ctx(state) {
    state.SetUpRoot(ctx);
    parser.emplace(LoadProfile(ctx, settings));
  }

  ProcessState state;
  RunContext ctx;
  std::optional<LocalParser> parser;
};

ParserPool::ParserPool(Profile& itsProfile, DatabaseLoader& loader, std::vector<ParsingPlace> itsPlaces)
    : ctx(itsProfile.GetContext()),
      profile(itsProfile),
      loader(loader),
      places(std::move(itsPlaces)),
      readsFormat(!profile.Prepared<LogOptions>().format.ignoreFormatLines),
      mayHaveHeaders(!GetLineLayout(profile)->preprocessor.Get()),
      sendsWholeFiles(profile.GetOptionBool("log.processing.distributed.file_by_file", false) &&
                      std::ranges::any_of(places, &ParsingPlace::IsServer)) {
  if (std::ranges::none_of(places, &ParsingPlace::IsServer)) return;
  feederSettings.emplace(profile);
  StartParsers();
}

void ParserPool::StartParsers() {
  settings = DescribeRun(profile);
  for (size_t parser = 0; parser < places.size(); parser++)
    threads.push_back(StartThread([this, parser] { Work(parser); }));
}

ParserPool::~ParserPool() {
  {
    std::lock_guard lock(mutex);
    isEnding = true;
    waiting.clear();
  }
  added.notify_all();
  for (std::thread& thread : threads) thread.join();
}

// A log may be cut into files of which only the first has headers.
void ParserPool::BeginLogFile(std::string_view pathname, std::string_view skippedBeginning) {
  FinishWholeFile();
  file = std::make_shared<ParsedFile>(ParsedFile{std::string(pathname), 0, file ? file->headers : ""});
  waitingBytes = 0;
  if (mayHaveHeaders) NoteHeaders(skippedBeginning.substr(0, FindEndOfLines(skippedBeginning)));
}

// The text is kept: a server may not have the file, or another one.
void ParserPool::BeginWholeFile() {
  if (!sendsWholeFiles || HasControlCharacter(file->pathname)) return;
  wholeFile = std::make_shared<Block>();
  wholeFile->file = file;
}

// Who reads only this file does not know what headers of others say. Most begin with the same ones.
void ParserPool::FinishWholeFile() {
  const std::shared_ptr<Block> block = std::exchange(wholeFile, nullptr);
  if (!block || block->size == 0) return;
  const std::string_view text(block->text.data(), block->size);
  size_t ownHeaders = 0;
  while (ownHeaders < text.size() && text[ownHeaders] == '#') {
    ownHeaders = std::min(text.find('\n', ownHeaders), text.size() - 1) + 1;
  }
  const std::string_view beginning = text.substr(0, ownHeaders);
  block->isWholeFile =
      AddHeaders(block->file->headers, beginning, readsFormat) == AddHeaders("", beginning, readsFormat);
  AddBlock(block);
}

void ParserPool::NoteHeaders(std::string_view lines) {
  std::string headers = AddHeaders(file->headers, lines, readsFormat);
  if (headers != file->headers) {
    file = std::make_shared<ParsedFile>(ParsedFile{file->pathname, file->latestTime, std::move(headers)});
  }
}

// While the file is being written the time changes.
void ParserPool::SetLatestTime(int64_t time) {
  if (const auto begun = std::exchange(wholeFile, nullptr); begun && begun->size > 0) AddBlock(begun);
  file = std::make_shared<ParsedFile>(ParsedFile{file->pathname, time, file->headers});
}

size_t ParserPool::HandleText(std::vector<char>& text, size_t size, bool last) {
  size_t used = last ? size : FindEndOfLines({text.data(), size}, waitingBytes);
  if (used == 0 && size >= LineCutter::longestLine) used = size;
  waitingBytes = size - used;
  if (used == 0) return size;
  const std::shared_ptr<const ParsedFile> fileOfText = file;
  if (mayHaveHeaders) NoteHeaders({text.data(), used});
  if (wholeFile) {
    wholeFile->text.insert(wholeFile->text.end(), text.begin(), text.begin() + used);
    wholeFile->size += used;
    std::copy(text.begin() + used, text.begin() + size, text.begin());
    constexpr size_t longestWholeFile = 64 << 20;
    if (wholeFile->size > longestWholeFile) AddBlock(std::exchange(wholeFile, nullptr));
    return size - used;
  }
  auto block = std::make_shared<Block>();
  block->file = fileOfText;
  block->size = used;
  block->text.swap(text);
  {
    std::lock_guard lock(mutex);
    UseFreeText(text);
  }
  text.resize(std::max(text.size(), size - used));
  std::copy(block->text.begin() + used, block->text.begin() + size, text.begin());
  AddBlock(std::move(block));
  return size - used;
}

// With the lock held.
void ParserPool::UseFreeText(std::vector<char>& text) {
  if (freeTexts.empty()) return;
  text.swap(freeTexts.back());
  freeTexts.pop_back();
}

void ParserPool::AddBlock(std::shared_ptr<Block> block) {
  {
    std::lock_guard lock(mutex);
    blocks.push_back(block);
    waiting.push_back(std::move(block));
  }
  if (threads.empty() && blocks.size() > 1) StartParsers();
  added.notify_one();
}

void ParserPool::Store(Block& block) {
  loader.Add(std::move(block.entries), block.parser);
  counts += block.counts;
}

// A server may be slow, or gone without a word. Parses a block that nobody has begun, or else the first one once more;
// then the answer of its server is of no interest. False when there is nothing to do.
bool ParserPool::ParseInPlaceOfServers(std::unique_lock<std::mutex>& lock) {
  std::shared_ptr<Block> block;
  OwnParserNumber own = OfWaiting;
  if (!waiting.empty()) {
    block = std::move(waiting.front());
    waiting.pop_front();
  } else if (const Block& late = *blocks.front(); late.isAtServer) {
    block = std::make_shared<Block>();
    block->file = late.file;
    UseFreeText(block->text);
    block->text.assign(late.text.begin(), late.text.begin() + static_cast<ptrdiff_t>(late.size));
    block->size = late.size;
    blocks.front() = block;
    own = OfLate;
  } else {
    return false;
  }
  lock.unlock();
  if (!ownParsers[own]) ownParsers[own] = std::make_unique<OwnParser>(settings);
  ownParsers[own]->parser->Parse(*block);
  HandBack(std::move(block), places.size() + own);
  lock.lock();
  return true;
}

// Stores the entries of the first block, when it has been parsed.
void ParserPool::StoreFirstBlock(std::unique_lock<std::mutex>& lock) {
  const auto isReady = [this] { return blocks.front()->isParsed || error; };
  constexpr std::chrono::milliseconds longestWait(200);
  const std::chrono::milliseconds patience = feederSettings ? feederSettings->GetPatience() : longestWait;
  for (std::chrono::milliseconds waited(0); !isReady(); StopIfCancelled()) {
    if (areServersLate && ParseInPlaceOfServers(lock)) continue;
    parsed.wait_for(lock, std::min(patience, longestWait), isReady);
    waited += std::min(patience, longestWait);
    areServersLate = areServersLate || (feederSettings && waited >= patience);
  }
  if (error) std::rethrow_exception(error);
  std::shared_ptr<Block> block = std::move(blocks.front());
  blocks.pop_front();
  lock.unlock();
  Store(*block);
  // Its parser has a context of its own, without the progress of the task.
  if (TaskProgress* progress = FindTaskProgress(ctx)) progress->AddLogLines(block->counts.lines);
  lock.lock();
}

// One line each, as soon as nothing else is at work in this thread.
void ParserPool::ReportFailedServers() {
  std::vector<FailedServer> failed;
  {
    std::lock_guard lock(mutex);
    failed.swap(failedServers);
  }
  for (const FailedServer& server : failed)
    ReportWarning(ctx, "$lang_messages.MSG_PARSING_SERVER_FAILED", {server.address, server.reason});
}

void ParserPool::ReachSafePoint() {
  StopIfCancelled();
  ReportFailedServers();
  std::unique_lock lock(mutex);
  const size_t mostBlocks = sendsWholeFiles ? places.size() + 1 : 2 * places.size();
  while (!blocks.empty() && (blocks.front()->isParsed || blocks.size() > mostBlocks)) StoreFirstBlock(lock);
}

// What an update reads is mostly one block: parsing it takes less time than getting another thread ready.
// Its lines count for the progress while they are parsed.
void ParserPool::ParseOnlyBlock() {
  LocalParser local(profile);
  local.Parse(*blocks.front());
  Store(*blocks.front());
  blocks.clear();
}

LineCounts ParserPool::FinishLogProcessing() {
  FinishWholeFile();
  if (threads.empty() && !blocks.empty()) ParseOnlyBlock();
  std::unique_lock lock(mutex);
  while (!blocks.empty()) StoreFirstBlock(lock);
  lock.unlock();
  ReportFailedServers();
  return counts;
}

std::shared_ptr<ParserPool::Block> ParserPool::TakeBlock(bool forServer) {
  std::unique_lock lock(mutex);
  added.wait(lock, [this] { return !waiting.empty() || isEnding; });
  if (waiting.empty()) return nullptr;
  std::shared_ptr<Block> block = std::move(waiting.front());
  waiting.pop_front();
  block->isAtServer = forServer;
  return block;
}

// The block that a server has failed with, or the next one where somebody else has parsed it.
std::shared_ptr<ParserPool::Block> ParserPool::TakeFromServer(std::shared_ptr<Block> block) {
  {
    std::lock_guard lock(mutex);
    if (block) block->isAtServer = false;
    if (std::ranges::find(blocks, block) != blocks.end()) return block;
  }
  return TakeBlock(false);
}

// False when somebody else has parsed the block meanwhile.
bool ParserPool::HandBack(std::shared_ptr<Block> block, size_t parser) {
  block->parser = parser;
  std::lock_guard lock(mutex);
  if (sendsWholeFiles) {
    block->text = {};
  } else {
    freeTexts.push_back(std::move(block->text));
  }
  block->isParsed = true;
  const auto place = std::ranges::find(blocks, block);
  if (place == blocks.begin()) parsed.notify_one();
  return place != blocks.end();
}

// Gives blocks to a server while it works. Returns the one that it did not parse, and nothing when all are done.
std::shared_ptr<ParserPool::Block> ParserPool::UseServer(RunContext& own, size_t parser) {
  const ParsingPlace& server = places[parser];
  const auto whenIdle = [this] {
    if (isEnding) throw EndOfRun();
  };
  std::shared_ptr<Block> block;
  try {
    TranslateExceptions([&] {
      RemoteParser remote(server, *feederSettings, whenIdle);
      while ((block = TakeBlock(true))) {
        remote.Parse(*block);
        if (!HandBack(std::move(block), parser)) remote.ForgetLastBlock();
      }
    });
    return nullptr;
  } catch (const Error& failure) {
    std::lock_guard lock(mutex);
    failedServers.push_back(
        {server.host + ":" + std::to_string(server.port), MakePlainLine(GetErrorText(own, failure))});
  }
  return TakeFromServer(std::move(block));
}

void ParserPool::Work(size_t parser) {
  ProcessState state;
  RunContext own(state);
  try {
    TranslateExceptions([&] {
      std::shared_ptr<Block> block;
      const bool isServer = places[parser].IsServer();
      if (!isServer && !(block = TakeBlock(false))) return;  // the others were faster
      state.SetUpRoot(own);
      if (isServer && !(block = UseServer(own, parser))) return;
      LocalParser local(LoadProfile(own, settings));
      for (; block; block = TakeBlock(false)) {
        local.Parse(*block);
        HandBack(std::move(block), parser);
      }
    });
  } catch (...) {
    std::lock_guard lock(mutex);
    error = std::current_exception();
    parsed.notify_one();
  }
}
