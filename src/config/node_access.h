#pragma once

#include <cstdint>
#include <string_view>

#include "base/sstring.h"

class ConfigNode;
class RunContext;

// Reading and writing options by path: how the whole program reads its configuration.
// Readers raise when the option is missing; writers create the path and mark it modified
// (but not below a name that begins with an underscore).
const char* GetNodeString(ConfigNode* base, std::string_view path);
bool GetNodeBool(ConfigNode* base, std::string_view path);
int32_t GetNodeInt(ConfigNode* base, std::string_view path);
int64_t GetNodeInt64(ConfigNode* base, std::string_view path);  // of a text: a size with an optional unit
double GetNodeFloat(ConfigNode* base, std::string_view path);

// The same for what may be missing, or lie below a group that is missing (null).
std::string_view OptionText(ConfigNode* group, std::string_view path, std::string_view whenMissing = "");
bool OptionBool(ConfigNode* group, std::string_view path, bool whenMissing);
int32_t OptionInt(ConfigNode* group, std::string_view path, int32_t whenMissing);

void SetNodeString(ConfigNode* base, std::string_view path, std::string_view value, TextKind kind = TextKind::Data);
void SetNodeInt(ConfigNode* base, std::string_view path, int64_t value);
void SetNodeFloat(ConfigNode* base, std::string_view path, double value);
void SetNodeBool(ConfigNode* base, std::string_view path, bool value);
void MarkNodeByPath(ConfigNode* base, std::string_view path);  // if it is there

// A group of the root, such as "users", as its file has it now: others may have saved it since this run read it.
ConfigNode* ReadGroupAgain(RunContext& ctx, std::string_view name);

// An option of the installation: the profile (which may be null) answers first, then the preferences. Null when neither
// has it.
ConfigNode* FindOption(RunContext& ctx, ConfigNode* profile, std::string_view path);
// The same for the current profile.
ConfigNode* FindOption(RunContext& ctx, std::string_view path);
// The same with a value for an option that is missing.
const char* GetOption(RunContext& ctx, std::string_view path, const char* whenMissing);
bool GetOptionBool(RunContext& ctx, std::string_view path, bool whenMissing);
int32_t GetOptionInt(RunContext& ctx, std::string_view path, int32_t whenMissing);

// The text of a node as people see it: the references in a template give way to their values.
std::string GetShownText(ConfigNode* node);

// Sets volatile.<name>, to which the text of a message refers. It is data, whatever it holds.
void SetMessageParameter(RunContext& ctx, const char* name, std::string_view value);
