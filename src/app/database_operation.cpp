/*
 * Puts an operation on a profile's database between the registering of its task and the mail about
 * it, with the write lock and a recorded outcome, and tells its result.
 */
#include "app/database_operation.h"

#include "base/debug_output.h"
#include "config/profile.h"
#include "config/task_files.h"
#include "database/database_place.h"
#include "reports/mail/action_mail.h"
#include "tasks/database_outcome.h"
#include "tasks/database_writing.h"
#include "tasks/task_log.h"
#include "tasks/task_progress.h"
#include "tasks/task_state.h"

void RunOnDatabase(Profile& profile, const std::function<void()>& operation) {
  RunContext& ctx = profile.GetContext();
  RegisterTask(ctx);
  LockDatabaseForWriting(profile);
  RequireOwnPlace(profile);  // the outcome of another profile stays as it is, too
  RunWithOutcome(ctx, GetOutcomePlace(profile.GetDatabaseDirectory(), GetActionName(ctx)), operation);
  // Reached only when nothing above threw: an operation that leaves by an exception gets no mail
  // from here.
  SendActionCompletedEmail(ctx);
}

void PrintResult(RunContext& ctx, const std::string& result) {
  SetOperationResult(ctx, result);
  EndTaskProgress(ctx);  // whose last line belongs above this one
  if (std::ostream* out = GetDebugStream(Debug::Progress)) *out << result << std::endl;
}
