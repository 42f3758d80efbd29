/*
 * Scans the first rowCount rows of a table with several threads, either to add up totals or to
 * find the rows that meet a condition. ReadBlocks deals out stretches of rows through a shared
 * counter, and each thread fills a reader of its own, so the readers need no lock. When ReadBlocks
 * has returned, AddUpRows and FindRows merge what the readers hold.
 */
#include "database/queries/table_scan.h"

#include <algorithm>
#include <atomic>

#include "foundation/system_facts.h"
#include "foundation/threads.h"
#include "tables/local_file_table.h"

namespace {

constexpr rownum_t rowsAtOnce = 64 * RowBlock::mostRows;  // for which a thread goes to get work

// Shows all rows to the readers, each of which has a thread. Each gets the rows in their order, but not all of them.
template <class Reader>
void ReadBlocks(RunContext& ctx, LocalFileTable& table, rownum_t rowCount, std::vector<Reader>& readers) {
  const char* rows = table.GetRows(ctx);
  const size_t rowSize = table.GetRowSize();
  std::atomic<rownum_t> nextRow = 0;
  RunSideBySide(ctx, readers.size(), [&](size_t thread) {
    // fetch_add gives a thread a stretch that no other thread gets. The counter runs past rowCount
    // in the end, which stops the loops, so rownum_t needs room beyond the row count.
    for (rownum_t first; (first = nextRow.fetch_add(rowsAtOnce)) < rowCount;) {
      rownum_t end = std::min(first + rowsAtOnce, rowCount);
      for (rownum_t row = first; row < end; row += RowBlock::mostRows) {
        readers[thread].Read({rows + row * rowSize, rowSize, std::min<size_t>(RowBlock::mostRows, end - row), row});
      }
    }
  });
}

size_t CountThreads(rownum_t rowCount) {
  // One thread for each full stretch: the rows of 130 blocks make 130 / 64 = 2 threads, and less
  // than one stretch still makes 1. clamp needs a processor count of at least 1.
  return std::clamp<size_t>(rowCount / rowsAtOnce, 1, GetProcessorCount());
}

void ChooseRows(const RowBlock& block, const RowCondition* condition, ChosenRows& chosen) {
  chosen.ChooseAll(block.count);
  if (condition) condition->Filter(block, chosen);
}

class Adder {
 public:
  explicit Adder(const std::vector<FilteredTotals>& parts) : parts(parts) {
    for (const FilteredTotals& part : parts) {
      // The workers of all parts lie in one list, in the order of the parts and of the totals in
      // each. Read and AddUpRows count through them in this order.
      for (Totals* totals : part.totals) workers.push_back(std::make_unique<Totals::Worker>(*totals));
    }
  }

  void Read(const RowBlock& block) {
    auto worker = workers.begin();
    for (const FilteredTotals& part : parts) {
      ChosenRows chosen;
      ChooseRows(block, part.condition, chosen);
      // The worker moves on even when no row was chosen, or the next part would add to the wrong
      // totals.
      for (size_t i = 0; i < part.totals.size(); i++, ++worker) {
        if (chosen.count > 0) (*worker)->Add(block, chosen);
      }
    }
  }

  const std::vector<FilteredTotals>& parts;
  std::vector<std::unique_ptr<Totals::Worker>> workers;  // one for each of the totals
};

struct Finder {
  void Read(const RowBlock& block) {
    ChosenRows chosen;
    ChooseRows(block, condition, chosen);
    for (size_t i = 0; i < chosen.count; i++) found.push_back(block.first + chosen.places[i]);
  }

  const RowCondition* condition;
  std::vector<rownum_t> found;
};

}  // namespace

void AddUpRows(RunContext& ctx, LocalFileTable& table, rownum_t rowCount, const std::vector<FilteredTotals>& parts) {
  std::vector<Adder> adders;
  for (size_t i = 0; i < CountThreads(rowCount); i++) adders.emplace_back(parts);
  ReadBlocks(ctx, table, rowCount, adders);

  size_t number = 0;
  for (const FilteredTotals& part : parts) {
    for (Totals* totals : part.totals) {
      std::vector<std::unique_ptr<Totals::Worker>> workers;
      // number runs on across the parts, so it picks the worker for these totals out of each
      // adder.
      for (Adder& adder : adders) workers.push_back(std::move(adder.workers[number]));
      totals->Finish(ctx, std::move(workers));
      number++;
    }
  }
}

std::vector<rownum_t> FindRows(RunContext& ctx, LocalFileTable& table, rownum_t rowCount,
                               const RowCondition* condition) {
  std::vector<Finder> finders(CountThreads(rowCount), Finder{condition});
  ReadBlocks(ctx, table, rowCount, finders);
  std::vector<rownum_t> found;
  for (Finder& finder : finders) found.insert(found.end(), finder.found.begin(), finder.found.end());
  // Each thread finds its rows in rising order, but the stretches of different threads interleave.
  std::ranges::sort(found);
  return found;
}
