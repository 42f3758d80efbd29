/*
 * Runs the sample of a log through a profile and judges from the counts whether its format fits.
 * TryProfile hands each line to a LogRun, whose entries reach FirstEntries, and sums what became
 * of the lines in a ProfileTrial. CheckTrial then takes that trial with the same sample and
 * returns, warns or throws.
 */
#include "loading/profiles/profile_trial.h"

#include "base/charsets.h"
#include "base/errors.h"
#include "config/database_fields.h"
#include "config/messages.h"
#include "config/profile.h"
#include "loading/log_run.h"
#include "logs/entries/log_entry.h"

namespace {

constexpr size_t mostEntries = 5;

class FirstEntries : public EntrySink {
 public:
  FirstEntries(size_t fieldCount, std::vector<std::vector<std::string>>& entries)
      : fieldCount(fieldCount), entries(entries) {}

  // Later entries are dropped here but still counted by the run, so the counts can exceed the
  // entries kept.
  void Add(LogEntry& entry) override {
    if (entries.size() == mostEntries) return;
    std::vector<std::string>& values = entries.emplace_back();
    std::string buffer;
    for (size_t i = 0; i < fieldCount; i++) {
      values.emplace_back(ToUTF8(entry.GetValueForDatabaseField(static_cast<int>(i)), buffer));
    }
  }

 private:
  size_t fieldCount;
  std::vector<std::vector<std::string>>& entries;
};

}  // namespace

ProfileTrial TryProfile(Profile& profile, const LogSample& sample) {
  using Reason = ProfileTrial::Reason;
  ProfileTrial trial;
  FirstEntries sink(profile.GetDatabaseFields().GetNumFields(), trial.entries);
  LogRun run(profile, sink);
  // The first line that each of these counts, with the reason that it stands for; the first of them tells most.
  struct Failure {
    uint64_t LineCounts::*count;
    Reason reason;
    std::string line;
  } failures[] = {{&LineCounts::rejectedByFormat, Reason::Format},
                  {&LineCounts::rejectedByDate, Reason::Date},
                  {&LineCounts::rejectedByFilter, Reason::Filter}};
  for (const LogSample::File& file : sample.files) {
    run.BeginLogFile(file.pathname);
    run.SetLatestTime(file.latestTime);
    for (size_t i = 0; i < file.lines.size(); i++) {
      const std::string& line = file.lines[i];
      run.HandleLine(line);
      // Taken after each line, so that what is counted can be put down to that line.
      const LineCounts counts = run.TakeCounts();
      const bool gaveNothing = counts.accepted + counts.collected == 0;
      // A line that only continues the one before says nothing of its own, so neither its counts
      // nor its text are kept.
      if (gaveNothing && i > 0 && CountsOn(file.lines[i - 1], line)) continue;
      // Must be found before the counts of this line are added, or no line would ever be the
      // first.
      const bool isFirst = !gaveNothing && trial.counts.accepted + trial.counts.collected == 0;
      if (isFirst) trial.linesBeforeEntries = trial.counts.lines - trial.counts.headers;
      trial.counts += counts;
      for (Failure& failure : failures) {
        if (failure.line.empty() && counts.*failure.count > 0) failure.line = line;
      }
    }
  }
  trial.counts += run.FinishLogProcessing();
  // The order of the array decides, not the number of lines: one line rejected by the format
  // outweighs 50 rejected by the filter.
  for (const Failure& failure : failures) {
    if (failure.line.empty()) continue;
    trial.reason = failure.reason;
    trial.line = failure.line;
    break;
  }
  return trial;
}

bool ProfileTrial::ShowsWrongFormat() const {
  return reason != Reason::None && counts.accepted == 0 && counts.collected == 0 && counts.rejectedByFilter == 0;
}

void CheckTrial(RunContext& ctx, const ProfileTrial& trial, const LogSample& sample, const std::string& format) {
  const LineCounts& counts = trial.counts;
  if (counts.accepted > 0 || counts.collected > 0 || trial.reason == ProfileTrial::Reason::None) return;
  constexpr size_t mostShown = 200;
  const std::string line = trial.line.size() > mostShown ? trial.line.substr(0, mostShown) + "..." : trial.line;
  uint64_t lines = 0;  // also those that only count on, which the trial has passed over
  for (const LogSample::File& file : sample.files) lines += file.lines.size();
  // With 10 lines in the sample and 2 headers, the message speaks of 8.
  const std::string number = std::to_string(lines - counts.headers);
  // There is a file, since a reason comes only from a line of one.
  const std::string& path = sample.files[0].pathname;
  // Logs of many programs may begin with lines that the format passes over.
  if (!trial.ShowsWrongFormat()) return ReportWarning(ctx, "$lang_messages.MSG_NO_ENTRY_YET", {number, path, line});
  // The reason Filter cannot get here, so what is not Date is Format.
  const char* message = trial.reason == ProfileTrial::Reason::Date ? "$lang_messages.ERROR_NO_LINE_HAS_DATE"
                                                                   : "$lang_messages.ERROR_NO_LINE_FITS_FORMAT";
  throw Error(message, {number, path, format, line});
}
