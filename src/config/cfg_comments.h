#pragma once

#include <map>
#include <string>
#include <string_view>

// The comments in a .cfg text, by the nodes that they explain: so they survive when the text is written anew.
class CfgComments {
 public:
  struct Comment {
    std::string above;   // whole lines without their indentation, also empty ones
    std::string behind;  // on the line of the node, from its "#" on
    std::string atEnd;   // like `above`, in front of the "}" of a group
  };

  CfgComments() = default;
  explicit CfgComments(std::string_view text);

  // The path begins with the top name of the text: "site.options.port". Null when there is none.
  const Comment* Find(const std::string& path) const;

 private:
  std::map<std::string, Comment> comments;
};
