#pragma once

#include <condition_variable>
#include <deque>
#include <exception>
#include <memory>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "logproc/entry_block.h"
#include "logproc/log_run.h"

class DatabaseLoader;

// Parses the lines of a log on several threads, a block of text at a time. The entries reach the loader in the order of
// the log, so the database is the same as with one parser.
class ParserPool : public LineHandler {
 public:
  // How many parsers would make the run faster; 0 when its lines must be read one after the other, or there is only one
  // processor.
  static size_t GetUsefulSize(RunContext& ctx, Profile& profile);

  ParserPool(RunContext& ctx, Profile& profile, DatabaseLoader& loader, size_t size);
  ~ParserPool() override;

  void BeginLogFile(std::string_view pathname, std::string_view skippedBeginning) override;
  size_t HandleText(std::vector<char>& text, size_t size, bool last) override;
  void ReachSafePoint() override;
  LineCounts FinishLogProcessing() override;

 private:
  struct LogFile {
    std::string pathname;
    std::string headers;  // the lines so far that say something about those behind them
  };
  struct Block {
    std::shared_ptr<const LogFile> file;
    std::vector<char> text;
    size_t size = 0;  // of the lines in the text

    // What a parser made of it:
    bool isParsed = false;
    size_t parser = 0;
    std::vector<EntryBlock> entries;
    LineCounts counts;
  };

  void Parse(size_t parser);
  std::shared_ptr<Block> TakeBlock();
  void StoreFirstBlock(std::unique_lock<std::mutex>& lock);
  void NoteHeaders(std::string_view lines);

  RunContext& ctx;
  DatabaseLoader& loader;
  const std::string profileName, profileText, languageName;  // each parser has a copy
  const bool mayHaveHeaders;
  std::shared_ptr<const LogFile> file;  // that is being read
  LineCounts counts;

  std::mutex mutex;                            // of what follows
  std::condition_variable added, parsed;       // a block
  std::deque<std::shared_ptr<Block>> blocks;   // in the order of the log, until they are stored
  std::deque<std::shared_ptr<Block>> waiting;  // those that no parser has begun
  std::vector<std::vector<char>> freeTexts;    // their memory is used again
  bool isEnding = false;
  std::exception_ptr error;  // of a parser that failed

  std::vector<std::thread> threads;
};
