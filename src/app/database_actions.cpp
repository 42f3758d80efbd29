// The actions that build, update and query the database of a profile.

#include "app/actions.h"
#include "app/database_operation.h"
#include "app/talkback.h"
#include "base/debug_output.h"
#include "base/errors.h"
#include "config/config_node.h"
#include "config/ipc_files.h"
#include "config/messages.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "database/database.h"
#include "database/main_table.h"
#include "database/printed_rows.h"
#include "database/server/server_query.h"
#include "database/server/server_tables.h"
#include "database/unused_items.h"
#include "database/upkeep.h"
#include "engine/sql/ksql_query.h"
#include "loading/database_loader.h"
#include "loading/log_reading.h"
#include "loading/merging/merged_database.h"
#include "logs/entries/filter_effects.h"
#include "logs/formats/format_detection.h"
#include "reports/data_removal.h"
#include "reports/report_view.h"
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
  ReportBuildSummary(ctx, isBuild, DescribeMisplacedNots(database.GetProfile()));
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
bool HasNews(ReadMode mode, const LineCounts& counts, bool goesOn) {
  return mode == ReadMode::All ? !goesOn || counts.accepted > 0 : counts.lines > 0;
}

// How many lines say that the log is no longer what the profile reads. None where there was an entry, nor where a
// filter passed over lines that may be all right.
uint64_t CountForeignLines(Profile& profile, const LineCounts& counts) {
  constexpr uint64_t fewest = 50;  // a format need not know each line of its logs
  if (counts.accepted > 0 || counts.collected > 0 || SharesLog(profile.GetNode())) return 0;
  const bool areForeign = counts.rejectedByFilter == 0 || counts.unknown >= fewest;
  return areForeign && counts.unknown == counts.rejectedByFilter ? counts.CountUnreadable() + counts.unknown : 0;
}

[[noreturn]] void RaiseNoEntry(RunContext& ctx, const LineCounts& counts) {
  ReportLineCounts(ctx, counts);
  throw Error("$lang_messages.ERROR_NO_LINE_GIVES_ENTRY");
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
    if (modeOfRound == ReadMode::All && !goesOn && (hasNoEntry || foreignLines > 0)) RaiseNoEntry(ctx, counts);
    // Foreign lines do not count as read: a mended profile gets them.
    const bool hasNews = foreignLines == 0 && HasNews(modeOfRound, round, goesOn);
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
  if (foreignLines > mostOfStrangers) RaiseNoEntry(ctx, counts);
  ReportLineCounts(ctx, counts);
  CheckMissingLogSources(ctx);
}

void WriteDatabase(RunContext& ctx, bool onlyNewData) {
  Profile& profile = GetCurrentProfile(ctx);
  SQLDatabase::CheckKind(profile);
  bool isBuild = false;
  try {
    RunOnDatabase(profile, [&] {
      isBuild = !onlyNewData || SQLDatabase::NeedsFirstBuild(profile);
      const ReadMode mode = isBuild ? ReadMode::All : ReadMode::New;
      profile.IsMerged() ? LoadSubprofiles(profile, mode) : LoadLogData(profile, mode);
    });
  } catch (const Error&) {
    if (isBuild) StartTalkback(profile);
    throw;
  }
  if (isBuild) StartTalkback(profile);
}

void BuildDatabaseAction(RunContext& ctx) {
  WriteDatabase(ctx, false);
}

// A database that was never built to its end is built anew.
void UpdateDatabaseAction(RunContext& ctx) {
  WriteDatabase(ctx, true);
}

void RemoveDatabaseDataAction(RunContext& ctx) {
  Profile& profile = GetCurrentProfile(ctx);
  RunOnDatabase(profile, [&] {
    constexpr const char* removalStep = "removing_database_data";
    std::vector<std::string> steps = GetUpkeepSteps(profile);
    steps.insert(steps.begin(), removalStep);
    DefineProgressSteps(ctx, steps);

    auto database = std::make_unique<SQLDatabase>(profile, DatabaseFiles::ReadWrite);
    ReportView view = GetCurrentView(ctx);
    view.names = ItemNames::Existing;  // with a typing error "not (...)" would mean everything
    StartProgressStep(ctx, removalStep, 1);
    const uint64_t removed = RemoveDatabaseData(*database, view);
    if (removed > 0) {
      database.reset();
      try {
        ForgetUnusedItems(profile);
      } catch (const WriteError&) {
        ReportWarning(ctx, "$lang_messages.MSG_UNUSED_ITEMS_STAY");
      }
      database = std::make_unique<SQLDatabase>(profile, DatabaseFiles::ReadWrite);
    }
    UpdateAllTables(*database);
    PrintResult(ctx, GetMessageText(ctx, "$lang_admin.log.remove_database_data_description",
                                    {view.filters.empty() ? "true" : view.filters, std::to_string(removed)}));
  });
}

void PrintLine(size_t numColumns, const std::function<std::string(size_t column)>& getText) {
  std::string line;
  for (size_t column = 0; column < numColumns; column++) {
    if (column > 0) line += ", ";
    line += getText(column);
  }
  OutputStream() << line << '\n';
}

bool WantsItemTexts(RunContext& ctx) {
  return OptionBool(ctx.processState.commandLine, "resolve_sql_itemnums", false);
}

void PrintServerAnswer(SQLDatabase& database, SQLQueryResult& answer) {
  const size_t numColumns = answer.GetNumColumns();
  std::vector<int> itemFields(numColumns, -1);  // of columns whose numbers are to be shown as texts
  for (size_t i = 0; WantsItemTexts(database.GetContext()) && i < numColumns; i++) {
    itemFields[i] = FindItemField(database, answer, i);
  }
  PrintLine(numColumns, [&](size_t column) { return answer.GetColumnName(column); });
  while (answer.FetchNextRow()) {
    PrintLine(numColumns, [&](size_t column) -> std::string {
      if (answer.IsNull(column)) return "NULL";
      if (itemFields[column] == -1) return std::string(answer.GetText(column));
      const auto item = static_cast<uint32_t>(answer.GetInt(column));
      const char* text = database.GetItems(itemFields[column]).GetItemFromNum(item);
      return text ? text : "";
    });
  }
}

void ExecuteSqlQueryAction(RunContext& ctx) {
  std::string query = GetNodeString(ctx.processState.commandLine, "sql_query");
  if (query.empty()) throw PlainError("You must specify a query with -sq");
  SQLDatabase& database = GetCurrentDatabase(ctx);
  if (ctx.processState.volatileNode->FindSubnode("metaprofile")) {
    const auto print = [&](std::string_view line) { OutputStream() << line << '\n'; };
    if (std::unique_ptr<LocalFileTable> result = database.Query(query)) PrintRows(*result, print);
  } else if (database.IsOnServer()) {
    QueryServer(database, query, [&](SQLQueryResult& answer) { PrintServerAnswer(database, answer); });
  } else if (std::unique_ptr<LocalFileTable> result = database.Query(query)) {
    const bool areTableNames = KSQLQuery(query).queryType == KSQLQueryType::ShowTables;
    const ItemsAs itemsAs = WantsItemTexts(ctx) || areTableNames ? ItemsAs::Texts : ItemsAs::Numbers;
    const colnum_t numColumns = result->GetNumColumns();
    PrintLine(numColumns, [&](size_t column) { return result->GetColumnName(column); });
    for (rownum_t row = 0; row < result->GetNumRows(); row++) {
      PrintLine(numColumns, [&](size_t column) { return result->GetCellText(row, column, itemsAs); });
    }
  }
  OutputStream().flush();
}

const ActionFamily databaseActions({
    {"build_database", "bd cd createdatabase create_database", BuildDatabaseAction, DatabaseChange::Rebuilds},
    {"update_database", "ud updatedatabase", UpdateDatabaseAction, DatabaseChange::Adds},
    {"remove_database_data", "rdd", RemoveDatabaseDataAction, DatabaseChange::Rebuilds, true},
    {"execute_sql_query", "esq", ExecuteSqlQueryAction},
});

}  // namespace
