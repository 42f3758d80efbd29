/*
 * Replaces references to shared rules in the values of a format by the text of those rules.
 * InsertFormatRules goes through the whole tree below the node; it and RenameFields both rest on
 * ReplaceMatches. Text that was put in is not searched again, so a reference inside a rule stays
 * as it is.
 */
#include "config/format_rules.h"

#include <map>
#include <string>

#include "base/regexp.h"
#include "base/split_string.h"
#include "config/config_node.h"
#include "config/process_state.h"

namespace {

// The text with each part that the expression matches replaced.
template <class Replacement>
std::string ReplaceMatches(std::string_view text, const Regexp& expression, Replacement replacement) {
  std::string result;
  RegexpMatch match;
  while (expression.Search(text, match)) {
    result += text.substr(0, match.Start(0));
    result += replacement(match);
    // Positions count from the start of what is left. An expression that matches nothing at all
    // would keep this loop from moving on.
    text.remove_prefix(match.End(0));
  }
  return result.append(text);
}

// "page: cs_uri_stem, operation: cs_method"
std::string RenameFields(std::string_view rule, std::string_view list) {
  std::map<std::string, std::string> names;
  for (const std::string& pair : SplitString(list, ", ")) {
    const size_t colon = pair.find(": ");
    // The caller's expression ensures that every pair has its ": ".
    names[pair.substr(0, colon)] = pair.substr(colon + 2);
  }
  // Whole words are looked up, so "page" leaves "page_views" alone.
  return ReplaceMatches(rule, CompileRegexp("[a-z0-9_]+"), [&](const RegexpMatch& word) {
    const auto name = names.find(std::string(word[0]));
    return name == names.end() ? std::string(word[0]) : name->second;
  });
}

}  // namespace

void InsertFormatRules(ConfigNode* format) {
  for (ConfigNode* node : format->Subnodes()) InsertFormatRules(node);
  if (!Contains(format->GetText(), "$format_rules.")) return;
  const std::string pair = "[a-z0-9_]+: [a-z0-9_]+";
  // Group 1 is the path of the rule, group 3 the list without its parentheses.
  const Regexp reference = CompileRegexp("[$](format_rules[.][a-z0-9_]+)([(](" + pair + "(, " + pair + ")*)[)])?");
  ConfigNode* root = format->GetContext().processState.root;
  const std::string text = ReplaceMatches(format->GetText(), reference, [&](const RegexpMatch& match) {
    const std::string rule(root->GetSubnodeByPath(match[1], IfMissing::Raise)->GetText());
    return match[3].empty() ? rule : RenameFields(rule, match[3]);
  });
  format->SetStringValue(text, format->GetTextKind());
}
