/*
 * Times the recognition of browsers, worms and search phrases in the fields of a log line. The two
 * user agent benchmarks belong together: one repeats the same text, the other changes it with each
 * pass, and their difference shows what an already seen text saves.
 */
#include <benchmark/benchmark.h>

#include <string>

#include "context.h"
#include "logs/recognition/search_engines.h"
#include "logs/recognition/spiders.h"
#include "logs/recognition/user_agent.h"

namespace {

const std::string browser =
    "Mozilla/5.0 (Windows NT 10.0; Win64; x64) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/120.0.0.0 Safari/537.36";

void KnownUserAgent(benchmark::State& run) {
  BenchContext test;
  for (auto _ : run) benchmark::DoNotOptimize(&ParseUserAgent(test.ctx, browser));
}
BENCHMARK(KnownUserAgent);

void NewUserAgent(benchmark::State& run) {
  BenchContext test;
  int number = 0;
  // The number makes "Safari/537.360", then "Safari/537.361" and so on, so no pass can use the
  // result of an earlier one.
  for (auto _ : run) benchmark::DoNotOptimize(&ParseUserAgent(test.ctx, browser + std::to_string(number++)));
}
BENCHMARK(NewUserAgent);

void WormInPage(benchmark::State& run) {
  BenchContext test;
  for (auto _ : run) benchmark::DoNotOptimize(DetectWorm(test.ctx, "/products/chairs/4711.html?sort=price&page=2"));
}
BENCHMARK(WormInPage);

void SearchInReferrer(benchmark::State& run) {
  BenchContext test;
  for (auto _ : run) {
    // Extraction and normalization are timed together, since the second works on the phrase that
    // the first finds.
    Search search = ExtractSearchPhrase(test.ctx, "https://www.google.com/search?hl=en&q=garden+chairs&oq=garden");
    benchmark::DoNotOptimize(NormalizeSearchPhrase(search.phrase));
  }
}
BENCHMARK(SearchInReferrer);

}  // namespace
