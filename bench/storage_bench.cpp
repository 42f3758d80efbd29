#include <benchmark/benchmark.h>

#include <algorithm>
#include <filesystem>
#include <random>

#include "foundation/run_context.h"
#include "storage/item_nums.h"

namespace {

// Nothing in storage/ looks into the process state, unless directories are missing.
char noTree[64];
struct Context : RunContext {
  Context() : RunContext(reinterpret_cast<ProcessState&>(noTree)) {}
};

// The first texts in a random order, which is also their order in memory: those of a log line are at hand.
std::vector<std::string> Shuffled(std::vector<std::string> texts, size_t count) {
  texts.resize(count);
  std::shuffle(texts.begin(), texts.end(), std::mt19937(1));
  return std::vector<std::string>(texts);
}

// Texts as logs have them: URLs that differ in a few places, half of them with runs of zeros.
std::vector<std::string> MakeTexts(size_t count) {
  std::vector<std::string> texts;
  for (size_t i = 0; i < count; i++)
    texts.push_back(i % 2 ? "/catalogue/item" + std::to_string(i) + ".html"
                          : "/img/" + std::to_string(i) + "/00000000.gif");
  return Shuffled(texts, count);
}
const std::vector<std::string>& Texts() {
  static const std::vector<std::string> texts = MakeTexts(1'000'000);
  return texts;
}

const char* directory = "/tmp/korvane-bench-items/";

void AddItems(Context& ctx, ItemNums& items) {
  for (const std::string& text : Texts()) items.GetNumFromItem(ctx, text, true);
}

void ItemNumsNewTexts(benchmark::State& state) {
  Context ctx;
  Texts();
  for (auto _ : state) {
    std::filesystem::remove_all(directory);
    std::filesystem::create_directory(directory);
    ItemNums items(ctx, directory, {.caseSensitive = false}, false);
    AddItems(ctx, items);
    items.Save(ctx);
  }
  state.SetItemsProcessed(state.iterations() * Texts().size());
}
BENCHMARK(ItemNumsNewTexts)->Unit(benchmark::kMillisecond);

// All texts in another random order, or the same few thousand again and again.
void ItemNumsStoredTexts(benchmark::State& state) {
  Context ctx;
  ItemNums items(ctx, "", {.caseSensitive = false}, false);
  AddItems(ctx, items);
  std::vector<std::string> texts = Shuffled(Texts(), state.range(0));
  size_t i = 0;
  for (auto _ : state) {
    benchmark::DoNotOptimize(items.GetNumFromItem(ctx, texts[i], false));
    if (++i == texts.size()) i = 0;
  }
  state.SetItemsProcessed(state.iterations());
}
BENCHMARK(ItemNumsStoredTexts)->Arg(1'000'000)->Arg(5'000);

}  // namespace
