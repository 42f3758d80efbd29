#include "config/cfg_writer.h"

#include "config/cfg_names.h"
#include "config/config_node.h"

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

// Names are written bare unless the reader would take them for something else.
bool NeedsQuotes(std::string_view name) {
  return name.find_first_of(" \t\r\n\"'`\\#.") != name.npos || name == "{" || name == "}" || name == "=" ||
         name == ";" || name == "value" || name == "inherit";
}

class CfgWriter {
 public:
  CfgWriter(RunContext& ctx, const CfgTextOptions& options)
      : ctx(ctx), options(options), indentation(options.indentation) {}

  void Write(ConfigNode* node, std::string_view name) {
    if (options.onlyModified && !node->IsModified()) return;
    if (node->GetSubnodeCount(ctx) > 0 || name == anonymousNodeName) {
      WriteGroup(node, name);
    } else if (options.withDescriptions || (name != "mintdesc" && name != "shortdesc")) {
      WriteLeaf(node, name);
    }
  }

  std::string text;

 private:
  void WriteGroup(ConfigNode* node, std::string_view name) {
    bool isAnonymous = name == anonymousNodeName;
    text += indentation;
    if (!isAnonymous) {
      WriteName(name);
      text += " = ";
    }
    text += "{\n";
    indentation += "  ";
    if (!node->GetText(ctx).empty()) {
      text += indentation;
      text += "value = ";
      WriteValue(node);
    }
    for (ConfigNode* subnode : node->Subnodes(ctx)) Write(subnode, subnode->GetName());
    indentation.resize(indentation.size() - 2);
    text += indentation;
    text += "}";
    // A name with a line end would end the comment.
    if (!isAnonymous && !NeedsQuotes(name)) {
      text += " # ";
      text += name;
    }
    text += '\n';
  }

  void WriteLeaf(ConfigNode* node, std::string_view name) {
    text += indentation;
    WriteName(name);
    if (node->GetText(ctx) == noValue) {
      text += " ; \n";
      return;
    }
    text += " = ";
    WriteValue(node);
  }

  void WriteName(std::string_view name) {
    if (NeedsQuotes(name)) {
      AppendQuotedValue(text, name);
    } else {
      text += name;
    }
  }

  void WriteValue(ConfigNode* node) {
    if (options.withTypes) text += TypeLabel(node->GetType());
    AppendQuotedValue(text, node->GetText(ctx), node->GetTextKind(ctx));
    text += '\n';
  }

  RunContext& ctx;
  const CfgTextOptions& options;
  std::string indentation;
};

}  // namespace

void AppendQuotedValue(std::string& text, std::string_view value, TextKind kind) {
  text += '"';
  const char* specials = kind == TextKind::Data ? "\\\n\"${" : "\\\n\"";
  for (;;) {
    size_t special = value.find_first_of(specials);
    text += value.substr(0, special);
    if (special == value.npos) break;
    value.remove_prefix(special);
    if (value[0] != '{' || value.starts_with("{=")) text += '\\';
    text += value[0] == '\n' ? 'n' : value[0];
    value.remove_prefix(1);
  }
  text += '"';
}

std::string ToConfigText(RunContext& ctx, ConfigNode* node, const CfgTextOptions& options) {
  CfgWriter writer(ctx, options);
  writer.Write(node, options.name ? options.name : node->GetName());
  return std::move(writer.text);
}
