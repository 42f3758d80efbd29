/*
 * Times the script interpreter: loops, subroutine calls, templates, messages with parameters, a
 * log filter and the parser alone. Each benchmark has a context of its own and puts the nodes and
 * subroutines it needs there before the loop. Scripts are passed as text or as a node that holds
 * them, and the measured calls differ accordingly.
 */
#include <benchmark/benchmark.h>

#include "config/config_node.h"
#include "config/node_access.h"
#include "context.h"
#include "script/interp/evaluate.h"

namespace {

void MillionAdditions(benchmark::State& bench) {
  BenchContext test;
  // The script sets both variables itself, so a pass does not depend on what the one before left
  // in them.
  for (auto _ : bench) GetCompiledCode(test.ctx, "int i = 0; int sum = 0; while (i < 1000000) (sum = sum + i; i++)");
}
BENCHMARK(MillionAdditions)->Unit(benchmark::kMillisecond);

// A report table of 1,000 rows with ten cells each, from the values in the node tree to the page.
void TableTemplate(benchmark::State& bench) {
  BenchContext test;
  for (int row = 0; row < 1000; ++row) {
    for (int cell = 0; cell < 10; ++cell) {
      // A path such as "rows.12.3" makes a node for row 12 with a subnode for cell 3, which is the
      // shape that the two nested loops of the template walk through.
      std::string path = "rows." + std::to_string(row) + "." + std::to_string(cell);
      SetNodeString(test.state.volatileNode, path, "value " + std::to_string(row * cell));
    }
  }
  // The kind Template matters: the text is HTML with a script between "{=" and "=}", which has to
  // be evaluated to show the rows.
  SetNodeString(test.state.templates, "table",
                "<table>{= node row; node cell; foreach row 'volatile.rows' ("
                "  '<tr class=\"' . (if node_name(row) % 2 == 0 then 'even' else 'odd') . '\">';"
                "  foreach cell row ('<td>' . replace_all(@cell, '<', '&lt;') . '</td>');"
                "  '</tr>\n') =}</table>",
                TextKind::Template);
  ConfigNode* page = test.state.templates->GetSubnodeByPath("table");
  for (auto _ : bench) benchmark::DoNotOptimize(GetShownText(page));
}
BENCHMARK(TableTemplate)->Unit(benchmark::kMillisecond);

void MessageWithTwoParameters(benchmark::State& bench) {
  BenchContext test;
  SetNodeString(test.state.root, "lang_messages.ERROR_X", "Can't copy '$param1' to '$param2': no room",
                TextKind::Template);
  for (auto _ : bench) {
    // Setting the parameters belongs to the measured work, as a message is expanded with values of
    // its own. The text of ERROR_X holds further variables, so the expansion has to go on inside
    // the text it has put in.
    SetMessageParameter(test.ctx, "param1", "/var/log/a.log");
    SetMessageParameter(test.ctx, "param2", "/tmp/b");
    benchmark::DoNotOptimize(ExpandText(test.ctx, "$lang_messages.ERROR_X"));
  }
}
BENCHMARK(MessageWithTwoParameters);

// What a log filter costs for each line, the log fields apart.
void PreparedExpression(benchmark::State& bench) {
  BenchContext test;
  SetNodeString(test.state.volatileNode, "page", "/images/logo-of-the-site.png");
  // The page begins with "/images/" but ends with ".png", so the first test succeeds, the second
  // has to run too, and the line is not rejected.
  SetNodeString(test.state.volatileNode, "filter",
                "if (starts_with(volatile.page, '/images/') and ends_with(volatile.page, '.gif')) then 'reject'");
  ConfigNode* filter = test.state.volatileNode->GetSubnodeByPath("filter");
  for (auto _ : bench) benchmark::DoNotOptimize(GetCompiledCode(filter));
}
BENCHMARK(PreparedExpression);

void SubroutineCalls(benchmark::State& bench) {
  BenchContext test;
  // The subroutine is defined once in the context, and the timed calls find it there.
  GetCompiledCode(test.ctx, "subroutine(fib(int n), (if n < 2 then n else fib(n - 1) + fib(n - 2)))");
  // A call for n makes one call plus those for n - 1 and n - 2, while n below 2 makes just one.
  // This adds up to twice the 21st Fibonacci number, 10,946, less one.
  for (auto _ : bench) GetCompiledCode(test.ctx, "fib(20)");  // 21,891 calls
}
BENCHMARK(SubroutineCalls)->Unit(benchmark::kMillisecond);

void ParseStatements(benchmark::State& bench) {
  BenchContext test;
  std::string text;
  for (int i = 0; i < 1000; ++i) {
    text +=
        "# A comment.\nif (volatile.a" + std::to_string(i) +
        " > 5 and starts_with(volatile.b, 'text')) then (\n  volatile.c = replace_all(volatile.d, 'x', \"y\");\n);\n";
  }
  // The statements are parsed and not run, so the variables in them need not exist.
  for (auto _ : bench) benchmark::DoNotOptimize(ParseInfixStatements(test.ctx, text));
  bench.SetBytesProcessed(bench.iterations() * text.size());
}
BENCHMARK(ParseStatements)->Unit(benchmark::kMillisecond);

}  // namespace
