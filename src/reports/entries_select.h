#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "net/sql/sql_server.h"
#include "database/main_table.h"
#include "reports/queried_entries.h"

// The statement by which a server gives the log entries that a query needs.
class EntriesSelect {
 public:
  EntriesSelect(const DatabaseFieldSet& fields, const SQLServer& server, const EntriesQuery& query);

  // The columns of the result, in its order. When entries are added up, their count stands behind these.
  const std::vector<MainTableColumn>& GetColumns() const { return columns; }
  bool IsGrouped(size_t column) const { return expressions[column].total.empty(); }
  bool AddsUp() const { return addsUp; }
  void DoNotAddUp() { addsUp = false; }
  // Whether the server gives nothing that the only filter of the query would not let through.
  bool IsFiltered() const { return isFiltered; }

  // For some rows of the main table, whose full name is given.
  std::string GetStatement(std::string_view mainTable, RowRange rows) const;

 private:
  struct Expression {
    std::string name;
    std::string total;  // when entries are added up; empty for what they are grouped by
  };

  std::vector<MainTableColumn> columns;
  std::vector<Expression> expressions;  // of the columns
  std::string loadOrder;
  std::string condition;  // may be empty
  bool addsUp;
  bool isFiltered;
};
