#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <ostream>
#include <span>
#include <string_view>
#include <vector>

#include "engine/items/list_files.h"
#include "engine/items/waiting_values.h"

class ItemNums;

// What lists may take of the memory before they go to their files.
struct ListLimits {
  uint64_t bytes = 100'000'000;
  size_t waitingValues = 1 << 22;  // waiting for more makes it no faster
};

// Many sets of numbers: list 0, 1, 2 ... Each holds its values, 0 to 0x7ffffffd, in ascending order and once. Any list
// number may be used; lists that nobody has written are empty. Appending in ascending order is fastest.
//
// One process writes a directory of lists at a time, and nobody reads it meanwhile: opening waits. A writer that is
// killed leaves the lists as they were when it saved them last.
class IntegerLists {
 public:
  static constexpr int32_t endOfList = 0x7ffffffe;

  // Without a directory the lists live in memory only. A directory that does not exist is made, or is an error when it
  // is to be read.
  explicit IntegerLists(const std::string& directory = "", bool readOnly = false, const ListLimits& limits = {});

  void Append(uint32_t listnum, int32_t value);
  // Counts up from 0.
  uint32_t AllocateListNum();
  // Makes a new list of values that ascend, each once: much faster than appending one after the other. Its number is
  // not 0, which can stand for no list.
  uint32_t AddList(std::span<const int32_t> values);

  // Reads a list. All other lists may be read and changed meanwhile; any number of threads may read while nobody
  // changes one.
  struct Cursor {
    uint32_t listnum = 0;
    uint32_t position = 0;  // of the next element
    int32_t next = 0;       // up to `last`: values that were read and not yet given out
    int32_t last = -1;
  };
  // The next value, or endOfList.
  int32_t GetFirst(uint32_t listnum, Cursor& cursor);
  int32_t GetNext(Cursor& cursor) { return cursor.next <= cursor.last || ReadRun(cursor) ? cursor.next++ : endOfList; }

  // Gives the first and the last value of each range in a list that nobody changes; a single value is a range as well.
  template <class Take>
  void ForEachRange(uint32_t listnum, Take take) {
    const Elements elements = GetElements(listnum);
    for (uint32_t i = 0; i < elements.size(); i++) {
      const int32_t first = elements[i];
      i += (first < 0) & (i + 1 < elements.size());  // no branch: nobody can guess where a range comes
      take(std::abs(first), elements[i]);
    }
  }

  uint64_t CountValues(uint32_t listnum);
  int32_t GetMaxValue(uint32_t listnum);  // 0 for an empty list
  bool ListIsEmpty(uint32_t listnum);
  uint32_t CountNonEmptyLists();

  void ClearList(uint32_t listnum);
  // Adds the values of a list of another object, or of this one.
  void MergeListFrom(uint32_t listnum, IntegerLists& other, uint32_t otherListnum) {
    AppendListFrom(listnum, other, otherListnum, {});
  }
  // The same with a map: it adds map[v] for each value v, or v itself when the map is empty.
  void AppendListFrom(uint32_t listnum, IntegerLists& other, uint32_t otherListnum, std::span<const int32_t> map);

  // Puts map[v] in the place of each value v, in all lists.
  void RenumberValues(std::span<const int32_t> map);

  // The list gets the values v whose flags[v] is set.
  void SetListFromFlags(uint32_t listnum, const std::vector<bool>& flags);
  // For lists that form a tree, in which list n holds the children of n: sets the flags of all children of a list. With
  // `leavesOnly`, of those below it that have no children themselves. There must be a flag for each value.
  void GatherLeavesRecursive(uint32_t listnum, std::vector<bool>& flags, bool leavesOnly);

  // The text form in which sets travel between servers: {1;-3;5} holds 1, 3, 4 and 5.
  void SetListFromString(uint32_t listnum, std::string_view text);
  void PrintValue(uint32_t listnum, std::ostream& out);  // without the braces

  // Brings all changes to the files. What was not saved is forgotten at the end.
  void Save();
  // Gives lists that live in memory a directory, and saves them there in the place of others.
  void SaveToDirectory(const std::string& directory);

  uint64_t GetDiskSize() const { return files ? files->GetDiskSize() : 0; }
  uint64_t GetMemorySize() const { return memoryUsed; }
  struct Statistics {
    uint64_t allocated = 0;
    uint64_t used = 0;
  };
  Statistics GetListsStatistics();
  void Dump(std::ostream& out);
  // Shows such a tree of the items of a field on the console.
  void PrintHierarchy(const std::string& fieldName, ItemNums& items);

 private:
  // A list that was changed since it was read from the files. Its elements are the first ones there, then the added.
  struct List {
    bool isLoaded = false;
    uint32_t kept = 0;
    std::vector<int32_t> added;
    std::unique_ptr<std::vector<int32_t>> late;  // values that came out of order and are not yet among the elements
  };
  struct Elements {
    std::span<const int32_t> kept, added;

    size_t size() const { return kept.size() + added.size(); }
    int32_t operator[](size_t i) const { return i < kept.size() ? kept[i] : added[i - kept.size()]; }
  };
  static constexpr uint32_t pageSize = 64;

  List* FindLoaded(uint32_t listnum) const;
  List& Load(uint32_t listnum);
  Elements GetElements(uint32_t listnum);
  uint32_t GetNumLists() const;
  bool ReadRun(Cursor& cursor);

  std::string GetName() const { return files ? files->GetDirectory() : "in memory"; }
  void CheckWritable();
  void AddWaiting();
  void Add(uint32_t listnum, int32_t first, int32_t last);
  void AppendLate(uint32_t listnum, List& list, int32_t value);
  void SortLateValuesIn(uint32_t listnum, List& list);
  std::vector<int32_t> GetMappedValues(uint32_t listnum, std::span<const int32_t> map);
  void WriteLists(bool commitFollows);
  // Takes them out of the memory.
  void ForgetLists();
  void MakeRoomInMemory();

  bool readOnly;
  std::optional<ListFiles> files;
  WaitingValues waiting;                       // appended, and not yet in the lists
  std::vector<int32_t> encoded;                // room to work in
  std::vector<std::unique_ptr<List[]>> pages;  // of the loaded lists, pageSize lists each; null where none is loaded
  uint32_t nextListNum = 0;
  uint64_t memoryUsed = 0;
  ListLimits limits;
  bool isChanged = false;
};
