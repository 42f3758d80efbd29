/*
 * Runs the program once for each profile that fits the pattern after "-p", one run after the
 * other, and gathers what went wrong. Each run gets the same arguments with the pattern replaced
 * by one profile's name, and options about mail are added at the end. Failures of runs and of
 * mails go into one list, which is raised only when all is done.
 */
#include "app/matching_profiles.h"

#include <sys/wait.h>

#include <algorithm>
#include <cstdio>
#include <ctime>
#include <iterator>
#include <string>

#include "base/errors.h"
#include "base/processes.h"
#include "base/system_facts.h"
#include "base/threads.h"
#include "config/messages.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "config/profile_pattern.h"
#include "config/run_context.h"
#include "reports/mail/action_mail.h"
#include "reports/mail/mail_sending.h"
#include "reports/mail/waiting_mails.h"
#include "tasks/profile_outputs.h"

namespace {

// Each tells itself why it has failed. Returns for which profiles that has happened.
std::string RunForEach(RunContext& ctx, const std::vector<sstring>& profiles, const std::vector<sstring>& arguments,
                       size_t position) {
  // A failed run does not stop the loop. The result is a list such as "a, b", empty when all went
  // well.
  std::string failed;
  for (const sstring& profile : profiles) {
    std::vector<sstring> forProfile = arguments;
    forProfile[position] = profile;
    // Changes this run's copy of the arguments alone; a single profile keeps its outputs as given.
    if (profiles.size() > 1) SeparateOutputs(ctx, forProfile, profile);
    const int status = RunForegroundProcess(GetExecutablePathname(), forProfile);
    if (WIFSIGNALED(status)) {
      fprintf(stderr, "#### The run for the profile '%s' was ended by signal %d.\n", profile.c_str(), WTERMSIG(status));
    }
    // This is the raw wait status, so an exit code other than 0 and a signal both count.
    if (status != 0) failed += (failed.empty() ? "" : ", ") + std::string(profile);
  }
  return failed;
}

// Whoever is named on the command line stands in no profile: each run tells him itself.
bool NamesAddress(const std::vector<sstring>& arguments) {
  return std::ranges::any_of(arguments, [](const sstring& word) { return word.ends_with("actions_email_address"); });
}

}  // namespace

void RunForMatchingProfiles(RunContext& ctx, const std::vector<sstring>& arguments) {
  size_t position = 0;
  // Starts at 1 because the word before is looked at, which leaves 0 free to mean "no pattern".
  // With several patterns the last one counts: in "-p * -p pattern:x" position becomes 3.
  for (size_t i = 1; i < arguments.size(); i++) {
    if (arguments[i - 1] == "-p" && !GetProfilePattern(arguments[i]).empty()) position = i;
  }
  if (position == 0) return;
  const sstring pattern = GetProfilePattern(arguments[position]);
  const std::vector<sstring> profiles = FindProfiles(ctx, pattern);
  // "*" without any profile is no error: nothing runs, and the run ends in the orderly way.
  if (profiles.empty() && pattern != "*") throw Error("$lang_messages.ERROR_NO_PROFILE_FITS", {pattern});

  EnableThreads();
  WaitingMails mails(ctx, pausesOfTasks);
  // New options go only to the end, so position still points at the pattern.
  std::vector<sstring> complete = arguments;
  const std::string place(OptionText(ctx.processState.volatileNode, "waiting_mails"));
  if (!place.empty()) complete.insert(complete.end(), {"-volatile.waiting_mails", place});
  const bool isToldTogether = !place.empty() && profiles.size() > 1 && !NamesAddress(arguments);
  if (isToldTogether) complete.insert(complete.end(), {"-volatile.is_one_of_several", "true"});
  const SeveralRuns runs = {profiles, "command_line", time(nullptr)};
  std::vector<FailedStep> failed;
  if (const std::string names = RunForEach(ctx, profiles, complete, position); !names.empty()) {
    failed.push_back({"", GetMessageText(ctx, "$lang_messages.ERROR_PROFILES_FAILED", {names})});
  }
  for (const char* outcome : {"done", "failed"}) {
    if (isToldTogether) std::ranges::move(SendResultEmails(ctx, runs, outcome), std::back_inserter(failed));
  }
  std::ranges::move(mails.Finish(), std::back_inserter(failed));
  if (!failed.empty()) throw PlainError(JoinReasons(ctx, failed));
  // Also keeps the caller from going on with the pattern as if it were a profile's name.
  throw EndOfRun();
}
