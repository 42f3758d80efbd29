/*
 * Makes log sources from the entries of a configuration group, and collects what the run has to
 * tell about missing data and changed logs. Each "type" is looked up in a table that static
 * objects fill, and the sources of a group are wrapped into a single one. The reports gather in
 * the LogSourceState of the context until a Take function empties it, so a second call finds only
 * what came in between.
 */
#include "logs/sources/log_source.h"

#include <algorithm>
#include <map>
#include <utility>

#include "base/errors.h"
#include "config/config_node.h"
#include "config/messages.h"
#include "config/node_access.h"
#include "config/profile.h"
#include "logs/sources/log_source_state.h"
#include "logs/sources/log_source_type.h"
#include "logs/sources/multi_part_source.h"

// The table is built at its first use, so the static objects of other files can register in
// whatever order they are initialized. It keeps only views of the names, which must live as long
// as the program, as literals do.
static std::map<std::string_view, LogSourceType::Create>& Types() {
  static std::map<std::string_view, LogSourceType::Create> types;
  return types;
}

LogSourceType::LogSourceType(const char* name, Create create) {
  Types()[name] = create;
}

std::unique_ptr<LogSource> CreateLogSource(ConfigNode* entry, ReadMode mode) {
  sstring name = GetNodeString(entry, "type");
  auto type = Types().find(name);
  if (type != Types().end()) return type->second(entry, mode);
  throw PlainError("Unknown log source type '" + name + "'");
}

LogSource::LogSource(ConfigNode* entry, ReadMode mode) : ctx(entry->GetContext()), mode(mode) {}

bool LogSource::IsSwitchedOn(std::string_view option) const {
  ConfigNode* node = FindOption(ctx, profile ? profile->GetNode() : nullptr, option);
  return node && node->GetBoolValue();
}

static std::vector<ConfigNode*> GetEnabledEntries(ConfigNode* node) {
  std::vector<ConfigNode*> entries;
  for (ConfigNode* entry : node->Subnodes()) {
    if (!OptionBool(entry, "disabled", false)) entries.push_back(entry);
  }
  return entries;
}

std::unique_ptr<LogSource> CreateLogSourcesFromNode(Profile* profile, ConfigNode* node, ReadMode mode) {
  std::vector<std::unique_ptr<LogSource>> parts;
  for (ConfigNode* entry : GetEnabledEntries(node)) {
    parts.push_back(CreateLogSource(entry, mode));
    // Set only after the source was made: its constructor still sees a null profile.
    parts.back()->profile = profile;
  }
  auto all = std::make_unique<MultiPartLogSourceFile>(node, std::move(parts), mode);
  all->profile = profile;
  return all;
}

void ReportMissingLogData(RunContext& ctx, const char* message, std::initializer_list<std::string_view> parameters,
                          bool isTriedAgain) {
  ctx.State<LogSourceState>().missingData.push_back({GetMessageText(ctx, message, parameters), isTriedAgain});
}

void ReportLogChange(RunContext& ctx, const char* message, std::initializer_list<std::string_view> parameters) {
  ReportWarning(ctx, message, parameters);
  ctx.State<LogSourceState>().changes += " " + GetMessageText(ctx, message, parameters);
}

std::string TakeLogChanges(RunContext& ctx) {
  return std::exchange(ctx.State<LogSourceState>().changes, {});
}

std::string TakeMissingLogData(RunContext& ctx) {
  constexpr size_t mostReasons = 10;
  // Empties the whole list, also of the reasons that are only counted below. Of 12 reasons, ten
  // are joined and the message gets "2".
  const std::vector<MissingLogData> missing = std::exchange(ctx.State<LogSourceState>().missingData, {});
  std::string reasons;
  for (size_t i = 0; i < std::min(missing.size(), mostReasons); i++) reasons += (i > 0 ? " " : "") + missing[i].reason;
  if (missing.size() > mostReasons) {
    const std::string others = std::to_string(missing.size() - mostReasons);
    reasons += " " + GetMessageText(ctx, "$lang_messages.MSG_MORE_LOG_DATA_MISSING", {others});
  }
  return reasons;
}

void CheckMissingLogSources(RunContext& ctx) {
  // Has to be found out before TakeMissingLogData empties the list. A single entry that the next
  // run does not try again decides the message for all of them.
  const bool isTriedAgain = std::ranges::all_of(ctx.State<LogSourceState>().missingData, &MissingLogData::isTriedAgain);
  const std::string reasons = TakeMissingLogData(ctx);
  if (reasons.empty()) return;
  throw Error(isTriedAgain ? "$lang_messages.ERROR_LOG_SOURCES_MISSING" : "$lang_messages.ERROR_LOG_DATA_LEFT_OUT",
              {reasons});
}

Error MakeNoDataError(LogSource& source) {
  const std::string message = source.GetReadingMessage();
  return Error("$lang_messages.ERROR_NO_DATA_IN_LOG_SOURCE", {message.empty() ? "" : " (" + message + ")"});
}

std::vector<sstring> GetReadingSteps(const Profile& profile) {
  ConfigNode* node = profile.GetNode()->GetSubnodeByPath("log.source", IfMissing::Raise);
  // Counts the same entries from which CreateLogSourcesFromNode makes parts: of three with one
  // disabled, the steps are 0 and 1 of 2.
  size_t count = GetEnabledEntries(node).size();
  std::vector<sstring> steps;
  for (size_t part = 0; part < count; part++) steps.push_back(MultiPartLogSourceFile::GetStepName(part, count));
  return steps;
}
