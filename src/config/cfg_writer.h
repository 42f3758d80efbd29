#pragma once

#include <string>
#include <string_view>

#include "base/sstring.h"

class CfgComments;
class ConfigNode;
class RunOptions;

// Writing of the text format that cfg_reader.h shows. What is written reads back into an equal tree.

struct CfgTextOptions {
  std::string indentation;                 // in front of every line
  const char* name = nullptr;              // takes the place of the node's own
  bool onlyModified = false;               // leaves out what is not marked modified
  bool withDescriptions = false;           // the leaves "mintdesc" and "shortdesc", which explain a node to people
  const CfgComments* comments = nullptr;   // of the file whose place the text takes
  const RunOptions* runOptions = nullptr;  // what the text leaves as it was before the run
  bool withTypes = false;  // the type in front of each value; such text is for people and cannot be read back
};

// The node and all below it as text.
std::string ToConfigText(ConfigNode* node, const CfgTextOptions& options = {});

// Such text as one line, with "\n" for its line ends, and back.
std::string ToConfigLine(std::string_view text);
std::string FromConfigLine(std::string_view line);
