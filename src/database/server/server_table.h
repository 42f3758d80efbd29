#pragma once

#include <functional>
#include <string>
#include <vector>

#include "sql/sql_table_loader.h"
#include "tables/row_ranges.h"

class LocalFileTable;

// A table on a database server that follows one of this machine.
struct ServerTable {
  struct Index {
    std::string name, column;
  };

  std::string name;
  std::vector<SQLColumn> columns;
  bool hasKey = false;  // the first column
  std::vector<Index> indices;
};

// Adds the rows that `send` gives to the loader. A new table is made before that, in the place of an older one; else
// the rows that are out of date, as a condition says, are deleted. Others see all of this at once, or nothing.
void ContinueServerTable(RunContext& ctx, SQLConnection& server, const ServerTable& table, bool isNew,
                         const std::string& outdated, const std::function<void(SQLTableLoader& loader)>& send);

// The columns on the server for those of a table here. Items stand in them by their numbers.
std::vector<SQLColumn> GetServerColumns(LocalFileTable& table);
// Gives rows of the table to the loader, and back from what a server answers.
void SendRows(RunContext& ctx, LocalFileTable& table, RowRange rows, SQLTableLoader& loader);
void ReadServerRow(const SQLQueryResult& result, LocalFileTable& table, char* row);
