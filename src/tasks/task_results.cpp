/*
 * Hands the answer of a run to the waiting web server through two private files whose names end in
 * the id of the request.
 */
#include "tasks/task_results.h"

#include <string>

#include "foundation/debug_output.h"
#include "foundation/errors.h"
#include "foundation/ipc_files.h"
#include "tasks/task_state.h"

void WriteTaskResultPage(RunContext& ctx, std::string_view headerLines, std::string_view page, bool headOnly) {
  std::string answer(headerLines);
  answer += "Content-length: " + std::to_string(page.size()) + "\r\n\r\n";
  // For a HEAD request the length above still counts the page, although only the header goes out.
  if (!headOnly) answer += page;
  WriteTaskResult(ctx, answer);
}

void WriteTaskResult(RunContext& ctx, std::string_view answer) {
  TaskState& state = ctx.State<TaskState>();
  if (state.requestId.empty()) return;
  DebugLine(ctx, 'c', "Writing the result of request ", state.requestId, ": ", answer.size(), " bytes");
  // The server reads the result when it sees the second file.
  WritePrivateIpcFile(ctx, "Task-Result_" + state.requestId, answer);
  WritePrivateIpcFile(ctx, "Task-ResultWritten_" + state.requestId, "WRITTEN");
  state.resultWritten = true;
}
