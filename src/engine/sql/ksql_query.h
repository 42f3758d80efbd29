#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <ostream>
#include <string>
#include <vector>

#include "engine/sql/ksql_condition.h"

class DatabaseFiles;
class LocalFileTable;
enum class KSQLQueryType {
  CreateTable,   // create [temporary] table t (a int, b float auto_increment, ...)
  DropTable,     // drop table t
  ShowTables,    // show tables like 'a%'
  CreateSelect,  // create [temporary] table t [(...)] select ...
  InsertSelect,  // insert into t select ...
  Select,
  Use,          // use anything
  CreateIndex,  // create [unique] index i on t (a); of more columns, the index has the first
  DropIndex,    // drop index i on t
  DeleteFrom,   // delete from t [alias] [joins] where ...
};

enum class KSQLAggregationOperator { None, Set, Sum, Max, Min, Avg, Count, CountDistinct };

// An entry of the select list. The column of count(*) is named "*".
struct KSQLSelectColumn {
  KSQLColumn column;
  std::optional<int64_t> constant;  // a number in the place of a column
  KSQLAggregationOperator aggregationOperator = KSQLAggregationOperator::None;
  std::string asColumnName;

  bool operator==(const KSQLSelectColumn&) const = default;
};

struct KSQLCreateColumn {
  std::string columnName;
  std::string columnType;  // int, int8, int16, int32, int64, float or set; a sum of many rows needs int64
  bool autoIncrement = false;

  bool operator==(const KSQLCreateColumn&) const = default;
};

enum class KSQLJoinType { LeftJoin, InnerJoin };

// A row finds at most one row of the joined table.
struct KSQLJoin {
  KSQLJoinType joinType = KSQLJoinType::InnerJoin;
  std::string joinTableName;
  std::string joinTableAlias;
  KSQLColumn leftColumn, rightColumn;  // the two sides of "on x = y" as they were written
  KSQLCondition joinCondition;         // what follows as "and ..."; True when nothing does

  bool operator==(const KSQLJoin&) const = default;
};

struct KSQLOrderBy {
  KSQLColumn column;
  bool descending = false;
  bool itemnum = false;  // by the numbers of the items, not by their texts

  bool operator==(const KSQLOrderBy&) const = default;
};

// A statement of KSQL, the program's own SQL for its tables. Reading one touches no table.
//
//   select x.page, sum(x.hits) as hits from main_table x left join pages p on x.page = p.itemnum and p.size > 5
//     where (x.bytes > 1000 or x.page = '/index.html') and p.itemnum is not null
//     group by x.page order by hits desc limit 11, 10
//
// What it understands means what it means in SQL; all else is refused. These are its own:
// - The limit skips 10 rows here: the first row has number 1.
// - The numbers of texts may stand in their place, also those in a column of integers: see Table::RequireSameMeaning.
// - A column that is not in "group by" has the value of one row of the group, and a name that two joined tables have is
//   that of the first.
// - The sum of nothing is 0, and nulls come last in an ascending order.
//
// Letters of names may be small or capital; in double quotes a name may be anything.
struct KSQLQuery {
  // Raises when the text makes no sense, in a line that names the place.
  KSQLQuery(const std::string& queryText);

  std::string queryText;
  KSQLQueryType queryType = KSQLQueryType::Select;

  std::string useText;  // the whole statement
  std::string createTableName;
  std::vector<KSQLCreateColumn> createColumns;
  bool temporary = false;
  std::string dropTableName;
  std::string showTablesLike;
  std::string insertIntoTableName;
  std::string indexTableName, indexName, indexColumnName;
  bool uniqueIndex = false;

  // The part that begins with "select", or with "delete".
  bool selectAllColumns = false;  // select *, or select sum(*): the sum of each column, 0 for texts
  bool aggregated = false;        // the rows of a group become one row
  std::vector<KSQLSelectColumn> selectColumns;
  std::string selectFromTableName;
  std::string selectFromTableAlias;
  std::vector<KSQLJoin> joins;
  KSQLCondition whereCondition;
  std::vector<KSQLColumn> groupByColumns;
  std::vector<KSQLOrderBy> orderBy;
  static constexpr uint64_t noLimit = static_cast<uint64_t>(-1);
  uint64_t limitFirstRow = 0;  // counted from 0
  uint64_t limitNumRows = noLimit;

  // Does what the statement says, with the tables of a database. "select" and "show tables" give a table, which ends
  // with its object; the others give null.
  std::unique_ptr<LocalFileTable> Execute(DatabaseFiles& database) const;
  // The table that it makes, changes or drops; none for "select", "show tables" and "use".
  std::string GetChangedTable() const;
  // For "delete": a flag for each row of the table, set where it goes.
  std::vector<bool> FindRowsToDelete(DatabaseFiles& database) const;
  // The tables whose rows it reads: whoever makes some of them from others brings these up to date first.
  std::vector<std::string> GetSourceTables() const;

  // The parts, for people. Without a stream to standard output.
  void Dump(std::ostream* out = nullptr) const;

  static const char* AggregationOperatorToString(KSQLAggregationOperator aggregationOperator);

  bool operator==(const KSQLQuery&) const = default;
};
