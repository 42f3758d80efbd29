#pragma once

#include <string_view>

class RunContext;

// The search that brought a visitor, taken from his referrer. The engines stand in
// search_engines.cfg of the installation and are tried in that order.
struct Search {
  const char* engine = nullptr;  // null: the referrer is no search
  // As it stands in the URL, still encoded, unless the engine has a character set of its own.
  const char* phrase = nullptr;
};
Search ExtractSearchPhrase(RunContext& ctx, std::string_view referrer);

// The phrase as it is stored: decoded, in small letters, without quotes, single blanks between the words.
const char* NormalizeSearchPhrase(RunContext& ctx, std::string_view phrase);
