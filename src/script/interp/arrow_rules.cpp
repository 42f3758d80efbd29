/*
 * Rewrites a word by the first matching rule of a configuration list. ApplyArrowRule gets the
 * compiled rules from GetRules, which attaches an ArrowRules object to the list node at the first
 * use and lets it refresh itself at each use. The rules are then tried in the order of the
 * subnodes, and FillTemplate builds the result from the groups of the match. Later calls for the
 * same list share the compiled rules.
 */
#include "script/interp/arrow_rules.h"

#include <vector>

#include "base/errors.h"
#include "base/regexp.h"
#include "config/config_node.h"
#include "config/process_state.h"

namespace {

// The rules of one list, compiled once. A faulty rule is reported when its turn comes, not before.
class ArrowRules : public FieldSetDef {
 public:
  struct Rule {
    ConfigNode* node;
    std::string_view pattern;  // in the text of the node
    std::string_view replacement;
    bool hasArrow;
    Regexp expression;
  };

  using FieldSetDef::FieldSetDef;
  void Load() override;

  std::vector<Rule> rules;
};

}  // namespace

void ArrowRules::Load() {
  constexpr std::string_view arrow = " -> ";
  rules.clear();
  for (ConfigNode* rule : node->Subnodes()) {
    std::string_view text = rule->GetText();
    // The first arrow splits the text: "a -> b -> c" has the pattern "a" and the template "b ->
    // c". The blanks belong to the arrow, so "a->b" counts as a rule without one.
    size_t end = text.find(arrow);
    if (end == text.npos) {
      rules.push_back({rule, {}, {}, false, {}});
    } else {
      std::string_view pattern = text.substr(0, end);
      rules.push_back({rule, pattern, text.substr(end + arrow.size()), true, Regexp(pattern)});
    }
  }
}

// "$" and one digit stand for the text of that group; what is inserted is not looked at again.
static std::string FillTemplate(std::string_view text, const RegexpMatch& match) {
  std::string result;
  for (size_t i = 0; i < text.size(); i++) {
    if (text[i] == '$' && i + 1 < text.size() && text[i + 1] >= '0' && text[i + 1] <= '9') {
      // The increment skips the digit. Only one digit is read, so "$12" gives group 1 followed by
      // "2".
      result += match[static_cast<size_t>(text[++i] - '0')];
    } else {
      result += text[i];
    }
  }
  return result;
}

static const ArrowRules& GetRules(RunContext& ctx, std::string_view listPath) {
  ConfigNode* list = ctx.processState.root->GetSubnodeByPath(listPath, IfMissing::Raise);
  if (!list->definition) list->definition = std::make_unique<ArrowRules>(list);
  // The cast is unchecked: it relies on no other kind of definition being attached to a node that
  // serves as a rule list.
  auto& rules = static_cast<ArrowRules&>(*list->definition);
  rules.RefreshIfStale();
  return rules;
}

std::string ApplyArrowRule(RunContext& ctx, std::string_view listPath, std::string_view word) {
  RegexpMatch match;
  for (const ArrowRules::Rule& rule : GetRules(ctx, listPath).rules) {
    if (!rule.hasArrow) throw PlainError(std::string("No -> found in ") + rule.node->GetFullName());
    if (!rule.expression.IsValid()) {
      throw Error("$lang_messages.ERROR_INVALID_REGEXP_IN_RULES", {listPath, rule.pattern});
    }
    // The filled template is the whole result, not the word with its matching part replaced. With
    // "^(.*)y$ -> $1ies", "query" has "quer" as group 1 and becomes "queries".
    if (rule.expression.Search(word, match)) return FillTemplate(rule.replacement, match);
  }
  return std::string(word);
}
