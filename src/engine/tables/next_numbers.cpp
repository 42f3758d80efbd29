#include "engine/tables/next_numbers.h"

#include <algorithm>

#include "base/errors.h"
#include "engine/tables/local_file_table.h"
#include "engine/tables/table_info.h"

NextNumbers::NextNumbers(LocalFileTable& table) : table(table), next(table.GetNumColumns()) {}

int64_t NextNumbers::Take(RunContext& ctx, colnum_t col) {
  int64_t& number = next[col];
  if (number == 0) number = Find(ctx, col);
  uint32_t bytes = table.GetColumn(col).integerBytes;
  if (number >= (int64_t{1} << (8 * bytes - 1)) - 1)
    throw Error("$lang_messages.ERROR_AUTO_INCREMENT_FULL", {table.GetColumnName(col), table.GetName()});
  return number++;
}

// Continues behind what was noted, and behind what a writer used that was killed before it could note it.
int64_t NextNumbers::Find(RunContext& ctx, colnum_t col) {
  TableInfo info(ctx, table.GetDirectory(), TableInfo::Look);
  int64_t number = 1;
  if (ConfigNode* counters = info->FindSubnode(ctx, "autoincrement_counters")) {
    ConfigNode* counter = counters->FindSubnode(ctx, table.GetHeader()->GetSubnodeByNumber(ctx, col)->GetName());
    if (!counter) counter = counters->FindSubnode(ctx, table.GetColumnName(col));
    if (counter) number = std::max<int64_t>(number, counter->GetUint64Value(ctx));
  }
  ConfigNode* counted = info->FindSubnode(ctx, "rows_counted");
  for (rownum_t row = counted ? counted->GetUint64Value(ctx) : 0; row < table.GetNumRows(); row++) {
    int64_t value = table.GetIntCell(ctx, row, col);
    number = std::max(number, value + 1);
  }
  return number;
}

bool NextNumbers::HaveChanged() const {
  return std::ranges::any_of(next, [](int64_t number) { return number != 0; });
}

void NextNumbers::Save(RunContext& ctx) {
  if (!HaveChanged()) return;
  for (colnum_t col = 0; col < next.size(); col++) {
    if (table.GetColumn(col).autoIncrement && next[col] == 0) next[col] = Find(ctx, col);
  }
  TableInfo info(ctx, table.GetDirectory(), TableInfo::Change);
  ConfigNode* counters = info.GetOrAdd(ctx, "autoincrement_counters");
  for (colnum_t col = 0; col < next.size(); col++) {
    const char* nodeName = table.GetHeader()->GetSubnodeByNumber(ctx, col)->GetName();
    if (next[col] != 0) info.GetOrAdd(ctx, nodeName, counters)->SetIntValue(ctx, next[col]);
  }
  info.GetOrAdd(ctx, "rows_counted")->SetIntValue(ctx, static_cast<int64_t>(table.GetNumRows()));
  info.Write(ctx);
}
