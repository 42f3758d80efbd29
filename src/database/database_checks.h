#pragma once

#include <cstdint>
#include <ostream>
#include <string_view>

class SQLDatabase;

// The checks of a database look for what a failed disk or power leaves: files that have changed since they were
// written, and numbers of items that do not exist. Tables that are made from the log entries cannot be made as long as
// one of these has such a number. Each check returns the number of errors.
//
// A repair needs a database that can be written, and its write lock. It takes changed entries as they are, and gives an
// unknown number, or one whose text has changed, an item of its own, "item#57"; a number that is far too high is taken
// out of the entry. Afterwards UpdateAllTables makes anew what follows from it.

struct DatabaseCheck {
  SQLDatabase& database;
  bool repairs;
  std::ostream& out;  // gets the findings
};

uint64_t CheckMainTable(const DatabaseCheck& check);
// All tables that are made from the entries, or only that of the group with this number.
uint64_t CheckXrefTables(const DatabaseCheck& check, std::string_view onlyGroup);
// All fields, or only the one with this name.
uint64_t CheckItems(const DatabaseCheck& check, std::string_view onlyField);
