#include "base/side_thread.h"

#include <gtest/gtest.h>

#include "base/errors.h"
#include "base/threads.h"

// A build hands its rows over to such a thread: one that is lost, or an error that nobody hears of, is lost data.
TEST(SideThread, DoesJobsInTheirOrderUntilOneFails) {
  EnableThreads();
  constexpr int jobs = 50, none = jobs;
  for (const int failing : {none, 0, 20, jobs - 1}) {
    int done = 0;
    bool hasFailed = false;
    SideThread thread;
    try {
      for (int job = 0; job < jobs; job++) {
        thread.Do([&, job] {
          if (job == failing) throw Error("x");
          EXPECT_EQ(done++, job);
        });
      }
      thread.Finish();
    } catch (const Error&) {
      hasFailed = true;
    }
    EXPECT_EQ(done, failing);
    EXPECT_EQ(hasFailed, failing != none);
  }
  EnableThreads(false);
}
