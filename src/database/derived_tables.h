#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "base/file_lock.h"

class DatabaseFieldDef;
class Profile;
class SQLDatabase;
struct XrefGroup;

// Everything that reports need beside the main table is made from it: the hierarchies of its fields (hierarchies.h),
// the totals of cross-reference groups (xref_tables.h) and the sessions (session_table.h). Each table notes how much of
// the main table is in it, and by which settings it was made. So bringing it up to date costs by what is new, and what
// an update left unfinished is done by whoever needs it next.

// Brings all tables up to date.
void UpdateDerivedTables(SQLDatabase& database);
// The steps in which it shows its progress.
std::vector<std::string> GetDerivedTableSteps();

// Lets the next update make tables anew: the hierarchy of a field, the table of a group, or all.
void ForgetHierarchy(SQLDatabase& database, int field);
void ForgetXrefTable(SQLDatabase& database, size_t group);
void ForgetAllTables(SQLDatabase& database);
// Does something that gives other numbers to rows of the main table. What was made from these is made anew by the next
// update; nobody reads or makes it meanwhile.
void ChangeRowNumbers(SQLDatabase& database, const std::function<void()>& change);

// While it lives nobody else reads or makes these tables, or reads the main table.
FileLock LockDerivedTables(const Profile& profile);

// For whoever reads several tables that must fit together, such as a page: brings all up to date. They, and the number
// of rows of the database object, stay as they are while such an object lives; an update waits before it changes them.
class DerivedTablesInUse {
 public:
  // With AllRows the rows of the main table are here, too, and not only on a server.
  enum Rows { AnyRows, AllRows };
  explicit DerivedTablesInUse(SQLDatabase& database, Rows rows = AnyRows);

 private:
  std::shared_ptr<FileLock> lock;  // one for all that have the tables of the database object in use
};

// Runs work that reads these tables. When the disk has changed one of them, all are made anew, and the work begins
// again.
void WithWholeTables(SQLDatabase& database, const std::function<void()>& work);

// Whether the program makes this table itself.
bool IsTableOfDatabase(SQLDatabase& database, const std::string& name);

// The names of the tables. That of the items exists on database servers only.
std::string GetItemTableName(const DatabaseFieldDef& field);
std::string GetSubitemTableName(const DatabaseFieldDef& field);
std::string GetBottomLevelItemTableName(const DatabaseFieldDef& field);
std::string GetXrefTableName(const XrefGroup& group);

// The item above each item of a field, by their numbers; 0 above the root. Empty when all stand right below the root.
std::vector<uint32_t> ReadItemsAbove(SQLDatabase& database, int field);

// The groups whose tables are there, by the number of their rows. Those for reports come last: they lack the totals of
// levels, which others need not add up.
using XrefGroupsBySize = std::multimap<std::pair<bool, uint64_t>, const XrefGroup*>;
XrefGroupsBySize ListXrefGroups(SQLDatabase& database);
// The group with the smallest table that has all of these fields, and where it is asked for the number of log entries;
// null when none has. The flags are by the numbers of the database fields.
const XrefGroup* FindSmallestXrefGroup(const XrefGroupsBySize& groups, const std::vector<bool>& fields,
                                       bool withEntryCount);
