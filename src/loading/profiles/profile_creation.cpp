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
#include "config/database_fields.h"
#include "config/display_format.h"
#include "config/installation.h"
#include "config/language.h"
#include "config/log_fields.h"
#include "config/node_access.h"
#include "config/node_saving.h"
#include "config/process_state.h"
#include "config/profile.h"
#include "config/web_text.h"
#include "database/database_place.h"
#include "loading/merging/subprofiles.h"
#include "loading/profiles/own_entries.h"
#include "loading/profiles/profile_format.h"
#include "loading/profiles/profile_trial.h"
#include "logs/entries/log_entry.h"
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
  if (ctx.processState.profiles->FindSubnode(ctx, name)) {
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
        previousName(OptionText(ctx, ctx.processState.internal, "profile_name")) {
    node = original->Clone(ctx);
    node->SetName(ctx, name);
    ctx.processState.profiles->InsertSubnode(ctx, node);
    SetCurrent(node, name);
  }
  ~NewProfile() {
    if (kept) return;
    SetCurrent(previous, previousName.c_str());
    // Only the node: files of this name belong to the profile that was to be made again.
    ctx.processState.profiles->DetachSubnode(ctx, node);
    DeleteNode(ctx, node);
  }
  NewProfile(const NewProfile&) = delete;
  NewProfile& operator=(const NewProfile&) = delete;
  void Keep() { kept = true; }

  ConfigNode* node;

 private:
  void SetCurrent(ConfigNode* profile, const char* name) {
    SetCurrentProfile(ctx, profile);
    SetNodeString(ctx, ctx.processState.internal, "profile_name", name);
  }

  RunContext& ctx;
  ConfigNode* previous;
  std::string previousName;
  bool kept = false;
};

ConfigNode* GetDefaultProfile(RunContext& ctx) {
  return ctx.processState.root->GetSubnodeByPath(ctx, "default_profile", IfMissing::Raise);
}

// What the detection of the format has read stands in a file; otherwise the log is read now.
LogSample ReadSample(RunContext& ctx, ConfigNode* answers) {
  ConfigNode* logs = answers->GetSubnodeByPath(ctx, "log_source", IfMissing::Raise);
  for (ConfigNode* entry : logs->Subnodes(ctx)) SplitLogAddress(ctx, entry);
  const std::string id(OptionText(ctx, answers, "autodetecting_id"));
  if (!id.empty()) {
    std::string path = GetAutodetectedDataPath(id);
    if (FileExists(path)) {
      OwnedNode sources(ctx, NewNode(ctx, nullptr, "source"));
      SetNodeString(ctx, sources.get(), "0.type", "local");
      SetNodeString(ctx, sources.get(), "0.pathname", path);
      SetNodeBool(ctx, sources.get(), "0.pattern_is_regular_expression", false);
      SetNodeBool(ctx, sources.get(), "0.process_subdirectories", false);
      return ReadLogSample(ctx, sources.get(), SIZE_MAX);
    }
  }
  const int lineCount = std::max(100, GetFormatDetectionLineLimit(ctx));
  return ReadLogSample(ctx, logs, lineCount);
}

// The answers stay in the profile so that it can be made anew. What may hold passwords is not kept twice: the
// profile itself has it.
void KeepAnswers(RunContext& ctx, ConfigNode* profile, ConfigNode* answers) {
  ConfigNode* kept = answers->Clone(ctx);
  kept->SetName(ctx, "create_profile_wizard_info");
  profile->InsertSubnode(ctx, kept);
  for (const char* group : {"log_source", "database"}) {
    if (ConfigNode* node = kept->FindSubnode(ctx, group)) kept->DeleteSubnode(ctx, node);
  }
}

void SetSourcesAndServer(RunContext& ctx, ConfigNode* profile, ConfigNode* answers) {
  ConfigNode* sources = profile->GetSubnodeByPath(ctx, "log.source", IfMissing::Raise);
  if (ConfigNode* placeholder = sources->FindSubnode(ctx, "default")) sources->DeleteSubnode(ctx, placeholder);
  MergeNode(ctx, sources, answers->GetSubnodeByPath(ctx, "log_source", IfMissing::Raise));
  MergeNode(ctx, profile->GetSubnodeByPath(ctx, "database.options.server", IfMissing::Raise),
            answers->GetSubnodeByPath(ctx, "database.server", IfMissing::Raise));
}

void SetUpFields(RunContext& ctx, ConfigNode* profile, ConfigNode* answers) {
  CompleteFormatFields(ctx, profile);
  AddFurtherFields(ctx, profile, answers);
  AddPlaceFields(ctx, profile);
  SetUpNumericalFields(ctx, profile, answers);
  for (const char* option : {"log.field_options.sessions_visitor_id_field", "log.field_options.sessions_page_field"}) {
    if (ConfigNode* node = profile->GetSubnodeByPath(ctx, option)) {
      SetNodeString(ctx, profile, option, GetShownText(ctx, node));
    }
  }
  SetUpSessionFields(ctx, profile);
  CompleteCrossReferenceGroups(ctx, profile);
}

// Script of the format or of the installation that completes the profile, above all its reports.
void RunFinalSteps(RunContext& ctx, ConfigNode* profile) {
  constexpr const char* usualStep =
      "include \"lib.profile_setup.profile_setup\";\n"
      "add_standard_reports(\"profiles.\" . volatile.new_profile_name);";
  ConfigNode* ownStep = profile->GetSubnodeByPath(ctx, "create_profile_wizard_options.final_step");
  if (ownStep) {
    GetCompiledCode(ctx, ownStep);
  } else {
    GetCompiledCode(ctx, usualStep);
  }
  ConfigNode* step = ctx.processState.root->GetSubnodeByPath(ctx, "lang_admin.create_profile_final_step");
  if (step) GetCompiledCode(ctx, step);
}

void RemoveSetupOptions(RunContext& ctx, ConfigNode* profile) {
  for (const char* path : {"create_profile_wizard_options", "auto_setup", "not_supported", "database.numerical_fields",
                           "database.structure_wizard"}) {
    if (profile->HasSubnode(ctx, path)) profile->DeleteNodeByPath(ctx, path);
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
    if (!original) original = ctx.processState.profiles->FindSubnode(ctx, subprofile.profile);
  }
  if (!original) throw Error("$lang_messages.ERROR_NO_SUBPROFILE_HERE");
  return original;
}

// For a profile that gets its log entries from others.
void RemoveLog(RunContext& ctx, ConfigNode* profile) {
  for (const char* path : {"log.source", "log.filters"}) {
    if (ConfigNode* group = profile->GetSubnodeByPath(ctx, path)) group->DeleteAllSubnodes(ctx);
  }
  for (const char* path : {"database.options.server", "create_profile_wizard_info"}) {
    if (profile->HasSubnode(ctx, path)) profile->DeleteNodeByPath(ctx, path);
  }
  MergeNode(ctx, profile->GetSubnodeByPath(ctx, "database.options.server", IfMissing::Create),
            GetDefaultProfile(ctx)->GetSubnodeByPath(ctx, "database.options.server", IfMissing::Raise));
}

// Of several processes that make a profile of the same name, one does.
void SaveNewProfile(RunContext& ctx, ConfigNode* profile, bool isMadeAgain) {
  const std::string locks = GetLogAnalysisInfoDirectory() + "Locks";
  CreateDirectoryPath(locks);
  FileLock lock(locks + "/new_profile.lock");
  if (!isMadeAgain && FileExists(profile->GetFilePath(ctx))) {
    throw Error("$lang_messages.ERROR_PROFILE_EXISTS", {profile->GetName()});
  }
  if (!isMadeAgain) PutOldDatabaseAside(ctx, GetProfile(ctx, profile));
  SaveModifiedNodes(ctx);
}

// Everything but the reports. The answers learn which format was found.
void FillProfile(RunContext& ctx, ConfigNode* profile, ConfigNode* answers, LogSample& sample) {
  SetLogFormat(ctx, profile, answers, sample);
  SetNodeString(ctx, profile, "label", OptionText(ctx, answers, "profile_name"));
  KeepAnswers(ctx, profile, answers);
  SetSourcesAndServer(ctx, profile, answers);
  SetUpFields(ctx, profile, answers);
}

// A profile made of the answers, and what the first lines of the log become with it.
struct Draft {
  std::unique_ptr<NewProfile> profile;
  LogSample sample;
  ProfileTrial trial;
};

Draft MakeDraft(RunContext& ctx, const std::string& name, ConfigNode* answers, LogSample sample) {
  Draft draft{std::make_unique<NewProfile>(ctx, name.c_str(), GetDefaultProfile(ctx)), std::move(sample), {}};
  FillProfile(ctx, draft.profile->node, answers, draft.sample);
  draft.trial = TryProfile(ctx, GetProfile(ctx, draft.profile->node), draft.sample);
  return draft;
}

// Files of other formats, as a folder may hold them, are left out.
Draft MakeDraft(RunContext& ctx, const std::string& name, ConfigNode* answers, const LogSample& sample,
                const DetectedFormat& format) {
  LogSample own;
  for (size_t file : format.files) own.files.push_back(sample.files[file]);
  SetNodeString(ctx, answers, "log_format", format.name);
  return MakeDraft(ctx, name, answers, std::move(own));
}

// Several formats may recognise a log; the first that can read it is taken.
Draft MakeBestDraft(RunContext& ctx, const std::string& name, ConfigNode* answers, LogSample sample) {
  const std::vector<DetectedFormat> formats = FindFormatsToTry(ctx, answers, sample);
  if (formats.empty()) return MakeDraft(ctx, name, answers, std::move(sample));
  for (const DetectedFormat& format : formats) {
    try {
      Draft draft = MakeDraft(ctx, name, answers, sample, format);
      if (!draft.trial.ShowsWrongFormat()) return draft;
    } catch (const Error&) {
      // What is wrong with the best one is said below.
    }
  }
  return MakeDraft(ctx, name, answers, sample, formats[0]);
}

// Of a log that came through syslog, the format of the messages.
std::string GetFormatName(RunContext& ctx, ConfigNode* answers) {
  return std::string(OptionText(ctx, answers, "log_format", OptionText(ctx, answers, "syslog_required_format")));
}

std::string GetLabel(RunContext& ctx, ConfigNode* field) {
  return ExpandText(ctx, OptionText(ctx, field, "label", field->GetName()));
}

// Seconds since 1970, which are shown in UTC; other times are those that the log has. In JSON a script reads them.
bool HasEpochSeconds(RunContext& ctx, ConfigNode* profile, const LogSample& sample) {
  if (OptionText(ctx, profile, "log.format.date_format").starts_with("seconds_since")) return true;
  const Regexp secondsInObject =
      CompileRegexp("^[^\"]*[{].*\": *\"?1[0-9][0-9][0-9][0-9][0-9][0-9][0-9][0-9][0-9]([.][0-9]+)?[\",}]");
  return OptionText(ctx, profile, "log.format.server_type") == "web_server" &&
         secondsInObject.Matches(sample.files[0].lines[0]);
}

void DescribeNumbers(RunContext& ctx, ConfigNode* profile, ConfigNode* result) {
  ConfigNode* numbers = profile->GetSubnodeByPath(ctx, "database.numerical_fields");
  if (!numbers) return;
  for (ConfigNode* number : numbers->Subnodes(ctx)) {
    const std::string name = number->GetName();
    if (!profile->HasSubnode(ctx, "database.fields." + name)) continue;  // not in this log
    SetNodeString(ctx, result, "numbers." + name,
                  ExpandText(ctx, OptionText(ctx, number, "label", LogFieldLabel(ctx, name))));
    SetNodeBool(ctx, result, "numbers." + name + ".default", OptionBool(ctx, number, "default", true));
  }
}

// What is counted, or derived from other fields, looks alike in all formats.
bool TellsFormatsApart(RunContext& ctx, Profile& profile, const DatabaseFieldDef& field) {
  ConfigNode* number =
      profile.GetNode()->GetSubnodeByPath(ctx, std::string("database.numerical_fields.") + field.GetName());
  if (number) return OptionBool(ctx, number, "requires_log_field", true) && OptionText(ctx, number, "type") != "unique";
  const LogFieldSet& logFields = profile.GetLogFields(ctx);
  const int source = logFields.FindField(field.GetLogFieldName());
  if (source == -1 || !logFields.GetField(source).IsDerived()) return true;
  return source == logFields.Numbers().dateTime || source == logFields.Numbers().webBrowser;
}

std::string ShowValue(RunContext& ctx, const DatabaseFieldDef& field, const std::string& value) {
  if (value == emptyFieldValue) return "";
  if (field.HasItemNums()) return value;
  return FormatByDisplayType(ctx, value, OptionText(ctx, field.GetNode(), "display_format_type"));
}

void DescribeEntries(RunContext& ctx, Profile& profile, const ProfileTrial& trial, ConfigNode* result) {
  const DatabaseFieldSet& fields = profile.GetDatabaseFields(ctx);
  for (size_t i = 0; i < fields.GetNumFields(); i++) {
    if (!fields.IsShown(static_cast<int>(i)) || !TellsFormatsApart(ctx, profile, fields.GetField(i))) continue;
    const DatabaseFieldDef& field = fields.GetField(i);
    const std::string name = field.GetName();
    SetNodeString(ctx, result, "fields." + name, GetLabel(ctx, field.GetNode()));
    SetNodeBool(ctx, result, "fields." + name + ".is_number", !field.HasItemNums());
    for (size_t n = 0; n < trial.entries.size(); n++) {
      SetNodeString(ctx, result, "entries." + std::to_string(n) + "." + name, ShowValue(ctx, field, trial.entries[n][i]));
    }
  }
}

}  // namespace

void CreateProfile(RunContext& ctx, const char* givenName, ConfigNode* answers,
                   const std::function<void(ConfigNode* profile)>& complete) {
  const std::string name = MakeProfileName(ctx, givenName);
  LogSample sample = ReadSample(ctx, answers);
  SetNodeBool(ctx, ctx.processState.volatileNode, "creating_profile", true);
  SetNodeString(ctx, ctx.processState.volatileNode, "new_profile_name", name);

  const Draft draft = MakeBestDraft(ctx, name, answers, std::move(sample));
  ConfigNode* profile = draft.profile->node;
  CheckTrial(ctx, draft.trial, draft.sample, GetFormatName(ctx, answers));
  RunFinalSteps(ctx, profile);
  RemoveSetupOptions(ctx, profile);
  NoteFirstEntries(ctx, profile);
  if (complete) complete(profile);
  profile->MarkModified(ctx, true, true);
  SaveNewProfile(ctx, profile, complete != nullptr);
  draft.profile->Keep();
}

void CreateMergedProfile(RunContext& ctx, const char* givenName, const std::string& names) {
  const std::string name = MakeProfileName(ctx, givenName);
  std::vector<Subprofile> subprofiles;
  for (const std::string& word : SplitArguments(names)) subprofiles.push_back(ParseSubprofile(word));
  CheckSubprofiles(subprofiles);
  NewProfile created(ctx, name.c_str(), FindOriginal(ctx, subprofiles));
  SetNodeString(ctx, created.node, "label", givenName);
  RemoveLog(ctx, created.node);
  SetSubprofiles(ctx, created.node, subprofiles);
  created.node->MarkModified(ctx, true, true);
  SaveNewProfile(ctx, created.node, false);
  created.Keep();
}

void PreviewProfile(RunContext& ctx, ConfigNode* givenAnswers, ConfigNode* result) {
  OwnedNode answers(ctx, givenAnswers->Clone(ctx));
  const LogSample sample = ReadSample(ctx, answers.get());
  SetNodeString(ctx, result, "recognised_by", "");
  std::vector<DetectedFormat> formats = AutoDetectLogFormat(ctx, sample);
  SortByFitness(formats);
  for (const DetectedFormat& format : formats) {
    SetNodeString(ctx, result, "recognised_by." + format.name, "");
  }
  const Draft draft = MakeBestDraft(ctx, "preview_of_new_profile", answers.get(), sample);
  const std::string format = GetFormatName(ctx, answers.get());
  SetNodeString(ctx, result, "format", format);
  SetNodeBool(ctx, result, "is_in_utc", HasEpochSeconds(ctx, draft.profile->node, draft.sample));
  DescribeNumbers(ctx, draft.profile->node, result);
  DescribeEntries(ctx, GetProfile(ctx, draft.profile->node), draft.trial, result);
  CheckTrial(ctx, draft.trial, draft.sample, format);
}
