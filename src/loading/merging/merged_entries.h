#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "database/printed_rows.h"
#include "loading/entry_block.h"
#include "loading/known_texts.h"

class Profile;

// Packs the rows of one subprofile, in the lines of printed_rows.h, for the database of the merged profile. Its columns
// are found by their names: what only the subprofile has is left out, and what it lacks is "(empty)" or 0, but each row
// counts as an entry.
class MergedEntries {
 public:
  explicit MergedEntries(Profile& merged);

  // The header, and after it the rows. Raises when the lines make no sense.
  void TakeHeader(RunContext& ctx, std::string_view line);
  void TakeRow(std::string_view line);
  // The rows since the last call.
  EntryBlock TakeBlock();
  // The number of the last row in the database of the subprofile.
  uint64_t GetLastRow() const { return lastRow; }

 private:
  static constexpr size_t missing = static_cast<size_t>(-1);
  struct Source {
    std::string column;
    size_t cell = missing;  // of a row
  };
  struct Text : Source {
    std::string whenMissing;
    KnownTexts known{};
  };
  struct Number : Source {
    NumberKind kind;
    std::string counted;  // the column whose values it counts
    int64_t whenMissing = 0;
  };
  void StartBlock();

  std::shared_ptr<const EntryPlan> plan;  // each field for itself
  std::vector<Text> texts;
  std::vector<Number> numbers;
  Source loadOrder{"loadorder"}, dateTime{"date_time"};
  const bool needsDates;

  size_t cellCount = 0;
  std::vector<std::string_view> cells;
  std::string buffer;  // of the cells
  EntryBlock block;
  uint64_t lastRow = 0;
};
