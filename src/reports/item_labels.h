#pragma once

#include <string>
#include <string_view>

class DatabaseFieldDef;
class LogFieldDef;
class RunContext;

// How people read the items of a database field: "/docs/ (default page)" for "/docs/{default}", "05/Mar/2024" for
// "05/Mar/2024 __:__:__", "(not a spider)" for "(empty)".
class ItemLabels {
 public:
  ItemLabels(const DatabaseFieldDef& field, const LogFieldDef& logField);

  // Inside a level its own text is left out: "a.html" in "/docs/".
  std::string GetLabel(std::string_view item, std::string_view inside = "") const;
  // As pages and mails show it: with the letters of an address that have escapes, "404 Not found" for "404", and
  // "(unknown)" for "(unknown city)", since the field is named beside it.
  std::string GetShownLabel(std::string_view item, std::string_view inside = "") const;
  // The same where items stand without levels: "/docs/" needs no "(default page)" there.
  std::string GetShownSingleLabel(std::string_view item) const;
  // Whether the item stands for entries without a value: "(empty)", and "-" where reports say "(not signed in)".
  bool IsNoValue(std::string_view item) const;
  // What tells an item apart from the level of the same name: "(version not given)" for "Android" beside "Android/". ""
  // for fields without such items.
  const std::string& GetRemarkBesideLevel() const { return remarkBesideLevel; }
  // Whether a text by which people may name the item passes: the search text below, and what pages show in its place.
  template <class Passes>
  bool HasName(std::string_view item, Passes passes) const {
    std::string buffer;
    const std::string_view searchText = GetSearchText(item, buffer);
    return passes(searchText) || (MayBeShownOtherwise(searchText) && passes(GetShownSingleLabel(item)));
  }
  // Whether that may differ from the search text below.
  static bool MayBeShownOtherwise(std::string_view searchText);
  // The label without "(default page)": what people type to find the item. It lives as long as the item's text and
  // `buffer`.
  std::string_view GetSearchText(std::string_view item, std::string& buffer) const;
  // Whether any thread may ask for it: it is a part of the item, and not made of it.
  bool IsSearchTextInItem() const { return isPage || displayType.empty(); }

 private:
  std::string Show(std::string label) const;

  RunContext& ctx;
  std::string displayType;
  std::string emptyLabel;  // for an entry without a value
  std::string remarkBesideLevel;
  bool isPage;
  bool isResponse;
  bool hasPaths;               // items begin with the levels above them
  std::string hiddenDividers;  // levels end with one of these, which is left out: "Chrome/"
};
