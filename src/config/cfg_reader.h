#pragma once

#include <string_view>

#include "base/sstring.h"

class ConfigNode;

// Reading of the text format in which all configuration is stored:
//
//   site = {
//     title = "My logs"        # a value
//     options.port = 8080      # a path: "options" is made when it is missing
//     notes ;                  # no value
//     filters = {
//       value = "all"          # the value of "filters" itself
//       { name = "first" }     # a group without a name
//     }
//     inherit = "default_site" # takes over the values and subnodes of another node
//   }
//
// Blanks surround "=", "{", "}" and ";". Texts may be quoted; see CfgTokenizer.

// What the text is, where that makes a difference.
enum class CfgKind {
  Text,      // its top name must be the node's
  AnyName,   // its top name does not matter
  TakeName,  // the node takes the name that the text gives it
  Edit,      // every value that is set marks its node modified
  Option,    // it comes from outside: "inherit" is an ordinary name, and reads no other node; all values are data
};

// Reads the text into the node. Nodes that exist are kept: their values are replaced, new subnodes are added.
// `sourceName` tells the user in errors where the text comes from.
// Values are templates unless the text says otherwise; where the text itself is data, all are data.
void ParseConfigText(ConfigNode* node, std::string_view text, const sstring& sourceName, CfgKind kind = CfgKind::Text,
                     TextKind textKind = TextKind::Template);
// The same; an empty text is none.
void ReadConfigFromString(ConfigNode* node, std::string_view text, const sstring& sourceName,
                          CfgKind kind = CfgKind::Text);

// Gives the target the value and the subnodes of the source, as reading the source's text would.
void MergeNode(ConfigNode* target, ConfigNode* source);

// A copy of the text with "_" for every character but letters, digits, "_" and "-".
sstring MakeSafeNodeName(std::string_view text);
