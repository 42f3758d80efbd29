/*
 * Packs log entries into blocks in which texts are replaced by numbers and numeric fields are
 * already parsed. Add follows a plan made from the layout of the entry and makes a new one when
 * the layout changes. The known texts outlive a block, so a text is described only once, in the
 * block where it first appears, until the numbering begins anew. TakeBlocks hands the finished
 * blocks over.
 */
#include "logproc/entry_packer.h"

#include <algorithm>
#include <charconv>
#include <utility>

#include "fields/database_fields.h"
#include "fields/profile.h"
#include "logparse/entries/line_layout.h"

namespace {

// What stands in front of anything else, and 0 without a number. "1:02:03" is a duration of 3723 seconds.
template <class Number>
Number ReadNumber(std::string_view text) {
  const char* end = text.data() + text.size();
  Number number = 0;
  const char* at = std::from_chars(text.data(), end, number).ptr;
  // Only exactly two colons after the first number make a duration: "1:30" gives 1. For "1:02:03"
  // the loop makes 1 * 60 + 2 = 62, then 62 * 60 + 3 = 3723.
  if (at == end || *at != ':' || std::count(at, end, ':') != 2) return number;
  for (int i = 0; i < 2 && at < end && *at == ':'; i++) {
    Number part = 0;
    at = std::from_chars(at + 1, end, part).ptr;
    number = number * 60 + part;
  }
  return number;
}

}  // namespace

// Texts that are new to a block that begins anew have numbers from 0.
void EntryPacker::StartBlock(bool anew) {
  // Without a new beginning the numbers go on from the blocks before, so a block may use numbers
  // whose items stand in an earlier one.
  if (anew) {
    for (KnownTexts& texts : knownTexts) texts.Clear();
  }
  EntryBlock& block = blocks.emplace_back();
  block.plan = plan;
  block.newItems.resize(plan->texts.size());
  block.beginsAnew = anew;
}

void EntryPacker::MakePlan(RunContext& ctx, const LogEntry& entry) {
  layout = entry.ShareLayout();
  plan = std::make_shared<EntryPlan>(ctx, entry.GetProfile(), *layout);
  knownTexts.resize(plan->texts.size());
  // The known texts belong to the fields of the former plan, so their numbers must not be carried
  // over.
  StartBlock(true);
}

void EntryPacker::Add(RunContext& ctx, LogEntry& entry) {
  if (layout != entry.ShareLayout()) MakePlan(ctx, entry);
  // Full tables are looked for only where a block begins, because clearing them midway would give
  // one number two meanings within the block.
  if (blocks.empty()) StartBlock(std::ranges::any_of(knownTexts, &KnownTexts::IsFull));
  EntryBlock& block = blocks.back();
  for (size_t i = 0; i < plan->texts.size(); i++) {
    const EntryPlan::Text& text = plan->texts[i];
    // Cut before the search, so texts that agree up to this length share one number.
    std::string_view value = entry.GetFieldValue(ctx, text.logField).substr(0, text.length);
    KnownTexts::Known known = knownTexts[i].Find(value);
    if (known.isNew) AddItems(ctx, i, entry);
    block.texts.push_back(known.number);
  }
  for (EntryPlan::Number number : plan->numbers) {
    std::string_view value = entry.GetValueForDatabaseField(ctx, number.field);
    EntryBlock::Number& packed = block.numbers.emplace_back();
    if (number.isFloat) {
      packed.real = ReadNumber<double>(value);
    } else {
      packed.integer = ReadNumber<int64_t>(value);
    }
  }
  // Pushed even without a date, to keep one time per entry. Texts lie in one flat row: with 3
  // texts per entry, entry 2, counted from 0, has places 6 to 8.
  block.times.push_back(entry.Layout().databaseHasDateTime ? entry.GetDateTimeSeconds(ctx) : 0);
  block.numEntries++;
}

void EntryPacker::AddItems(RunContext& ctx, size_t text, LogEntry& entry) {
  const DatabaseFieldSet& fields = entry.GetProfile().GetDatabaseFields(ctx);
  const int source = plan->texts[text].logField;
  for (int field : plan->texts[text].fields) {
    int logField = layout->logFieldOfDatabaseField[field];
    // From the source alone, since a script may have changed more in this one entry.
    std::string value = logField == source ? std::string(entry.GetFieldValue(ctx, source))
                                           : entry.GetFollowingValue(ctx, source, logField);
    if (value.empty()) value = emptyFieldValue;
    blocks.back().newItems[text].Add(fields.GetField(field).GetLevels().GetStoredItem(value));
  }
}

std::vector<EntryBlock> EntryPacker::TakeBlocks() {
  // Leaves the list empty, which makes the next Add begin a block; the known texts stay.
  return std::exchange(blocks, {});
}
