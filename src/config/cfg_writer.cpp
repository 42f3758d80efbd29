/*
 * Turns a node and its subnodes into configuration text that the reader understands. Write handles
 * one node: it puts the comment above it and lets WriteNode choose between stored text, a group
 * and a leaf; WriteGroup calls Write again for each subnode. All of them append to the same
 * `text`, and a node that turns out to have nothing to say is taken back by cutting the text to
 * its old length. Indentation and path follow the current depth and are restored on the way out.
 */
#include "config/cfg_writer.h"

#include <algorithm>

#include "base/cfg_tokenizer.h"
#include "config/cfg_comments.h"
#include "config/cfg_names.h"
#include "config/config_node.h"
#include "config/run_options.h"

namespace {

const char* TypeLabel(NodeType type) {
  switch (type) {
    case NodeType::String:
      return "(string) ";
    case NodeType::Bool:
      return "(bool) ";
    case NodeType::Int:
      return "(int) ";
    case NodeType::Uint64:
      return "(uint64) ";
    case NodeType::Float:
      return "(float) ";
    case NodeType::Table:
      return "(table) ";
    case NodeType::Data:
      return "(data) ";
    case NodeType::NodeReference:
      return "(node) ";
    case NodeType::None:
      break;
  }
  return "(OTHER) ";
}

class CfgWriter {
 public:
  explicit CfgWriter(const CfgTextOptions& options) : options(options), indentation(options.indentation) {}

  void Write(ConfigNode* node, std::string_view name) {
    // This skips the subnodes as well, so a modified node is only written when all nodes above it
    // are marked, too.
    if (options.onlyModified && !node->IsModified()) return;
    const size_t pathLength = path.size();
    // The path grows from "site" to "site.options" and "site.options.port", the form that
    // CfgComments::Find expects. Without comments it stays empty.
    if (options.comments) (path += path.empty() ? "" : ".") += name;
    const CfgComments::Comment* comment = options.comments ? options.comments->Find(path) : nullptr;
    const size_t start = text.size();
    if (comment) WriteLines(comment->above);
    // The comment above was written before it was known whether the node appears; this removes it
    // again.
    if (!WriteNode(node, name, comment)) text.resize(start);
    path.resize(pathLength);
  }

  std::string text;

 private:
  // False when the text says nothing of the node.
  bool WriteNode(ConfigNode* node, std::string_view name, const CfgComments::Comment* comment) {
    // Null means that the run did not touch the node. An empty text means that nothing is stored
    // for it, so it is left out; any other text takes the place of the node with all its subnodes.
    if (const std::string* stored = options.runOptions ? options.runOptions->FindStoredText(node) : nullptr) {
      WriteLines(*stored);
      // Behind several lines the comment would end up at the last one, not at the line of the
      // name.
      const bool isLine = std::ranges::count(*stored, '\n') == 1;
      if (isLine && comment && !comment->behind.empty()) WriteBehind("  " + comment->behind);
      return !stored->empty();
    }
    // An anonymous group is written with braces even when it is empty, as it has no name for a
    // leaf.
    if (node->GetSubnodeCount() > 0 || name == anonymousNodeName) return WriteGroup(node, name, comment);
    if (!options.withDescriptions && (name == "mintdesc" || name == "shortdesc")) return false;
    WriteLeaf(node, name);
    if (comment && !comment->behind.empty()) WriteBehind("  " + comment->behind);
    return true;
  }

  bool WriteGroup(ConfigNode* node, std::string_view name, const CfgComments::Comment* comment) {
    bool isAnonymous = name == anonymousNodeName;
    text += indentation;
    if (!isAnonymous) {
      AppendCfgName(text, name);
      text += " = ";
    }
    text += "{\n";
    if (comment && !comment->behind.empty()) WriteBehind("  " + comment->behind);
    // Taken after the comment behind "{", so that only what the group contains counts below.
    const size_t start = text.size();
    indentation += "  ";
    if (!node->GetText().empty()) {
      text += indentation;
      text += "value = ";
      WriteValue(node);
    }
    for (ConfigNode* subnode : node->Subnodes()) Write(subnode, subnode->GetName());
    // Decided before the comment at the end is added, which would make the group look filled. A
    // group that has no subnodes at all is kept.
    const bool isForRun = options.runOptions && text.size() == start && node->GetSubnodeCount() > 0;
    if (comment) WriteLines(comment->atEnd);
    // Comes before the early return, or all that follows would be indented too far.
    indentation.resize(indentation.size() - 2);
    if (isForRun) return false;  // all that is in it was made for the run
    text += indentation;
    text += "}";
    // A name with a line end would end the comment.
    if (!isAnonymous && !NeedsCfgQuotes(name)) {
      text += " # ";
      text += name;
    }
    text += '\n';
    return true;
  }

  void WriteLeaf(ConfigNode* node, std::string_view name) {
    text += indentation;
    AppendCfgName(text, name);
    if (node->GetText() == noValue) {
      text += " ; \n";
      return;
    }
    text += " = ";
    WriteValue(node);
  }

  void WriteLines(std::string_view lines) {
    while (!lines.empty()) {
      // For "a\n\n" the first round finds 1 and writes an indented "a\n"; the second finds 0 and
      // writes a bare "\n", so empty lines get no blanks. Without a line end the limit is the last
      // character, and the rest is taken whole.
      const size_t end = std::min(lines.find('\n'), lines.size() - 1);
      if (end > 0) text += indentation;
      text += lines.substr(0, end + 1);
      lines.remove_prefix(end + 1);
    }
  }

  // At the end of the line that was written last.
  void WriteBehind(std::string_view more) {
    // Removes the line end to continue the line, so a finished line must have been written just
    // before.
    text.pop_back();
    text += more;
    text += '\n';
  }

  void WriteValue(ConfigNode* node) {
    if (options.withTypes) text += TypeLabel(node->GetType());
    AppendQuotedValue(text, node->GetText(), node->GetTextKind());
    text += '\n';
  }

  // Only a reference: the options must outlive the writer.
  const CfgTextOptions& options;
  std::string indentation;
  std::string path;  // of the node that is being written, where comments are kept
};

}  // namespace

std::string ToConfigText(ConfigNode* node, const CfgTextOptions& options) {
  CfgWriter writer(options);
  writer.Write(node, options.name ? options.name : node->GetName());
  // A member is not moved by itself on return; without std::move the whole text would be copied.
  return std::move(writer.text);
}

std::string ToConfigLine(std::string_view text) {
  return ReplaceAll(text, "\n", "\\n");
}

// A backslash of the text itself comes with the character that it escapes.
std::string FromConfigLine(std::string_view line) {
  std::string text;
  for (size_t i = 0; i < line.size(); i++) {
    // A backslash at the very end has nothing to escape and stays as it is.
    if (line[i] != '\\' || i + 1 == line.size()) {
      text += line[i];
    } else if (line[++i] == 'n') {
      text += '\n';
    } else {
      // Both characters are kept and passed over together. In two backslashes followed by "n", the
      // second belongs to the first, so the "n" does not become a line end.
      text.append({'\\', line[i]});
    }
  }
  return text;
}
