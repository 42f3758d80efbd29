/*
 * Reads .cfg text into a tree of CfgEntry and writes such a tree back as text. ReadCfgEntry lets
 * ReadValue descend through the words of a CfgTokenizer, and ToText lets AppendEntry descend
 * through the entries with growing indentation.
 */
#include "base/cfg_entry.h"

#include <algorithm>

#include "base/cfg_tokenizer.h"
#include "base/errors.h"

const CfgEntry* CfgEntry::Find(std::string_view entryName) const {
  const auto found = std::ranges::find(entries, entryName, &CfgEntry::name);
  return found == entries.end() ? nullptr : &*found;
}

std::string_view CfgEntry::Get(std::string_view entryName) const {
  const CfgEntry* entry = Find(entryName);
  return entry ? entry->value : std::string_view();
}

// The reference holds until the next Add to the same entry, which may move the vector.
CfgEntry& CfgEntry::Add(std::string_view entryName, std::string_view entryValue) {
  return entries.emplace_back(CfgEntry{std::string(entryName), std::string(entryValue), {}});
}

static void AppendEntry(std::string& text, const CfgEntry& entry, const std::string& indentation) {
  text += indentation;
  AppendCfgName(text, entry.name);
  text += " = ";
  if (entry.entries.empty()) {
    AppendQuotedValue(text, entry.value);
  } else {
    text += "{\n";
    for (const CfgEntry& inner : entry.entries) AppendEntry(text, inner, indentation + "  ");
    text += indentation + "}";
    // The name behind the brace is a comment that the tokenizer skips. A name with a line break
    // would end that comment early, so names that need quotes are left out.
    if (!NeedsCfgQuotes(entry.name)) text += " # " + entry.name;
  }
  text += '\n';
}

std::string CfgEntry::ToText() const {
  std::string text;
  AppendEntry(text, *this, "");
  return text;
}

static void ReadValue(CfgTokenizer& words, CfgEntry& entry) {
  const auto require = [](bool isRight) {
    if (!isRight) throw Error("$lang_messages.ERROR_UNEXPECTED_END_OF_CONFIG");
  };
  // Expects the tokenizer at the name and leaves it at the last word of the value, so the loop
  // below can go on with Next.
  entry.name = words.Token();
  require(words.Next() && words.Is("=") && words.Next());
  if (!words.Is("{")) {
    entry.value = words.Token();
    return;
  }
  for (require(words.Next()); !words.Is("}"); require(words.Next())) ReadValue(words, entry.Add(""));
}

CfgEntry ReadCfgEntry(std::string_view text, const std::string& sourceName) {
  CfgEntry entry;
  CfgTokenizer words(text, sourceName);
  const auto place = [&] {
    return "\n    Error occurred while reading config '" + sourceName + "', line " + std::to_string(words.Line());
  };
  WithErrorNote(place, [&] {
    // For an empty text this returns false, and ReadValue raises because no "=" follows.
    words.Next();
    ReadValue(words, entry);
  });
  return entry;
}
