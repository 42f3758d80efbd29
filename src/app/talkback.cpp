/*
 * Tells a server by one https request how the first build of a profile went. StartTalkback notes
 * the outcome in first_build.cfg and starts a background process with the talkback action. There
 * Report makes the query from that file and the profile, sends it and writes talkback_sent.cfg.
 * These two files are what the processes share: the first is kept from the first build on, and the
 * second stops further requests once it exists.
 */
#include "app/talkback.h"

#include <ctime>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "app/actions.h"
#include "app/update/release_list.h"
#include "base/dates.h"
#include "base/debug_output.h"
#include "base/directories.h"
#include "base/errors.h"
#include "base/files.h"
#include "base/processes.h"
#include "base/split_string.h"
#include "base/system_facts.h"
#include "config/cfg_reader.h"
#include "config/cfg_writer.h"
#include "config/config_node.h"
#include "config/installation.h"
#include "config/messages.h"
#include "config/node_access.h"
#include "config/permissions.h"
#include "config/process_state.h"
#include "config/web_text.h"
#include "database/database.h"
#include "net/http_download.h"
#include "tasks/database_outcome.h"
#include "tasks/error_report.h"

namespace {

// What was sent, and when: talkback_sent = { time = "05/Mar/2024 14:03:09" request = "https://..." }
std::string GetRecordPath(const Profile& profile) {
  return GetTalkbackDirectory(profile.GetName()) + "talkback_sent.cfg";
}
// How the first build went: first_build = { entries = "14" seconds = "2" has_failed = "false" }
std::string GetBuildPath(const Profile& profile) {
  return GetTalkbackDirectory(profile.GetName()) + "first_build.cfg";
}

void WriteNode(const Profile& profile, ConfigNode* node, const std::string& path) {
  CreateParentDirectories(path,
                          PermissionsOption(profile.GetContext(), "security.log_analysis_info_directory_permissions"));
  WriteStringToFile(ToConfigText(node), path);
}

void NoteFirstBuild(Profile& profile) {
  const OwnedNode outcome(NewNode(profile.GetContext(), nullptr, "outcome"));
  // A file that exists is left alone, which is what keeps the numbers those of the first build.
  // Without an outcome to read nothing is written, and a later build may fill the gap.
  if (FileExists(GetBuildPath(profile)) || !ReadOutcome(profile.GetDatabaseDirectory(), outcome.get())) return;
  const auto getTime = [&](const char* name) { return OptionInt(outcome.get(), name, 0); };
  const OwnedNode build(NewNode(profile.GetContext(), nullptr, "first_build"));
  SetNodeString(build.get(), "entries", std::to_string(SQLDatabase::ReadExtent(profile).numRows));
  // Begun at 100 and ended at 102 gives 2. If the clock was set back, or "ended" is missing and
  // counts as 0, the result is 0 and not a negative number.
  SetNodeInt(build.get(), "seconds", std::max(0, getTime("ended") - getTime("begun")));
  SetNodeBool(build.get(), "has_failed", OptionText(outcome.get(), "state") == "failed");
  WriteNode(profile, build.get(), GetBuildPath(profile));
}

bool IsAllowed(RunContext& ctx) {
  // Both are needed: the permission, which is off by default, and an address that is not empty.
  return GetOptionBool(ctx, "miscellaneous.talkback", false) && *GetOption(ctx, "miscellaneous.talkback_address", "");
}

// The name of a format that somebody has made here may tell who he is.
std::string GetFormatName(const std::optional<ReleaseList>& installed, const std::string& format) {
  // Without an installed list no name can be recognized, so each one that is not empty becomes
  // "custom".
  const bool isOfProgram = installed && installed->files.contains("log_formats/" + format + ".cfg");
  return format.empty() || isOfProgram ? format : "custom";
}

// The names in the query and their values.
using Fields = std::vector<std::pair<const char*, std::vector<std::string>>>;

Fields DescribeBuild(const Profile& profile, ConfigNode* build) {
  ConfigNode* node = profile.GetNode();
  const auto get = [&](const char* name) { return std::vector{std::string(OptionText(build, name))}; };
  const std::optional<ReleaseList> installed = ReadInstalledList(profile.GetContext());
  // Each name of a comma-separated answer is checked by itself: "apache,mine" becomes
  // "apache,custom" if only the first is in the installed list.
  const auto getFormats = [&](const char* answer) {
    const std::string path = "create_profile_wizard_info." + std::string(answer);
    std::vector<std::string> names = SplitString(OptionText(node, path), ",");
    for (std::string& name : names) name = GetFormatName(installed, name);
    return names;
  };
  // Counts on SplitString giving at least one element for an empty answer. If there is a syslog
  // format, the log_format field below is filled from syslog_required_format instead of
  // log_format.
  const bool hasSyslog = !getFormats("syslog_format")[0].empty();
  std::vector<std::string> sources;
  for (ConfigNode* source : node->GetSubnodeByPath("log.source", IfMissing::Raise)->Subnodes()) {
    sources.emplace_back(OptionText(source, "type"));
  }
  return {
      {"log_entries_accepted", get("entries")},
      {"build_duration", get("seconds")},
      {"build_error", get("has_failed")},
      {"log_format", getFormats(hasSyslog ? "syslog_required_format" : "log_format")},
      {"syslog_format", getFormats("syslog_format")},
      {"version", {GetVersionString()}},
      {"autodetect_formats", getFormats("autodetected_formats")},
      {"log_source_types", sources},
      {"database_type", {std::string(OptionText(node, "database.options.server.type"))}},
      {"arch", {DetectPlatformArchitecture()}},
  };
}

std::string MakeQuery(const Profile& profile) {
  const std::string path = GetBuildPath(profile);
  const std::optional<std::string> text = ReadFileIfExists(path);
  // Without the note of a first build there is nothing to describe, so this raises before a
  // request is put together.
  if (!text) throw Error("$lang_messages.ERROR_TALKBACK_WITHOUT_BUILD", {profile.GetName()});
  const OwnedNode build(NewNode(profile.GetContext(), nullptr, "first_build"));
  ReadConfigFromString(build.get(), *text, path);
  std::string query;
  for (const auto& [name, values] : DescribeBuild(profile, build.get())) {
    // The first field gets "?", later ones "&": 14 entries in 2 seconds begin the query with
    // ?log_entries_accepted=14&build_duration=2.
    query += (query.empty() ? "?" : "&") + std::string(name);
    const char* divider = "=";
    // The exchange yields "=" for the first value and "," from then on, so two values a and b give
    // name=a,b. A field without values leaves its bare name.
    for (const std::string& value : values) query += std::exchange(divider, ",") + EncodeForAddress(value);
  }
  return query;
}

void Tell(std::string_view text) {
  if (!processSwitches.background) OutputStream() << text << std::endl;
}

void Send(const Profile& profile, const std::string& request) {
  RunContext& ctx = profile.GetContext();
  ServerAddress address;
  // An address that cannot be parsed and one with another scheme end in the same error, before any
  // connection is made.
  if (!ParseLogSourceURL(request, address) || address.scheme != "https") {
    throw Error("$lang_messages.ERROR_TALKBACK_ADDRESS", {GetOption(ctx, "miscellaneous.talkback_address", "")});
  }
  const std::string status = RequestStatus(address, Certificates::Valid);
  // Takes the text after the first space: "HTTP/1.1 204 No Content" leaves "204 No Content", which
  // counts as arrived. Without a space, find gives npos, npos + 1 wraps to 0, and the whole text
  // is tested.
  const bool hasArrived = status.substr(status.find(' ') + 1).starts_with('2');
  if (!hasArrived) throw Error("$lang_messages.ERROR_HTTP_ANSWER", {address.GetServerName(), status});

  // Written only after a good answer. A request that failed leaves no record, so StartTalkback
  // will start another process after a later build.
  const OwnedNode record(NewNode(ctx, nullptr, "talkback_sent"));
  SetNodeString(record.get(), "time", std::string_view(FormatLogDateTime(time(nullptr))));
  SetNodeString(record.get(), "request", request);
  WriteNode(profile, record.get(), GetRecordPath(profile));
}

// Shows what is sent, whether that is allowed or not.
void Report(RunContext& ctx) {
  Profile& profile = GetCurrentProfile(ctx);
  // With a record there is no second request: the one that was sent is shown again, with its time.
  if (const auto text = ReadFileIfExists(GetRecordPath(profile))) {
    const OwnedNode record(NewNode(ctx, nullptr, "talkback_sent"));
    ParseConfigText(record.get(), *text, GetRecordPath(profile), CfgKind::Text, TextKind::Data);
    Tell(GetNodeString(record.get(), "request"));
    const std::string time = GetNodeString(record.get(), "time");
    return Tell(GetMessageText(ctx, "$lang_messages.MSG_TALKBACK_WAS_SENT", {time}));
  }
  const std::string request = GetOption(ctx, "miscellaneous.talkback_address", "") + MakeQuery(profile);
  Tell(request);
  // The request has been shown by now, so a person can read it before deciding to allow it.
  if (!IsAllowed(ctx)) return Tell(GetMessageText(ctx, "$lang_messages.MSG_TALKBACK_NOT_ALLOWED"));
  Send(profile, request);
  Tell(GetMessageText(ctx, "$lang_messages.MSG_TALKBACK_SENT"));
}

void TalkbackAction(RunContext& ctx) {
  try {
    Report(ctx);
  } catch (const Error&) {
    // With a person at the terminal the error goes on to the caller; in the background it ends
    // here.
    if (!processSwitches.background) throw;  // the next build tries again
  }
}

const ActionFamily talkbackActions({
    {"talkback", "t", TalkbackAction},
});

}  // namespace

void StartTalkback(Profile& profile) {
  // Noted before the permission is looked at. If that is granted only later, the numbers of the
  // first build are still there to be sent.
  Attempt([&] { NoteFirstBuild(profile); });
  if (!IsAllowed(profile.GetContext()) || FileExists(GetRecordPath(profile))) return;
  const std::string name(profile.GetName());
  try {
    // The new process gets to Report through TalkbackAction, with this profile as its current one.
    SpawnBackgroundProcess(GetExecutablePathname(), {"background", "-p", name, "-a", "talkback", "-v", "0"}, true);
  } catch (const Error&) {
    // The build is good without it.
  }
}
