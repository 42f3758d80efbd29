/*
 * Times small helpers: a debug line of a kind that is switched off, the parsing of log dates and
 * times in four formats, and the way from date text to epoch seconds and back. What stands before
 * a state loop is set-up and stays out of the measured time.
 */
#include <benchmark/benchmark.h>

#include "base/dates.h"
#include "base/debug_output.h"
#include "base/log_dates.h"
#include "context.h"

namespace {

void DebugLineOff(benchmark::State& state) {
  BenchContext test;
  for (auto _ : state) DebugLine(Debug::Statements, "never written");
}
BENCHMARK(DebugLineOff);

void LogDateAndTime(benchmark::State& state, const char* text, const char* dateFormat, const char* timeFormat) {
  BenchContext test;
  // The format names are looked up once, so the loop measures only the parsing. Both parsers get
  // the whole text, whichever part they need.
  const DateLayout* dateLayout = ParseDateFormatName(dateFormat);
  const TimeLayout* timeLayout = ParseTimeFormatName(timeFormat);
  for (auto _ : state) {
    benchmark::DoNotOptimize(ParseLogDate(text, dateLayout, {2024}));
    benchmark::DoNotOptimize(ParseLogTime(text, timeLayout));
  }
}
BENCHMARK_CAPTURE(LogDateAndTime, common, "10/Oct/2000:13:55:36 -0700", "dd/mmm/yyyy:hh:mm:ss", "dd/mmm/yyyy:hh:mm:ss");
BENCHMARK_CAPTURE(LogDateAndTime, iso, "2000-10-10 13:55:36", "yyyy/mm/dd hh:mm:ss", "yyyy/mm/dd hh:mm:ss");
BENCHMARK_CAPTURE(LogDateAndTime, automatic, "2000-10-10 13:55:36", "auto", "auto");
// 971186136 is 2000-10-10 13:55:36 in UTC, the same clock reading as in the other captures.
BENCHMARK_CAPTURE(LogDateAndTime, epoch, "971186136", "seconds_since_jan1_1970", "seconds_since_jan1_1970");

void DateTimeToEpochAndBack(benchmark::State& state) {
  for (auto _ : state) benchmark::DoNotOptimize(FormatLogDateTime(ParseDateTimeToEpoch("10/Oct/2000 13:55:36")));
}
BENCHMARK(DateTimeToEpochAndBack);

}  // namespace
