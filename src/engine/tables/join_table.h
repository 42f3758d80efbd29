#pragma once

#include <memory>
#include <vector>

#include "engine/tables/table.h"
#include "engine/tables/unique_index.h"

// The rows of a table, each with the row of another table that has the same value in the join columns: its partner.
// Columns of the second table are null where there is none.
//
// The columns are those of both tables, the left ones first. They keep the names and aliases of their tables.
class JoinTable final : public Table {
 public:
  // Raises when the columns do not fit together, or when a row could have several partners. The right table must be one
  // that can make an index.
  JoinTable(std::unique_ptr<Table> left, colnum_t leftColumn, std::unique_ptr<Table> right, colnum_t rightColumn);
  ~JoinTable() override;

  // These make fewer of the joined rows, and are called before anything else uses them: first separates a row from its
  // partner where the flag is not set, then drops the rows without a partner.
  void KeepPartners(std::vector<bool> flags);
  void DropRowsWithoutPartner();

  bool IsJoin() const override { return true; }
  const char* GetKind() const override { return "join table"; }
  LocalFileTable* FindFileTable(colnum_t col) override;

  int64_t GetIntCell(rownum_t row, colnum_t col) override;
  double GetFloatCell(rownum_t row, colnum_t col) override;
  void GetIntCells(std::span<const rownum_t> rows, colnum_t col, int64_t* values) override;
  void GetFloatCells(std::span<const rownum_t> rows, colnum_t col, double* values) override;
  uint32_t GetSetCellListNum(rownum_t row, colnum_t col) override;
  IntegerLists& GetSetColumnIntegerLists(colnum_t col) override;
  ItemNums& GetColumnItemNums(colnum_t col) override;

  void Verify() override;

 private:
  std::span<const rownum_t> GetLeftRows(std::span<const rownum_t> rows, std::vector<rownum_t>& buffer) const;
  // The partner of each row, or UniqueIndex::noRow, and the value in its join column, or null.
  void FindPartners(std::span<const rownum_t> rowsOfLeft, std::vector<rownum_t>& partners, int64_t* keys);
  template <class Value, class Read>
  void GetPartnerCells(std::span<const rownum_t> rowsOfLeft, Value* values, Value null, Read read);

  std::unique_ptr<Table> left, right;
  colnum_t leftJoinColumn, rightJoinColumn;
  std::unique_ptr<UniqueIndex> joinIndex;  // of the right join column
  std::vector<bool> mayHavePartner;        // for each left row; empty when all may
  bool isInner = false;
  std::vector<rownum_t> leftRows;  // in an inner join: of each row
};

// The column that a query calls table.field, where the table may be an alias or left out; noColumn when there is none.
// Small and capital letters are the same. When several columns fit, that is the first one.
colnum_t FindColumnNumFromTableAliasAndFieldName(Table& table, std::string_view tableOrAlias, std::string_view field);
