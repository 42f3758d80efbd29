/*
 * Carries a profile into another context as text, and parses blocks with a LogRun. DescribeRun
 * writes what LoadProfile reads back. Entries gather in the packer and counts in the run until
 * TakeResults moves both to the block.
 */
#include "loading/local_parser.h"

#include "config/cfg_writer.h"
#include "config/config_node.h"
#include "config/process_state.h"
#include "config/profile.h"

ParserSettings DescribeRun(Profile& profile) {
  return {.profileName = std::string(profile.GetName()),
          .profileText = ToConfigText(profile.GetNode()),
          .languageName = profile.GetContext().processState.currentLanguage->GetName()};
}

Profile& LoadProfile(RunContext& ctx, const ParserSettings& settings) {
  ProcessState& state = ctx.processState;
  state.currentLanguage = state.language->GetSubnodeByPath(settings.languageName, IfMissing::Raise);
  state.profile = state.profiles->GetSubnodeByPath(settings.profileName, IfMissing::Create);
  // Options that are already there would otherwise mix with those of the text.
  state.profile->DeleteAllSubnodes();
  ReadConfigFromString(state.profile, settings.profileText, settings.profileName, settings.textKind);
  return GetCurrentProfile(ctx);
}

void LocalParser::Parse(LogBlock& block) {
  // Holding the pointer keeps the address from being reused, so comparing it is enough.
  if (file != block.file) {
    file = block.file;
    run.BeginLogFile(file->pathname, file->headers);
    run.SetLatestTime(file->latestTime);
  }
  // Each block must end with a whole line, since no rest is kept for the next.
  run.HandleText(block.text, block.size, true);
  TakeResults(block);
}

void LocalParser::TakeResults(LogBlock& block) {
  block.entries = packer.TakeBlocks();
  block.counts = run.TakeCounts();
}
