/*
 * Times a debug line that is not written, the parsing of log dates and times whose formats are
 * given by number, and a round trip between date text and epoch seconds. DoNotOptimize keeps the
 * compiler from dropping calls whose results nobody uses.
 */
#include <benchmark/benchmark.h>

#include "context.h"
#include "foundation/dates.h"
#include "foundation/debug_output.h"
#include "foundation/log_dates.h"

namespace {

void DebugLineOff(benchmark::State& state) {
  BenchContext test;
  for (auto _ : state) DebugLine(test.ctx, 'q', "never written");
}
BENCHMARK(DebugLineOff);

void LogDateAndTime(benchmark::State& state, const char* text, int dateFormat, int timeFormat) {
  for (auto _ : state) {
    benchmark::DoNotOptimize(ParseLogDate(text, dateFormat, {2024}));
    benchmark::DoNotOptimize(ParseLogTime(text, timeFormat));
  }
}
BENCHMARK_CAPTURE(LogDateAndTime, common, "10/Oct/2000:13:55:36 -0700", 1, 1);
// Dates and times have separate format numbers, so one text can need two different ones, here 3
// for its date and 4 for its time.
BENCHMARK_CAPTURE(LogDateAndTime, iso, "2000-10-10 13:55:36", 3, 4);
BENCHMARK_CAPTURE(LogDateAndTime, automatic, "2000-10-10 13:55:36", autoDateFormat, autoTimeFormat);
BENCHMARK_CAPTURE(LogDateAndTime, epoch, "971186136", 37, 16);

void DateTimeToEpochAndBack(benchmark::State& state) {
  for (auto _ : state) benchmark::DoNotOptimize(FormatLogDateTime(ParseDateTimeToEpoch("10/Oct/2000 13:55:36")));
}
BENCHMARK(DateTimeToEpochAndBack);

}  // namespace
