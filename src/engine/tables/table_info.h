#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "base/file_lock.h"

// What a table notes about itself, in its file info.cfg:
//
//   info = {
//     autoincrement_counters = {
//       loadorder = "5001"        # the next number of this column
//     }
//     rows_counted = "5000"       # the counters are right for so many rows
//     indices = {
//       by_page = {
//         field = "page"          # the name of the column
//         type = "nonunique"      # or "unique"
//         rows_indexed = "5000"   # without it the index must be made anew
//       }
//     }
//   }
//
// A table without the file has nothing to note.
class TableInfo {
 public:
  enum Purpose { Look, Change };

  // A change keeps all others waiting as long as the object lives.
  TableInfo(const std::string& tableDirectory, Purpose purpose);
  void Write() const;

  struct Index {
    std::string name;
    std::string column;
    bool isUnique = false;
    uint64_t rowsIndexed = 0;
  };
  // Null when there is none.
  Index* FindIndex(const std::string& name);

  // For when rows are cut off the end, or others take their place: leaves what is noted about the first `count` rows.
  // False when there was nothing else.
  bool CutRows(uint64_t count);

  std::map<std::string, int64_t> nextNumbers;  // by the keys of the columns
  uint64_t rowsCounted = 0;
  std::vector<Index> indices;

 private:
  std::optional<FileLock> lock;
  const std::string path;
};
