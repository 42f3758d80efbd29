#pragma once

#include <algorithm>
#include <map>
#include <string>
#include <string_view>
#include <vector>

class ConfigNode;
class Profile;

// A question about a text that has two answers.
struct TextQuestion {
  enum class Kind { IsEqual, StartsWith, EndsWith, Contains };
  Kind kind;
  std::string text;

  bool Ask(std::string_view value) const;
};

// What a script does to the log entry that it runs on.
struct FilterEffects {
  // False for a script that may do anything else: act outside, or remember something from line to line. What a known
  // one does follows from what it reads: the fields, and perhaps the line as a whole.
  bool areKnown = true;
  bool readsLine = false;
  // It compares what "not" gives, as in "not page eq '/cart'": its author has left out parentheses.
  bool hasMisplacedNot = false;
  // Log fields, by their numbers.
  std::vector<int> fieldsRead;
  std::vector<int> fieldsSet;
  // The fields of which the script wants to know no more than the answers to these questions.
  std::map<int, std::vector<TextQuestion>> fieldsCompared;

  bool Sets(int field) const { return std::ranges::find(fieldsSet, field) != fieldsSet.end(); }
  // Adds the effects of another script that runs, too.
  FilterEffects& operator+=(const FilterEffects& other);
};
FilterEffects FindFilterEffects(Profile& profile, ConfigNode* filter);

// A sentence with a blank before it for each log filter of the profile that has one.
std::string DescribeMisplacedNots(Profile& profile);
