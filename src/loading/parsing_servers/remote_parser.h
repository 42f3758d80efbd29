#pragma once

#include <chrono>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "loading/block_parser.h"
#include "loading/distributed_parsing.h"
#include "loading/parsing_servers/parsed_data.h"
#include "net/sockets.h"

// What parsing servers are told of a run, and what is needed to understand them.
struct FeederSettings {
  explicit FeederSettings(Profile& profile);

  std::vector<SentField> fields;
  std::string parsing;  // see DescribeParsing
  std::string languageName;
  std::string secret;
  std::string version;
  unsigned secondsOfSilence;  // after which a server that is at work counts as lost
  // After which nobody waits for a server any longer, lost or not: a small part of these.
  std::chrono::milliseconds GetPatience() const { return std::chrono::milliseconds(2 * secondsOfSilence); }
};

// How a profile parses logs, with the options that were given for the run: nothing else of it, and no passwords.
std::string DescribeParsing(Profile& profile);
constexpr const char* sentProfileName = "sent_by_feeder";

// Lets a parsing server parse the blocks. Every error tells in the middle of a sentence why it is of no more use.
class RemoteParser : public BlockParser {
 public:
  // Connects. `whenIdle` is called several times a second while the server is silent, and may throw.
  RemoteParser(const ParsingPlace& server, const FeederSettings& settings, std::function<void()> whenIdle);
  ~RemoteParser() override;

  void Parse(LogBlock& block) override;
  // What it made of the last block is not used.
  void ForgetLastBlock() { reader.BeginAnew(); }

 private:
  void Introduce(const FeederSettings& settings);
  void ParseText(LogBlock& block);
  // False when the server has no such file, or another one.
  bool ParseWholeFile(LogBlock& block);
  // No entries are taken of a file that the server has read itself, unless it had so many lines.
  LineCounts ReceiveParsedData(EntryBlock& entries, std::optional<uint64_t> linesOfFile = std::nullopt);

  PISocket socket;
  ParsedDataReader reader;
  std::shared_ptr<const ParsedFile> file;  // of the last block
  std::vector<char> data;                  // its memory is used again
  bool isAtWork = false;                   // the server, with a block
};
