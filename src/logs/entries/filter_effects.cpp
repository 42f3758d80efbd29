/*
 * Works out what a log filter does by walking its parse tree, without running it.
 * FindFilterEffects parses the text and hands the root to an EffectFinder, whose Visit descends
 * and writes all it finds into one FilterEffects. There areKnown begins as true and can only fall,
 * so that whatever the walk cannot account for counts as unknown. Fields that are only compared
 * with constant texts are kept apart from those read in full, as questions that Ask can answer for
 * a value.
 */
#include "logs/entries/filter_effects.h"

#include <algorithm>
#include <optional>
#include <set>
#include <string>
#include <string_view>

#include "config/config_node.h"
#include "config/labels.h"
#include "config/log_fields.h"
#include "config/messages.h"
#include "config/profile.h"
#include "logs/entries/line_layout.h"
#include "script/parser/node_kinds.h"
#include "script/parser/parser.h"

namespace {

// Whether a regular expression has matched when the condition has this outcome.
bool ImpliesMatch(const ParseNode& condition, bool outcome) {
  if (condition.IsConstant()) return false;
  const std::string_view kind = condition.KindName();
  if (kind == "matches_regular_expression") return outcome;
  // Negation turns the outcome round: in the else branch of "if (not (a matches b))" the "not" is
  // false, so the match itself was true.
  if (kind == "not") return ImpliesMatch(*condition.arguments[0], !outcome);
  // A true "and" means that each part was true and a false "or" that each was false, so one part
  // that implies a match is enough. A false "and" or a true "or" does not tell which part decided,
  // and the answer is false.
  return kind == (outcome ? "and" : "or") &&
         std::ranges::any_of(condition.arguments, [&](const ParseNode* part) { return ImpliesMatch(*part, outcome); });
}

// Whether the argument of an operation is only evaluated when the first one has an outcome, and which.
std::optional<bool> GetNeededOutcome(std::string_view operation, size_t argument) {
  if (operation == "if" && argument > 0) return argument == 1;
  if ((operation == "and" || operation == "or") && argument > 0) return operation == "and";
  return {};
}

// "not page eq '/cart'" is "(not page) eq '/cart'", which never holds.
bool ComparesNegation(RunContext& ctx, const ParseNode& node) {
  const std::string_view kind = node.KindName();
  const bool isComparison = kind.starts_with("string_") || kind.starts_with("numerical_");
  if (!isComparison || node.arguments.size() != 2 || node.arguments[0]->KindName() != "not") return false;
  if (!node.arguments[1]->IsConstant()) return true;
  const std::string_view expected = node.arguments[1]->constant.Text(ctx);
  return expected != "true" && expected != "false";
}

std::optional<TextQuestion::Kind> FindQuestion(std::string_view operation) {
  using Kind = TextQuestion::Kind;
  // Inequality asks the same question: whoever knows the answer to one knows the other.
  if (operation == "string_equal" || operation == "string_not_equal") return Kind::IsEqual;
  if (operation == "starts_with") return Kind::StartsWith;
  if (operation == "ends_with") return Kind::EndsWith;
  if (operation == "contains") return Kind::Contains;
  return {};
}

class EffectFinder {
 public:
  EffectFinder(RunContext& ctx, const LogFieldSet& logFields, FilterEffects& effects)
      : ctx(ctx), logFields(logFields), effects(effects) {}

  // `hasMatch`: a regular expression has matched on the way here, so that its groups are not those of another line.
  void Visit(const ParseNode& node, bool hasMatch) {
    if (node.IsConstant()) return;
    std::string_view kind = node.KindName();
    if (kind == "current_log_line") {
      effects.readsLine = true;
      return;
    }
    if (kind == "get_log_field") return AddField(node, effects.fieldsRead);
    // This has to come before the general walk below, which would reach the get_log_field inside
    // and record the field as read in full. Where AddComparison declines, that is what happens.
    if (const auto question = FindQuestion(kind); question && AddComparison(node, *question)) return;
    if (kind == "set_log_field" || kind == "convert_field_map") {
      if (kind == "convert_field_map") AddField(node, effects.fieldsRead);
      AddField(node, effects.fieldsSet);
      // Argument 0 names the field and is dealt with, so only the new value is left to visit.
      // Returning here also keeps the isPure test away from these operations.
      return Visit(*node.arguments[1], hasMatch);
    }
    if (kind == "define_local_variable") {
      // Definitions count in the order of the walk: a use visited before its definition makes the
      // effects unknown, and so does one whose name is not constant.
      if (const Value* name = ConstantArgument(node)) variables.emplace(name->Text(ctx));
      return;
    }
    if (kind == "variable_value") return RequireOwnVariable(*node.arguments[0]);
    if (kind == "set" || kind == "concatenate_and_set") {
      RequireOwnVariable(*node.arguments[0]);
      return Visit(*node.arguments[1], hasMatch);
    }
    // The groups of an expression belong to this line only behind a match; other operations that
    // get here are judged by isPure.
    const bool isKnown = kind == "numerical_variable_value" ? hasMatch : node.kind->isPure;
    effects.areKnown = effects.areKnown && isKnown;
    effects.hasMisplacedNot = effects.hasMisplacedNot || ComparesNegation(ctx, node);

    for (size_t i = 0; i < node.arguments.size(); i++) {
      const std::optional<bool> outcome = GetNeededOutcome(kind, i);
      // What one argument matches reaches another only through the needed outcome: in "(a matches
      // b) and c", c is visited with hasMatch, because it runs only after a true first argument.
      // With "or" it is not.
      Visit(*node.arguments[i], hasMatch || (outcome && ImpliesMatch(*node.arguments[0], *outcome)));
    }
  }

 private:
  static const Value* ConstantArgument(const ParseNode& node) {
    return node.arguments[0]->IsConstant() ? &node.arguments[0]->constant : nullptr;
  }

  void AddField(const ParseNode& node, std::vector<int>& fields) {
    const Value* name = ConstantArgument(node);
    int field = name ? logFields.FindField(name->Text(ctx)) : -1;
    if (field == -1) {
      effects.areKnown = false;
    } else if (std::ranges::find(fields, field) == fields.end()) {
      fields.push_back(field);
    }
  }

  // "field eq 'text'"
  bool AddComparison(const ParseNode& node, TextQuestion::Kind question) {
    const ParseNode& compared = *node.arguments[0];
    if (compared.IsConstant() || compared.KindName() != "get_log_field" || !node.arguments[1]->IsConstant())
      return false;
    const Value* name = ConstantArgument(compared);
    const int field = name ? logFields.FindField(name->Text(ctx)) : -1;
    if (field == -1) return false;
    effects.fieldsCompared[field].push_back({question, std::string(node.arguments[1]->constant.Text(ctx))});
    return true;
  }

  // A variable that the script makes itself begins anew with each line.
  void RequireOwnVariable(const ParseNode& designator) {
    bool isOwn = designator.IsConstant() && variables.contains(std::string(designator.constant.Text(ctx)));
    effects.areKnown = effects.areKnown && isOwn;
  }

  RunContext& ctx;
  const LogFieldSet& logFields;
  FilterEffects& effects;
  std::set<std::string> variables;
};

}  // namespace

bool TextQuestion::Ask(std::string_view value) const {
  switch (kind) {
    case Kind::IsEqual:
      return value == text;
    case Kind::StartsWith:
      return value.starts_with(text);
    case Kind::EndsWith:
      return value.ends_with(text);
    case Kind::Contains:
      return Contains(value, text);
  }
  return false;
}

FilterEffects& FilterEffects::operator+=(const FilterEffects& other) {
  areKnown = areKnown && other.areKnown;
  readsLine = readsLine || other.readsLine;
  hasMisplacedNot = hasMisplacedNot || other.hasMisplacedNot;
  // Unlike AddField, this does not look for duplicates: a field 3 that both scripts set stands
  // twice in fieldsSet, which makes no difference to Sets.
  fieldsRead.insert(fieldsRead.end(), other.fieldsRead.begin(), other.fieldsRead.end());
  fieldsSet.insert(fieldsSet.end(), other.fieldsSet.begin(), other.fieldsSet.end());
  for (const auto& [field, questions] : other.fieldsCompared) {
    fieldsCompared[field].insert(fieldsCompared[field].end(), questions.begin(), questions.end());
  }
  return *this;
}

FilterEffects FindFilterEffects(Profile& profile, ConfigNode* filter) {
  FilterEffects effects;
  std::shared_ptr<const ParseTree> tree =
      ParseInfixStatements(profile.GetContext(), filter->GetText(), filter, FieldNames::Log);
  // No match precedes the root, hence false. A tree without a root leaves the defaults: known
  // effects that touch no field.
  if (tree->root) EffectFinder(profile.GetContext(), profile.GetLogFields(), effects).Visit(*tree->root, false);
  return effects;
}

std::string DescribeMisplacedNots(Profile& profile) {
  std::string text;
  for (const LineLayout::Filter& filter : GetLineLayout(profile)->filters) {
    ConfigNode* node = filter.node.Get();
    // The null test has to come first, as FindFilterEffects reads the text of the node.
    if (!node || filter.disabled || !FindFilterEffects(profile, node).hasMisplacedNot) continue;
    text += " " +
            GetMessageText(profile.GetContext(), "$lang_messages.MSG_FILTER_WITH_MISPLACED_NOT", {GetNodeLabel(node)});
  }
  return text;
}
