#pragma once

#include <cstddef>
#include <vector>

#include "logs/entries/filter_effects.h"

struct LineLayout;

enum class NumberKind {
  Integer,
  Real,
  RealWithComma,  // "1.234,56"
  ValueCount      // 1 for any value, 0 for none
};

// What of a log entry its row in the main table is made from. Log lines repeat the same few texts, and much follows
// from each: the file type from the page, browser and operating system from the user agent. So a text is worked out
// once, and each line that has it again only refers to it.
struct EntryPlan {
  EntryPlan() = default;
  EntryPlan(Profile& profile, const LineLayout& layout);

  struct Text {
    int logField;
    size_t length;            // so many of its first characters matter
    std::vector<int> fields;  // the database fields whose items follow from it
  };
  std::vector<Text> texts;

  struct Number {
    int field;  // of the database
    NumberKind kind;
    bool hasNull = false;    // an entry without a value has none, not 0, which would be the smallest of many
    bool isOfTable = false;  // where a text that only begins with a number is none
  };
  std::vector<Number> numbers;

  FilterEffects parsing;  // of the scripts that read the line
  FilterEffects filters;  // of those that run on the entry afterwards
  // Whether this is all that decides about an entry: then its line may be read by itself, at any time.
  bool linesAreIndependent = false;

  static constexpr size_t lengthUpToHour = 14;  // of "dd/Mmm/yyyy hh:mm:ss"
};
