// Regular expressions, wildcards and the rule lists of the language module.

#include "base/regexp.h"
#include "script/interp/arrow_rules.h"
#include "script/interp/builtin.h"
#include "script/interp/interpreter.h"

// One trace line for each group that took part, with the number by which the script can refer to it.
static void TraceGroups(Call& call, const RegexpMatch& match) {
  for (size_t i = 0; i < match.Count(); i++) {
    if (match.Start(i) < 0) continue;
    // Single digits get a leading zero: group 3 is traced as "03", group 12 as "12".
    std::string number = (i < 10 ? "0" : "") + std::to_string(i);
    call.Trace("$lang_messages.MSG_SET_DOLLAR_VAR", {number, match[i]});
  }
}

static Value MatchesRegularExpression(Call& call) {
  // One object per thread serves later calls too, so it is read only after this call's own search
  // has succeeded.
  static thread_local RegexpMatch match;
  std::string_view text = call.FirstText();
  std::string_view pattern = call.Text(1);
  if (call.Tracing()) call.Trace("$lang_messages.MSG_MATCHING_REGEXP", {text, pattern});
  bool matched = call.Pattern(1).Search(text, match);
  // A failed search records nothing here, so it does not replace the groups of an earlier match.
  if (matched) GetLastMatch(call.ctx).Record(text, match);
  if (call.Tracing()) {
    call.Trace("$lang_messages.MSG_REGULAR_EXPRESSION_MATCHED", {matched ? "true" : "false"});
    if (matched) TraceGroups(call, match);
  }
  // Both results are literals, which outlive the value, so it can borrow them without a copy.
  return Value::Borrowed(matched ? "true" : "false");
}

// Turns the wildcard into a regular expression that must fit the whole text. Unlike the function
// above, this one records no last match.
static Value MatchesWildcardExpression(Call& call) {
  struct Wildcard {
    std::string text;
    Regexp expression;
  };
  std::string_view text = call.Text(0);
  std::string_view wildcard = call.Text(1);
  if (call.Tracing()) call.Trace("$lang_messages.MSG_MATCHING_WILDCARD_EXPRESSION", {text, wildcard});
  auto& prepared = call.Prepared<Wildcard>([] { return Wildcard(); });
  // The expression is compiled at first use and again only when the wildcard differs from the one
  // kept with it, as it can when the argument is computed.
  if (!prepared.expression.IsValid() || prepared.text != wildcard) {
    prepared = {std::string(wildcard), CompileRegexp(WildcardToRegexp(wildcard, false))};
  }
  std::string_view result = prepared.expression.MatchesWhole(text) ? "true" : "false";
  if (call.Tracing()) {
    call.Trace("$lang_messages.MSG_WILDCARD_EXPRESSION_MATCHED", {result});
    call.Trace("$lang_messages.MSG_MATCHES_WILDCARD_EXPRESSION", {text, wildcard, result});
  }
  return Value::Borrowed(result);
}

static Value Capitalize(Call& call) {
  return ApplyArrowRule(call.ctx, "lang_stats.capitalize", call.Text(0));
}

static Value Pluralize(Call& call) {
  return ApplyArrowRule(call.ctx, "lang_stats.pluralize", call.Text(0));
}

static const PureBuiltinFamily patternsBuiltins{
    {"matches_regular_expression", MatchesRegularExpression},
    {"matches_wildcard_expression", MatchesWildcardExpression},
    {"capitalize", Capitalize},
    {"pluralize", Pluralize},
};
