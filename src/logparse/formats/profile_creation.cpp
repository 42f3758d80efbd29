/*
 * Turns the answers about a new profile into a saved profile. CreateProfile drives the steps: it
 * reads the beginning of the log, clones the default profile, merges the log format into it, adds
 * sources and server, derives fields from header lines, and lets script complete the result. The
 * helpers pass most of their results on through the profile tree, the answers and the volatile
 * node, so the order of the calls matters. NewProfile takes the new node out again when a step
 * raises, and SaveNewProfile does the writing under a lock.
 */
#include "logparse/formats/profile_creation.h"

#include <algorithm>
#include <string>

#include "config/cfg_reader.h"
#include "config/node_access.h"
#include "config/node_saving.h"
#include "config/process_state.h"
#include "config/web_text.h"
#include "fields/log_fields.h"
#include "fields/profile.h"
#include "foundation/directories.h"
#include "foundation/errors.h"
#include "foundation/file_lock.h"
#include "foundation/files.h"
#include "foundation/installation.h"
#include "foundation/log_dates.h"
#include "logparse/entries/log_entries.h"
#include "logparse/entries/log_entry.h"
#include "logparse/entries/log_options.h"
#include "logparse/formats/format_codes.h"
#include "logparse/formats/format_detection.h"
#include "logparse/formats/format_fields.h"
#include "logparse/formats/format_lines.h"
#include "logparse/formats/log_sample.h"
#include "logparse/formats/profile_fields.h"
#include "script/interp/evaluate.h"

namespace {

// The sample is asked for with at least this many lines, and no more than this many are searched
// for header lines, even when detection wants a longer sample.
constexpr size_t linesForFields = 100;

sstring ListFormatNames(RunContext& ctx) {
  sstring names;
  for (ConfigNode* format :
       ctx.processState.root->GetSubnodeByPath(ctx, "log_formats", IfMissing::Raise)->Subnodes(ctx)) {
    names += (names.empty() ? "" : ", ") + sstring(format->GetName());
  }
  return names;
}

// The name of the profile's node and file, in the form into which "-p" brings every name.
sstring MakeProfileName(RunContext& ctx, const char* givenName) {
  const std::string name = MakeLowercaseIdentifier(givenName);
  // There is no character other than '_' in an empty name either, so "" and "___" are both
  // refused.
  if (name.find_first_not_of('_') == std::string_view::npos) {
    RaiseMessage(ctx, "$lang_messages.ERROR_INVALID_PROFILE_NAME", {givenName});
  }
  // This sees only the tree of this process; a file that another process has saved meanwhile is
  // caught in SaveNewProfile. The test applies to a profile that is made again, too, so its old
  // node must be gone from "profiles" before CreateProfile is called.
  if (ctx.processState.profiles->FindSubnode(ctx, name)) {
    RaiseMessage(ctx, "$lang_messages.ERROR_PROFILE_EXISTS", {name});
  }
  return name;
}

// The new node below "profiles" and the current profile: both go back to what they were unless Keep is called.
class NewProfile {
 public:
  // previousName has to be taken before SetCurrent overwrites the node that it comes from;
  // otherwise the destructor could not put the old name back.
  NewProfile(RunContext& ctx, const char* name)
      : ctx(ctx),
        previous(ctx.processState.profile),
        previousName(OptionText(ctx, ctx.processState.internal, "profile_name")) {
    ConfigNode* defaults = ctx.processState.root->GetSubnodeByPath(ctx, "default_profile", IfMissing::Raise);
    // A clone, so that the format and the answers merged in later leave default_profile as it is
    // for the next profile.
    node = defaults->Clone(ctx);
    node->SetName(ctx, name);
    ctx.processState.profiles->InsertSubnode(ctx, node);
    SetCurrent(node, name);
  }
  // Also runs when a step of CreateProfile raises. The previous profile becomes current first, so
  // that processState.profile does not point to the new node while that is detached and deleted.
  ~NewProfile() {
    if (kept) return;
    SetCurrent(previous, previousName.c_str());
    // Only the node: files of this name belong to the profile that was to be made again.
    ctx.processState.profiles->DetachSubnode(ctx, node);
    DeleteNode(ctx, node);
  }
  NewProfile(const NewProfile&) = delete;
  NewProfile& operator=(const NewProfile&) = delete;
  // To be called once the profile has been saved: from then on the destructor leaves the node in
  // the tree and the profile current.
  void Keep() { kept = true; }

  ConfigNode* node;

 private:
  // The pointer and the name change together; with only one of them set they would speak of
  // different profiles.
  void SetCurrent(ConfigNode* profile, const char* name) {
    ctx.processState.profile = profile;
    SetNodeString(ctx, ctx.processState.internal, "profile_name", name);
  }

  RunContext& ctx;
  ConfigNode* previous;
  sstring previousName;
  bool kept = false;
};

// Log fields bring database fields with them as long as this lives.
class DatabaseFieldsWanted {
 public:
  explicit DatabaseFieldsWanted(RunContext& ctx) : ctx(ctx) { StartAddingDatabaseFields(ctx); }
  // Tied to a scope so that the switch goes off again even when deriving a field raises.
  ~DatabaseFieldsWanted() { StopAddingDatabaseFields(ctx); }
  DatabaseFieldsWanted(const DatabaseFieldsWanted&) = delete;
  DatabaseFieldsWanted& operator=(const DatabaseFieldsWanted&) = delete;

 private:
  RunContext& ctx;
};

// --- The log and its format

// What the detection of the format has read stands in a file; otherwise the log is read now.
LogSample ReadSample(RunContext& ctx, ConfigNode* answers) {
  sstring id = std::string(OptionText(ctx, answers, "autodetecting_id"));
  // The sample serves detection as well as the search for header lines, so the larger need counts:
  // a limit of 20 asks for 100 lines, a limit of 300 for 300.
  size_t lineCount = std::max<size_t>(linesForFields, GetFormatDetectionLineLimit(ctx));
  if (!id.empty()) {
    sstring path = GetAutodetectedDataPath(ctx, id);
    // When the file is gone, control falls through to the log source of the answers, so an
    // outdated id is no error.
    if (FileExists(ctx, path)) {
      // A temporary group with the single source "0" lets ReadLogSample read the file like any
      // other log. The pathname is meant literally, hence no regular expression and no
      // subdirectories.
      ScopedNode sources(ctx, NewNode(ctx, nullptr, "source"));
      SetNodeString(ctx, sources.get(), "0.type", "local");
      SetNodeString(ctx, sources.get(), "0.pathname", path);
      SetNodeBool(ctx, sources.get(), "0.pattern_is_regular_expression", false);
      SetNodeBool(ctx, sources.get(), "0.process_subdirectories", false);
      return ReadLogSample(ctx, sources.get(), lineCount);
    }
  }
  return ReadLogSample(ctx, answers->GetSubnodeByPath(ctx, "log_source", IfMissing::Raise), lineCount);
}

sstring DetectFormat(RunContext& ctx, const LogSample& sample) {
  std::vector<DetectedFormat> formats = AutoDetectLogFormat(ctx, sample.lines);
  // The result points into formats, so the name has to be copied out before the vector goes.
  const DetectedFormat* format = ChooseFormat(formats);
  if (!format) {
    RaiseMessage(ctx, "$lang_messages.ERROR_LOG_FORMAT_NOT_DETECTED", {sample.pathname, ListFormatNames(ctx)});
  }
  return format->name;
}

void OverlayFormat(RunContext& ctx, ConfigNode* profile, const sstring& name) {
  ConfigNode* formats = ctx.processState.root->GetSubnodeByPath(ctx, "log_formats", IfMissing::Raise);
  ConfigNode* format = formats->FindSubnode(ctx, name);
  // The name may come straight from the answers, so one without a node in log_formats is reported
  // together with the names that can be used.
  if (!format) RaiseMessage(ctx, "$lang_messages.ERROR_UNKNOWN_LOG_FORMAT", {name, ListFormatNames(ctx)});
  MergeNode(ctx, profile, format);
}

void OverlayFormats(RunContext& ctx, ConfigNode* profile, ConfigNode* answers, const LogSample& sample) {
  if (OptionText(ctx, answers, "log_format_type") == "standalone") {
    if (OptionText(ctx, answers, "log_format").empty()) {
      // The detected name goes into the answers and not just into a variable: KeepAnswers stores
      // it with the profile, and ReadFieldsOfLog and RecordSetup read it from there.
      SetNodeString(ctx, answers, "log_format", DetectFormat(ctx, sample));
    }
    OverlayFormat(ctx, profile, GetNodeString(ctx, answers, "log_format"));
  } else {
    // Two formats make up the profile here. Both are taken from the answers; detection covers only
    // the standalone case.
    OverlayFormat(ctx, profile, GetNodeString(ctx, answers, "syslog_format"));
    OverlayFormat(ctx, profile, GetNodeString(ctx, answers, "syslog_required_format"));
  }
}

// Tables have dates in many layouts, and nothing in their header says which: the layout that reads most entries is
// taken, so that 31/12 tells which of two numbers is the month.
void ChooseDateFormats(RunContext& ctx, ConfigNode* profile, const std::vector<std::string>& lines) {
  struct Layout {
    const char* date;
    const char* time;
  };
  constexpr Layout layouts[] = {
      {"auto", "auto"},
      {"d/m/yyyy", "auto"},
      {"seconds_since_jan1_1970", "seconds_since_jan1_1970"},
  };
  auto use = [&](const Layout& layout) {
    SetNodeString(ctx, profile, "log.format.date_format", layout.date);
    SetNodeString(ctx, profile, "log.format.time_format", layout.time);
  };
  // Reads the line with a new LogEntries under the layout that was just written into the profile,
  // so that nothing from the line before can count.
  auto isReadable = [&](const std::string& line) {
    LogEntries entries(ctx, GetProfile(ctx, profile));
    LogEntry* entry = entries.GetFreeLogEntry();
    entry->StartLine(ctx, line);
    return entry->GetNormalizedDateTime(ctx) != corruptDateTime;
  };
  // Without a date field there is nothing to compare, and the date and time formats of the profile
  // stay untouched.
  if (GetLogFieldSet(ctx).Numbers().dateTime == -1) return;
  const Layout* best = layouts;
  ptrdiff_t mostRead = 0;
  for (const Layout& layout : layouts) {
    use(layout);
    // The first line is the header and is left out. begin() + 1 needs at least one line, which
    // holds because ReadLogSample raises when there is no data.
    ptrdiff_t read = std::count_if(lines.begin() + 1, lines.end(), isReadable);
    // Only a higher count replaces the best, so the earlier layout wins a tie: counts of 12, 31
    // and 0 choose "d/m/yyyy", while 0, 0 and 0 leave "auto".
    if (read > mostRead) best = &layout;
    mostRead = std::max(mostRead, read);
  }
  // The loop leaves the last layout that it tried in the profile, so the winner has to be written
  // once more.
  use(*best);
}

// Fields that the format leaves to the log, or to the format string of the server.
void ReadFieldsOfLog(RunContext& ctx, ConfigNode* profile, ConfigNode* answers, const LogSample& sample) {
  // Lives for the whole function, so that fields from the format string and from header lines
  // alike bring their database fields.
  DatabaseFieldsWanted databaseFields(ctx);
  if (ConfigNode* formatString = answers->FindSubnode(ctx, "log_format_string")) {
    bool isProxy = OptionText(ctx, answers, "log_format") == "tarnfield_custom";
    (isProxy ? SpaceFormatCodesToRegexp : FormatCodesToRegexp)(ctx, formatString->GetStringValue(ctx));
  }
  // The format string has been dealt with by now. This return skips the header lines and, for a
  // CSV log, the choice of date layouts as well.
  if (GetProfile(ctx, profile).Prepared<LogOptions>(ctx).format.ignoreFormatLines) return;
  bool isCsv = OptionText(ctx, profile, "log.miscellaneous.log_data_type") == "csv";
  bool hasDate = false;
  for (size_t i = 0; i < sample.lines.size() && i < linesForFields; i++) {
    // Once set, this holds for the header lines that follow, not for those that came before.
    if (sample.lines[i].starts_with("#Date: ")) hasDate = true;
    // Only the first line may count as a CSV header; for later ones the flag is false, lest a line
    // of data be taken for column names.
    const char* kind = FindFormatLineKind(sample.lines[i], isCsv && i == 0);
    if (kind) DeriveFormatFromFieldsLine(ctx, sample.lines[i], kind, hasDate);
  }
  // Has to follow the loop: whether there is a date field shows only after the header has been
  // turned into fields.
  if (isCsv) ChooseDateFormats(ctx, profile, sample.lines);
}

// A format that splits lines into columns has none before a header line has named them.
void CheckHasColumns(RunContext& ctx, Profile& profile, const LogSample& sample) {
  const LogFormatOptions& options = profile.Prepared<LogOptions>(ctx).format;
  // Filters or a regular expression take such lines apart, so missing columns are no error there.
  // For the rest, one field with a column is enough.
  if (options.parseOnlyWithFilters || !options.parsingRegularExpression.empty()) return;
  const LogFieldSet& fields = profile.GetLogFields(ctx);
  for (size_t i = 0; i < fields.GetNumFields(); i++) {
    if (fields.GetField(i).HasColumn()) return;
  }
  RaiseMessage(ctx, "$lang_messages.ERROR_NO_COLUMNS_IN_LOG", {sample.pathname});
}

// --- The rest of the profile

// The answers stay in the profile so that it can be made anew. What may hold passwords is not kept twice: the
// profile itself has it.
void KeepAnswers(RunContext& ctx, ConfigNode* profile, ConfigNode* answers) {
  // The groups are deleted from a clone, because SetSourcesAndServer still reads them from the
  // answers afterwards.
  ConfigNode* kept = answers->Clone(ctx);
  kept->SetName(ctx, "create_profile_wizard_info");
  profile->InsertSubnode(ctx, kept);
  for (const char* group : {"log_source", "database"}) {
    if (ConfigNode* node = kept->FindSubnode(ctx, group)) kept->DeleteSubnode(ctx, node);
  }
}

void SetSourcesAndServer(RunContext& ctx, ConfigNode* profile, ConfigNode* answers) {
  ConfigNode* sources = profile->GetSubnodeByPath(ctx, "log.source", IfMissing::Raise);
  // The placeholder has to go, or it would remain as a further source beside those of the answers.
  if (ConfigNode* placeholder = sources->FindSubnode(ctx, "default")) sources->DeleteSubnode(ctx, placeholder);
  MergeNode(ctx, sources, answers->GetSubnodeByPath(ctx, "log_source", IfMissing::Raise));
  MergeNode(ctx, profile->GetSubnodeByPath(ctx, "database.options.server", IfMissing::Raise),
            answers->GetSubnodeByPath(ctx, "database.server", IfMissing::Raise));
}

void SetUpFields(RunContext& ctx, ConfigNode* profile, ConfigNode* answers) {
  CompleteFormatFields(ctx);
  SetUpNumericalFields(ctx, answers);
  for (const char* option : {"log.field_options.sessions_visitor_id_field", "log.field_options.sessions_page_field"}) {
    if (ConfigNode* node = profile->GetSubnodeByPath(ctx, option)) {
      // The expanded text replaces the option in the profile before SetUpSessionFields is called.
      // An option that the profile lacks is passed over.
      SetNodeString(ctx, profile, option, ExpandText(ctx, node->GetStringValue(ctx)));
    }
  }
  SetUpSessionFields(ctx);
  CompleteCrossReferenceGroups(ctx);
}

// Script of the format or of the installation that completes the profile, above all its reports.
void RunFinalSteps(RunContext& ctx, ConfigNode* profile) {
  constexpr const char* usualStep =
      "include \"lib.profile_setup.profile_setup\";\n"
      "add_standard_reports(\"profiles.\" . volatile.new_profile_name);";
  ConfigNode* ownStep = profile->GetSubnodeByPath(ctx, "create_profile_wizard_options.final_step");
  // A step of the profile's own takes the place of the usual one, whereas the step from lang_admin
  // comes in addition to either. The usual step names the profile by volatile.new_profile_name,
  // which CreateProfile has set before.
  if (ownStep) {
    GetCompiledCode(ctx, ownStep);
  } else {
    GetCompiledCode(ctx, usualStep);
  }
  ConfigNode* step = ctx.processState.root->GetSubnodeByPath(ctx, "lang_admin.create_profile_final_step");
  if (step) GetCompiledCode(ctx, step);
}

// RunFinalSteps still needs final_step from these nodes, so they go after it, but before saving,
// to stay out of the profile's file.
void RemoveSetupOptions(RunContext& ctx, ConfigNode* profile) {
  for (const char* path : {"create_profile_wizard_options", "auto_setup", "not_supported", "database.numerical_fields",
                           "database.structure_wizard"}) {
    if (profile->HasSubnode(ctx, path)) profile->DeleteNodeByPath(ctx, path);
  }
}

// Of several processes that make a profile of the same name, one does.
void SaveNewProfile(RunContext& ctx, ConfigNode* profile, bool isMadeAgain) {
  const sstring locks = GetLogAnalysisInfoDirectory() + "Locks";
  CreateDirectoryPath(ctx, locks);
  // The lock spans both the test and the writing. Otherwise two processes could each find no file,
  // and the later one would overwrite the profile of the earlier.
  FileLock lock(ctx, locks + "/new_profile.lock");
  if (!isMadeAgain && FileExists(ctx, profile->GetFilePath(ctx))) {
    RaiseMessage(ctx, "$lang_messages.ERROR_PROFILE_EXISTS", {profile->GetName()});
  }
  SaveModifiedNodes(ctx);
}

// An installation that reports its use keeps a record of the set-up. The profile is good without it.
void RecordSetup(RunContext& ctx, const sstring& name, ConfigNode* answers) {
  if (!GetOptionBool(ctx, "miscellaneous.talkback", false)) return;
  // The profile is already saved and kept, so an Error from here must not reach the caller, who
  // would take it for a failure of CreateProfile.
  try {
    sstring talkback = GetLogAnalysisInfoDirectory() + "talkback/";
    sstring directory = talkback + "profiles/" + name + "/";
    CreateDirectoryRecursive(ctx, directory,
                             PermissionsOption(ctx, "security.log_analysis_info_directory_permissions"));
    bool isStandalone = OptionText(ctx, answers, "log_format_type") == "standalone";
    const char* format = isStandalone ? "log_format" : "syslog_required_format";
    WriteStringToFile(ctx, OptionText(ctx, answers, format), directory + "log_format.cfv");
    WriteStringToFile(ctx, isStandalone ? "" : OptionText(ctx, answers, "syslog_format"),
                      directory + "syslog_format.cfv");
    CopyFile(ctx, talkback + "autodetected_formats.cfg", directory + "autodetected_formats.cfg", false);
  } catch (const Error&) {
  }
}

}  // namespace

void CreateProfile(RunContext& ctx, const char* givenName, ConfigNode* answers, bool isMadeAgain) {
  // Name and sample come first, so that a bad name or an unreadable log raises before the tree has
  // a new node.
  sstring name = MakeProfileName(ctx, givenName);
  LogSample sample = ReadSample(ctx, answers);
  SetNodeBool(ctx, ctx.processState.volatileNode, "creating_profile", true);
  SetNodeString(ctx, ctx.processState.volatileNode, "new_profile_name", name);

  NewProfile created(ctx, name.c_str());
  ConfigNode* profile = created.node;
  // Has to precede KeepAnswers, which copies the log format that detection may have put into the
  // answers, and the steps that read options and fields from the profile.
  OverlayFormats(ctx, profile, answers, sample);
  SetNodeString(ctx, profile, "label", OptionText(ctx, answers, "profile_name"));
  KeepAnswers(ctx, profile, answers);
  SetSourcesAndServer(ctx, profile, answers);

  GetProfile(ctx, profile).Prepared<LogOptions>(ctx);  // a wrong one is reported before anything else
  ReadFieldsOfLog(ctx, profile, answers, sample);
  CheckHasColumns(ctx, GetProfile(ctx, profile), sample);
  SetUpFields(ctx, profile, answers);
  RunFinalSteps(ctx, profile);
  RemoveSetupOptions(ctx, profile);
  profile->MarkModified(ctx, true, true);
  SaveNewProfile(ctx, profile, isMadeAgain);
  created.Keep();
  RecordSetup(ctx, name, answers);
}
