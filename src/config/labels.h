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
// An item of a field of networks: "" is all of them, ".ipnumberonly" the addresses without a name.
std::string LabelIpNumberItem(std::string_view item);
// Whether such an item is a network with a name.
bool IsNamedNetworkItem(std::string_view item);

struct Color {
  uint8_t red = 0;
  uint8_t green = 0;
  uint8_t blue = 0;
  bool operator==(const Color&) const = default;
};
// Of the subnodes "red", "green" and "blue", or of a value such as "ff8000".
Color GetNodeColor(ConfigNode* node);
// "#rrggbb": darker than the colour below 0.5, lighter above it; 0 leaves it as it is.
std::string ShadeColorAsHex(Color color, double fraction);
