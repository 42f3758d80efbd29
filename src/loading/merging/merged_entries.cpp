/*
 * Turns printed rows into the packed blocks that the loader takes. The constructor lays out a plan
 * from the columns of the merged profile, TakeHeader finds the cell of each column, and TakeRow
 * writes one entry, so a header has to come before the rows. Texts become numbers through tables
 * that outlive a block: a block brings only items that are new to them, and depends on the blocks
 * taken before it.
 */
#include "loading/merging/merged_entries.h"

#include <algorithm>
#include <charconv>

#include "base/errors.h"
#include "config/database_fields.h"
#include "config/profile.h"
#include "database/main_table.h"
#include "engine/tables/table.h"
#include "loading/read_number.h"
#include "logs/entries/log_entry.h"

namespace {

constexpr std::string_view noNumber = "NULL";

EntryBlock::Number ReadCell(std::string_view cell, NumberKind kind) {
  EntryBlock::Number number;
  if (kind == NumberKind::Real) {
    number.real = cell == noNumber ? nullFloat : ReadNumber<double>(cell);
  } else {
    number.integer = cell == noNumber ? nullInt : ReadNumber<int64_t>(cell);
  }
  return number;
}

}  // namespace

MergedEntries::MergedEntries(Profile& merged) : needsDates(merged.GetDatabaseFields().Numbers().dateTime != -1) {
  const DatabaseFieldSet& fields = merged.GetDatabaseFields();
  auto newPlan = std::make_shared<EntryPlan>();
  for (const MainTableColumn& column : GetMainTableColumns(fields)) {
    // The load order and the time have their own places, so neither enters the plan. The plan and
    // the lists texts and numbers grow in step, as TakeRow writes its values by position.
    if (column.kind == MainTableColumn::LoadOrder || column.kind == MainTableColumn::DateTime) continue;
    const DatabaseFieldDef& field = fields.GetField(column.field);
    if (column.kind == MainTableColumn::Item) {
      newPlan->texts.push_back({-1, std::string_view::npos, {column.field}});
      texts.push_back({{column.name}, field.GetLevels().GetStoredItem(std::string(emptyFieldValue))});
    } else {
      const NumberKind kind = column.kind == MainTableColumn::Float ? NumberKind::Real : NumberKind::Integer;
      newPlan->numbers.push_back({column.field, kind});
      numbers.push_back(
          {{column.name}, kind, field.CountsValues() ? field.GetLogFieldName() : "", field.IsEntriesField() ? 1 : 0});
    }
  }
  plan = std::move(newPlan);
  StartBlock();
  // Replaces the flags that StartBlock has just set: in the first block every text column begins a
  // new numbering.
  block.beginAnew.assign(texts.size(), true);
}

void MergedEntries::StartBlock() {
  block = {.plan = plan};
  block.newItems.resize(plan->texts.size());
  for (Text& text : texts) {
    // A full table is emptied only between blocks, so numbers keep their meaning within one. The
    // flag has to be taken before Clear, or the new numbering would go unmarked.
    block.beginAnew.push_back(text.known.IsFull());
    if (text.known.IsFull()) text.known.Clear();
  }
}

EntryBlock MergedEntries::TakeBlock() {
  EntryBlock taken = std::move(block);
  StartBlock();
  return taken;
}

void MergedEntries::TakeHeader(RunContext& ctx, std::string_view line) {
  const std::vector<PrintedColumn> columns = ReadPrintedHeader(ctx, line);
  cellCount = columns.size();
  const auto find = [&](Source& source) {
    const auto found = std::ranges::find(columns, source.column, &PrintedColumn::name);
    source.cell = found == columns.end() ? missing : static_cast<size_t>(found - columns.begin());
  };
  std::ranges::for_each(texts, find);
  std::ranges::for_each(numbers, find);
  // Databases of earlier versions do not count values: each entry has one there.
  for (Number& number : numbers) {
    // The number of columns with that name serves as the value: 1 when the subprofile has the
    // counted column, 0 when it lacks that too.
    if (!number.counted.empty()) number.whenMissing = std::ranges::count(columns, number.counted, &PrintedColumn::name);
  }
  find(loadOrder);
  find(dateTime);
  if (loadOrder.cell == missing) throw PlainError("Log entries without a number came");
  if (needsDates && dateTime.cell == missing) throw Error("$lang_messages.ERROR_SUBPROFILE_WITHOUT_DATES");
}

void MergedEntries::TakeRow(std::string_view line) {
  SplitPrintedRow(line, cells, buffer);
  if (cells.size() != cellCount) throw PlainError("A damaged log entry came");
  // ReadPiece compares this with the position it expects, once the row is packed.
  lastRow = static_cast<uint64_t>(ReadCell(cells[loadOrder.cell], NumberKind::Integer).integer);

  uint32_t* number = block.AddTexts();
  for (size_t i = 0; i < texts.size(); i++) {
    const std::string_view item = texts[i].cell == missing ? texts[i].whenMissing : cells[texts[i].cell];
    const KnownTexts::Known known = texts[i].known.Find(item);
    if (known.isNew) block.newItems[i].Add(item);
    *number++ = known.number;
  }
  EntryBlock::Number* value = block.AddNumbers();
  for (const Number& source : numbers) {
    if (source.cell != missing) {
      *value++ = ReadCell(cells[source.cell], source.kind);
    } else if (source.kind == NumberKind::Real) {
      value++->real = static_cast<double>(source.whenMissing);
    } else {
      value++->integer = source.whenMissing;
    }
  }
  // Without dates a 0 still goes in, so that times has one element per entry.
  block.times.push_back(needsDates ? ReadCell(cells[dateTime.cell], NumberKind::Integer).integer : 0);
  block.numEntries++;
}
