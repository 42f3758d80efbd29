/*
 * Passes the text and the traceback of an error on through several channels, each in an attempt of
 * its own where files are written, so that one failure does not silence the rest. It also finds
 * the innermost interesting place in a script by going through the error's script position and
 * skipping what lies in files listed under checksums.files.
 */
#include "tasks/error_report.h"

#include <algorithm>
#include <sstream>

#include "base/errors.h"
#include "base/files.h"
#include "base/sstring.h"
#include "config/config_node.h"
#include "config/emergency_space.h"
#include "config/ipc_files.h"
#include "config/messages.h"
#include "config/node_access.h"
#include "config/node_files.h"
#include "config/process_state.h"
#include "config/task_files.h"
#include "tasks/task_log.h"
#include "tasks/task_progress.h"
#include "tasks/task_state.h"

void Attempt(const std::function<void()>& step) {
  try {
    // Only Error is swallowed; an exception of another type goes through.
    step();
  } catch (const Error&) {
  }
}

// Whether "lib.page:12", or "actions.new_profile.expression:3", lies in a file that came with the program.
static bool Ships(RunContext& ctx, std::string_view place) {
  ConfigNode* shipped = ctx.processState.root->GetSubnodeByPath("checksums.files");
  if (!shipped) return false;
  return std::ranges::any_of(shipped->Subnodes(), [place](ConfigNode* file) {
    std::string name(OptionText(file, "pathname"));
    // Brings "lib/page.cfg" into the form of a place, "lib.page". Without a dot rfind gives npos,
    // the largest value, and min then keeps the whole name.
    name.resize(std::min(name.rfind('.'), name.size()));
    std::ranges::replace(name, '/', '.');
    // The name has to end where the match ends: "lib.page" fits "lib.page:12" and
    // "lib.page.title:3", but not "lib.pages:12".
    return place.starts_with(name) && (place[name.size()] == ':' || place[name.size()] == '.');
  });
}

// "actions.greet.expression:12" for line 3 of that text, which begins further down in its file.
static std::string ToLineOfFile(RunContext& ctx, const std::string& place) {
  const size_t colon = place.rfind(':');
  ConfigNode* node = ctx.processState.root->GetSubnodeByPath(place.substr(0, colon));
  if (!node) return place;
  return place.substr(0, colon + 1) + std::to_string(atoi(place.c_str() + colon + 1) + FindFirstLine(node) - 1);
}

std::string FindOwnScript(RunContext& ctx, const Error& error, std::string_view message) {
  std::string found, shown;
  Attempt([&] {  // any of these files may be damaged
    std::istringstream position(error.scriptPosition);
    for (std::string line; found.empty() && std::getline(position, line);) {
      // The last " at " of the line counts, as the text before it may contain the same word. The 4
      // below skips its four characters.
      const size_t start = line.rfind(" at ");
      if (start != line.npos && !Ships(ctx, line.substr(start + 4))) found = line.substr(start + 4);
    }
    // Set before the conversion, which may raise: then the place is still shown with the line of
    // its text.
    shown = found;
    if (!found.empty()) shown = ToLineOfFile(ctx, found);
  });
  // The message is searched for the unconverted place, not for the line of the file that would be
  // shown.
  return shown.empty() || Contains(message, found) ? "" : " (" + shown + ")";
}

void ReportError(RunContext& ctx, const Error& error) {
  const ProcessState& state = ctx.processState;
  const std::string message = GetErrorText(ctx, error);
  const std::string traceback = error.GetTraceback();
  Attempt([&] {
    // Without this node there is nowhere to put the parameters for scripts, but the other steps
    // still run.
    if (!state.volatileNode) return;
    SetMessageParameter(ctx, "error_message", message);
    SetMessageParameter(ctx, "error_traceback", traceback);
  });
  Attempt([&] {
    WriteTaskLogLine("ERROR", GetActionName(ctx), GetProfileName(ctx), error.sourceFile, std::to_string(error.line),
                     message);
  });
  Attempt([&] {
    // The latest error of the installation, and that of the task
    WriteIpcFile("ErrorMessage", message);
    WriteIpcFile("ErrorTraceback", traceback);
    WriteTaskFile(ctx, TaskFile::ErrorMessage, message);
    WriteTaskFile(ctx, TaskFile::ErrorTraceback, traceback);
  });
  Attempt([&] {
    const long parent = OptionInt(state.volatileNode, "parent_pid", 0);
    if (!parent) return;
    WriteInEmergency([&] { WriteStringToFile(message, GetTaskFilePath(parent, TaskFile::ChildErrorMessage)); });
  });
  // Comes after the files, so that they are written before this call waits.
  if (TaskProgress* progress = FindTaskProgress(ctx)) progress->PostMessageAndWait(message, traceback);
}
