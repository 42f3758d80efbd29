#include <algorithm>
#include <ranges>

#include "tables/local_file_table.h"
#include "tables/table_cells.h"
#include "tables/table_info.h"

// Log entries come in the order of their numbers, and mostly of their times. In a column that ascends, a range of
// values is a range of rows, which is found without reading the others. Writers note in info.cfg which columns do.

namespace {

constexpr rownum_t fewRows = 10'000;  // reading them is faster than reading the notes

bool CanAscend(const TableColumn& column) {
  return column.IsInteger() && column.type != tct_set;
}

}  // namespace

void LocalFileTable::NoteAscendingColumns(RunContext& ctx) {
  if (numRows < fewRows) return;
  const char* rows = GetRows(ctx);
  auto ascends = [&](const TableColumn& column, rownum_t firstNew) {
    auto cell = [&](rownum_t row) { return ReadIntCell(rows + row * rowSize, column); };
    return std::ranges::is_sorted(std::views::iota(firstNew == 0 ? 0 : firstNew - 1, numRows), {}, cell);
  };
  TableInfo info(ctx, directory, TableInfo::Change);
  ConfigNode* notes = info.GetOrAdd(ctx, "ascending");
  bool isChanged = false;
  for (colnum_t col = 0; col < GetNumColumns(); col++) {
    if (!CanAscend(GetColumn(col))) continue;
    const char* name = GetHeader()->GetSubnodeByNumber(ctx, col)->GetName();
    ConfigNode* note = notes->FindSubnode(ctx, name);
    rownum_t known = note ? note->GetUint64Value(ctx) : 0;
    bool isOver = note && known == 0;
    if (isOver || known == numRows) continue;
    bool stillAscends = ascends(GetColumn(col), known);
    info.GetOrAdd(ctx, name, notes)->SetIntValue(ctx, stillAscends ? static_cast<int64_t>(numRows) : 0);
    isChanged = true;
  }
  if (isChanged && !dataWatch->IsReplaced()) info.Write(ctx);
}

RowRange LocalFileTable::FindRange(RunContext& ctx, colnum_t col, int64_t least, int64_t most) {
  const TableColumn& column = GetColumn(col);
  if (numRows < fewRows || !CanAscend(column)) return {};
  TableInfo info(ctx, directory, TableInfo::Look);
  ConfigNode* notes = info->FindSubnode(ctx, "ascending");
  ConfigNode* note = notes ? notes->FindSubnode(ctx, GetHeader()->GetSubnodeByNumber(ctx, col)->GetName()) : nullptr;
  // Rows behind the noted ones were added by a writer that is still at work, or was killed.
  const rownum_t ascending = note ? std::min<rownum_t>(note->GetUint64Value(ctx), numRows) : 0;
  if (ascending == 0 || dataWatch->IsReplaced()) return {};

  const char* rows = GetRows(ctx);
  auto findFirst = [&](auto isWanted) {
    return *std::ranges::partition_point(std::views::iota(rownum_t{0}, ascending + 1), [&](rownum_t row) {
      return row < ascending && !isWanted(ReadIntCell(rows + row * rowSize, column));
    });
  };
  RowRange range{.first = findFirst([&](int64_t cell) { return cell >= least; })};
  if (ascending == numRows) range.end = findFirst([&](int64_t cell) { return cell > most; });
  return range;
}
