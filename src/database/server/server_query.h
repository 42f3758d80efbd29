#pragma once

#include <functional>
#include <memory>
#include <string>

class LocalFileTable;
class SQLDatabase;
class SQLQueryResult;

// Runs a statement of a user on the server of the database, where it finds the tables of server_tables.h by their full
// names, and `read` on the answer. Raises when the statement could change anything, or compares texts with the
// numbers that stand there in their place.
void QueryServer(SQLDatabase& database, const std::string& statement,
                 const std::function<void(SQLQueryResult& answer)>& read);

// The field of the database whose items a column of the answer has by their numbers, as its name tells. -1 for others.
int FindItemField(SQLDatabase& database, const SQLQueryResult& answer, size_t column);

// The rows of an answer, in a table that ends with its object. Null when there is none.
std::unique_ptr<LocalFileTable> MakeTableOfAnswer(SQLDatabase& database, SQLQueryResult& answer);
