#pragma once

#include <optional>
#include <string>
#include <vector>

#include "database/hierarchies.h"
#include "database/parallel_jobs.h"
#include "database/session_table.h"
#include "database/xref_tables.h"

class SQLDatabase;
struct XrefGroup;

// What the derived tables of a database are made from, and how. It knows all that it needs of the profile, so any
// thread can work by it.
struct UpkeepPlan {
  // A new group for reports needs all log entries once more. Updates do that, pages do without the group until then.
  enum NewGroups { Make, LeaveToUpdates };
  explicit UpkeepPlan(SQLDatabase& database, NewGroups newGroups = Make);

  std::vector<Hierarchy> hierarchies;
  std::vector<XrefTable> xrefs;  // of the groups that are not disabled
  std::optional<SessionSource> sessions;

  // For the first rows of a database: nothing is merged while more are on their way.
  void SetIsBuild();
  // What the tables depend on, as a text.
  std::string Describe() const;
};

// The jobs that bring the hierarchies up to date, before the other tables, which need them. The plan and the files must
// live as long as these.
std::vector<Job> GetHierarchyJobs(const UpkeepPlan& plan, DatabaseFiles& files);

Hierarchy GetHierarchy(SQLDatabase& database, int field);
XrefTable GetXrefTable(SQLDatabase& database, const XrefGroup& group);
// The directory of all their marks, in that of the database.
constexpr const char* xrefMarks = "main_table/xrefs/";
constexpr const char* hierarchyMarks = "hierarchies/";
