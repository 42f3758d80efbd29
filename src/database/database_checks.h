#pragma once

#include <ostream>
#include <string_view>

class SQLDatabase;

// The checks of a database look for numbers of items that do not exist, as a failed disk or power leaves them. Tables
// that are made from the log entries cannot be made as long as one of these has such a number.
//
// A repair needs a database that can be written, and its write lock. It gives the number an item of its own, "item#57";
// one that is far too high is taken out of the entry. Afterwards UpdateAllTables makes anew what follows from it.

struct DatabaseCheck {
  SQLDatabase& database;
  bool repairs;
  std::ostream& out;  // gets the findings
};

void CheckMainTable(const DatabaseCheck& check);
// All groups, or only the one with this number.
void CheckXrefTables(const DatabaseCheck& check, std::string_view onlyGroup);
// All fields, or only the one with this name.
void CheckItems(const DatabaseCheck& check, std::string_view onlyField);
