// The actions that build, update and query the database of a profile.

#include <algorithm>

#include "app/actions.h"
#include "app/database_operation.h"
#include "app/removal_view.h"
#include "app/talkback.h"
#include "base/csv_text.h"
#include "base/debug_output.h"
#include "base/errors.h"
#include "config/config_node.h"
#include "config/display_format.h"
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
#include "loading/load_database.h"
#include "reports/data_removal.h"
#include "tasks/task_progress.h"
#include "tasks/task_state.h"

namespace {

// Shared by building and updating. The two differ only in whether a first build is needed to make
// the run read all data.
void WriteDatabase(RunContext& ctx, bool onlyNewData) {
  Profile& profile = GetCurrentProfile(ctx);
  SQLDatabase::CheckKind(profile);
  // Lives outside the lambda because the handler needs it, too. If RunOnDatabase fails before the
  // lambda has set it, it is still false and no talkback starts.
  bool isBuild = false;
  try {
    RunOnDatabase(profile, [&] {
      // A build does not ask about the state of the database. An update does, and with a first
      // build still due it reads everything, as a build does, and ends in the talkback.
      isBuild = !onlyNewData || SQLDatabase::NeedsFirstBuild(profile);
      const ReadMode mode = isBuild ? ReadMode::All : ReadMode::New;
      LoadDatabase(profile, mode);
    });
  } catch (const Error&) {
    // A failed build starts the talkback as well; the error then goes on to the caller unchanged.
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
    // Put in front of the upkeep steps, since the steps are listed in the order in which the work
    // below is done: removal, unused items, upkeep.
    steps.insert(steps.begin(), {removalStep, unusedItemsStep});
    DefineProgressSteps(ctx, steps);

    auto database = std::make_unique<SQLDatabase>(profile, DatabaseFiles::ReadWrite);
    const ReportView view = GetRemovalView(ctx);
    // The number of rows before the removal is the size of this step.
    StartProgressStep(ctx, removalStep, static_cast<double>(database->GetNumRows()));
    const uint64_t removed = RemoveDatabaseData(*database, view);
    if (removed > 0) {
      // Closes the database before ForgetUnusedItems, which works from the profile, and opens it
      // anew afterwards. When nothing was removed, the first object stays in use.
      database.reset();
      try {
        ForgetUnusedItems(profile);
      } catch (const WriteError&) {
        ReportWarning(ctx, "$lang_messages.MSG_UNUSED_ITEMS_STAY");
      }
      database = std::make_unique<SQLDatabase>(profile, DatabaseFiles::ReadWrite);
    }
    UpdateAllTables(*database);
    // The result is kept. The filter is not: it may name a visitor who was to be forgotten.
    PrintResult(ctx, GetMessageText(ctx, "$lang_admin.log.remove_database_data_description",
                                    {FormatIntegerWithDividers(ctx, removed)}));
  });
}

// A blank behind each comma, so that people can read it.
void PrintLine(size_t numColumns, const std::function<std::string(size_t column)>& getText) {
  std::string line;
  for (size_t column = 0; column < numColumns; column++) {
    // The separator goes before each column but the first, so a line does not end in a comma. With
    // no columns the line is empty.
    if (column > 0) line += ", ";
    AppendCsvText(line, getText(column));
  }
  OutputStream() << line << '\n';
}

bool WantsItemTexts(RunContext& ctx) {
  return OptionBool(ctx.processState.commandLine, "resolve_sql_itemnums", false);
}

void PrintServerAnswer(SQLDatabase& database, SQLQueryResult& answer) {
  const size_t numColumns = answer.GetNumColumns();
  // With -1 a column is printed as the server sent it. Unless item texts are wanted, the loop
  // below does not run and each entry stays -1.
  std::vector<int> itemFields(numColumns, -1);  // of columns whose numbers are to be shown as texts
  for (size_t i = 0; WantsItemTexts(database.GetContext()) && i < numColumns; i++) {
    itemFields[i] = FindItemField(database, answer, i);
  }
  PrintLine(numColumns, [&](size_t column) { return answer.GetColumnName(column); });
  while (answer.FetchNextRow()) {
    PrintLine(numColumns, [&](size_t column) -> std::string {
      // Asked before the value is read, so that a null is told apart from an empty text.
      if (answer.IsNull(column)) return "NULL";
      if (itemFields[column] == -1) return std::string(answer.GetText(column));
      const auto item = static_cast<uint32_t>(answer.GetInt(column));
      const char* text = database.GetItems(itemFields[column]).GetItemFromNum(item);
      // A number without an item gives an empty text, as a string cannot be made from a null
      // pointer.
      return text ? text : "";
    });
  }
}

// Takes one of three ways to the answer: rows of a metaprofile, an answer streamed from the
// server, or a result table of the program's own engine.
void ExecuteSqlQueryAction(RunContext& ctx) {
  std::string query = GetNodeString(ctx.processState.commandLine, "sql_query");
  if (query.empty()) throw PlainError("You must specify a query with -sq");
  SQLDatabase& database = GetCurrentDatabase(ctx);
  // Comes before the question about the server, so a run with this node goes through Query in
  // either case.
  if (ctx.processState.volatileNode->FindSubnode("metaprofile")) {
    const auto print = [&](std::string_view line) { OutputStream() << line << '\n'; };
    if (std::unique_ptr<LocalFileTable> result = database.Query(query)) PrintRows(*result, print);
  } else if (database.IsOnServer()) {
    QueryServer(database, query, [&](SQLQueryResult& answer) { PrintServerAnswer(database, answer); });
  } else if (std::unique_ptr<LocalFileTable> result = database.Query(query)) {
    // Names of tables are shown as texts even when the option asks for none, because a number
    // would tell the reader nothing.
    const bool areTableNames = KSQLQuery(query).queryType == KSQLQueryType::ShowTables;
    const ItemsAs itemsAs = WantsItemTexts(ctx) || areTableNames ? ItemsAs::Texts : ItemsAs::Numbers;
    const colnum_t numColumns = result->GetNumColumns();
    // The names of the columns form the first line, so a result without rows still prints one.
    PrintLine(numColumns, [&](size_t column) { return result->GetColumnName(column); });
    for (rownum_t row = 0; row < result->GetNumRows(); row++) {
      PrintLine(numColumns, [&](size_t column) { return result->GetCellText(row, column, itemsAs); });
    }
  }
  OutputStream().flush();
}

// At file scope, so the constructor enters these actions before main runs. Values left out keep
// their defaults: execute_sql_query declares no change to the database, and only
// remove_database_data takes filters.
const ActionFamily databaseActions({
    {"build_database", "bd cd createdatabase create_database", BuildDatabaseAction, DatabaseChange::Rebuilds},
    {"update_database", "ud updatedatabase", UpdateDatabaseAction, DatabaseChange::Adds},
    {"remove_database_data", "rdd", RemoveDatabaseDataAction, DatabaseChange::Rebuilds, true},
    {"execute_sql_query", "esq", ExecuteSqlQueryAction},
});

}  // namespace
