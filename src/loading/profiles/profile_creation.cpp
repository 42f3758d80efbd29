#include "loading/profiles/profile_creation.h"

#include <algorithm>
#include <memory>
#include <string>

#include "base/directories.h"
#include "base/errors.h"
#include "base/file_lock.h"
#include "base/files.h"
#include "base/regexp.h"
#include "config/cfg_reader.h"
#include "config/config_node.h"
#include "config/database_fields.h"
#include "config/installation.h"
#include "config/language.h"
#include "config/log_fields.h"
#include "config/messages.h"
#include "config/node_access.h"
#include "config/node_files.h"
#include "config/process_state.h"
#include "config/profile.h"
#include "config/web_text.h"
#include "database/database_place.h"
#include "loading/merging/subprofiles.h"
#include "loading/profiles/date_order.h"
#include "loading/profiles/own_entries.h"
#include "loading/profiles/profile_format.h"
#include "loading/profiles/profile_trial.h"
#include "logs/entries/log_entry.h"
#include "logs/entries/log_options.h"
#include "logs/formats/format_detection.h"
#include "logs/formats/format_fields.h"
#include "logs/formats/profile_fields.h"
#include "net/server_address.h"
#include "script/interp/evaluate.h"
#include "tasks/background_task.h"

namespace {

// The name of the profile's node and file, in the form into which "-p" brings every name.
std::string MakeProfileName(RunContext& ctx, const char* givenName) {
  const std::string name = MakeLowercaseIdentifier(givenName);
  if (name.find_first_not_of('_') == std::string_view::npos) {
    throw Error("$lang_messages.ERROR_INVALID_PROFILE_NAME", {givenName});
  }
  if (name == "default_profile") throw Error("$lang_messages.ERROR_NAME_OF_DEFAULT_PROFILE", {givenName});
  if (ctx.processState.profiles->FindSubnode(name)) {
    throw Error("$lang_messages.ERROR_PROFILE_EXISTS", {name});
  }
  return name;
}

// The new node below "profiles" and the current profile: both go back to what they were unless Keep is called.
class NewProfile {
 public:
  NewProfile(RunContext& ctx, const char* name, ConfigNode* original)
      : ctx(ctx),
        previous(ctx.processState.profile),
        previousName(OptionText(ctx.processState.internal, "profile_name")) {
    node = original->Clone();
    node->SetName(name);
    ctx.processState.profiles->InsertSubnode(node);
    SetCurrent(node, name);
  }
  ~NewProfile() {
    if (kept) return;
    SetCurrent(previous, previousName.c_str());
    // Only the node: files of this name belong to the profile that was to be made again.
    ctx.processState.profiles->DetachSubnode(node);
    DeleteNode(node);
  }
  NewProfile(const NewProfile&) = delete;
  NewProfile& operator=(const NewProfile&) = delete;
  void Keep() { kept = true; }

  ConfigNode* node;

 private:
  void SetCurrent(ConfigNode* profile, const char* name) {
    SetCurrentProfile(ctx, profile);
    SetNodeString(ctx.processState.internal, "profile_name", name);
  }

  RunContext& ctx;
  ConfigNode* previous;
  std::string previousName;
  bool kept = false;
};

ConfigNode* GetDefaultProfile(RunContext& ctx) {
  return ctx.processState.root->GetSubnodeByPath("default_profile", IfMissing::Raise);
}

// What the detection of the format has read stands in a file; otherwise the log is read now.
LogSample ReadSample(RunContext& ctx, ConfigNode* answers) {
  ConfigNode* logs = answers->GetSubnodeByPath("log_source", IfMissing::Raise);
  for (ConfigNode* entry : logs->Subnodes()) SplitLogAddress(entry);
  const std::string id(OptionText(answers, "autodetecting_id"));
  if (!id.empty()) {
    std::string path = GetAutodetectedDataPath(id);
    if (FileExists(path)) {
      OwnedNode sources(NewNode(ctx, nullptr, "source"));
      SetNodeString(sources.get(), "0.type", "local");
      SetNodeString(sources.get(), "0.pathname", path);
      SetNodeBool(sources.get(), "0.pattern_is_regular_expression", false);
      SetNodeBool(sources.get(), "0.process_subdirectories", false);
      return ReadLogSample(sources.get(), SIZE_MAX);
    }
  }
  // Of files more is read where these lines leave something open.
  const bool hasDatabase =
      std::ranges::any_of(logs->Subnodes(), [](ConfigNode* entry) { return OptionText(entry, "type") == "odbc"; });
  const int lineCount = std::max(hasDatabase ? 1000 : 100, GetFormatDetectionLineLimit(ctx));
  return ReadLogSample(logs, lineCount);
}

// The answers stay in the profile so that it can be made anew. What may hold passwords is not kept twice: the
// profile itself has it.
void KeepAnswers(ConfigNode* profile, ConfigNode* answers) {
  ConfigNode* kept = answers->Clone();
  kept->SetName("create_profile_wizard_info");
  profile->InsertSubnode(kept);
  for (const char* group : {"log_source", "database"}) {
    if (ConfigNode* node = kept->FindSubnode(group)) kept->DeleteSubnode(node);
  }
}

void SetSourcesAndServer(ConfigNode* profile, ConfigNode* answers) {
  ConfigNode* sources = profile->GetSubnodeByPath("log.source", IfMissing::Raise);
  if (ConfigNode* placeholder = sources->FindSubnode("default")) sources->DeleteSubnode(placeholder);
  MergeNode(sources, answers->GetSubnodeByPath("log_source", IfMissing::Raise));
  MergeNode(profile->GetSubnodeByPath("database.options.server", IfMissing::Raise),
            answers->GetSubnodeByPath("database.server", IfMissing::Raise));
}

void SetUpFields(ConfigNode* profile, ConfigNode* answers) {
  CompleteFormatFields(profile);
  AddFurtherFields(profile, answers);
  AddPlaceFields(profile);
  SetUpNumericalFields(profile, answers);
  for (const char* option : {"log.field_options.sessions_visitor_id_field", "log.field_options.sessions_page_field"}) {
    if (ConfigNode* node = profile->GetSubnodeByPath(option)) {
      SetNodeString(profile, option, GetShownText(node));
    }
  }
  SetUpSessionFields(profile);
  CompleteCrossReferenceGroups(profile);
}

// Script of the format or of the installation that completes the profile, above all its reports.
void RunFinalSteps(ConfigNode* profile) {
  RunContext& ctx = profile->GetContext();
  constexpr const char* usualStep =
      "include \"lib.profile_setup.profile_setup\";\n"
      "add_standard_reports(\"profiles.\" . volatile.new_profile_name);";
  ConfigNode* ownStep = profile->GetSubnodeByPath("create_profile_wizard_options.final_step");
  if (ownStep) {
    GetCompiledCode(ownStep);
  } else {
    GetCompiledCode(ctx, usualStep);
  }
  ConfigNode* step = ctx.processState.root->GetSubnodeByPath("lang_admin.create_profile_final_step");
  if (step) GetCompiledCode(step);
}

void RemoveSetupOptions(ConfigNode* profile) {
  for (const char* path : {"create_profile_wizard_options", "auto_setup", "not_supported", "database.numerical_fields",
                           "database.structure_wizard"}) {
    if (profile->HasSubnode(path)) profile->DeleteNodeByPath(path);
  }
}

// The first one of this installation, or one of another server whose file was copied here.
ConfigNode* FindOriginal(RunContext& ctx, const std::vector<Subprofile>& subprofiles) {
  ConfigNode* original = nullptr;
  for (const Subprofile& subprofile : subprofiles) {
    if (!subprofile.IsHere()) continue;
    ConfigNode* node = FindSubprofile(ctx, subprofile).GetNode();
    if (!original) original = node;
  }
  for (const Subprofile& subprofile : subprofiles) {
    if (!original) original = ctx.processState.profiles->FindSubnode(subprofile.profile);
  }
  if (!original) throw Error("$lang_messages.ERROR_NO_SUBPROFILE_HERE");
  return original;
}

// For a profile that gets its log entries from others.
void RemoveLog(ConfigNode* profile) {
  for (const char* path : {"log.source", "log.filters"}) {
    if (ConfigNode* group = profile->GetSubnodeByPath(path)) group->DeleteAllSubnodes();
  }
  for (const char* path : {"database.options.server", "create_profile_wizard_info"}) {
    if (profile->HasSubnode(path)) profile->DeleteNodeByPath(path);
  }
  MergeNode(profile->GetSubnodeByPath("database.options.server", IfMissing::Create),
            GetDefaultProfile(profile->GetContext())->GetSubnodeByPath("database.options.server", IfMissing::Raise));
}

// Of several processes that make a profile of the same name, one does.
void SaveNewProfile(ConfigNode* profile, bool isMadeAgain) {
  const std::string locks = GetLogAnalysisInfoDirectory() + "Locks";
  CreateDirectoryPath(locks);
  FileLock lock(locks + "/new_profile.lock");
  if (!isMadeAgain && FileExists(profile->GetFilePath())) {
    throw Error("$lang_messages.ERROR_PROFILE_EXISTS", {profile->GetName()});
  }
  if (!isMadeAgain) PutOldDatabaseAside(GetProfile(profile));
  SaveModifiedNodes(profile->GetContext());
}

// Everything but the reports. The answers learn which format was found.
void FillProfile(ConfigNode* profile, ConfigNode* answers, LogSample& sample) {
  SetLogFormat(profile, answers, sample);
  SetNodeString(profile, "label", OptionText(answers, "profile_name"));
  KeepAnswers(profile, answers);
  SetSourcesAndServer(profile, answers);
  SetUpFields(profile, answers);
  ChooseDateOrder(profile, answers, sample);
}

// A format that recognises the log and cannot be used. Somebody who has written one of his own wants to know why.
struct RefusedFormat {
  std::string file;
  std::string reason;
};

// A profile made of the answers, and what the first lines of the log become with it.
struct Draft {
  std::unique_ptr<NewProfile> profile;
  LogSample sample;
  ProfileTrial trial;
  std::vector<RefusedFormat> refused;  // those that do not ship
};

Draft MakeDraft(RunContext& ctx, const std::string& name, ConfigNode* answers, LogSample sample) {
  Draft draft{std::make_unique<NewProfile>(ctx, name.c_str(), GetDefaultProfile(ctx)), std::move(sample), {}};
  FillProfile(draft.profile->node, answers, draft.sample);
  draft.trial = TryProfile(GetProfile(draft.profile->node), draft.sample);
  return draft;
}

// Files of other formats, as a folder may hold them, are left out.
Draft MakeDraft(RunContext& ctx, const std::string& name, ConfigNode* answers, const LogSample& sample,
                const DetectedFormat& format) {
  LogSample own;
  for (size_t file : format.files) own.files.push_back(sample.files[file]);
  SetNodeString(answers, "log_format", format.name);
  return MakeDraft(ctx, name, answers, std::move(own));
}

// Whether the format reads what one may expect of it: all lines of a sample are hardly ever entries.
bool KnowsLog(ConfigNode* profile, const ProfileTrial& trial) {
  const LineCounts& counts = trial.counts;
  const uint64_t start = ExpectsOtherStart(profile) ? trial.linesBeforeEntries : 0;
  return SharesLog(profile) || 3 * (counts.accepted + counts.collected) >= counts.lines - counts.headers - start;
}

// A script that passes over every line of a log knows none of them, unless others write into it, too.
bool KnowsNoLine(const Draft& draft) {
  const LineCounts& counts = draft.trial.counts;
  ConfigNode* profile = draft.profile->node;
  return counts.accepted + counts.collected == 0 && counts.rejectedByFilter > 0 && !SharesLog(profile) &&
         GetProfile(profile).Prepared<LogOptions>().format.parseOnlyWithFilters;
}

// Several formats may recognise a log; the first that can read it is taken. Where it knows few lines, those that know
// the logs of many programs may know more.
Draft MakeBestDraft(RunContext& ctx, const std::string& name, ConfigNode* answers, LogSample sample) {
  const std::vector<DetectedFormat> formats = FindFormatsToTry(ctx, answers, sample);
  if (formats.empty()) return MakeDraft(ctx, name, answers, std::move(sample));
  std::vector<RefusedFormat> refused;
  const auto take = [&](Draft draft) {
    draft.refused = std::move(refused);
    return draft;
  };
  const DetectedFormat* best = nullptr;
  uint64_t mostRead = 0;
  for (const DetectedFormat& format : formats) {
    if (best && !format.isLast) continue;
    try {
      Draft draft = MakeDraft(ctx, name, answers, sample, format);
      if (draft.trial.ShowsWrongFormat()) CheckTrial(ctx, draft.trial, draft.sample, format.name);
      const LineCounts& counts = draft.trial.counts;
      // Nobody may have signed in while the first lines of an auth.log were written.
      if (format.isByName && counts.accepted == 0 && SharesLog(draft.profile->node)) continue;
      if (best && counts.accepted <= mostRead) continue;
      if (KnowsLog(draft.profile->node, draft.trial)) return take(std::move(draft));
      best = &format;
      mostRead = counts.accepted;
    } catch (const Error& error) {
      if (format.ships) continue;
      ConfigNode* node = ctx.processState.root->GetSubnodeByPath("log_formats." + format.name, IfMissing::Raise);
      refused.push_back({node->GetFilePath(), GetErrorText(ctx, error)});
    }
  }
  // Where none can be taken, the first one says what is wrong.
  if (!best) return MakeDraft(ctx, name, answers, sample, formats[0]);
  Draft draft = MakeDraft(ctx, name, answers, sample, *best);
  if (KnowsNoLine(draft)) throw MakeUnknownFormatError(ctx, sample);
  return take(std::move(draft));
}

// Of a log that came through syslog, the format of the messages.
std::string GetFormatName(ConfigNode* answers) {
  return std::string(OptionText(answers, "log_format", OptionText(answers, "syslog_required_format")));
}

std::string GetLabel(RunContext& ctx, ConfigNode* field) {
  return ExpandText(ctx, OptionText(field, "label", field->GetName()));
}

// Seconds since 1970, which are shown in UTC; other times are those that the log has. In JSON a script reads them.
bool HasEpochSeconds(ConfigNode* profile, const LogSample& sample) {
  if (OptionText(profile, "log.format.date_format").starts_with("seconds_since")) return true;
  const Regexp secondsInObject =
      CompileRegexp("^[^\"]*[{].*\": *\"?1[0-9][0-9][0-9][0-9][0-9][0-9][0-9][0-9][0-9]([.][0-9]+)?[\",}]");
  return OptionText(profile, "log.format.server_type") == "web_server" && !sample.files.empty() &&
         secondsInObject.Matches(sample.files[0].lines[0]);
}

void DescribeNumbers(ConfigNode* profile, ConfigNode* result) {
  ConfigNode* numbers = profile->GetSubnodeByPath("database.numerical_fields");
  if (!numbers) return;
  for (ConfigNode* number : numbers->Subnodes()) {
    const std::string name = number->GetName();
    if (!profile->HasSubnode("database.fields." + name)) continue;  // not in this log
    SetNodeString(
        result, "numbers." + name,
        ExpandText(profile->GetContext(), OptionText(number, "label", LogFieldLabel(profile->GetContext(), name))));
    SetNodeBool(result, "numbers." + name + ".default", OptionBool(number, "default", true));
  }
}

// What is counted, or derived from other fields, looks alike in all formats.
bool TellsFormatsApart(Profile& profile, const DatabaseFieldDef& field) {
  ConfigNode* number = profile.GetNode()->GetSubnodeByPath(std::string("database.numerical_fields.") + field.GetName());
  if (number) return OptionBool(number, "requires_log_field", true) && OptionText(number, "type") != "unique";
  const LogFieldSet& logFields = profile.GetLogFields();
  const int source = logFields.FindField(field.GetLogFieldName());
  if (source == -1 || !logFields.GetField(source).IsDerived()) return true;
  return source == logFields.Numbers().dateTime || source == logFields.Numbers().webBrowser;
}

void DescribeEntries(Profile& profile, const ProfileTrial& trial, ConfigNode* result) {
  const DatabaseFieldSet& fields = profile.GetDatabaseFields();
  for (size_t i = 0; i < fields.GetNumFields(); i++) {
    if (!fields.IsShown(static_cast<int>(i)) || !TellsFormatsApart(profile, fields.GetField(i))) continue;
    const DatabaseFieldDef& field = fields.GetField(i);
    const std::string name = field.GetName();
    SetNodeString(result, "fields." + name, GetLabel(profile.GetContext(), field.GetNode()));
    if (!field.HasItemNums()) {
      SetNodeString(result, "fields." + name + ".display_format_type",
                    OptionText(field.GetNode(), "display_format_type", "integer"));
    }
    for (size_t n = 0; n < trial.entries.size(); n++) {
      const std::string& value = trial.entries[n][i];
      SetNodeString(result, "entries." + std::to_string(n) + "." + name,
                    value == emptyFieldValue ? "" : DecodeLetters(value));
    }
  }
}

}  // namespace

void CreateProfile(RunContext& ctx, const char* givenName, ConfigNode* answers,
                   const std::function<void(ConfigNode* profile)>& complete) {
  const std::string name = MakeProfileName(ctx, givenName);
  LogSample sample = ReadSample(ctx, answers);
  SetNodeBool(ctx.processState.volatileNode, "creating_profile", true);
  SetNodeString(ctx.processState.volatileNode, "new_profile_name", name);

  const Draft draft = MakeBestDraft(ctx, name, answers, std::move(sample));
  ConfigNode* profile = draft.profile->node;
  CheckTrial(ctx, draft.trial, draft.sample, GetFormatName(answers));
  for (const auto& [file, reason] : draft.refused) {
    ReportWarning(ctx, "$lang_messages.MSG_FORMAT_PASSED_OVER", {file, reason});
  }
  RunFinalSteps(profile);
  RemoveSetupOptions(profile);
  NoteFirstEntries(profile);
  if (complete) complete(profile);
  profile->MarkModified(true, true);
  SaveNewProfile(profile, complete != nullptr);
  draft.profile->Keep();
}

void CreateMergedProfile(RunContext& ctx, const char* givenName, const std::string& names) {
  const std::string name = MakeProfileName(ctx, givenName);
  std::vector<Subprofile> subprofiles;
  for (const std::string& word : SplitArguments(names)) subprofiles.push_back(ParseSubprofile(word));
  CheckSubprofiles(subprofiles);
  NewProfile created(ctx, name.c_str(), FindOriginal(ctx, subprofiles));
  SetNodeString(created.node, "label", givenName);
  RemoveLog(created.node);
  SetSubprofiles(created.node, subprofiles);
  created.node->MarkModified(true, true);
  SaveNewProfile(created.node, false);
  created.Keep();
}

void PreviewProfile(RunContext& ctx, ConfigNode* givenAnswers, ConfigNode* result) {
  OwnedNode answers(givenAnswers->Clone());
  const LogSample sample = ReadSample(ctx, answers.get());
  SetNodeString(result, "recognised_by", "");
  std::vector<DetectedFormat> formats = AutoDetectLogFormat(ctx, sample);
  SortByFitness(formats);
  for (const DetectedFormat& format : formats) {
    SetNodeString(result, "recognised_by." + format.name, "");
  }
  const Draft draft = MakeBestDraft(ctx, "preview_of_new_profile", answers.get(), sample);
  const std::string format = GetFormatName(answers.get());
  SetNodeString(result, "format", format);
  size_t number = 0;
  for (const auto& [file, reason] : draft.refused) {
    const std::string firstLine = reason.substr(0, reason.find('\n'));
    SetNodeString(result, "refused." + std::to_string(number++),
                  GetMessageText(ctx, "$lang_messages.MSG_FORMAT_PASSED_OVER", {file, firstLine}));
  }
  // One that was taken because it knows more lines comes first.
  ConfigNode* recognised = result->FindSubnode("recognised_by");
  if (!formats.empty() && !format.empty() && !recognised->FindSubnode(format)) {
    recognised->InsertSubnode(NewNode(ctx, nullptr, format.c_str()), recognised->FirstSubnode());
  }
  SetNodeBool(result, "is_in_utc", HasEpochSeconds(draft.profile->node, draft.sample));
  SetNodeBool(result, "has_hosts", GetProfile(draft.profile->node).GetLogFields().Numbers().host != -1);
  DescribeNumbers(draft.profile->node, result);
  DescribeEntries(GetProfile(draft.profile->node), draft.trial, result);
  CheckTrial(ctx, draft.trial, draft.sample, format);
}
