#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/sstring.h"

class ConfigNode;
class RunContext;

// Options that reach the program from outside: each has a name, which is a short one ("p") or a path
// ("log.processing.date_offset"), and a value. Short names stand in the group option_info and in configured actions.

// Sets options from words in pairs: "-p", "site", "-a", "build_database"; the profile first, wherever it stands. A
// single word may hold them as a URL does: "p=site&a=build_database".
void ConfigNodeParseCommandLine(RunContext& ctx, std::vector<std::string> words);
// The same from a text, in which words may be quoted.
void ConfigNodeParseCommandLine(RunContext& ctx, std::string_view text, const sstring& sourceName);

// Sets one option. The value "_clear" deletes its subnodes, and "_group:" stands before .cfg text that sets several of
// them. "profile" chooses the profile of the run, and "action" makes the parameters of that action known as options.
void SetOption(RunContext& ctx, const std::string& name, const std::string& value);

// Whether this run was given the option with this path, also with an empty value.
bool IsOptionGiven(RunContext& ctx, const std::string& path);
// The names of those in a group.
std::vector<std::string> GetGivenOptions(ConfigNode* group);

// The action of this name or one of its shortcuts, which blanks separate, among those that are data (the group
// "actions"), or null.
ConfigNode* FindConfiguredAction(RunContext& ctx, std::string_view name);

// The path, from the root, of the option with this short name; "" when there is none.
std::string GetOptionPathFromShortcut(RunContext& ctx, const std::string& shortcut);
// The last name in the path of an option, however a word asks for it: "output_directory" for "-od".
std::string GetOptionName(RunContext& ctx, std::string_view word);
