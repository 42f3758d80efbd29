#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "loading/entry_block.h"
#include "loading/entry_plan.h"
#include "loading/entry_sink.h"
#include "loading/known_lines.h"
#include "loading/known_texts.h"
#include "logs/entries/log_entry.h"

// Packs the entries of log lines into blocks, each text of a log only once.
class EntryPacker : public EntrySink {
 public:
  void Add(LogEntry& entry) override;
  bool AddKnown(LogEntry& entry, EntryStage stage) override;
  // Gives one of the plan's texts the next number; it may have another one already. The excerpt has nothing but what
  // follows from it.
  uint32_t AddText(size_t text, LogEntry& excerpt);
  // The entries since the last call.
  std::vector<EntryBlock> TakeBlocks();

 private:
  struct Text {
    KnownTexts known;               // from entries that took the usual road
    std::vector<uint32_t> numbers;  // of these
    uint32_t count = 0;             // of all numbers
  };

  void PrepareFor(const LogEntry& entry);
  void StartBlock();
  uint32_t GetTextNumber(size_t text, LogEntry& entry);

  std::shared_ptr<const LineLayout> layout;  // of the last entry; null before the first one
  std::shared_ptr<const EntryPlan> plan;     // for it: the header of a log may change the fields
  std::vector<Text> texts;                   // as in the plan
  std::optional<KnownLines> knownLines;
  std::vector<EntryBlock> blocks;  // the last one takes the next entry
  size_t entriesOfLastBlock = 0;   // the next one will be about as long
};
