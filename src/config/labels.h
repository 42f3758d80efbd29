#pragma once

#include <cstdint>
#include <string>
#include <string_view>

class ConfigNode;
class RunContext;

// Stored values and nodes as people read them.

// The value of "_label" or "label" below the node, with its references replaced; else the node's name. "Over $100",
// which refers to nothing, is shown as it stands.
std::string GetNodeLabel(ConfigNode* node);

// "__/Mar/2024 __:__:__" gives "Mar/2024"; the months are those of the language.
std::string DescribeDateRangeText(RunContext& ctx, std::string_view date);
// Names the default page of a directory, "/{default}", and leaves out the mark of an empty query
// and the session columns of a URL.
std::string LabelDefaultPageUrl(RunContext& ctx, std::string_view url);
