/*
 * Checks that lower priority and a memory limit hold for this process but are not handed on to the
 * commands it starts.
 */
#include "base/memory_share.h"

#include <gtest/gtest.h>

#include <memory>
#include <new>

#include "base/processes.h"

TEST(MemoryShare, BindsThisProcessAlone) {
  const auto lookAtChild = [] {
    int status;
    return ReadShellCommand("ulimit -S -d; cat /proc/self/oom_score_adj", {}, status);
  };
  const auto canHaveMuch = [] {
    // With nothrow a refused request gives null and not an exception.
    const std::unique_ptr<char[]> much(new (std::nothrow) char[100 << 20]);
    return much != nullptr;
  };
  const std::string ordinary = lookAtChild();
  GiveWayToOthers();
  // Leaves 50 MB above present use, too little for the 100 MB tried below.
  LimitMemory(GetOwnMemory() + (50 << 20));
  EXPECT_EQ(lookAtChild(), ordinary);
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
  EXPECT_FALSE(canHaveMuch());
#endif
  LiftMemoryLimit();
  EXPECT_TRUE(canHaveMuch());
}
