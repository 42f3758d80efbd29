#pragma once

#include <string>
#include <vector>

#include "loading/line_counts.h"
#include "logs/formats/log_sample.h"

class Profile;
class RunContext;

// What the first lines of a log become with a profile.
struct ProfileTrial {
  LineCounts counts;
  uint64_t linesBeforeEntries = 0;                // without headers
  std::vector<std::vector<std::string>> entries;  // the first ones: a value for each database field

  enum class Reason { None, Format, Date, Filter };
  Reason reason = Reason::None;  // why the most lines without an entry gave none
  std::string line;              // one of them

  // Not so when the format knows the lines, and passes over them.
  bool ShowsWrongFormat() const;
};
ProfileTrial TryProfile(Profile& profile, const LogSample& sample);

// Raises when the trial shows that the format is wrong, and warns when it does not show that it is right.
void CheckTrial(RunContext& ctx, const ProfileTrial& trial, const LogSample& sample, const std::string& format);
