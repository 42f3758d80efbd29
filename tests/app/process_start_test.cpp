/*
 * Checks which options are taken off the command line before the rest of it is read, and which
 * words are left in their order.
 */
#include "app/process_start.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

static ProcessArguments Take(std::vector<sstring> words) {
  // The program's name stands first, as in argv, and is taken off again so that the tests see only
  // the arguments.
  words.insert(words.begin(), "/opt/korvane/korvane");
  ProcessArguments arguments = TakeEarlyOptions(std::move(words));
  arguments.words.erase(arguments.words.begin());
  return arguments;
}

TEST(EarlyOptions, AreTakenOffTheArguments) {
  using testing::ElementsAre;
  // The leading words count only in this order, while -mpi and -laid are found further on, even
  // behind -p.
  ProcessArguments all = Take({"subordinate", "debug", "noncgi", "-mpi", "123", "-p", "site", "-laid", "/data"});
  EXPECT_TRUE(all.subordinate && all.debugFile && !all.background);
  EXPECT_EQ(all.masterProcessId, 123);
  EXPECT_EQ(all.logAnalysisInfoDirectory, "/data");
  EXPECT_THAT(all.words, ElementsAre("-p", "site"));

  // A leading word after its turn and an option without its value stay.
  ProcessArguments rest = Take({"debug", "subordinate", "-v", "eg", "-a", "lp", "-laid"});
  EXPECT_TRUE(rest.debugFile && !rest.subordinate);
  EXPECT_EQ(rest.logAnalysisInfoDirectory, "");
  EXPECT_THAT(rest.words, ElementsAre("subordinate", "-v", "eg", "-a", "lp", "-laid"));

  EXPECT_TRUE(Take({"page_worker", "-v", "0"}).pageWorker);
  EXPECT_THAT(Take({"noncgi"}).words, ElementsAre());
}
