/*
 * Pins the digests that `LineDigests` gives to lines of several log formats, so that a change to
 * the way they are computed fails here.
 */
#include "logs/sources/read_lines.h"

#include <gtest/gtest.h>

// Databases keep these numbers: with others, an update would count all lines again that it finds in a changed log.
TEST(LineDigests, StayAsInEarlierVersions) {
  // The suffix `u` is needed because some of these numbers are above 9'223'372'036'854'775'807,
  // the largest signed one of 64 bits.
  const std::pair<const char*, uint64_t> cases[] = {
      {R"(203.0.113.7 - - [01/Dec/2026:10:00:00 +0100] "GET / HTTP/1.1" 200 5)", 17'439'970'990'834'212'726u},
      {R"(web - 203.0.113.7 - [01/Dec/2026:10:00:00 +0100] "GET /" 200)", 1'325'062'045'068'479'836u},
      {"Dec  1 10:00:00 host sshd[1]: Connection closed", 4'502'863'425'823'497'458u},
      {"2026-12-01T10:00:00+0100 host cron[1]: done", 5'972'009'737'013'804'994u},
      {"1796119200.123 5 203.0.113.7 TCP_MISS/200 7 GET http://example.com/", 9'868'949'097'982'887'016u},
      {"2026-12-01 10:00:00,5,paid", 16'888'565'815'113'008'087u},
      {"2026-12-01,5,paid", 9'723'489'388'638'709'500u},
      {"2026-12-01 08:00,2026-12-02,5", 5'270'874'955'273'479'956u},
      {"7;01.12.26;3,50", 5'824'530'300'194'724'886u},
      {R"("12/01/2026","10:00:00","5")", 15'093'811'036'974'328'934u},
  };
  // The expected numbers belong to the arguments {1, 2}. Each line gets a fresh object, so no line
  // can influence the next.
  for (const auto& [line, digest] : cases) EXPECT_EQ(LineDigests({1, 2}).Read(line), digest) << line;
}
