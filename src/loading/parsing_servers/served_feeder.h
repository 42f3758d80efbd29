#pragma once

#include <memory>
#include <string>

#include "loading/local_parser.h"
#include "loading/parsing_servers/parsed_data.h"

class PISocket;

// The server's side of the talk with one feeder; protocol.h tells how it goes.
class ServedFeeder {
 public:
  // The feeder has got the greeting with the challenge, and has sent its first line.
  ServedFeeder(RunContext& ctx, PISocket& socket, std::string serverChallenge);
  ~ServedFeeder();

  // Until the feeder leaves. True when it tells the server to end. Raises when it is a stranger, or makes no sense.
  bool Serve();

 private:
  struct Run;  // that parses its lines

  void Introduce(ConfigNode* info);
  void StartRun();
  void ParseLines(std::string_view command);
  void ParseFile(const std::string& pathname);
  // `problem` is the error that ended the parsing, if there was one.
  void SendParsedData(const LogBlock& block, ParsedDataWriter& writer, const std::string& problem);
  // Whether it is this program: it has sent how to parse its lines.
  bool IsOfOwnKind() const { return settings.textKind == CfgKind::Option; }
  ItemForm GetItemForm() const { return IsOfOwnKind() ? ItemForm::Escaped : ItemForm::Plain; }

  RunContext& ctx;
  PISocket& socket;
  const std::string serverChallenge;
  std::string proof;        // that this server knows the secret; empty until the feeder has proved it
  ParserSettings settings;  // for its lines
  std::string version;      // that the feeder has; empty where it does not tell
  std::unique_ptr<Run> run;
};
