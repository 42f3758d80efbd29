#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "database/xref_tables.h"
#include "engine/tables/local_file_table.h"
#include "engine/tables/xref_totals.h"

// What a column is in XrefTotals.
struct XrefMember {
  enum Kind { Key, Number, Set };

  Kind kind;
  size_t place;  // among those of its kind
};
std::vector<XrefMember> GetXrefMembers(const XrefTable& xref);
// Where the columns are in the main table, or in the group's own.
XrefColumns MakeXrefColumns(const XrefTable& xref, LocalFileTable& table);
std::unique_ptr<LocalFileTable> NewXrefTable(DatabaseFiles& files, const XrefTable& xref, const std::string& name);

// Writes totals into the rows of a group's table.
class TotalsWriter {
 public:
  TotalsWriter(const XrefTable& xref, LocalFileTable& table);
  void Write(const XrefTotals& totals);

 private:
  struct SetOfOne {
    int32_t value = 0;
    uint32_t set = 0;  // 0 for none
  };

  void WriteValue(char* row, colnum_t col, const XrefTotals& totals, size_t total);
  uint32_t AddSet(colnum_t col, std::span<const int32_t> values);

  const std::vector<XrefMember> members;
  LocalFileTable& table;
  std::vector<std::vector<SetOfOne>> setsOfOne;     // by column and value
  size_t recentSets = 0;                            // that each column remembers at least
  std::vector<std::vector<uint32_t>> setsOfTotals;  // by column, of the totals that are being written
};
