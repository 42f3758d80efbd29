/*
 * Reads log text in pieces that stop where a known year ends, and tells the latest time for each.
 * NextFile estimates when the file ends from its name and its time of writing, and has files that
 * are quick to read searched for the ends of years. Read stops at these places, and GetLatestTime
 * finds the year for the position reached.
 */
#include "logs/sources/dated_log_reader.h"

#include <algorithm>
#include <ctime>

#include "logs/sources/rotated_files.h"

bool DatedLogReader::NextFile() {
  if (!data.NextFile()) return false;
  years.clear();
  latestTimeByName = NewYears().FindLatestTimeByName(FindDateOfPart(source.GetTypeName()), GetTimeOfWriting());
  if (source.mode != ReadMode::Sample && source.IsQuickToRead()) FindYears();
  return true;
}

size_t DatedLogReader::Read(char* buffer, size_t size) {
  data.SkipKnownLines();
  const uint64_t position = data.GetPosition();
  const auto year = std::ranges::find_if(years, [&](const NewYears::Year& one) { return one.end > position; });
  // With a year that ends at 1000 and a position of 900, at most 100 bytes are read.
  return data.Read(buffer, year == years.end() ? size : std::min<uint64_t>(size, year->end - position));
}

int64_t DatedLogReader::GetLatestTime() const {
  for (const NewYears::Year& year : years) {
    // A position right at the end still belongs to that year, as the text before it was read last.
    if (data.GetPosition() <= year.end) return year.latestTime;
  }
  constexpr int64_t step = 900;  // time zones differ by whole steps, so that a day ends with one
  const int64_t written = GetTimeOfWriting();
  return (latestTimeByName > 0 ? std::min(written, latestTimeByName) : written) / step * step;
}

int64_t DatedLogReader::GetTimeOfWriting() const {
  const int64_t written = source.GetLatestTime();
  return written > 0 ? written : time(nullptr);
}

void DatedLogReader::FindYears() {
  NewYears search;
  bool hasDates = false;
  data.LookAhead([&](std::string_view text) {
    hasDates = hasDates || NewYears::BeginsWithShortDate(text);
    return hasDates ? search.Add(text) : FileText::isEnough;
  });
  if (!hasDates) return;
  // What a file has gained since the last run is as new as the file.
  const uint64_t position = data.GetPosition();
  const bool hasGrown = source.mode == ReadMode::New && position > 0;
  const int64_t named = hasGrown ? 0 : FindDateOfPart(source.GetTypeName());
  latestTimeByName = search.FindLatestTimeByName(named, GetTimeOfWriting());
  // The list is still empty here, so GetLatestTime answers for the end of the file.
  years = search.FindEarlierYears(GetLatestTime());
  for (NewYears::Year& year : years) year.end += position;
}
