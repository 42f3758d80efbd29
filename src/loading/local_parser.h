#pragma once

#include <string>

#include "config/cfg_reader.h"
#include "loading/block_parser.h"
#include "loading/entry_packer.h"
#include "loading/log_run.h"

// What the parsers of a run must know, since each has a context of its own.
struct ParserSettings {
  std::string profileName;
  std::string profileText;  // of the profile as it is in this run, with the options that were given for it
  std::string languageName;
  CfgKind textKind = CfgKind::Text;
};
ParserSettings DescribeRun(Profile& profile);

// Makes the profile of the settings the current one of a context that has nothing but its root yet.
Profile& LoadProfile(RunContext& ctx, const ParserSettings& settings);

// Parses blocks in this process.
class LocalParser : public BlockParser {
 public:
  explicit LocalParser(Profile& profile) : run(profile, packer) {}

  void Parse(LogBlock& block) override;
  // What was made of the lines up to now. For who goes on after an error.
  void TakeResults(LogBlock& block);

 private:
  EntryPacker packer;
  LogRun run;
  std::shared_ptr<const ParsedFile> file;  // of the last block
};
