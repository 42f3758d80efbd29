/*
 * Turns configuration text into nodes, word by word. ParseConfigText sets up a CfgReader, whose
 * Read handles the top entry and then calls ReadEntry until no group is open. Opening a group only
 * pushes its node on openGroups, and "}" pops it, so the next entry belongs to whatever node is on
 * top. "inherit" is resolved as soon as it is read, by MergeNode, which copies values and subnodes
 * from one node to another.
 */
#include "config/cfg_reader.h"

#include <algorithm>
#include <vector>

#include "base/cfg_tokenizer.h"
#include "base/errors.h"
#include "config/cfg_names.h"
#include "config/cfg_writer.h"
#include "config/config_node.h"
#include "config/config_state.h"
#include "config/installation.h"
#include "config/node_access.h"
#include "config/process_state.h"

// Reads one text. The groups that are open lie on a stack of its own, not on the program's.
class CfgReader {
 public:
  CfgReader(RunContext& ctx, std::string_view text, const sstring& sourceName, CfgKind kind, TextKind textKind)
      : ctx(ctx),
        words(text, sourceName, processSwitches.configParsingDebug ? ctx.debugStream.get() : nullptr),
        kind(kind),
        textKind(textKind) {}

  size_t Line() const { return words.Line(); }

  void Read(ConfigNode* node) {
    // A text without any word is no error; the node stays as it was.
    if (!words.Next()) return;
    if (words.Is("{")) {
      // A text that begins with "{" has no top name to check, so the node takes the name of
      // anonymous groups, whatever the kind of the text.
      node->SetName(anonymousNodeName);
      openGroups.push_back(node);
    } else {
      CheckTopName(node);
      ReadAssignment(node);
    }
    while (!openGroups.empty()) ReadEntry(openGroups.back());
    // A "}" too many would cut off the rest of a file, and the next saving would lose it.
    if (words.Next())
      throw Error("$lang_messages.ERROR_TEXT_AFTER_END_OF_CONFIG", {words.ShownToken(), node->GetName()});
  }

 private:
  void CheckTopName(ConfigNode* node) {
    if (words.Token() == node->GetName() || kind == CfgKind::AnyName) return;
    // A node that still carries the placeholder takes the name of the text even when the kind does
    // not ask for it.
    if (kind == CfgKind::TakeName || node->GetName() == namePlaceholder) return node->SetName(words.Token());
    throw Error("$lang_messages.ERROR_UNEXPECTED_NODE_NAME")
        .With("expected_name", node->GetName())
        .With("found_name", words.ShownToken());
  }

  void ReadEntry(ConfigNode* group) {
    if (!words.Next()) throw Error("$lang_messages.ERROR_UNEXPECTED_END_OF_CONFIG_UNTERMINATED_CURLY");
    if (words.Is("}")) {
      openGroups.pop_back();
    } else if (words.Is("{")) {
      OpenGroup(AddSubnode(group, anonymousNodeName));
    } else if (words.Is("value")) {
      ReadOwnValue(group);
    } else {
      // Must be asked first: the calls below move on to other words. The merge happens at this
      // place in the text, so inherited values replace those read before it in the group, and
      // entries that follow replace the inherited ones.
      bool inherits = words.Is("inherit") && kind != CfgKind::Option;
      ConfigNode* node = GetEntry(group);
      ReadAssignment(node);
      if (inherits) Inherit(group, node);
    }
  }

  // A bare name with a dot is a path; quoted it is a name.
  ConfigNode* GetEntry(ConfigNode* group) {
    std::string_view name = words.Token();
    if (words.IsPlain() && IsPathBelow(name)) {
      // A path can go down several levels at once, so the depth is counted from the tree and not
      // from openGroups. For "a.b.c" in a group at the third level, 2 dots and 3 nodes from the
      // group up to the top make 5.
      size_t depth = std::count(name.begin(), name.end(), '.');
      for (ConfigNode* node = group; node; node = node->GetParent()) ++depth;
      CheckDepth(depth);
      return group->LookUp(name, IfMissing::Create);
    }
    return group->GetDirectSubnode(name, IfMissing::Create);
  }

  // Text comes from requests, too: it must not reach other groups than its own.
  static bool IsPathBelow(std::string_view name) {
    // "a.b" is a path. ".a", "a.", "a..b" and "*.a" are not, and GetEntry takes them as the name
    // of a direct subnode. The search for a dot comes first, so front() and back() never see an
    // empty name.
    return name.find('.') != name.npos && name.front() != '.' && name.back() != '.' && name.find("..") == name.npos &&
           name.find("*.") == name.npos;
  }

  // The part behind a name: " = value", " = { ..." or " ;".
  void ReadAssignment(ConfigNode* node) {
    if (!words.Next()) throw Error("$lang_messages.ERROR_UNEXPECTED_END_OF_CONFIG");
    // The marker is stored as the value; the writer recognizes it and writes "name ;" again.
    if (words.Is(";")) return SetValue(node, noValue, TextKind::Template);
    if (!words.Is("=")) {
      const std::string name = node->GetFullName();  // after a forgotten quote it is many lines
      throw Error("$lang_messages.ERROR_UNEXPECTED_EQUAL", {name.substr(0, name.find('\n')), words.ShownToken()});
    }
    if (!words.Next()) throw Error("$lang_messages.ERROR_UNEXPECTED_END_OF_CONFIG");
    // Only the group is opened here; Read fetches its entries afterwards. A value that the node
    // already has stays.
    if (words.Is("{")) return OpenGroup(node);
    SetValue(node, words.Token(), words.GetTextKind());
  }

  void ReadOwnValue(ConfigNode* group) {
    if (!words.Next()) throw Error("$lang_messages.ERROR_UNEXPECTED_END_OF_CONFIG_UNTERMINATED_CURLY");
    if (!words.Is("=")) {
      throw Error("$lang_messages.ERROR_SYNTAX_ERROR_AFTER_NODE_NAME")
          .With("subnode_name", "value")
          .With("token", words.ShownToken());
    }
    if (!words.Next()) throw Error("$lang_messages.ERROR_UNEXPECTED_END_OF_CONFIG");
    // Followed by "{", the word is no longer the group's own value but an ordinary subnode called
    // "value".
    if (words.Is("{")) return OpenGroup(group->GetDirectSubnode("value", IfMissing::Create));  // a node of this name
    SetValue(group, words.Token(), words.GetTextKind());
  }

  void SetValue(ConfigNode* node, std::string_view value, TextKind valueKind) {
    // Data overrides what the quoting of the single value says; where the text is a template, the
    // value's own kind counts.
    node->SetStringValue(value, textKind == TextKind::Data ? textKind : valueKind);
    if (kind == CfgKind::Edit) node->MarkModified();
  }

  void OpenGroup(ConfigNode* node) {
    // The size is taken before the new group is added, so at most maximumNodeDepth groups are open
    // at once.
    CheckDepth(openGroups.size());
    openGroups.push_back(node);
  }

  void CheckDepth(size_t depth) {
    if (depth >= maximumNodeDepth)
      throw Error("$lang_messages.ERROR_CONFIG_NESTED_TOO_DEEPLY", {std::to_string(maximumNodeDepth)});
  }

  void Inherit(ConfigNode* group, ConfigNode* node) {
    // The path starts at the root of the whole configuration, not at the group; a node that is
    // missing is an error.
    ConfigNode* source = ctx.processState.root->GetSubnodeByPath(node->GetText(), IfMissing::Raise);
    const RunOptions& runOptions = ctx.State<ConfigState>().runOptions;
    if (!runOptions.ListIn(source).empty()) {  // they are not for others, whose files would keep them
      // The temporary node needs the name of the source, because ToConfigText writes that name and
      // CheckTopName compares it when the text is read back.
      OwnedNode stored(NewNode(ctx, nullptr, source->GetName()));
      ParseConfigText(stored.get(), ToConfigText(source, {.runOptions = &runOptions}), source->GetFullName());
      MergeNode(group, stored.get());
    } else {
      MergeNode(group, source);
    }
    // The label names the source and not the group that inherits. A label that the group got
    // before this line goes, too; one that follows in the text stays.
    if (ConfigNode* label = group->FindSubnode("_label")) group->DeleteSubnode(label);
  }

  RunContext& ctx;
  CfgTokenizer words;
  CfgKind kind;
  TextKind textKind;
  std::vector<ConfigNode*> openGroups;
};

void ParseConfigText(ConfigNode* node, std::string_view text, const sstring& sourceName, CfgKind kind,
                     TextKind textKind) {
  // Whatever the caller passed as the kind of text, values from outside are data.
  if (kind == CfgKind::Option) textKind = TextKind::Data;
  CfgReader reader(node->GetContext(), text, sourceName, kind, textKind);
  // A function, so that the line is asked for when the note is made and tells how far the reader
  // has come.
  const auto place = [&] {
    return "\n    Error occurred while reading config '" + sourceName + "', line " + std::to_string(reader.Line());
  };
  WithErrorNote(place, [&] { reader.Read(node); });
}

void ReadConfigFromString(ConfigNode* node, std::string_view text, const sstring& sourceName, CfgKind kind) {
  if (!text.empty()) ParseConfigText(node, text, sourceName, kind);
}

void MergeNode(ConfigNode* target, ConfigNode* source) {
  // Looks whether the target is the source or lies inside it. Merging "site" into "site.a" would
  // add subnodes to the very tree that is being walked; the copy stands apart from it, so the
  // repeated call gets past this check.
  for (ConfigNode* node = target; node; node = node->GetParent()) {
    if (node != source) continue;
    // What is added to the target must not be merged again.
    OwnedNode copy(source->Clone());
    return MergeNode(target, copy.get());
  }
  bool isLeaf = source->GetSubnodeCount() == 0;
  // A leaf hands over even an empty value. A group without a value of its own leaves the target's
  // value alone.
  if (isLeaf || !source->GetText().empty()) target->SetStringValue(source->GetText(), source->GetTextKind());
  for (ConfigNode* node : source->Subnodes()) {
    // Anonymous groups all share one name, so finding by name would melt them together. They are
    // always added: one in the target and two in the source make three.
    bool isAnonymous = node->GetName() == anonymousNodeName;
    ConfigNode* match = isAnonymous ? nullptr : target->FindSubnode(node->GetName());
    MergeNode(match ? match : AddSubnode(target, node->GetName()), node);
  }
}

sstring MakeSafeNodeName(std::string_view text) {
  std::string name(text);
  for (char& c : name) {
    // Works on bytes and keeps the length: "a b.c" becomes "a_b_c", and a letter of two bytes in
    // UTF-8 becomes "__". Different texts can give the same name, as "a b" and "a.b" do.
    bool isSafe = (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '_' || c == '-';
    if (!isSafe) c = '_';
  }
  return name;
}
