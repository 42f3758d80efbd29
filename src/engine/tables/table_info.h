#pragma once

#include <optional>
#include <string_view>

#include "base/file_lock.h"
#include "config/config_node.h"

// What a table notes about itself, in its file info.cfg:
//
//   info = {
//     autoincrement_counters = {
//       loadorder = 5001        # the next number of this column
//     }
//     rows_counted = 5000       # the counters are right for so many rows
//     indices = {
//       by_page = {
//         field = "page"        # the name of the column
//         type = "nonunique"    # or "unique"
//         rows_indexed = 5000   # without it the index must be made anew
//       }
//     }
//   }
//
// A table without the file has nothing to note.
class TableInfo {
 public:
  enum Purpose { Look, Change };

  // A change keeps all others waiting as long as the object lives.
  TableInfo(RunContext& ctx, const std::string& tableDirectory, Purpose purpose);
  void Write(RunContext& ctx);

  ConfigNode* operator->() const { return node.get(); }
  // A group or a value of exactly this name below the node, or below a group of it. Made when it is missing.
  ConfigNode* GetOrAdd(RunContext& ctx, std::string_view name, ConfigNode* parent = nullptr);

  // For when other cells take the place of those that the table has: removes what depends on them. False when there was
  // nothing.
  bool ForgetRows(RunContext& ctx);
  // The same for when rows are cut off the end: what is noted about the first `count` rows stays.
  bool CutRows(RunContext& ctx, uint64_t count);

 private:
  std::optional<FileLock> lock;
  std::string path;
  OwnedNode node;
};

// Deletes the subnode of exactly this name. False when there is none.
bool RemoveSubnode(RunContext& ctx, ConfigNode* parent, std::string_view name);
