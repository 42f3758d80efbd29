/*
 * Reads ranges of rows with several threads and gives them, block by block, to readers that either
 * feed totals or collect row numbers. Each thread has its own reader and buffer, so the threads
 * share no more than the counter of pieces and the flag for failure here. The results of the
 * readers are put together after all threads have ended.
 */
#include "engine/tables/table_scan.h"

#include <algorithm>
#include <atomic>

#include "base/errors.h"
#include "base/threads.h"

namespace {

constexpr rownum_t rowsOfPart = 64 * RowBlock::mostRows;  // for which a thread is worth its beginning
constexpr rownum_t rowsOfRead = 4 * RowBlock::mostRows;   // are read from the file

// Shows the rows to readers, each of which has a thread and gets some of them, in their order.
template <class MakeReader>
auto ScanSideBySide(LocalFileTable& table, const RowRanges& ranges, MakeReader makeReader) {
  const std::vector<RowRange> pieces = CutIntoParts(ranges, table.GetNumRows(), rowsOfPart);
  rownum_t numRows = 0;
  for (const RowRange& piece : pieces) numRows += piece.end - piece.first;
  // Three and a half times rowsOfPart give 3 readers, if there are as many threads. Less than two
  // times, or no row at all, gives one, so callers get at least one reader back.
  const size_t numReaders = std::clamp<size_t>(numRows / rowsOfPart, 1, GetThreadCount());
  // All readers are made before the threads begin: the vector must not grow while they hold places
  // in it.
  std::vector<decltype(makeReader())> readers;
  while (readers.size() < numReaders) readers.push_back(makeReader());
  std::atomic<size_t> nextPiece = 0;
  std::atomic<bool> isComplete = true;
  RunSideBySide(readers.size(), [&](size_t thread) {
    std::vector<char> buffer;
    // The atomic step gives each piece to one thread only. A quick thread takes more pieces, so
    // which reader gets which rows differs from run to run.
    for (size_t piece; (piece = nextPiece++) < pieces.size();) {
      for (rownum_t row = pieces[piece].first; row < pieces[piece].end; row += rowsOfRead) {
        const size_t count = std::min<size_t>(rowsOfRead, pieces[piece].end - row);
        const char* rows = table.ReadRows(row, count, buffer);
        if (!rows) {
          // Ends this thread only. The others go on, and the error is raised when all are done,
          // before any caller sees results that lack rows.
          isComplete = false;
          return;
        }
        for (size_t i = 0; i < count; i += RowBlock::mostRows) {
          const size_t countOfBlock = std::min(RowBlock::mostRows, count - i);
          readers[thread].Read({rows + i * table.GetRowSize(), table.GetRowSize(), countOfBlock, row + i});
        }
      }
    }
  });
  if (!isComplete) throw Error("$lang_messages.ERROR_READ_FILE", {table.GetDirectory()});
  return readers;
}

void ChooseRows(const RowBlock& block, const RowCondition* condition, ChosenRows& chosen) {
  chosen.ChooseAll(block.count);
  if (condition) condition->Filter(block, chosen);
}

// Keeps its workers in one flat list, ordered by part and then by the totals in it. Read and
// AddUpRows both count through that order, so it must stay the same in all three places. Totals of
// one part share one filtering of the block.
class Adder {
 public:
  explicit Adder(const std::vector<FilteredTotals>& parts) : parts(parts) {
    for (const FilteredTotals& part : parts) {
      for (Totals* totals : part.totals) workers.push_back(std::make_unique<Totals::Worker>(*totals));
    }
  }

  void Read(const RowBlock& block) {
    auto worker = workers.begin();
    for (const FilteredTotals& part : parts) {
      ChosenRows chosen;
      ChooseRows(block, part.condition, chosen);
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

void AddUpRows(LocalFileTable& table, const RowRanges& ranges, const std::vector<FilteredTotals>& parts) {
  RowRanges needed;
  for (const FilteredTotals& part : parts) {
    // A part without a condition needs all rows. The union is read once, so a part also gets
    // blocks that only another part needs, and its own filter must still turn those rows down.
    needed = Unite(needed, part.condition ? part.condition->FindRanges(table) : allRows);
  }
  std::vector<Adder> adders = ScanSideBySide(table, Intersect(ranges, needed), [&] { return Adder(parts); });
  size_t number = 0;
  for (const FilteredTotals& part : parts) {
    for (Totals* totals : part.totals) {
      std::vector<std::unique_ptr<Totals::Worker>> workers;
      // Takes the worker for the same totals from each reader. With two totals in the first part
      // and one in the second, number 2 is that of the second part.
      for (Adder& adder : adders) workers.push_back(std::move(adder.workers[number]));
      totals->Finish(std::move(workers));
      number++;
    }
  }
}

std::vector<rownum_t> FindRows(LocalFileTable& table, const RowRanges& ranges, const RowCondition* condition) {
  std::vector<rownum_t> found;
  for (Finder& finder : ScanSideBySide(table, ranges, [&] { return Finder{condition, {}}; })) {
    found.insert(found.end(), finder.found.begin(), finder.found.end());
  }
  // One reader may have had the first and third pieces and another the second, so joining their
  // lists does not keep the order.
  std::ranges::sort(found);
  return found;
}
