#pragma once

#include <cstring>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "config/config_node.h"
#include "config/profile.h"
#include "engine/items/item_nums.h"

class DatabaseFieldSet;

// What an earlier version noted in a database directory beside its log entries: the fields with which it stored them,
// and the log data that it had read.
class OlderProfile {
 public:
  // `directory` has the folder main/. What it does not say is as in the profile.
  OlderProfile(const Profile& profile, const std::string& directory);
  Profile& Get() { return profile; }

 private:
  const OwnedNode node;
  Profile profile;
};

// The log entries in such a directory. Nothing in it is changed.
class OlderDatabase {
 public:
  // Raises when there are none, or some are missing.
  explicit OlderDatabase(Profile& olderProfile);

  // Empty for a field whose items were not stored.
  ItemNums& GetItems(int field) { return *items[field]; }
  uint64_t GetNumEntries() const;

  // Reads them in their order. An entry is good until the next one.
  void ForEachEntry(const std::function<void(const char* entry)>& body) const;
  uint32_t GetItem(const char* entry, int field) const { return Read<uint32_t>(entry, layout, field); }
  int32_t GetInt(const char* entry, int field) const { return Read<int32_t>(entry, layout, field); }
  double GetFloat(const char* entry, int field) const { return Read<double>(entry, layout, field); }

 private:
  struct Layout {
    std::vector<size_t> offsets;  // by field; those of sessions may have none
    size_t entrySize = 0;
  };
  Layout MakeLayout(bool hasSessionFields) const;
  size_t CountGoodEntries(const Layout& layout) const;
  void ReadEntries(const std::string& path, const Layout& layout, uint64_t mostEntries,
                   const std::function<void(const char*)>& body) const;
  template <class Number>
  static Number Read(const char* entry, const Layout& layout, int field) {
    Number value;
    memcpy(&value, entry + layout.offsets[field], sizeof value);
    return value;
  }

  const DatabaseFieldSet& fields;
  std::vector<std::string> segments;             // the files with the entries
  std::vector<std::unique_ptr<ItemNums>> items;  // by field
  Layout layout;
};
