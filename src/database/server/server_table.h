#pragma once

#include <functional>
#include <string>
#include <vector>

#include "engine/tables/row_ranges.h"
#include "net/sql/create_table.h"
#include "net/sql/sql_table_loader.h"

class LocalFileTable;
class UploadProgress;

// A table on a database server that follows one of this machine: what it is like, and the rows that it lacks.
struct ServerTable {
  std::string name;
  std::vector<SQLColumn> columns;
  bool hasKey = false;  // the first column
  std::vector<SQLIndex> indices;

  bool isNew = false;    // then it is made, in the place of an older one
  std::string outdated;  // else these rows are deleted before others are added; a condition
  RowRange newRows;
  // Gives the new rows to a loader. Any thread may call it.
  std::function<void(SQLTableLoader& loader, UploadProgress* progress)> send;
};

// Adds the new rows to all tables, of each all at once.
void SendNewRows(SQLConnection& server, const std::vector<ServerTable>& tables, UploadProgress* progress = nullptr);

// The column on the server for one that holds a field, or its items: where the server does not take the name it has
// here, it gets a short one, as tables do.
std::string GetServerColumnName(const SQLServer& server, const std::string& name, int field, bool hasItems);
// The columns on the server for those of a table here. Items stand in them by their numbers.
std::vector<SQLColumn> GetServerColumns(LocalFileTable& table, const SQLServer& server);
// Gives rows of the table to a loader, and back from what a server answers.
void LoadRows(LocalFileTable& table, RowRange rows, SQLTableLoader& loader, UploadProgress* progress);
void ReadServerRow(const SQLQueryResult& result, const std::vector<SQLColumn>& columns, LocalFileTable& table,
                   char* row);
