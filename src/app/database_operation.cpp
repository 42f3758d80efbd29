#include "app/database_operation.h"

#include "fields/profile.h"
#include "foundation/task_files.h"
#include "reports/action_mail.h"
#include "tasks/database_outcome.h"
#include "tasks/database_writing.h"

void RunOnDatabase(RunContext& ctx, const Profile& profile, const std::function<void()>& operation) {
  RegisterTask(ctx);
  LockDatabaseForWriting(ctx, profile.GetName());
  RunWithOutcome(ctx, profile.GetDatabaseDirectory(ctx), operation);
  SendActionCompletedEmail(ctx);
}
