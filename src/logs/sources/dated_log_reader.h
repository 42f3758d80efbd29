#pragma once

#include <vector>

#include "logs/sources/log_data_reader.h"
#include "logs/sources/new_years.h"

// Reads the files of a log source, and knows of when their text is: dates may lack their year. A file that goes on for
// longer than a year is read twice, first to find where years begin.
class DatedLogReader {
 public:
  explicit DatedLogReader(LogSource& source) : data(source), source(source) {}

  // These are as those of LogDataReader. No text goes on over the end of a year.
  bool NextFile();
  size_t Read(char* buffer, size_t size);
  // When the text that was read last was written at the latest, in seconds since 1970, within a quarter of an hour.
  int64_t GetLatestTime() const;

  LogDataReader data;  // for all else

 private:
  void FindYears();
  int64_t GetTimeOfWriting() const;

  LogSource& source;
  std::vector<NewYears::Year> years;  // of the file, but for the last one
  int64_t latestTimeByName = 0;       // of the last year, as the name of the file tells; 0 when it tells nothing
};
