/*
 * Tells by digests of lines whether a text was read before. One class gathers the timed lines of a
 * beginning and looks them up afterwards; the other looks up each line as it comes and keeps only
 * counts and small sets. Both take the text piece by piece and return how many bytes at its end
 * are an unfinished line, which has to be shown again with the next piece.
 */
#include "logs/sources/log_comparison.h"

#include <algorithm>
#include <ranges>

#include "logs/sources/file_text.h"

constexpr size_t fewestSeconds = 3, fewHours = 2;
constexpr uint64_t linesOfHourForText = 10;  // one text more for so many lines

size_t FirstLines::Add(std::string_view text) {
  constexpr size_t longestBeginning = 8 << 20;
  const size_t rest = ForEachLine(text, [&](std::string_view line, size_t) {
    // Read has to come first, as GetTime tells the time of the line read last.
    const std::optional<uint64_t> digest = lines.size() < mostLines ? digests.Read(line) : std::nullopt;
    if (!digest || !digests.GetTime()) return;
    lines.push_back(*digest);
    seconds.push_back(digests.GetTime().GetSecond());
  });
  length += text.size() - rest;
  // The limit on length ends the search in logs where hardly any line has a time.
  return lines.size() >= mostLines || length >= longestBeginning ? FileText::isEnough : rest;
}

bool FirstLines::BeginWith(const DigestCounts& read) const {
  return std::ranges::any_of(lines | std::views::take(fewest), [&](uint64_t line) { return read.Has(line); });
}

bool FirstLines::HaveAnyOf(const DigestCounts& read) const {
  return std::ranges::any_of(lines, [&](uint64_t line) { return read.Has(line); });
}

bool FirstLines::AreAmong(const DigestCounts& read) const {
  constexpr size_t fewestOfSecond = 5, longestRotation = 5;  // seconds in which two logs may have the same lines
  size_t numKnown = 0;
  std::unordered_set<uint64_t> known, secondsOfKnown;
  for (size_t i = 0; i < lines.size(); i++) {
    if (!read.Has(lines[i])) continue;
    numKnown++;
    known.insert(lines[i]);
    secondsOfKnown.insert(seconds[i]);
  }
  // Two different known lines are enough if their seconds differ; within a single second it takes
  // five.
  if (known.size() < (secondsOfKnown.size() > 1 ? 2 : fewestOfSecond)) return false;
  return numKnown * 2 > lines.size() || BeginWith(read) || secondsOfKnown.size() > longestRotation;
}

size_t LogComparison::Add(std::string_view text) {
  const size_t rest = ForEachLine(text, [&](std::string_view line, size_t end) { AddLine(line, length + end); });
  length += text.size() - rest;
  lastLine = text.substr(text.size() - rest);
  return rest;
}

void LogComparison::AddLine(std::string_view line, uint64_t end) {
  const std::optional<uint64_t> digest = digests.Read(line);
  const LineTime& time = digests.GetTime();
  const bool isKnown = digest && known.Has(*digest);
  constexpr size_t enoughRows = 100'000;
  if (digest && rows.size() < enoughRows) hasEqualRows |= !rows.insert(*digest).second;
  // In a log without dates some lines may have one in their text.
  const bool isNewWithoutDate = !time && !time.clock.empty() && !isKnown;
  const bool isNew = !isKnown && (time || isNewWithoutDate);
  // Only the first new line behind a known one sets the place.
  if (numKnown > 0 && isNew && numBehind++ == 0) startOfNew = end - line.size() - 1;
  if (!time || !isKnown) return;
  // New lines count against the log only once a known one follows: known, new, new, known gives 2
  // known of 4.
  numBetween += numBehind + 1;
  numBehind = 0;
  numKnown++;
  if (seconds.size() < fewestSeconds) seconds.insert(time.GetSecond());
  if (hours.size() <= fewHours) hours.insert(time.GetHour());
  constexpr size_t enoughTexts = 1000;
  // The limit stays above what IsMadeOfKnownLines can ask for, 3 + numKnown / 10 at most.
  if (texts.size() < enoughTexts + numKnown / linesOfHourForText) texts.insert(time.HashTextAround(line));
}

bool LogComparison::IsMadeOfKnownLines() {
  // The last line may have no line break, so it is counted here, and cleared so that a second call
  // does not count it again.
  if (!lastLine.empty()) AddLine(lastLine, length + lastLine.size());
  lastLine.clear();
  constexpr uint64_t fewestTexts = 3;
  // Some logs have hardly anything but checks.
  const uint64_t moreTexts =
      hours.size() <= fewHours ? numKnown / linesOfHourForText : std::min(numKnown / 100, 9 + numKnown / 1000);
  // With 1000 known lines, 103 different texts are needed if they span at most two hours,
  // otherwise 3 + min(10, 10) = 13.
  return numKnown * 10 >= numBetween * 9 && seconds.size() >= fewestSeconds && texts.size() >= fewestTexts + moreTexts;
}
