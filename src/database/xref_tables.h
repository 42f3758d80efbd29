#pragma once

#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "config/database_fields.h"
#include "database/parallel_jobs.h"

class DatabaseFiles;

// The table of a cross-reference group has a column for each field of the group. A row holds the totals for one
// combination of items of its keys: stored items, items at any level above them, or the root for all. One combination
// can have several rows, since an update adds its own: who reads the table adds them up, and unites the sets.
struct XrefTable {
  struct Column {
    std::string name;  // also in the main table
    std::string databaseField;
    Aggregation aggregation;  // keys have none
    bool isItem;              // of the key; else it is a number
    std::string subitems;     // the table with the levels of a key that is an item
  };

  std::string profile;  // for messages
  std::string name;
  std::string markName;  // of the file that says how far it goes, in the directory of the database
  std::vector<Column> columns;
  bool hasLevels = true;      // else the table has rows for stored items only
  std::string day;            // the key that is the day, of a table without levels; empty when it has none
  bool isBeingBuilt = false;  // more rows are on their way: nothing is merged yet

  // What the rows depend on, as a text.
  std::string Describe() const;
};

// Keeps the memory in which the totals of tables were added up for their next rows. New memory would cost a tenth of
// the time of a long build.
class SpareTotals {
 public:
  SpareTotals();
  ~SpareTotals();
  struct Room;  // for the rows and the totals of one thread
  std::unique_ptr<Room> Take();
  void GiveBack(std::unique_ptr<Room> room);
  // Each gives back a part of the memory to the system, which takes its time.
  std::vector<Job> GetFreeingJobs();

 private:
  std::mutex mutex;
  std::vector<std::unique_ptr<Room>> spare;
};

// Brings tables up to date. Those that lack the same rows are made together.
void UpdateXrefTables(DatabaseFiles& files, const std::vector<XrefTable>& xrefs, SpareTotals* spare = nullptr);
// Deletes a table, and what an unfinished update has left of it.
void DeleteXrefTable(const DatabaseFiles& files, const XrefTable& xref);
// The rows of the main table, from the first one on, that the next update will not read.
uint64_t CountCoveredRows(DatabaseFiles& files, const XrefTable& xref);
// The number of rows, 0 for a table that does not exist.
uint64_t CountXrefRows(const DatabaseFiles& files, const XrefTable& xref);
