#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "loading/entry_plan.h"

// Texts one after the other, in one piece of memory.
class TextList {
 public:
  void Add(std::string_view text) {
    texts += text;
    ends.push_back(texts.size());
  }
  size_t Size() const { return ends.size(); }
  std::string_view operator[](size_t i) const {
    size_t start = i == 0 ? 0 : ends[i - 1];
    return std::string_view(texts).substr(start, ends[i] - start);
  }

 private:
  std::string texts;
  std::vector<size_t> ends;
};

// What becomes of a block of log lines: an entry is the numbers of its texts, its time, and the values of its numbers,
// as the plan orders them.
struct EntryBlock {
  union Number {
    int64_t integer;
    double real;
  };

  std::shared_ptr<const EntryPlan> plan;
  size_t numEntries = 0;
  std::vector<uint32_t> texts;
  std::vector<int64_t> times;  // seconds since 1970
  std::vector<Number> numbers;

  void Reserve(size_t entries) {
    texts.reserve(entries * plan->texts.size());
    times.reserve(entries);
    numbers.reserve(entries * plan->numbers.size());
  }
  // Room for the texts of a new entry, to be filled in.
  uint32_t* AddTexts() {
    texts.resize(texts.size() + plan->texts.size());
    return texts.data() + texts.size() - plan->texts.size();
  }
  Number* AddNumbers() {
    numbers.resize(numbers.size() + plan->numbers.size());
    return numbers.data() + numbers.size() - plan->numbers.size();
  }
  const uint32_t* GetTexts(size_t entry) const { return texts.data() + entry * plan->texts.size(); }
  const Number* GetNumbers(size_t entry) const { return numbers.data() + entry * plan->numbers.size(); }

  // For each text of the plan, the items of those that are new: for every field that follows from the text one, and
  // then those of the next text. Their numbers go on where those of the block before ended, or begin anew.
  std::vector<TextList> newItems;
  std::vector<bool> beginAnew;  // for each text of the plan
};
