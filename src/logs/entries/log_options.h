#pragma once

#include <cstdint>
#include <string>

#include "base/log_dates.h"

class Profile;

// What a profile says about reading its logs.

struct LogFormatOptions {
  std::string parsingRegularExpression;
  std::string fieldSeparator;
  std::string ignoreNewlinesAfterLogLineRegexp;
  bool parseOnlyWithFilters;
  bool treatBracketsAsQuotes;
  bool treatApostrophesAsQuotes;
  bool commonLogFormat;
  bool ignoreQuotes;
  bool quotesMayBeText;    // in lines that have a word for each column
  bool isCsv;              // a table, whose first line has the names of the columns
  bool isTable;            // of any kind: each line is a row, and should be an entry
  bool quotesBeginValues;  // as QuotedValues reads them
  bool backslashEscapes;   // in these
  bool ignoreFormatLines;
  bool allowSpacesInListedFieldValues;
  bool allowNewlinesInsideQuotes;
  int32_t collectedEntryLifespan;
  bool discardExpiredEntries;
  const DateLayout* dateFormat;
  const TimeLayout* timeFormat;
};

struct LogProcessingOptions {
  std::string defaultLogDateYear;  // for ReadMissingYear
  int32_t dateOffset;              // hours
  bool lookUpLocationWithGeoip;
  int64_t readBlockSize;
};

struct NetworkOptions {
  bool lookUpIpNumbers;
  bool lookUpIpNumbersBeforeFiltering;
};

struct LogProcessingOutputOptions {
  std::string fieldDelimiter;
  std::string outputDateTimeFormat;
};

// profile.Prepared<LogOptions>(ctx) has them up to date, and raises when one of them is wrong.
struct LogOptions {
  void Load(Profile& profile);

  LogFormatOptions format{};
  LogProcessingOptions processing{};
  NetworkOptions network{};
  LogProcessingOutputOptions output{};
};
