/*
 * Runs a user's statement on the database server and can turn the answer into a local table.
 * QueryServer first refuses statements that are no questions or that compare an item column with a
 * text, and only then connects. MakeTableOfAnswer chooses a local column type for each column of
 * the answer, using FindItemField to recognize item numbers by the column's name, and copies the
 * rows cell by cell.
 */
#include "database/server/server_query.h"

#include "base/errors.h"
#include "database/database.h"
#include "database/derived_tables.h"
#include "database/main_table.h"
#include "database/server/server_table.h"
#include "database/server/table_copies.h"
#include "engine/tables/temporary_tables.h"
#include "net/sql/statement_words.h"
#include "net/sql/text_comparisons.h"

namespace {

// The columns that have items by their numbers, each with the field that has the texts.
using ItemColumns = std::map<std::string, int>;

ItemColumns GetItemColumnsOfEntries(const DatabaseFieldSet& fields, const SQLServer& server) {
  ItemColumns columns;
  for (const MainTableColumn& column : GetMainTableColumns(fields)) {
    if (column.kind != MainTableColumn::Item) continue;
    // Keys are in lower case, and FindItemField looks them up the same way, so the case of a name
    // in the answer does not matter. They are the names on the server, which may be the short
    // ones.
    columns[ToLowerASCII(GetServerColumnName(server, column.name, column.field, true))] = column.field;
  }
  return columns;
}

ItemColumns GetItemColumnsOfSessions(SQLDatabase& database) {
  ItemColumns columns;
  for (const char* name : {"ssession_page", "ssession_user", "ssession_users"}) {
    const int field = database.GetFields().FindField(name);
    // Not every database has these fields. The map holds the field that owns the items, not the
    // session field itself, since the texts are found under the former.
    if (field != -1) columns[name] = database.GetFiles().GetField(field).fieldOfItems;
  }
  return columns;
}

// With items in its own tables this program finds the number of a text. A server would make a number of the text.
void CheckTextComparisons(SQLDatabase& database, const SQLServer& server, const std::string& statement) {
  const std::map<std::string, ItemColumns> tables = {
      {server.GetFullTableName("main_table"), GetItemColumnsOfEntries(database.GetFields(), server)},
      {server.GetFullTableName("sessions"), GetItemColumnsOfSessions(database)}};
  for (const auto& [table, columns] : tables) {
    std::set<std::string> names;
    for (const auto& [column, field] : columns) names.insert(column);
    // Gives the name of a column that is compared with a text, or nothing. The name has to be one
    // of those passed in, as columns.at needs it below.
    const std::string compared = FindTextComparison(server.type, statement, {{table, names}});
    if (compared.empty()) continue;
    const int field = columns.at(compared);
    // The error names the table and column that hold the texts, so that the user can compare there
    // instead.
    const std::string itemTable = server.GetFullTableName(GetServerItemTable(server, database.GetFields(), field));
    const std::string itemColumn =
        GetServerColumnName(server, GetNameInTables(database.GetFields().GetField(field).GetName()), field, true);
    throw Error("$lang_messages.ERROR_SQL_TEXT_OF_ITEM", {compared, table, itemTable, itemColumn});
  }
}

TableSchema GetColumnsOfAnswer(SQLDatabase& database, const SQLQueryResult& answer) {
  TableSchema columns;
  for (size_t i = 0; i < answer.GetNumColumns(); i++) {
    const SQLColumn::Type type = answer.GetColumnType(i);
    const int field = FindItemField(database, answer, i);
    std::string name = answer.GetColumnName(i);
    // A column without a name gets one from its place: the third becomes unknown2.
    if (name.empty()) name = "unknown" + std::to_string(i);
    TableColumn& column =
        columns.emplace_back(MakeColumn(name,
                                        field != -1                ? "database_itemnum"
                                        : type == SQLColumn::Float ? "float"
                                        : type == SQLColumn::Text  ? "custom_itemnum"
                                                                   : "int64",
                                        field != -1 ? database.GetFields().GetField(field).GetName() : ""));
    column.key = std::to_string(i);  // several may have one name
  }
  return columns;
}

void SetCell(LocalFileTable& table, rownum_t row, colnum_t col, const SQLQueryResult& answer) {
  if (table.GetColumnType(col) == tct_float) {
    // Float columns have their own mark for a missing value, so they are handled before the common
    // check for NULL below.
    table.SetFloatCell(row, col, answer.IsNull(col) ? nullFloat : answer.GetFloat(col));
  } else if (answer.IsNull(col)) {
    table.SetIntCell(row, col, nullInt);
  } else if (table.GetColumnType(col) == tct_custom_itemnum) {
    table.SetCellText(row, col, answer.GetText(col));
  } else {
    table.SetIntCell(row, col, answer.GetColumnType(col) == SQLColumn::Time ? answer.GetTime(col) : answer.GetInt(col));
  }
}

}  // namespace

void QueryServer(SQLDatabase& database, const std::string& statement,
                 const std::function<void(SQLQueryResult& answer)>& read) {
  const SQLServer server = GetSQLServer(database.GetProfile());
  // Both checks come before the connection is made, so a refused statement does not reach the
  // server.
  if (!IsQuestion(server.type, statement)) throw Error("$lang_messages.ERROR_SQL_ONLY_READS");
  CheckTextComparisons(database, server, statement);
  const auto connection = SQLConnection::Connect(server, SQLConnection::ExistingDatabase);
  connection->BeginReading();
  const auto answer = connection->Query(statement);
  if (!answer) throw Error("$lang_messages.ERROR_SQL_ONLY_READS");
  // The answer and its connection end when this function returns, so read must take out what it
  // needs and keep no reference to the answer.
  read(*answer);
}

int FindItemField(SQLDatabase& database, const SQLQueryResult& answer, size_t column) {
  // A name alone is not enough: a column with the name of an item column but with texts or floats
  // in it gets -1.
  if (answer.GetColumnType(column) != SQLColumn::Int) return -1;  // those of items have their texts
  const ItemColumns columns = GetItemColumnsOfEntries(database.GetFields(), GetSQLServer(database.GetProfile()));
  auto found = columns.find(ToLowerASCII(answer.GetColumnName(column)));
  return found == columns.end() ? -1 : found->second;
}

std::unique_ptr<LocalFileTable> MakeTableOfAnswer(SQLDatabase& database, SQLQueryResult& answer) {
  // The first row is fetched before the table is made, so an answer without rows leaves no table
  // behind. The loop below therefore stores a row first and fetches afterwards.
  if (!answer.FetchNextRow()) return nullptr;
  auto table = NewLocalFileTable(database.GetFiles(), GetColumnsOfAnswer(database, answer), NewTemporaryTableName());
  // Set before the rows are written, so that the table also goes away if one of them raises an
  // error.
  table->SetDropOnClose(true);
  rownum_t row = 0;
  do {
    // GetColumnsOfAnswer makes one column for each of the answer, in the same order, so one index
    // serves both.
    for (colnum_t col = 0; col < table->GetNumColumns(); col++) SetCell(*table, row, col, answer);
    row++;
  } while (answer.FetchNextRow());
  table->Save();
  return table;
}
