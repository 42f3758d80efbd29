/*
 * Times the tree of config nodes: reading and writing it as text, finding nodes by path, and
 * making and deleting small ones. The text benchmarks share the generated text of MakeText and
 * report bytes per second. The others build their nodes before the loop or, where making them is
 * the point, make and delete them within one pass so that memory does not grow.
 */
#include <benchmark/benchmark.h>

#include "config/cfg_reader.h"
#include "config/cfg_writer.h"
#include "config/config_node.h"
#include "config/node_access.h"
#include "context.h"

namespace {

// A profile-like text of about 5 MB.
std::string MakeText() {
  std::string text = "site = {\n";
  // The size is checked only between reports, so the text ends a little above 5 MB and its braces
  // stay balanced.
  for (int report = 0; text.size() < 5'000'000; ++report) {
    std::string name = "report_" + std::to_string(report);
    text += "  " + name + " = {\n    label = \"$lang_stats.menu." + name + "\"\n    columns = {\n";
    for (int column = 0; column < 10; ++column)
      text += "      column_" + std::to_string(column) +
              " = {\n        visible = \"true\"\n        field_name = \"page_views\"\n        sort_direction = "
              "\"descending\"\n        graph_type = \"pie\"\n      }\n";
    text += "    }\n  }\n";
  }
  return text + "}\n";
}

void ReadCfg(benchmark::State& run) {
  BenchContext c;
  std::string text = MakeText();
  for (auto _ : run) {
    // A new node for each pass keeps the parser from meeting the subnodes of the pass before. The
    // context stays the same, unlike in ReadCfgFirstTime.
    OwnedNode node(NewNode(c.ctx, nullptr, "site"));
    ParseConfigText(node.get(), text, "bench");
  }
  run.SetBytesProcessed(run.iterations() * text.size());
}
BENCHMARK(ReadCfg)->Unit(benchmark::kMillisecond);

void ReadCfgFirstTime(benchmark::State& run) {
  std::string text = MakeText();
  for (auto _ : run) {
    run.PauseTiming();
    // A new context for each pass means that nothing kept in it by an earlier parse can help this
    // one. Making and destroying it happens while the clock is paused, and the node must not be
    // used after the reset.
    auto c = std::make_unique<BenchContext>();
    ConfigNode* node = NewNode(c->ctx, nullptr, "site");
    run.ResumeTiming();
    ParseConfigText(node, text, "bench");
    run.PauseTiming();
    c.reset();
    run.ResumeTiming();
  }
  run.SetBytesProcessed(run.iterations() * text.size());
}
BENCHMARK(ReadCfgFirstTime)->Unit(benchmark::kMillisecond);

void WriteCfg(benchmark::State& run) {
  BenchContext c;
  std::string text = MakeText();
  OwnedNode node(NewNode(c.ctx, nullptr, "site"));
  ParseConfigText(node.get(), text, "bench");
  for (auto _ : run) benchmark::DoNotOptimize(ToConfigText(node.get()));
  // The rate counts the bytes of the text that was read, not those of the text that is written.
  run.SetBytesProcessed(run.iterations() * text.size());
}
BENCHMARK(WriteCfg)->Unit(benchmark::kMillisecond);

void GetOptionByPath(benchmark::State& run) {
  BenchContext c;
  // Three groups of 20 options give the lookup siblings to pass on both levels of the path.
  for (const char* group : {"server", "database", "log"}) {
    for (int i = 0; i < 20; ++i)
      SetNodeInt(c.state.preferences, group + std::string(".option_number_") + std::to_string(i), i);
  }
  for (auto _ : run) benchmark::DoNotOptimize(GetNodeInt(c.state.preferences, "database.option_number_7"));
}
BENCHMARK(GetOptionByPath);

void FindAmongSiblings(benchmark::State& run) {
  BenchContext c;
  std::vector<std::string> names;
  for (int i = 0; i < run.range(0); ++i) {
    names.push_back("item" + std::to_string(i));
    AddSubnode(c.state.volatileNode, names.back());
  }
  size_t i = 0;
  for (auto _ : run) {
    benchmark::DoNotOptimize(c.state.volatileNode->GetSubnodeByPath(names[i]));
    // Steps of 7 spread the lookups over the list. With 10 names the order is 0, 7, 4, 1, 8, 5, 2,
    // 9, 6, 3. Both sizes below share no factor with 7, so each name gets its turn; a multiple of
    // 7 would leave most names out. The size must not be 0, because of the remainder.
    i = (i + 7) % names.size();
  }
}
BENCHMARK(FindAmongSiblings)->Arg(10)->Arg(10'000);

void MakeAndDropNumber(benchmark::State& run) {
  BenchContext c;
  for (auto _ : run) {
    ConfigNode* node = NewIntNode(c.ctx, 12345);
    benchmark::DoNotOptimize(node->GetIntValue());
    DeleteNode(node);
  }
}
BENCHMARK(MakeAndDropNumber);

void MakeAndDropText(benchmark::State& run) {
  BenchContext c;
  for (auto _ : run) {
    ConfigNode* node = NewStringNode(c.ctx, "GET /index.html");
    benchmark::DoNotOptimize(node->GetStringValue());
    DeleteNode(node);
  }
}
BENCHMARK(MakeAndDropText);

// A small parse tree: the shape that scripts make most.
void MakeAndDropTree(benchmark::State& run) {
  BenchContext c;
  for (auto _ : run) {
    ConfigNode* node = NewNode(c.ctx, nullptr, "call");
    AddSubnode(node, "type", "set");
    AddSubnode(node, "variable_name", "x");
    AddSubnode(node, "set_value", "5");
    DeleteNode(node);
  }
}
BENCHMARK(MakeAndDropTree);

}  // namespace
