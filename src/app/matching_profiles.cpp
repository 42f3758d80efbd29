#include "app/matching_profiles.h"

#include <sys/wait.h>

#include <cstdio>
#include <string>

#include "base/errors.h"
#include "base/processes.h"
#include "base/system_facts.h"
#include "config/profile_pattern.h"
#include "tasks/profile_outputs.h"

void RunForMatchingProfiles(RunContext& ctx, const std::vector<sstring>& arguments) {
  size_t position = 0;
  for (size_t i = 1; i < arguments.size(); i++) {
    if (arguments[i - 1] == "-p" && !GetProfilePattern(arguments[i]).empty()) position = i;
  }
  if (position == 0) return;
  std::string failed;
  const sstring pattern = GetProfilePattern(arguments[position]);
  const std::vector<sstring> profiles = FindProfiles(ctx, pattern);
  if (profiles.empty() && pattern != "*") throw Error("$lang_messages.ERROR_NO_PROFILE_FITS", {pattern});
  for (const sstring& profile : profiles) {
    std::vector<sstring> forProfile = arguments;
    forProfile[position] = profile;
    if (profiles.size() > 1) SeparateOutputs(ctx, forProfile, profile);
    const int status = RunForegroundProcess(GetExecutablePathname(), forProfile);
    // Any other failure the run itself has told.
    if (WIFSIGNALED(status)) {
      fprintf(stderr, "#### The run for the profile '%s' was ended by signal %d.\n", profile.c_str(), WTERMSIG(status));
    }
    if (status != 0) failed += (failed.empty() ? "" : ", ") + std::string(profile);
  }
  if (!failed.empty()) throw Error("$lang_messages.ERROR_PROFILES_FAILED", {failed});
  throw EndOfRun();
}
