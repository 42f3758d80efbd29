/*
 * Packs entries into blocks of text numbers, other numbers and times, and writes the items of a
 * text only when it gets a new number. Add looks up each text and then lets knownLines learn the
 * line, so that AddKnown can offer later ones to it. Text numbers run on from block to block until
 * StartBlock resets them, so the blocks have to be used in order.
 */
#include "loading/entry_packer.h"

#include <utility>

#include "base/charsets.h"
#include "config/database_fields.h"
#include "config/profile.h"
#include "loading/packed_number.h"
#include "logs/entries/line_layout.h"

// Where too many texts are known, it begins with none.
void EntryPacker::StartBlock() {
  EntryBlock& block = blocks.emplace_back();
  block.plan = plan;
  // An eighth more than last time: after 8000 entries there is room for 9000.
  block.Reserve(entriesOfLastBlock + entriesOfLastBlock / 8);
  block.newItems.resize(plan->texts.size());
  for (const Text& text : texts) block.beginAnew.push_back(text.count == 0 || text.known.IsFull());
  knownLines->ForgetFull(block.beginAnew);
  // The three are reset together: numbers is indexed by what known returns, and the next AddText
  // must give 0, as beginAnew announces.
  for (size_t i = 0; i < texts.size(); i++) {
    if (!block.beginAnew[i]) continue;
    texts[i].known.Clear();
    texts[i].numbers.clear();
    texts[i].count = 0;
  }
}

void EntryPacker::PrepareFor(const LogEntry& entry) {
  // Keeping the old layout alive makes comparing pointers enough, as a new one cannot get its
  // address. A change opens another block, since a block has one plan.
  if (layout != entry.ShareLayout()) {
    layout = entry.ShareLayout();
    plan = std::make_shared<EntryPlan>(entry.GetProfile(), *layout);
    texts.assign(plan->texts.size(), {});
    knownLines.emplace(*layout, *plan);
    StartBlock();
  }
  if (blocks.empty()) StartBlock();
}

bool EntryPacker::AddKnown(LogEntry& entry, EntryStage stage) {
  PrepareFor(entry);
  return knownLines->Pack(entry, stage, *this, blocks.back());
}

uint32_t EntryPacker::GetTextNumber(size_t text, LogEntry& entry) {
  // For a date cut to 14 characters, 10:15 and 10:59 of one day share a text and its number.
  std::string_view value = entry.GetFieldValue(plan->texts[text].logField).substr(0, plan->texts[text].length);
  KnownTexts::Known known = texts[text].known.Find(value);
  if (known.isNew) {
    // A script may have changed more in this one entry.
    texts[text].numbers.push_back(AddText(text, entry.GetExcerpt(plan->texts[text].logField)));
  }
  // known counts the texts looked up here, but count also grows when AddText is called from
  // outside; numbers translates between them.
  return texts[text].numbers[known.number];
}

void EntryPacker::Add(LogEntry& entry) {
  PrepareFor(entry);
  EntryBlock& block = blocks.back();
  for (size_t text = 0; text < plan->texts.size(); text++) block.texts.push_back(GetTextNumber(text, entry));
  for (const EntryPlan::Number& number : plan->numbers) {
    block.numbers.push_back(PackNumber(number, entry.GetValueForDatabaseField(number.field)));
  }
  block.times.push_back(entry.Layout().databaseHasDateTime ? entry.GetDateTimeSeconds() : 0);
  block.numEntries++;
  knownLines->Learn(block, entry);
}

uint32_t EntryPacker::AddText(size_t text, LogEntry& excerpt) {
  const DatabaseFieldSet& fields = excerpt.GetProfile().GetDatabaseFields();
  std::string buffer;
  for (int field : plan->texts[text].fields) {
    const std::string_view value = ToUTF8(excerpt.GetValueForDatabaseField(field), buffer);
    blocks.back().newItems[text].Add(fields.GetField(field).GetLevels().GetStoredItem(value));
  }
  return texts[text].count++;
}

std::vector<EntryBlock> EntryPacker::TakeBlocks() {
  // A call without blocks keeps the old estimate.
  if (!blocks.empty()) entriesOfLastBlock = blocks.back().numEntries;
  return std::exchange(blocks, {});
}
