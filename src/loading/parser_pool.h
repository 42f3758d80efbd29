#pragma once

#include <atomic>
#include <condition_variable>
#include <deque>
#include <exception>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <thread>
#include <vector>

#include "loading/distributed_parsing.h"
#include "loading/line_handler.h"
#include "loading/local_parser.h"
#include "loading/parsing_servers/remote_parser.h"

class DatabaseLoader;

// Parses the lines of a log in several places at once, a block of text at a time. The entries reach the loader in the
// order of the log, so the database is the same as with one parser.
class ParserPool : public LineHandler {
 public:
  ParserPool(Profile& profile, DatabaseLoader& loader, std::vector<ParsingPlace> places);
  ~ParserPool() override;

  void BeginLogFile(std::string_view pathname, std::string_view skippedBeginning) override;
  void SetLatestTime(int64_t time) override;
  void BeginWholeFile() override;
  size_t HandleText(std::vector<char>& text, size_t size, bool last) override;
  void ReachSafePoint() override;
  LineCounts FinishLogProcessing() override;

 private:
  struct Block : LogBlock {
    bool isAtServer = false;  // which only reads the text
    bool isParsed = false;
    size_t parser = 0;
  };
  // Of the thread that stores, behind the places: one for blocks that nobody has begun, and one for those with which a
  // server is late, since each parser goes through the log in its order.
  struct OwnParser;
  enum OwnParserNumber { OfWaiting, OfLate };

  void UseFreeText(std::vector<char>& text);
  void AddBlock(std::shared_ptr<Block> block);
  void FinishWholeFile();
  void StartParsers();
  void ParseOnlyBlock();
  void Store(Block& block);
  // What the thread of each place does.
  void Work(size_t parser);
  std::shared_ptr<Block> UseServer(RunContext& own, size_t parser);
  std::shared_ptr<Block> TakeBlock(bool forServer);
  std::shared_ptr<Block> TakeFromServer(std::shared_ptr<Block> block);
  bool HandBack(std::shared_ptr<Block> block, size_t parser);

  bool ParseInPlaceOfServers(std::unique_lock<std::mutex>& lock);
  void StoreFirstBlock(std::unique_lock<std::mutex>& lock);
  void ReportFailedServers();
  void NoteHeaders(std::string_view lines);

  RunContext& ctx;
  Profile& profile;
  DatabaseLoader& loader;
  const std::vector<ParsingPlace> places;
  ParserSettings settings;                       // of the parsers, once they have been started
  std::optional<FeederSettings> feederSettings;  // where one of the places is a server
  const bool readsFormat, mayHaveHeaders;
  const bool sendsWholeFiles;                // the servers may have them, too
  std::shared_ptr<const ParsedFile> file;    // that is being read
  std::shared_ptr<Block> wholeFile;          // the same, as long as it is to become one block
  std::unique_ptr<OwnParser> ownParsers[2];  // null until they are needed
  bool areServersLate = false;               // one of them has kept this thread waiting
  size_t waitingBytes = 0;                   // of the text that was handled last; they come again, and end no line
  LineCounts counts;

  std::mutex mutex;                            // of what follows
  std::condition_variable added, parsed;       // a block
  std::deque<std::shared_ptr<Block>> blocks;   // in the order of the log, until they are stored
  std::deque<std::shared_ptr<Block>> waiting;  // those that no parser has begun
  std::vector<std::vector<char>> freeTexts;    // their memory is used again
  std::atomic<bool> isEnding = false;
  std::exception_ptr error;  // of a parser that failed
  struct FailedServer {
    std::string address, reason;
  };
  std::vector<FailedServer> failedServers;  // that the user does not know of yet

  std::vector<std::thread> threads;
};
