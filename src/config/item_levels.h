#pragma once

#include <array>
#include <string>
#include <string_view>

class DatabaseFieldDef;
class LogFieldDef;

// The levels of the items of a database field. What a log line has becomes an item that the database stores, and each
// item lies below another one, up to the root, which is the empty text:
//
//   /docs/a/b.html            /docs/a/                  /docs/                    ""
//   05/Mar/2024 __:__:__      __/Mar/2024 __:__:__      __/___/2024 __:__:__      ""
//
// An item above others ends with a divider. Where the levels run from right to left (".example.com") it begins with it.
class ItemLevels {
 public:
  // Every item lies directly below the root.
  ItemLevels() = default;
  // The log field is the one that feeds the database field.
  ItemLevels(const DatabaseFieldDef& field, const LogFieldDef& logField);

  // The item that the database keeps for a value of the log.
  std::string GetStoredItem(std::string_view value) const;
  // The next item on the way to the root. Nothing lies above the root: it is its own answer.
  std::string GetItemAbove(std::string_view item) const;
  bool operator==(const ItemLevels&) const = default;
  // Whether each value is stored as it is.
  bool KeepsWholeValues() const { return kind == Kind::Flat || keepsWholeValues; }
  // Whether an item can be one that is stored for a value, and not only one above such items.
  bool IsBottomLevelItem(std::string_view item) const;

 private:
  enum class Kind { Flat, Date, Hierarchy };

  bool IsFlat(std::string_view item) const;
  bool IsDivider(char c) const { return c == dividers[0] || c == dividers[1] || c == dividers[2]; }
  bool EndsWithDivider(std::string_view item) const;
  size_t GetNextLevel(std::string_view item, size_t length) const;
  int CountLevels(std::string_view item) const;
  std::string_view CutToLevel(std::string_view item, int level) const;
  std::string_view Cut(std::string_view item, size_t length) const;

  Kind kind = Kind::Flat;
  bool isHost = false;                // numeric addresses have no levels
  std::array<char, 3> dividers = {};  // where there are fewer, the last one comes again
  bool leftToRight = true;
  int top = 1;                    // the first level that is an item; levels count from 1
  int bottom = 1;                 // the last one
  bool keepsWholeValues = false;  // as one more level below the last one
};
