#pragma once

#include <string>

#include "config/item_levels.h"

class DatabaseFiles;

// Two tables say how the items of a field lie above and below each other:
//
//   subitem          superitem, subitem             each item but the root, in the order of their numbers, with the
//                                                   item right above it: row r is item r + 2
//   bottomlevelitem  superitem, bottomlevelitem     each item that is stored for log entries, with itself and with all
//                                                   items above it
struct Hierarchy {
  int field = -1;
  ItemLevels levels;
  std::string subitems, bottomLevelItems;  // the names of the tables
  std::string markName;                    // of the file that says how far they go, in the directory of the database
};

// Adds the items that are new since the last call.
void UpdateHierarchy(DatabaseFiles& files, const Hierarchy& hierarchy);
