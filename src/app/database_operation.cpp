#include "app/database_operation.h"

#include "fields/profile.h"
#include "foundation/debug_output.h"
#include "foundation/task_files.h"
#include "reports/action_mail.h"
#include "tasks/database_outcome.h"
#include "tasks/database_writing.h"
#include "tasks/task_log.h"
#include "tasks/task_progress.h"

void RunOnDatabase(RunContext& ctx, const Profile& profile, const std::function<void()>& operation) {
  RegisterTask(ctx);
  LockDatabaseForWriting(ctx, profile.GetName());
  RunWithOutcome(ctx, profile.GetDatabaseDirectory(ctx), operation);
  SendActionCompletedEmail(ctx);
}

void PrintResult(RunContext& ctx, const std::string& result) {
  SetOperationResult(ctx, result);
  EndTaskProgress(ctx);  // whose last line belongs above this one
  if (std::ostream* out = GetDebugStream(ctx, DebugCategory('P'))) *out << result << std::endl;
}
