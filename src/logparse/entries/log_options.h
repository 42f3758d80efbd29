#pragma once

#include <cstdint>

#include "foundation/log_dates.h"
#include "foundation/sstring.h"

class RunContext;

// The options that log processing asks for with every line: read from the profile once, and again
// after the profile changed. A reference lives as long as the context; its values may change when
// the profile does.

struct LogFormatOptions {
  sstring parsingRegularExpression;
  sstring fieldSeparator;
  sstring ignoreNewlinesAfterLogLineRegexp;
  bool parseOnlyWithFilters;
  bool treatBracketsAsQuotes;
  bool treatApostrophesAsQuotes;
  bool commonLogFormat;
  bool ignoreQuotes;
  bool ignoreFormatLines;
  bool allowSpacesInListedFieldValues;
  bool allowNewlinesInsideQuotes;
  int32_t collectedEntryLifespan;
  bool discardExpiredEntries;
  int dateFormat;  // codes of ParseDateFormatName and ParseTimeFormatName
  int timeFormat;
};

struct LogProcessingOptions {
  MissingYear defaultLogDateYear;
  int32_t dateOffset;  // hours
  bool lookUpLocationWithGeoip;
  int64_t readBlockSize;
  int64_t threadDataBlockSize;
};

struct NetworkOptions {
  bool lookUpIpNumbers;
  bool lookUpIpNumbersBeforeFiltering;
};

struct LogProcessingOutputOptions {
  sstring fieldDelimiter;
  sstring outputDateTimeFormat;
};

struct DatabaseTuningOptions {
  int32_t hashTableSurplusFactor;
  bool buildXrefTablesDuringLogProcessing;
  bool buildIndicesDuringLogProcessing;
};

const LogFormatOptions& GetLogFormatOptions(RunContext& ctx);
const LogProcessingOptions& GetLogProcessingOptions(RunContext& ctx);
const NetworkOptions& GetNetworkOptions(RunContext& ctx);
const LogProcessingOutputOptions& GetLogProcessingOutputOptions(RunContext& ctx);
const DatabaseTuningOptions& GetDatabaseTuningOptions(RunContext& ctx);

// Reads the options of the current profile now, so that a wrong one is reported before any log data is read.
void LoadLogProcessingOptions(RunContext& ctx);
