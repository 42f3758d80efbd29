/*
 * Parses statements with the names of log fields and compares the resulting tree, written out as
 * nested calls by Shape(), with the expected text.
 */
#include "script/script_fixture.h"
#include "support/test_profile.h"

// What the parser makes of an expression: "add(1, variable_value(x))".
static std::string Shape(RunContext& ctx, const ParseNode& node) {
  // Constants appear without quotes, so the name of a field as an argument looks like any other
  // text.
  if (node.IsConstant()) return std::string(node.constant.Text(ctx));
  std::string text = std::string(node.KindName()) + "(";
  for (const ParseNode* argument : node.arguments) {
    text += (argument == node.arguments.front() ? "" : ", ") + Shape(ctx, *argument);
  }
  return text + ")";
}

TEST_F(ScriptTest, BareNamesAreFieldsWhereTheyAreWanted) {
  SetUpTestProfile(
      ctx, {{"log.fields.page.type", "page"}, {"log.fields.length.type", "flat"}, {"log.fields.data.type", "flat"}});
  // Before a parenthesis "length" is the built-in, elsewhere the field. The target of an
  // assignment stays a name, while .= also reads it: page .= 'y' sets page to
  // concatenate(get_log_field(page), y).
  const struct {
    const char* text;
    const char* shape;
  } cases[] = {
      {"page = length(page) . length",
       "set_log_field(page, concatenate(length(get_log_field(page)), get_log_field(length)))"},
      {"if data eq 'x' then page .= 'y'",
       "if(string_equal(get_log_field(data), x), set_log_field(page, concatenate(get_log_field(page), y)))"},
  };
  for (auto& c : cases) {
    EXPECT_EQ(
        ValueOrError([&] { return Shape(ctx, *ParseInfixStatements(ctx, c.text, nullptr, FieldNames::Log)->root); }),
        c.shape);
  }
}
