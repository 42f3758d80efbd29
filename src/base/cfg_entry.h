#pragma once

#include <string>
#include <string_view>
#include <vector>

// A part of a .cfg text, for files of plain values: name = "value", or name = { entries }.
struct CfgEntry {
  std::string name;
  std::string value;
  std::vector<CfgEntry> entries;

  const CfgEntry* Find(std::string_view entryName) const;
  // The value of an entry; empty when there is none.
  std::string_view Get(std::string_view entryName) const;
  CfgEntry& Add(std::string_view entryName, std::string_view entryValue = "");

  std::string ToText() const;
};

// Reads a text that is one group. Raises when it is damaged, with `sourceName`.
CfgEntry ReadCfgEntry(std::string_view text, const std::string& sourceName);
