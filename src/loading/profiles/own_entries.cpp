/*
 * Carries over what users have changed or added when a new profile takes the place of an old one,
 * and lists what differs. NoteFirstEntries writes into a profile which entries it has and digests
 * of its filters and reports. It has to run before users change them, as it takes what it finds
 * for the first state. When that profile is the old one later, KeepOwnEntries compares its entries
 * with these notes, so both must build the same paths and digests.
 */
#include "loading/profiles/own_entries.h"

#include <algorithm>
#include <charconv>
#include <optional>

#include "base/digests.h"
#include "base/split_string.h"
#include "config/cfg_writer.h"
#include "config/config_node.h"
#include "config/node_access.h"
#include "config/process_state.h"

namespace {

struct Group {
  const char* path;
  bool isForUsers;  // who change what they find there, too
};
constexpr Group groups[] = {{"log.fields", false},
                            {"log.filters", true},
                            {"database.fields", false},
                            {"database.cross_reference_groups", false},
                            {"statistics.reports.overview.report_elements", false},
                            {"statistics.reports", true}};  // behind its parts, with which it may be as it was

std::string GetNotePath(const Group& group) {
  return std::string("create_profile_wizard_info.first_entries.") + group.path;
}

bool HasFilters(const Group& group) {
  return std::string_view(group.path) == "log.filters";
}

// What a log filter or a report was at first tells whether somebody has changed it since, or a new version of its
// format. Profiles of earlier versions do not have it.
std::string GetNotePath(const Group& group, ConfigNode* entry) {
  return std::string("create_profile_wizard_info.first_") + (HasFilters(group) ? "filters." : "reports.") +
         entry->GetName();
}

// Of a filter just the text counts, so that switching it off or on by its "disabled" option is no
// change. A report counts with all that is below it.
std::string ComputeDigest(const Group& group, ConfigNode* entry) {
  return ComputeMD5HexOfString(HasFilters(group) ? entry->GetText() : ToConfigText(entry));
}

// Unknown stands for entries without a noted digest. KeepOwnEntries then takes the new entry, but
// reports the old one as replaced if they differ.
enum class Change { None, Some, Unknown };
Change FindChange(ConfigNode* oldProfile, const Group& group, ConfigNode* entry) {
  const std::string_view noted = OptionText(oldProfile, GetNotePath(group, entry));
  if (noted.empty()) return Change::Unknown;
  return noted == ComputeDigest(group, entry) ? Change::None : Change::Some;
}

void AddToList(std::string& list, const Group& group, ConfigNode* entry) {
  list += (list.empty() ? "" : ", ") + std::string(group.path) + "." + entry->GetName();
}

std::optional<double> ReadNumber(std::string_view text) {
  double number = 0;
  const auto [end, problem] = std::from_chars(text.data(), text.data() + text.size(), number);
  if (problem != std::errc() || end != text.data() + text.size()) return std::nullopt;
  return number;
}

// "1" and "1.0" are one number.
bool IsSameValue(std::string_view value, std::string_view other) {
  // The test of `number` matters: without it, two different texts that are both no numbers would
  // compare as equal.
  const std::optional<double> number = ReadNumber(value);
  return value == other || (number && number == ReadNumber(other));
}

// Log filters, reports and fields of the log are told in another way, or by nobody: they come from the log format. So
// do the columns of reports, but somebody may have given them other names, or has them added up.
void ListChangedOptionsBelow(ConfigNode* group, ConfigNode* newGroup, const std::string& path, std::string& changed) {
  static constexpr std::string_view others[] = {"create_profile_wizard_info", "changed_by", "log.parsing_filters",
                                                "log.format.parsing_regular_expression"};
  for (ConfigNode* option : group->Subnodes()) {
    const std::string name = path + option->GetName();
    const auto isThis = [&](std::string_view other) { return other == name; };
    const bool isGroup = name != "database.fields" && std::ranges::any_of(groups, isThis, &Group::path);
    if (isGroup || std::ranges::any_of(others, isThis)) continue;
    if (name.starts_with("log.format.autodetect_")) continue;  // only new profiles look at these
    if (option->GetText().starts_with("$lang_")) continue;     // a text of the program
    // An option that the new profile lacks is compared with an empty text, and so are those below
    // a group that it lacks. Options that only the new profile has are not listed, since the loop
    // goes through the old one.
    ConfigNode* newOption = newGroup ? newGroup->FindSubnode(option->GetName()) : nullptr;
    if (option->GetSubnodeCount() > 0) {
      ListChangedOptionsBelow(option, newOption, name + ".", changed);
    } else if (!IsSameValue(option->GetText(), newOption ? newOption->GetText() : "")) {
      changed += (changed.empty() ? "" : ", ") + name + " (" + std::string(option->GetText()) + ")";
    }
  }
}

}  // namespace

void KeepSettings(ConfigNode* oldProfile, ConfigNode* newProfile) {
  ConfigNode* page = oldProfile->GetContext().processState.root->GetSubnodeByPath("pages.settings");
  for (const std::string& path : SplitWords(OptionText(page, "settings"))) {
    ConfigNode* option = oldProfile->GetSubnodeByPath(path);
    // Groups are passed over, as this would copy their own text without what is below them.
    if (option && option->GetSubnodeCount() == 0) SetNodeString(newProfile, path, option->GetText());
  }
}

std::string ListChangedOptions(ConfigNode* oldProfile, ConfigNode* newProfile) {
  std::string changed;
  ListChangedOptionsBelow(oldProfile, newProfile, "", changed);
  return changed;
}

void NoteFirstEntries(ConfigNode* profile) {
  for (const Group& group : groups) {
    ConfigNode* entries = profile->GetSubnodeByPath(group.path);
    if (!entries) continue;
    std::string names;
    for (ConfigNode* entry : entries->Subnodes()) names += (names.empty() ? "" : " ") + std::string(entry->GetName());
    // The names are separated by spaces, as KeepOwnEntries looks them up as words.
    SetNodeString(profile, GetNotePath(group), names);
    if (!group.isForUsers) continue;
    for (ConfigNode* entry : entries->Subnodes())
      SetNodeString(profile, GetNotePath(group, entry), ComputeDigest(group, entry));
  }
}

OwnEntries KeepOwnEntries(ConfigNode* oldProfile, ConfigNode* newProfile) {
  OwnEntries own;
  for (const Group& group : groups) {
    ConfigNode* entries = oldProfile->GetSubnodeByPath(group.path);
    if (!entries) continue;
    ConfigNode* newEntries = newProfile->GetSubnodeByPath(group.path, IfMissing::Create);
    // An old entry that the new profile lacks is the user's own if this list does not name it. If
    // it does, the entry came with the profile and is dropped. Without a note the list is empty,
    // and all such entries are kept.
    const std::string firstEntries(OptionText(oldProfile, GetNotePath(group)));
    ConfigNode* previous = nullptr;
    for (ConfigNode* entry : entries->Subnodes()) {
      ConfigNode* newEntry = newEntries->FindSubnode(entry->GetName());
      const Change change = group.isForUsers ? FindChange(oldProfile, group, entry) : Change::None;
      if (newEntry && HasFilters(group) && change == Change::Some) {
        // Just the text is carried over; the options below the filter are those of the new
        // profile.
        newEntry->SetStringValue(entry->GetText());
        AddToList(own.kept, group, entry);
      } else if (newEntry) {
        // The new entry wins here. It is reported only in groups for users, and not where the old
        // one is as it was at first: then the difference comes from the new profile.
        if (change != Change::None && ToConfigText(entry) != ToConfigText(newEntry))
          AddToList(own.replaced, group, entry);
      } else if (!HasWord(firstEntries, entry->GetName())) {
        newEntry = entry->Clone();
        // A copied entry goes behind the one that it followed in the old profile: "a", "mine", "b"
        // and a new "a", "b" give "a", "mine", "b". With none before it, it goes to the front.
        ConfigNode* first = previous || newEntries->Subnodes().empty() ? nullptr : newEntries->Subnodes()[0];
        newEntries->InsertSubnode(newEntry, first, previous);
        AddToList(own.kept, group, entry);
      }
      // Dropped entries do not count, so that the next copy still has a neighbour that is in the
      // new profile.
      if (newEntry) previous = newEntry;
    }
  }
  return own;
}
