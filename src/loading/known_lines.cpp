/*
 * Packs a log entry from what earlier lines have taught, without running the filters. The
 * constructor works out from the layout and the plan which texts, numbers and times follow from
 * which field, or finds the road impossible. For each entry, Pack turns the texts of the source
 * fields into numbers, these into a number for the combination of values that filters read, and
 * looks up the results. If it returns false, the entry has to be packed the long way and Learn
 * called before the next Pack, since both share the "current" numbers. ForgetFull empties memories
 * together with all that is numbered by them.
 */
#include "loading/known_lines.h"

#include <algorithm>
#include <cstring>
#include <set>
#include <utility>

#include "loading/entry_packer.h"
#include "loading/packed_number.h"
#include "logs/entries/line_layout.h"
#include "logs/entries/log_entries.h"
#include "logs/entries/log_entry.h"

namespace {

constexpr size_t clockLength = 8;  // "hh:mm:ss"

// Whether a time stands there. "2024:13:05:09" has one at 13.
bool IsClock(std::string_view text, size_t at) {
  // A colon behind the eight characters means that they began too early: in "2024:13:05:09" the
  // text at 2 is "24:13:05", and only at 5 does "13:05:09" end properly.
  if (text.size() < at + clockLength || (text.size() > at + clockLength && text[at + clockLength] == ':')) return false;
  // All characters at once: less "00:00:00", digits are 0 to 9 and colons 0. What is added makes anything else
  // reach 16.
  uint64_t clock = 0;
  std::memcpy(&clock, text.data() + at, clockLength);
  // The constant is "00:00:00" and reads the same from both ends, so the byte order of the machine
  // does not matter.
  clock ^= 0x3030'3A30'303A'3030;
  // Digits get 6 and colons 15 added: 9 becomes 15 and passes, while 10 in the place of a digit,
  // or 1 in that of a colon, becomes 16 and sets a high bit. The value before the addition is
  // tested too, which catches bytes that overflow.
  return ((clock | (clock + 0x0606'0F06'060F'0606)) & 0xF0F0'F0F0'F0F0'F0F0) == 0;
}

// Compares addresses, not characters: an equal text that is stored elsewhere does not count, nor
// does an empty one.
bool StandsInLine(const LogEntry& entry, std::string_view text) {
  const std::string_view line = entry.Line();
  return !text.empty() && text.data() >= line.data() && text.data() < line.data() + line.size();
}

// Whether a field still has what the line has, be it nothing. A script that sets it makes a text elsewhere.
bool HasLineValue(const LogEntry& entry, int logField) {
  const std::string_view value = entry.GetLineValue(logField);
  return StandsInLine(entry, value) || value.data() == emptyFieldValue.data();
}

// Checks nothing itself; FindTime calls it only where IsClock has found digits.
int ReadTwoDigits(std::string_view text, size_t at) {
  return (text[at] - '0') * 10 + text[at + 1] - '0';
}

}  // namespace

// The search runs in the body because it fills members that are declared after isPossible and must
// exist by then.
KnownLines::KnownLines(const LineLayout& layout, const EntryPlan& plan) {
  isPossible = FindParts(layout, plan);
}

// The text of the line that alone decides about a field. Nothing where there is no such text.
std::optional<size_t> KnownLines::FindSource(const LineLayout& layout, const EntryPlan& plan, int logField) {
  while (logField != -1 && layout.fields[logField].derived) {
    // Behind the parsing scripts, a derived field that they set may no longer follow from its
    // source.
    if (begin == EntryStage::Fields && plan.parsing.Sets(logField)) return {};
    logField = layout.fields[logField].onlySource;
    if (logField == -1) return {};
  }
  // A field with both date and time is no source. FindTimes deals with it by the hour, and
  // anything else that depends on it closes the road.
  if (logField != -1 && logField == layout.numbers.dateTime) return {};
  // Fields with the same source share one entry. The result is an index because a later insertion
  // may move the elements.
  auto found = std::ranges::find(sources, logField, &Source::logField);
  if (found == sources.end()) found = sources.insert(found, Source{logField});
  return found - sources.begin();
}

bool KnownLines::FindParts(const LineLayout& layout, const EntryPlan& plan) {
  const bool scriptsReadLine =
      plan.parsing.readsLine || layout.preprocessor.Get() || layout.format == LineFormat::Script;
  // Must be set before the searches below, as FindSource and IsNumberOfLine depend on it.
  if (scriptsReadLine) begin = EntryStage::Fields;
  FilterEffects effects = plan.filters;  // of the scripts on the road
  // Where the road begins with the line, it also skips the parsing scripts, so what they do must
  // be learned like the work of the filters. Otherwise they have already run.
  if (!scriptsReadLine) effects += plan.parsing;
  if (!plan.linesAreIndependent || effects.readsLine) return false;
  // The order counts: FindTexts needs the times that FindTimes has set up.
  return FindTimes(layout, plan, effects) && FindTexts(layout, plan, effects) && FindNumbers(layout, plan, effects) &&
         FindReads(layout, plan, effects);
}

bool KnownLines::FindTimes(const LineLayout& layout, const EntryPlan& plan, const FilterEffects& effects) {
  const LogFieldNumbers& numbers = layout.numbers;
  for (int field : {numbers.dateTime, numbers.date, numbers.time}) {
    if (field != -1 && effects.Sets(field)) return false;
  }
  if (!layout.databaseHasDateTime) return true;
  const bool isOneField = !layout.fields[numbers.dateTime].derived;
  // Either one field has both and the other two are missing, or both of them exist. A derived date
  // and time with a date field but no time field is refused.
  if (isOneField != (numbers.date == -1) || isOneField != (numbers.time == -1)) return false;
  if (!isOneField && plan.parsing.Sets(numbers.dateTime)) return false;
  times.emplace(isOneField ? Times{numbers.dateTime, numbers.dateTime} : Times{numbers.date, numbers.time});
  return true;
}

bool KnownLines::FindTexts(const LineLayout& layout, const EntryPlan& plan, const FilterEffects& effects) {
  for (size_t i = 0; i < plan.texts.size(); i++) {
    const EntryPlan::Text& text = plan.texts[i];
    if (effects.Sets(text.logField)) {
      filters.texts.push_back(i);
    } else if (times && text.logField == layout.numbers.dateTime) {
      // One text is kept for a whole hour, so it must not contain minutes.
      if (text.length != EntryPlan::lengthUpToHour) return false;
      times->text = i;
    } else {
      std::optional<size_t> source = FindSource(layout, plan, text.logField);
      // A source has room for the text of its own field only, so a text of a derived field closes
      // the road.
      if (!source || sources[*source].logField != text.logField) return false;
      sources[*source].text = i;
    }
  }
  return true;
}

// Whether nothing follows from the field but numbers, which can be read of the line where the filters leave them.
bool KnownLines::IsNumberOfLine(const LineLayout& layout, const EntryPlan& plan, int logField) const {
  // Behind scripts the field may no longer have what the line has, so the number could not be read
  // from there.
  if (begin != EntryStage::Line || logField == -1) return false;
  const LineLayout::Field& field = layout.fields[logField];
  return field.inLine && !field.derived && field.dependents.empty() &&
         std::ranges::find(plan.texts, logField, &EntryPlan::Text::logField) == plan.texts.end();
}

bool KnownLines::FindNumbers(const LineLayout& layout, const EntryPlan& plan, const FilterEffects& effects) {
  for (size_t i = 0; i < plan.numbers.size(); i++) {
    int logField = layout.logFieldOfDatabaseField[plan.numbers[i].field];
    if (effects.Sets(logField)) {
      filters.numbers.push_back({i, logField, plan.numbers[i], IsNumberOfLine(layout, plan, logField)});
    } else {
      // A derived field has no text of its own in the line from which PackNumbers could read.
      if (logField != -1 && layout.fields[logField].derived) return false;
      plainNumbers.push_back({i, logField, plan.numbers[i], true});
    }
  }
  return true;
}

bool KnownLines::FindReads(const LineLayout& layout, const EntryPlan& plan, FilterEffects effects) {
  // What a filter sets in some lines stays as it is in the others.
  std::set<int> reads(effects.fieldsRead.begin(), effects.fieldsRead.end());
  for (int field : effects.fieldsSet) {
    // Where a filter sets a field only in some lines, its former value shows through in the others
    // and has to be part of what the result is known by. Numbers of the line are exempt:
    // PackNumbers reads them afresh.
    const bool mayHaveValue = layout.fields[field].inLine || layout.fields[field].derived || plan.parsing.Sets(field);
    if (mayHaveValue && !IsNumberOfLine(layout, plan, field)) reads.insert(field);
  }
  // Without questions the whole value counts. This also adds the fields that are read but never
  // compared.
  for (int field : reads) effects.fieldsCompared[field].clear();
  for (const auto& [field, questions] : effects.fieldsCompared) {
    std::optional<size_t> source = FindSource(layout, plan, field);
    if (!source) return false;
    sources[*source].reads.push_back({field, questions});
  }
  return true;
}

// The text by which a value is known. Once a field is final its text counts as it stands, and before that in quotes,
// too: only scripts make it final.
inline std::string_view KnownLines::GetKey(const LogEntry& entry, int logField) {
  // The view may point into sourceKey, so it holds only until the next call.
  if (begin == EntryStage::Line) return entry.GetLineValue(logField);
  sourceKey.assign(entry.GetLineValue(logField)).push_back(entry.IsFinal(logField) ? 'f' : 'r');
  return sourceKey;
}

// An entry with nothing but what follows from the source.
LogEntry& KnownLines::GetExcerpt(LogEntry& entry, const Source& source) {
  // Pack resets the source for each entry; otherwise the excerpt of an earlier line would be used
  // again.
  if (std::exchange(sourceOfExcerpt, &source) != &source) excerpt = &entry.GetExcerpt(source.logField);
  return *excerpt;
}

// Different texts of a source get the same number if all questions are answered alike, so one
// filter result serves them all. Whole values follow their length: "ab" and "c" give "2:ab1:c",
// but "a" and "bc" give "1:a2:bc".
uint32_t KnownLines::FindValues(Source& source, LogEntry& entry) {
  values.clear();
  for (const Read& read : source.reads) {
    const std::string_view value = GetExcerpt(entry, source).GetFieldValue(read.logField);
    for (const TextQuestion& question : read.questions) values += question.Ask(value) ? 'y' : 'n';
    if (read.questions.empty()) values.append(std::to_string(value.size())).append(":").append(value);
  }
  return source.values.Find(values).number;
}

// The sources come in a fixed order, so the row of their numbers identifies the combination. If
// the filters read nothing, the row is empty and all lines share one result.
bool KnownLines::FindFilterResult(LogEntry& entry) {
  valuesOfSources.clear();
  for (Source& source : sources) {
    if (source.reads.empty()) continue;
    uint32_t& values = source.numbers[source.current].values;
    if (values == unknown) values = FindValues(source, entry);
    valuesOfSources.push_back(values);
  }
  const KnownTexts::Known known = filters.known.Find(
      {reinterpret_cast<const char*>(valuesOfSources.data()), valuesOfSources.size() * sizeof(uint32_t)});
  if (known.isNew) filters.results.emplace_back();
  filters.current = known.number;
  return filters.results[known.number].isKnown;
}

bool KnownLines::FindTime(const LogEntry& entry) {
  std::string_view time = entry.GetLineValue(times->timeField);
  size_t& clock = times->clock;
  times->current.reset();
  // The clock mostly begins where it did in the last line, so that place is tried before the
  // search from the start.
  if (!IsClock(time, clock)) {
    for (clock = 0; !IsClock(time, clock); clock++) {
      if (clock + clockLength > time.size()) return false;
    }
  }
  int minutes = ReadTwoDigits(time, clock + 3), seconds = ReadTwoDigits(time, clock + 6);
  // Such values would reach into another hour. 05:09 gives 309 seconds.
  if (minutes > 59 || seconds > 59) return false;
  times->secondsInHour = minutes * 60 + seconds;
  times->current = FindHour(entry, time);
  return times->hours[*times->current].text != unknown;
}

uint32_t KnownLines::FindHour(const LogEntry& entry, std::string_view time) {
  // Fractions of a second mean nothing.
  size_t rest = times->clock + clockLength;
  // In "13:05:09.123 +0200" this skips ".123", so that the end is " +0200".
  if (rest < time.size() && (time[rest] == '.' || time[rest] == ',')) {
    while (++rest < time.size() && IsDigit(time[rest])) {
    }
  }
  const bool isOneField = times->dateField == times->timeField, isFinal = entry.IsFinal(times->timeField);
  const std::string_view date = isOneField ? std::string_view() : GetKey(entry, times->dateField);
  // The beginning includes the hour and its colon but no minutes, so up to 3600 different times
  // share one entry.
  const std::string_view beginning = time.substr(0, times->clock + 3), end = time.substr(rest);
  const auto parts = std::tie(beginning, end, date, entry.GetGlobalDate(), entry.GetMissingYear(), isFinal);
  // Lines of the same hour often follow each other; comparing the parts saves building and hashing
  // a key.
  if (times->hour != unknown && times->hourParts == parts) return times->hour;
  times->hourParts = parts;
  std::string key;
  for (std::string_view text : {beginning, end, date, std::string_view(entry.GetGlobalDate())})
    key.append(text).append("\n");
  key.append(reinterpret_cast<const char*>(&entry.GetMissingYear()), sizeof(MissingYear)).append(isFinal ? "f" : "r");
  const KnownTexts::Known known = times->known.Find(key);
  if (known.isNew) times->hours.emplace_back();
  return times->hour = known.number;
}

// Others may be in quotes, which only the entry takes away.
bool KnownLines::HasPlainNumbers(const LogEntry& entry) const {
  // False stops both packing and learning, because the number in the line would not be read as the
  // entry reads it.
  const auto isQuoted = [&](const Number& number) { return entry.GetLineValue(number.logField).starts_with('"'); };
  const auto isUnclear = [&](const Number& number) {
    const std::string_view value = entry.GetLineValue(number.logField);
    return number.isOfLine && !value.empty() && (isQuoted(number) || !StandsInLine(entry, value));
  };
  return std::ranges::none_of(plainNumbers, isQuoted) && std::ranges::none_of(filters.numbers, isUnclear);
}

void KnownLines::PackTexts(LogEntry& entry, EntryPacker& packer, uint32_t* texts) {
  for (Source& source : sources) {
    if (source.text == none) continue;
    uint32_t& packed = source.numbers[source.current].packed;
    // The packer is asked once for each known text; after that the number is at hand until it is
    // forgotten.
    if (packed == unknown) packed = packer.AddText(source.text, GetExcerpt(entry, source));
    texts[source.text] = packed;
  }
  const Filters::Result& result = filters.results[filters.current];
  for (size_t i = 0; i < filters.texts.size(); i++) texts[filters.texts[i]] = result.texts[i];
  if (times && times->text != none) texts[times->text] = times->hours[*times->current].text;
}

void KnownLines::PackNumbers(const LogEntry& entry, EntryBlock::Number* numbers) const {
  const auto readLine = [&](const Number& number) {
    return PackNumber(number.read, entry.GetLineValue(number.logField));
  };
  const Filters::Result& result = filters.results[filters.current];
  for (size_t i = 0; i < filters.numbers.size(); i++) {
    const Number& number = filters.numbers[i];
    // An empty result means that the filters left the field alone, so each line gives its own
    // number.
    numbers[number.number] = result.numbers[i] ? *result.numbers[i] : readLine(number);
  }
  for (const Number& number : plainNumbers) numbers[number.number] = readLine(number);
}

bool KnownLines::Pack(LogEntry& entry, EntryStage stage, EntryPacker& packer, EntryBlock& block) {
  if (!isPossible || stage != begin) return false;
  canLearn = !entry.IsRejectedByFormat();
  if (!canLearn) return false;
  // All texts are hashed before any is looked up, so that the memory can fetch their places side
  // by side.
  for (Source& source : sources) source.hashes = source.known.Prefetch(GetKey(entry, source.logField));
  // Meanwhile the memory fetches what the texts are known by.
  const bool isTimeKnown = !times || FindTime(entry);
  canLearn = HasPlainNumbers(entry);
  for (Source& source : sources) {
    const KnownTexts::Known known = source.known.Find(source.hashes);
    // Keeps the numbers as long as the memory, since a known number is an index into them.
    if (known.isNew) source.numbers.emplace_back();
    source.current = known.number;
    __builtin_prefetch(&source.numbers[known.number]);
  }
  sourceOfExcerpt = nullptr;
  // Runs even when the time is unknown, because Learn needs the current combination.
  const bool isResultKnown = FindFilterResult(entry);
  // canLearn stays as it is here, which lets Learn take over the result of the long way.
  if (!isTimeKnown || !isResultKnown || !canLearn) return false;
  canLearn = false;

  PackTexts(entry, packer, block.AddTexts());
  PackNumbers(entry, block.AddNumbers());
  block.times.push_back(times ? times->hours[*times->current].start + times->secondsInHour : 0);
  block.numEntries++;
  return true;
}

void KnownLines::Learn(const EntryBlock& block, const LogEntry& entry) {
  if (!std::exchange(canLearn, false)) return;
  const uint32_t* texts = block.GetTexts(block.numEntries - 1);
  const EntryBlock::Number* numbers = block.GetNumbers(block.numEntries - 1);
  Filters::Result& result = filters.results[filters.current];
  if (!result.isKnown) {
    for (size_t text : filters.texts) result.texts.push_back(texts[text]);
    for (const Number& number : filters.numbers) {
      std::optional<EntryBlock::Number>& known = result.numbers.emplace_back(numbers[number.number]);
      // The number of this line must not be kept for others with the same combination; they read
      // their own.
      if (number.isOfLine && HasLineValue(entry, number.logField)) known.reset();
    }
    result.isKnown = true;
  }
  if (!times || !times->current) return;
  // The clock in the line may not be the one that counts.
  constexpr int secondsOfHour = 3600;
  // With a shift of half an hour, 13:05:09 has 309 seconds in the line but 2109 in the result, so
  // the hour is not learned.
  if (block.times.back() % secondsOfHour != times->secondsInHour) return;
  // Without a text the hour gets 0, since "unknown" would make FindTime take it for one not
  // learned yet.
  times->hours[*times->current] = {block.times.back() - times->secondsInHour,
                                   times->text == none ? 0 : texts[times->text]};
}

void KnownLines::ForgetFullSources(std::vector<bool>& forgottenTexts) {
  for (Source& source : sources) {
    const bool isTextForgotten = source.text != none && forgottenTexts[source.text];
    if (!source.known.IsFull() && !isTextForgotten) continue;
    source.known.Clear();
    // These are indexed by the numbers just dropped, so both must go together.
    source.numbers.clear();
    if (source.text != none) forgottenTexts[source.text] = true;
  }
}

// The combinations consist of value numbers, so none may outlive them. The known texts and their
// packed numbers stay.
void KnownLines::ForgetFilterResults() {
  for (Source& source : sources) {
    source.values.Clear();
    for (Source::Numbers& numbers : source.numbers) numbers.values = unknown;
  }
  filters.known.Clear();
  filters.results.clear();
}

void KnownLines::ForgetFull(std::vector<bool>& forgottenTexts) {
  // The current numbers may point into what is cleared below.
  canLearn = false;
  ForgetFullSources(forgottenTexts);
  const auto isForgotten = [&](size_t text) { return forgottenTexts[text]; };
  if (filters.known.IsFull() || std::ranges::any_of(sources, [](const Source& s) { return s.values.IsFull(); }) ||
      std::ranges::any_of(filters.texts, isForgotten)) {
    ForgetFilterResults();
    for (size_t text : filters.texts) forgottenTexts[text] = true;
  }
  if (times && (times->known.IsFull() || (times->text != none && isForgotten(times->text)))) {
    times->known.Clear();
    times->hours.clear();
    // Otherwise FindHour could return its last number, an index into the emptied hours.
    times->hour = unknown;
    if (times->text != none) forgottenTexts[times->text] = true;
  }
}
