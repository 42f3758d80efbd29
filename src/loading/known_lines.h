#pragma once

#include <optional>
#include <string>
#include <tuple>
#include <vector>

#include "base/log_dates.h"
#include "loading/entry_block.h"
#include "loading/entry_sink.h"
#include "loading/known_texts.h"

class EntryPacker;
class LogEntry;
struct LineLayout;

// The short road for log lines. What an entry is packed to follows from the texts in its line, mostly from one each:
// the items from theirs, and what the filters do from the fields that they read. So a line whose texts were all met
// before needs no more than to be cut into them, and the filters run only when something that they read is new. Where
// scripts read the line as a whole, the road begins behind them.
class KnownLines {
 public:
  KnownLines(const LineLayout& layout, const EntryPlan& plan);
  // Whether the road begins with the line, before any script.
  bool BeginsWithLine() const { return isPossible && begin == EntryStage::Line; }

  // Packs an entry, and leaves its fields as they are. False when nobody knows yet what the filters do with it, or its
  // time, or when the road begins at another stage.
  bool Pack(LogEntry& entry, EntryStage stage, EntryPacker& packer, EntryBlock& block);
  // Learns from the entry, the last one of the block, if Pack has just looked at it in vain.
  void Learn(const EntryBlock& block, const LogEntry& entry);

  // Forgets what it knows too many of, and what it knows by the plan's texts that the packer has forgotten. The numbers
  // of all texts that are marked in the end begin anew.
  void ForgetFull(std::vector<bool>& forgottenTexts);

 private:
  static constexpr uint32_t unknown = static_cast<uint32_t>(-1);
  static constexpr size_t none = static_cast<size_t>(-1);

  // A field that the filters read.
  struct Read {
    int logField;
    std::vector<TextQuestion> questions{};  // when all that counts is how these are answered
  };
  // A text of the line.
  struct Source {
    int logField;
    size_t text = none;         // of the plan, that follows from it alone
    std::vector<Read> reads{};  // that follow from it
    KnownTexts values{};        // of these, or the answers, one after the other
    KnownTexts known{};
    struct Numbers {
      uint32_t packed = unknown;  // of the plan's text
      uint32_t values = unknown;
    };
    std::vector<Numbers> numbers{};  // of each known text
    // What the entry at hand has there:
    KnownTexts::Hashes hashes{};
    uint32_t current = 0;
  };

  struct Number {
    size_t number;  // of the plan
    int logField;
    EntryPlan::Number read;
    bool isOfLine;  // unless a filter sets it
  };
  // What the filters set, for each combination of the values that they read.
  struct Filters {
    struct Result {
      bool isKnown = false;
      std::vector<uint32_t> texts{};
      std::vector<std::optional<EntryBlock::Number>> numbers{};  // nothing: what the line has
    };

    std::vector<size_t> texts;  // of the plan
    std::vector<Number> numbers;
    KnownTexts known;
    std::vector<Result> results;
    uint32_t current = 0;
  };

  // Date and time, for each hour.
  struct Times {
    struct Hour {
      int64_t start = 0;  // seconds since 1970
      uint32_t text = unknown;
    };

    int dateField, timeField;  // the same where one field has both
    size_t text = none;        // of the plan
    KnownTexts known{};
    std::vector<Hour> hours{};
    // Of the last line with a time: where "hh:mm:ss" began, and its hour with what that depends on.
    size_t clock = 0;
    uint32_t hour = unknown;
    std::tuple<std::string, std::string, std::string, std::string, MissingYear, bool> hourParts{};
    std::optional<uint32_t> current{};
    int secondsInHour = 0;
  };

  // What a packed entry consists of, and what each part follows from. False when the road is not possible.
  bool FindParts(const LineLayout& layout, const EntryPlan& plan);
  bool FindTimes(const LineLayout& layout, const EntryPlan& plan, const FilterEffects& effects);
  bool FindTexts(const LineLayout& layout, const EntryPlan& plan, const FilterEffects& effects);
  bool FindNumbers(const LineLayout& layout, const EntryPlan& plan, const FilterEffects& effects);
  bool FindReads(const LineLayout& layout, const EntryPlan& plan, FilterEffects effects);
  bool IsNumberOfLine(const LineLayout& layout, const EntryPlan& plan, int logField) const;
  std::optional<size_t> FindSource(const LineLayout& layout, const EntryPlan& plan, int logField);
  std::string_view GetKey(const LogEntry& entry, int logField);
  LogEntry& GetExcerpt(LogEntry& entry, const Source& source);
  uint32_t FindValues(Source& source, LogEntry& entry);
  bool FindFilterResult(LogEntry& entry);
  bool FindTime(const LogEntry& entry);
  uint32_t FindHour(const LogEntry& entry, std::string_view time);
  bool HasPlainNumbers(const LogEntry& entry) const;
  void PackTexts(LogEntry& entry, EntryPacker& packer, uint32_t* texts);
  void PackNumbers(const LogEntry& entry, EntryBlock::Number* numbers) const;
  void ForgetFullSources(std::vector<bool>& forgottenTexts);
  void ForgetFilterResults();

  EntryStage begin = EntryStage::Line;
  bool isPossible;
  bool canLearn = false;  // what is "current" below is of the entry that comes next to the block
  std::vector<Source> sources;
  Filters filters;
  std::optional<Times> times;  // nothing without date and time
  std::vector<Number> plainNumbers;
  std::vector<uint32_t> valuesOfSources;  // that the filters read
  std::string sourceKey, values;
  const Source* sourceOfExcerpt = nullptr;
  LogEntry* excerpt = nullptr;
};
