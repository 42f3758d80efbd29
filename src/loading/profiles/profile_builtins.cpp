#include <string>

#include "base/directories.h"
#include "base/errors.h"
#include "base/files.h"
#include "config/config_node.h"
#include "config/messages.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "config/profile.h"
#include "config/rights.h"
#include "config/task_files.h"
#include "loading/profiles/profile_creation.h"
#include "logs/entries/filter_effects.h"
#include "logs/formats/format_detection.h"
#include "logs/formats/log_sample.h"
#include "net/server_address.h"
#include "script/interp/builtin.h"
#include "tasks/task_progress.h"

static Value CreateProfileBuiltin(Call& call) {
  std::string name(call.Text(0));
  RequireChangeAllowed(call.ctx);
  CreateProfile(call.ctx, name.c_str(),
                call.ctx.processState.root->GetSubnodeByPath("volatile.new_profile", IfMissing::Raise));
  return {};
}

// create_merged_profile('all', 'site_a 192.0.2.7:8988/site_b'): see CreateMergedProfile.
static Value CreateMergedProfileBuiltin(Call& call) {
  const std::string name(call.Text(0));
  const std::string subprofiles(call.Text(1));
  RequireChangeAllowed(call.ctx);
  CreateMergedProfile(call.ctx, name.c_str(), subprofiles);
  return {};
}

static void NoteReason(RunContext& ctx, const Error& error) {
  const std::string reason = GetErrorText(ctx, error);
  SetNodeString(ctx.processState.volatileNode, "error_message", reason.substr(0, reason.find('\n')));
}

// preview_profile('volatile.new_profile', 'volatile.preview'): see PreviewProfile. Whether the log can be read so;
// "volatile.error_message" says why not.
static Value PreviewProfileBuiltin(Call& call) {
  ConfigNode* answers = call.Node(0);
  ConfigNode* result = call.NodeToFill(1);
  result->DeleteAllSubnodes();
  try {
    PreviewProfile(call.ctx, answers, result);
    return true;
  } catch (const Error& error) {
    NoteReason(call.ctx, error);
    return false;
  }
}

// split_log_address('volatile.log'): see SplitLogAddress. Whether it is a path or a valid address;
// "volatile.error_message" says why not.
static Value SplitAddress(Call& call) {
  ConfigNode* source = call.Node(0);
  try {
    SplitLogAddress(source);
    return true;
  } catch (const Error& error) {
    NoteReason(call.ctx, error);
    return false;
  }
}

// Where the log cannot be read, the page says so and lets the user choose another source: no lines then.
static LogSample TryToReadSample(RunContext& ctx, ConfigNode* sources) {
  try {
    return ReadLogSample(sources, GetFormatDetectionLineLimit(ctx));
  } catch (const Error&) {
    SetNodeBool(ctx.processState.volatileNode, "invalid_log_source", true);
    return {};
  }
}

static Value AutodetectLogFormat(Call& call) {
  RunContext& ctx = call.ctx;
  ConfigNode* sources = call.Node(0);
  ConfigNode* result = call.NodeToFill(1);
  std::string id(call.Text(2));
  std::string samplePath = GetAutodetectedDataPath(id);
  result->DeleteAllSubnodes();
  result->SetStringValue("");

  RegisterTask(ctx);
  WriteTaskFile(ctx, TaskFile::AutodetectingId, id);
  GetTaskProgress(ctx).ShowLogDetails();
  DefineProgressSteps(ctx, {"detecting_log_format"});
  StartProgressStep(ctx, "detecting_log_format", 0);

  SetNodeBool(ctx.processState.volatileNode, "invalid_log_source", false);
  LogSample sample = TryToReadSample(ctx, sources);
  // CreateProfile finds the data again by the same id.
  CreateParentDirectories(samplePath);
  WriteStringToFile(sample.data, samplePath);

  int number = 1;
  for (const DetectedFormat& format : WithoutGenericFormats(AutoDetectLogFormat(ctx, sample))) {
    AddSubnode(result, std::to_string(number++).c_str(), format.name);
  }
  FinishProgressStep(ctx, "detecting_log_format");
  return {};
}

// check_log_filter(filter): whether the text of this node can be a log filter of the current profile.
// "volatile.error_message" says why not.
static Value CheckLogFilter(Call& call) {
  RunContext& ctx = call.ctx;
  ConfigNode* filter = call.Node(0);
  try {
    if (FindFilterEffects(GetCurrentProfile(ctx), filter).hasMisplacedNot)
      throw Error("$lang_messages.ERROR_MISPLACED_NOT");
    return true;
  } catch (const Error& error) {
    NoteReason(ctx, error);
    return false;
  }
}

static const BuiltinFamily profileBuiltins{
    {"create_merged_profile", CreateMergedProfileBuiltin},
    {"create_profile", CreateProfileBuiltin},
    {"preview_profile", PreviewProfileBuiltin},
    {"autodetect_log_format", AutodetectLogFormat},
    {"check_log_filter", CheckLogFilter},
    {"split_log_address", SplitAddress},
};
