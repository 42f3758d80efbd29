/*
 * Works out in how many places, and where, the lines of a log are parsed at the same time.
 * ChooseDistributedParsing turns the method option into places: servers from the configuration, or
 * default places that stand for threads of this process. It gives them back only if
 * AreLinesIndependent finds nothing that ties one line to another. An empty list stands for
 * reading the lines one after the other.
 */
#include "loading/distributed_parsing.h"

#include <algorithm>

#include "base/debug_output.h"
#include "base/errors.h"
#include "base/system_facts.h"
#include "base/threads.h"
#include "config/config_node.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "config/profile.h"
#include "loading/entry_plan.h"
#include "loading/known_lines.h"
#include "logs/entries/line_layout.h"
#include "logs/entries/log_options.h"

namespace {

// More threads are not faster: by then those that read the log and store what they make have all they can do. That is
// sooner where most lines only have to be cut into columns.
int GetMostThreads(Profile& profile) {
  const LineLayout& layout = *GetLineLayout(profile);
  const bool isQuick =
      layout.format == LineFormat::Columns && KnownLines(layout, EntryPlan(profile, layout)).BeginsWithLine();
  return isQuick ? 5 : 7;
}

bool HasScript(const Profile& profile, const char* path) {
  return !OptionText(profile.GetNode(), path).empty();
}

ParsingPlace ReadPlace(ConfigNode* server) {
  // A spawned server becomes a place without a host, so a thread of this process; its hostname and
  // port are not looked at.
  if (OptionBool(server, "spawn", false)) return {};
  const std::string host(OptionText(server, "hostname"));
  const int port = OptionInt(server, "port", 0);
  // A missing port reads as 0 and is refused here too. The upper bound must hold before the cast,
  // which would turn 65537 into 1.
  if (host.empty() || port < 1 || port > UINT16_MAX)
    throw Error("$lang_messages.ERROR_PARSING_SERVER_ADDRESS", {server->GetName()});
  return {host, static_cast<uint16_t>(port)};
}

std::vector<ParsingPlace> ReadListedServers(const Profile& profile) {
  std::vector<ParsingPlace> places;
  if (ConfigNode* servers = profile.GetNode()->GetSubnodeByPath("log.processing.distributed.servers")) {
    for (ConfigNode* server : servers->Subnodes()) places.push_back(ReadPlace(server));
  }
  // A missing list and one without servers both end here.
  if (places.empty()) throw Error("$lang_messages.ERROR_NO_PARSING_SERVERS");
  return places;
}

int GetNumberOfThreads(const Profile& profile, const std::string& method) {
  if (method == "one_processor" || method == "1") return 1;
  // Without a number this gives 1, and the caller then makes no places, as it does for 0 or less.
  if (method == "some_processors") return profile.GetOptionInt("log.processing.distributed.number_of_servers", 1);
  if (method != "auto" && method != "all_processors")
    throw PlainError("The option 'log.processing.distributed.method' cannot be '" + method +
                     "': choose auto, one_processor, some_processors, all_processors or listed_servers");
  return static_cast<int>(GetProcessorCount());
}

}  // namespace

bool AreLinesIndependent(Profile& profile) {
  // The mere presence of one of these scripts decides; what it does is not examined, unlike the
  // filters, whose effects the plan below takes into account.
  for (const char* script :
       {"log.filter_initialization", "log.filter_initialization_syslog", "log.filter_finalization"}) {
    if (HasScript(profile, script)) return false;
  }
  const LogFormatOptions& format = profile.Prepared<LogOptions>().format;
  bool joinsLines = format.allowNewlinesInsideQuotes || !format.ignoreNewlinesAfterLogLineRegexp.empty();
  // A date in a line of its own holds for the lines after it, which a block parsed elsewhere would
  // not know.
  bool hasDatesBetweenLines = !profile.GetOption("log.format.global_date_regular_expression").empty();
  bool isWatched = profile.GetContext().processState.volatileNode->FindSubnode("exit_at_line_number");
  for (Debug category : {Debug::Scripts, Debug::LogSources, Debug::Parsing, Debug::UnusedLines})
    isWatched = isWatched || IsDebugOn(category);
  if (joinsLines || hasDatesBetweenLines || format.isCsv || isWatched) return false;
  return EntryPlan(profile, *GetLineLayout(profile)).linesAreIndependent;
}

std::vector<ParsingPlace> ChooseDistributedParsing(Profile& profile) {
  // This comes before the options are read, so without threads even an unknown method raises no
  // error.
  if (!AreThreadsOn()) return {};
  const std::string method = ToLowerASCII(profile.GetOption("log.processing.distributed.method", "auto"));
  std::vector<ParsingPlace> places;
  if (method == "listed_servers") {
    places = ReadListedServers(profile);
  } else if (const int threads = GetNumberOfThreads(profile, method); threads > 1) {
    // With 8 processors and "auto", 7 are left besides this one: that gives 7 places, or 5 where
    // the lines are quick to parse.
    places.resize(std::min(threads - 1, GetMostThreads(profile)));  // besides the one that reads and stores
  }
  // By now listed servers have been read, so a bad address is reported even if the lines turn out
  // to depend on each other.
  return !places.empty() && AreLinesIndependent(profile) ? places : std::vector<ParsingPlace>();
}
