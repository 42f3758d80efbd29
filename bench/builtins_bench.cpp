/*
 * Times built-in functions of the script language by running short scripts over values in the
 * volatile node. The benchmarks differ only in their two scripts: RunScript runs the first once to
 * lay out the data and the second in the timed loop.
 */
#include <benchmark/benchmark.h>

#include "config/config_node.h"
#include "context.h"
#include "script/interp/evaluate.h"

namespace {

// A script that is parsed once and runs with every pass.
void RunScript(benchmark::State& run, const std::string& before, const std::string& script) {
  BenchContext test;
  GetCompiledCode(test.ctx, before);
  ConfigNode* code = AddSubnode(test.state.volatileNode, "code", script);
  for (auto _ : run) benchmark::DoNotOptimize(GetCompiledCode(code).Text(test.ctx).size());
}

void SortByText(benchmark::State& run) {
  // Since 7919 and 10007 are primes, the 10,000 page numbers are distinct and scattered: i = 1
  // gives 7919, i = 2 gives 5831. Sorting both ways in one pass keeps either call from finding its
  // rows already in the order it asks for.
  RunScript(run,
            "volatile.rows = ''; int i; for (i = 0; i < 10000; i++) set_subnode_value('volatile.rows', i . '.page', "
            "'/Page' . i * 7919 % 10007)",
            "sort('volatile.rows', 'field:page,alphabetical,ascending');"
            "sort('volatile.rows', 'field:page,alphabetical,descending')");
}
BENCHMARK(SortByText)->Unit(benchmark::kMillisecond);

void FilterExpressions(benchmark::State& run) {
  // The line meets both conditions, so the costly branch runs. The second group of the expression
  // catches 5120, and $2 / 1024 is then 5.
  RunScript(
      run, "volatile.line = '10.0.0.1 - - \"GET /images/logo.png HTTP/1.1\" 200 5120'",
      "if (contains(volatile.line, '.png') and matches_regular_expression(volatile.line, '^([^ ]*) .* ([0-9]+)$')) then"
      "  lowercase(substr(volatile.line, index(volatile.line, 'GET'), 10)) . ($2 / 1024)");
}
BENCHMARK(FilterExpressions);

void HtmlOfOneValue(benchmark::State& run) {
  RunScript(run, "volatile.text = '/search?q=log+files&page=2'", "html(volatile.text)");
}
BENCHMARK(HtmlOfOneValue);

}  // namespace
