#include <benchmark/benchmark.h>

#include <algorithm>
#include <cmath>
#include <filesystem>
#include <random>

#include "config/installation.h"
#include "context.h"
#include "engine/items/integer_lists.h"
#include "engine/items/item_nums.h"
#include "engine/items/multi_integer_hash_map.h"

namespace {

// So quick that it does not count.
struct QuickRandom {
  uint64_t state = 1;

  int32_t Below(uint64_t end) {
    state = state * 6364136223846793005 + 1442695040888963407;
    return static_cast<int32_t>((state >> 32) * end >> 32);
  }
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

// A directory that does not exist yet. It ends with the scratch installation.
sstring NewDirectory() {
  sstring directory = GetLogAnalysisInfoDirectory() + "items/";
  std::filesystem::remove_all(directory.c_str());
  return directory;
}

void AddItems(ItemNums& items) {
  for (const std::string& text : Texts()) items.GetNumFromItem(text, true);
}

void ItemNumsNewTexts(benchmark::State& state) {
  BenchContext context;
  Texts();
  for (auto _ : state) {
    ItemNums items(NewDirectory(), {.caseSensitive = false}, false);
    AddItems(items);
    items.Save();
  }
  state.SetItemsProcessed(state.iterations() * Texts().size());
}
BENCHMARK(ItemNumsNewTexts)->Unit(benchmark::kMillisecond);

// All texts in another random order, or the same few thousand again and again.
void ItemNumsStoredTexts(benchmark::State& state) {
  BenchContext context;
  ItemNums items(NewDirectory(), {.caseSensitive = false}, false);
  AddItems(items);
  std::vector<std::string> texts = Shuffled(Texts(), state.range(0));
  size_t i = 0;
  for (auto _ : state) {
    benchmark::DoNotOptimize(items.GetNumFromItem(texts[i], false));
    if (++i == texts.size()) i = 0;
  }
  state.SetItemsProcessed(state.iterations());
}
BENCHMARK(ItemNumsStoredTexts)->Arg(1'000'000)->Arg(5'000);

// What a page does with a large table: it looks up ten texts and shows a thousand others.
void ItemNumsOpenAndLookUp(benchmark::State& state) {
  BenchContext context;
  sstring directory = NewDirectory();
  {
    ItemNums items(directory, {.caseSensitive = false}, false);
    AddItems(items);
    items.Save();
  }
  std::vector<std::string> texts(Texts().begin(), Texts().begin() + 10);
  for (auto _ : state) {
    ItemNums items(directory, {.caseSensitive = false}, true);
    for (const std::string& text : texts) benchmark::DoNotOptimize(items.GetNumFromItem(text, false));
    for (uint32_t n = 1; n <= 1000; n++) benchmark::DoNotOptimize(items.GetItemFromNum(n * 997));
  }
}
BENCHMARK(ItemNumsOpenAndLookUp)->Unit(benchmark::kMicrosecond);

// Texts as often as logs have them: the n-th most frequent one n times as seldom as the first.
void ItemNumsStoredTextsOfALog(benchmark::State& state) {
  BenchContext context;
  ItemNums items("", {.caseSensitive = false}, false);
  AddItems(items);
  std::vector<std::string> texts;
  std::mt19937 random(1);
  std::uniform_real_distribution<double> exponent(0, std::log(Texts().size()));
  for (int i = 0; i < 1'000'000; i++) texts.push_back(Texts()[static_cast<size_t>(std::exp(exponent(random))) - 1]);
  size_t i = 0;
  for (auto _ : state) {
    benchmark::DoNotOptimize(items.GetNumFromItem(texts[i], false));
    if (++i == texts.size()) i = 0;
  }
  state.SetItemsProcessed(state.iterations());
}
BENCHMARK(ItemNumsStoredTextsOfALog);

// The index of a table with a hundred million rows: row numbers ascend, over this many lists.
void IntegerListsIndex(benchmark::State& state) {
  BenchContext context;
  constexpr int32_t rows = 100'000'000;
  for (auto _ : state) {
    IntegerLists lists(NewDirectory());
    QuickRandom random;
    for (int32_t row = 1; row <= rows; row++) {
      lists.Append(random.Below(state.range(0)), row);
    }
    lists.Save();
  }
  state.SetItemsProcessed(state.iterations() * rows);
}
BENCHMARK(IntegerListsIndex)->Arg(1)->Arg(10)->Arg(1000)->Arg(1'000'000)->Unit(benchmark::kMillisecond)->Iterations(1);

void IntegerListsRead(benchmark::State& state) {
  BenchContext context;
  IntegerLists lists;
  for (int32_t value = 0; value < 10'000'000; value++) lists.Append(1, value * 3);
  for (auto _ : state) {
    IntegerLists::Cursor cursor;
    int64_t sum = 0;
    for (int32_t v = lists.GetFirst(1, cursor); v != IntegerLists::endOfList; v = lists.GetNext(cursor)) sum += v;
    benchmark::DoNotOptimize(sum);
  }
  state.SetItemsProcessed(state.iterations() * 10'000'000);
}
BENCHMARK(IntegerListsRead)->Unit(benchmark::kMillisecond);

// Distinct visitors: a set of a million that come again and again in any order.
void IntegerListsUnordered(benchmark::State& state) {
  BenchContext context;
  for (auto _ : state) {
    IntegerLists lists;
    QuickRandom random;
    for (int32_t i = 0; i < 10'000'000; i++) {
      lists.Append(1, random.Below(1'000'000));
    }
    benchmark::DoNotOptimize(lists.CountValues(1));
  }
  state.SetItemsProcessed(state.iterations() * 10'000'000);
}
BENCHMARK(IntegerListsUnordered)->Unit(benchmark::kMillisecond);

void MultiIntegerHashMapGroups(benchmark::State& state) {
  for (auto _ : state) {
    MultiIntegerHashMap map(3);
    QuickRandom random;
    for (int i = 0; i < 1'000'000; i++) {
      int32_t key[3] = {i % 24, random.Below(16'384), 7};
      map.GetValue(key)++;
    }
  }
  state.SetItemsProcessed(state.iterations() * 1'000'000);
}
BENCHMARK(MultiIntegerHashMapGroups)->Unit(benchmark::kMillisecond);

}  // namespace
