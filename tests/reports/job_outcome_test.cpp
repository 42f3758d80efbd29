/*
 * Checks that a job whose outcome file says running is reported as such while the job's lock is
 * held, and as interrupted when nobody holds it.
 */
#include <gtest/gtest.h>

#include "base/file_lock.h"
#include "script/builtins_fixture.h"

class JobOutcome : public BuiltinsTest {};

// After a power cut another process may have its number.
TEST_F(JobOutcome, AJobRunsWhileItsProcessHoldsItsLock) {
  const std::string ask = "get_job_outcome('job', 'volatile.outcome'); volatile.outcome.state";
  installation.Write("JobOutcomes/job.outcome.cfg", "outcome = { state = running task_id = 7 }");
  EXPECT_EQ(Run(ask), "trueinterrupted");
  // Held to the end of the test, so the second question meets a locked file.
  const FileLock lock(installation + "JobOutcomes/job.lock");
  EXPECT_EQ(Run(ask), "truerunning");
}
