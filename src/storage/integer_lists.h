#pragma once

#include <cstdint>
#include <memory>
#include <ostream>
#include <string_view>

#include "foundation/sstring.h"

class RunContext;

// Many sets of numbers: list 0, 1, 2 ... Each holds its values, 0 to 0x7ffffffd, in ascending order and once. Any list
// number may be used; lists that nobody has written are empty. Appending in ascending order is fastest.
//
// One process writes a directory of lists at a time, and nobody reads it meanwhile: opening waits. A writer that is
// killed leaves the lists as they were at one moment between its last Save and its end.
class IntegerLists {
 public:
  static constexpr int32_t endOfList = 0x7ffffffe;

  // Without a directory the lists live in memory only. A directory that does not exist is made, or is an error when it
  // is to be read.
  explicit IntegerLists(RunContext& ctx, const sstring& directory = "", bool readOnly = false);
  // Forgets what was not saved.
  ~IntegerLists();

  void Append(RunContext& ctx, uint32_t listnum, int32_t value);
  // A list number that was not handed out before.
  uint32_t AllocateListNum(RunContext& ctx);

  // Reads a list: the next value, or endOfList. Meanwhile all other lists may be read and changed.
  struct Cursor {
    uint32_t listnum = 0;
    uint32_t position = 0;  // of the next element
    int32_t nextOfRange = 1;
    int32_t rangeEnd = 0;
  };
  int32_t GetFirst(RunContext& ctx, uint32_t listnum, Cursor& cursor);
  int32_t GetNext(RunContext& ctx, Cursor& cursor);

  uint64_t CountValues(RunContext& ctx, uint32_t listnum);
  int32_t GetMaxValue(RunContext& ctx, uint32_t listnum);  // 0 for an empty list
  bool ListIsEmpty(RunContext& ctx, uint32_t listnum);

  void ClearList(RunContext& ctx, uint32_t listnum);
  // Adds the values of a list of another object, or of this one.
  void MergeListFrom(RunContext& ctx, uint32_t listnum, IntegerLists& other, uint32_t otherListnum);

  // The text form in which sets travel between servers: {1;-3;5} holds 1, 3, 4 and 5.
  void SetListFromString(RunContext& ctx, uint32_t listnum, std::string_view text);
  void PrintValue(RunContext& ctx, uint32_t listnum, std::ostream& out);  // without the braces

  // Brings all changes to the files. Lists in memory have none.
  void Save(RunContext& ctx);

 private:
  struct Impl;
  std::unique_ptr<Impl> impl;
};
