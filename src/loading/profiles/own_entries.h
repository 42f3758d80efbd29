#pragma once

#include <string>

class ConfigNode;

// What users add to a profile: log filters, reports, lists of the overview, and the fields that these need. It stays
// when the profile is made anew, as do the log filters that they have changed.

// Notes in a new profile which of these it has from the beginning.
void NoteFirstEntries(ConfigNode* profile);

// Puts the options into the new profile that the page with its settings offers.
void KeepSettings(ConfigNode* oldProfile, ConfigNode* newProfile);
// The options that have another value than before, with that one in parentheses.
std::string ListChangedOptions(ConfigNode* oldProfile, ConfigNode* newProfile);

// Paths in a profile, with commas between them.
struct OwnEntries {
  std::string kept;
  std::string replaced;  // filters and reports that somebody has changed, or may have, and that are new now
};
// Puts what somebody has added to the old profile, or changed in its log filters, into the new one, in its old place.
OwnEntries KeepOwnEntries(ConfigNode* oldProfile, ConfigNode* newProfile);
