#include "loading/load_database.h"

#include "base/debug_output.h"
#include "base/errors.h"
#include "config/ipc_files.h"
#include "config/messages.h"
#include "database/upkeep.h"
#include "loading/database_loader.h"
#include "loading/log_reading.h"
#include "loading/merging/merged_database.h"
#include "logs/entries/filter_effects.h"
#include "logs/formats/format_detection.h"
#include "logs/sources/log_source_state.h"
#include "tasks/task_log.h"
#include "tasks/task_progress.h"
#include "tasks/task_state.h"

namespace {

void DefineLoadingSteps(Profile& profile, std::vector<std::string> steps) {
  std::ranges::copy(GetUpkeepSteps(profile), std::back_inserter(steps));
  DefineProgressSteps(profile.GetContext(), steps);
}

// What follows from the new entries.
void CompleteDatabase(DatabaseLoader& loader, bool isBuild) {
  SQLDatabase& database = loader.GetDatabase();
  RunContext& ctx = database.GetContext();
  UpdateAllTables(database);
  const std::string lastStep = GetUpkeepSteps(database.GetProfile()).back();
  StartProgressStep(ctx, lastStep.c_str(), 1);  // without news it was never reached
  ReportBuildSummary(ctx, isBuild, TakeLogChanges(ctx) + DescribeMisplacedNots(database.GetProfile()));
  EndTaskProgress(ctx);  // whose last line belongs above what follows
}

void LoadSubprofiles(Profile& profile, ReadMode mode) {
  DefineLoadingSteps(profile, {"fetching_entries"});
  const FetchedEntries fetched = FetchEntries(profile, mode);
  profile.GetContext().State<TaskState>().logEntriesAccepted = fetched.count;
  if (fetched.isNewCopy || fetched.count > 0) fetched.loader->Finish();
  CompleteDatabase(*fetched.loader, fetched.isNewCopy);
  if (std::ostream* out = GetDebugStream(Debug::Progress))
    *out << GetMessageText(profile.GetContext(), "$lang_messages.MSG_ENTRIES_FETCHED", {std::to_string(fetched.count)})
         << std::endl;
  if (!fetched.missing.empty()) throw Error("$lang_messages.ERROR_ENTRIES_MISSING", {fetched.missing});
  if (!fetched.deleted.empty()) throw Error("$lang_messages.ERROR_SUBPROFILE_DELETED", {fetched.deleted});
}

// Whether there is something that should count now. What another program is writing may begin with lines that say
// nothing.
bool HasNews(RunContext& ctx, ReadMode mode, const LineCounts& counts, bool goesOn) {
  if (mode == ReadMode::All) return !goesOn || counts.accepted > 0;
  return counts.lines > 0 || ctx.State<LogSourceState>().seenData.isWorthSaving;
}

// How many lines say that the log is no longer what the profile reads. None where there was an entry, nor where a
// filter passed over lines that may be all right.
uint64_t CountForeignLines(Profile& profile, const LineCounts& counts) {
  constexpr uint64_t fewest = 50;  // a format need not know each line of its logs
  if (counts.accepted > 0 || counts.collected > 0 || SharesLog(profile.GetNode())) return 0;
  if (profile.GetContext().State<LogSourceState>().seenData.hasChangedLog) return 0;
  const bool areForeign = counts.rejectedByFilter == 0 || counts.unknown >= fewest;
  return areForeign && counts.unknown == counts.rejectedByFilter ? counts.CountUnreadable() + counts.unknown : 0;
}

[[noreturn]] void RaiseNoEntry(Profile& profile, const LineCounts& counts) {
  ReportLineCounts(profile, counts);
  const std::string dateColumn(profile.GetOption("log.format.date_column"));
  if (counts.rejectedByDate > 0 && !dateColumn.empty()) {
    throw Error("$lang_messages.ERROR_NO_ROW_HAS_DATE", {dateColumn, profile.GetName()});
  }
  throw Error("$lang_messages.ERROR_NO_LINE_GIVES_ENTRY");
}

// A log that was read once may be damaged since then, or packed in another form. Its entries must not get lost.
void CheckLosesNoEntries(Profile& profile, const LineCounts& counts) {
  const uint64_t before = SQLDatabase::ReadExtent(profile).numRows;
  if (counts.accepted >= before) return;
  const std::string reasons = TakeMissingLogData(profile.GetContext());
  if (reasons.empty()) return;
  throw Error("$lang_messages.ERROR_BUILD_LOSES_ENTRIES",
              {std::to_string(before), std::to_string(counts.accepted), reasons});
}

void LoadLogData(Profile& profile, const ReadMode mode) {
  RunContext& ctx = profile.GetContext();
  DefineLoadingSteps(profile, GetReadingSteps(profile));
  LogReading reading(profile, mode);
  LineCounts counts;
  uint64_t foreignLines = 0;
  ReadMode modeOfRound = mode;
  for (bool goesOn = true; goesOn;) {
    DatabaseLoader loader(profile, modeOfRound);
    const LineCounts round = ReadIntoDatabase(profile, loader, reading, goesOn);
    counts += round;
    foreignLines = goesOn ? 0 : CountForeignLines(profile, counts);
    const bool hasNoEntry = counts.accepted == 0 && counts.CountUnreadable() > 0;
    if (modeOfRound == ReadMode::All && !goesOn && (hasNoEntry || foreignLines > 0)) RaiseNoEntry(profile, counts);
    if (modeOfRound == ReadMode::All && !goesOn) CheckLosesNoEntries(profile, counts);
    // Foreign lines do not count as read: a mended profile gets them.
    const bool hasNews = foreignLines == 0 && HasNews(ctx, modeOfRound, round, goesOn);
    if (hasNews) loader.Finish();
    if (!goesOn) {
      CompleteDatabase(loader, mode == ReadMode::All);
    } else if (hasNews) {
      UpdateAllTables(loader.GetDatabase());
      modeOfRound = ReadMode::New;
      StartProgressStep(ctx, "awaiting_log_lines", -1);
      if (!IsMasterProcess()) SetMasterProcessId(0);  // a job that has started this goes on, and ends, without it
    }
  }
  constexpr uint64_t mostOfStrangers = 9;  // who may have sent something odd in a quiet night
  if (foreignLines > mostOfStrangers) RaiseNoEntry(profile, counts);
  ReportLineCounts(profile, counts);
  CheckMissingLogSources(ctx);
}

}  // namespace

void LoadDatabase(Profile& profile, ReadMode mode) {
  profile.IsMerged() ? LoadSubprofiles(profile, mode) : LoadLogData(profile, mode);
}
