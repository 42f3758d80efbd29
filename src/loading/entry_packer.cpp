#include "loading/entry_packer.h"

#include <algorithm>
#include <utility>

#include "config/database_fields.h"
#include "config/profile.h"
#include "loading/packed_number.h"
#include "logs/entries/line_layout.h"

// Texts that are new to a block that begins anew have numbers from 0.
void EntryPacker::StartBlock(bool anew) {
  if (anew) {
    texts.assign(plan->texts.size(), {});
    knownLines->Clear();
  }
  EntryBlock& block = blocks.emplace_back();
  block.plan = plan;
  block.Reserve(entriesOfLastBlock + entriesOfLastBlock / 8);
  block.newItems.resize(plan->texts.size());
  block.beginsAnew = anew;
}

void EntryPacker::PrepareFor(const LogEntry& entry) {
  if (layout != entry.ShareLayout()) {
    layout = entry.ShareLayout();
    plan = std::make_shared<EntryPlan>(entry.GetProfile(), *layout);
    knownLines.emplace(*layout, *plan);
    StartBlock(true);
  }
  if (blocks.empty())
    StartBlock(knownLines->IsFull() ||
               std::ranges::any_of(texts, [](const Text& text) { return text.known.IsFull(); }));
}

bool EntryPacker::AddKnown(LogEntry& entry, EntryStage stage) {
  PrepareFor(entry);
  return knownLines->Pack(entry, stage, *this, blocks.back());
}

uint32_t EntryPacker::GetTextNumber(size_t text, LogEntry& entry) {
  std::string_view value = entry.GetFieldValue(plan->texts[text].logField).substr(0, plan->texts[text].length);
  KnownTexts::Known known = texts[text].known.Find(value);
  if (known.isNew) texts[text].numbers.push_back(AddText(text, entry));
  return texts[text].numbers[known.number];
}

void EntryPacker::Add(LogEntry& entry) {
  PrepareFor(entry);
  EntryBlock& block = blocks.back();
  for (size_t text = 0; text < plan->texts.size(); text++) block.texts.push_back(GetTextNumber(text, entry));
  for (EntryPlan::Number number : plan->numbers) {
    block.numbers.push_back(PackNumber(number.kind, entry.GetValueForDatabaseField(number.field)));
  }
  block.times.push_back(entry.Layout().databaseHasDateTime ? entry.GetDateTimeSeconds() : 0);
  block.numEntries++;
  knownLines->Learn(block);
}

uint32_t EntryPacker::AddText(size_t text, LogEntry& entry) {
  const DatabaseFieldSet& fields = entry.GetProfile().GetDatabaseFields();
  // A script may have changed more in this one entry.
  LogEntry& excerpt = entry.GetExcerpt(plan->texts[text].logField);
  for (int field : plan->texts[text].fields) {
    std::string_view value = excerpt.GetValueForDatabaseField(field);
    blocks.back().newItems[text].Add(fields.GetField(field).GetLevels().GetStoredItem(value));
  }
  return texts[text].count++;
}

std::vector<EntryBlock> EntryPacker::TakeBlocks() {
  if (!blocks.empty()) entriesOfLastBlock = blocks.back().numEntries;
  return std::exchange(blocks, {});
}
