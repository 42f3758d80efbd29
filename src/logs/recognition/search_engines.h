#pragma once

#include <string>
#include <string_view>

class RunContext;

// The search that brought a visitor, taken from his referrer. The engines stand in
// search_engines.cfg of the installation and are tried in that order.
struct Search {
  std::string_view engine;  // empty: the referrer is no search. The name lives as long as the context
  // As it stands in the URL, still encoded, unless the engine has a character set of its own.
  std::string phrase;
};
Search ExtractSearchPhrase(RunContext& ctx, std::string_view referrer);

// The phrase as it is stored: decoded, in small letters, without quotes, single blanks between the words.
std::string NormalizeSearchPhrase(std::string_view phrase);
