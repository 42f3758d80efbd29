#include "script/script_fixture.h"
#include "support/test_profile.h"

// What the parser makes of an expression: "add(1, variable_value(x))".
static std::string Shape(RunContext& ctx, const ParseNode& node) {
  if (node.IsConstant()) return std::string(node.constant.Text(ctx));
  std::string text = std::string(node.KindName()) + "(";
  for (const ParseNode* argument : node.arguments) {
    text += (argument == node.arguments.front() ? "" : ", ") + Shape(ctx, *argument);
  }
  return text + ")";
}

TEST_F(ScriptTest, BareNamesAreFieldsWhereTheyAreWanted) {
  SetUpTestProfile(ctx, {{"log.fields.page.type", "page"},
                         {"log.fields.length.type", "flat"},
                         {"log.fields.data.type", "flat"},
                         {"database.fields.page.log_field", "page"},
                         {"database.fields.host.log_field", "host"}});
  const struct {
    FieldNames fieldNames;
    const char* text;
    const char* shape;
  } cases[] = {
      {FieldNames::Log, "page = length(page) . length",
       "set_log_field(page, concatenate(length(get_log_field(page)), get_log_field(length)))"},
      {FieldNames::Log, "if data eq 'x' then page .= 'y'",
       "if(string_equal(get_log_field(data), x), set_log_field(page, concatenate(get_log_field(page), y)))"},
      {FieldNames::Database, "page within '/a' or '/b' and host matches '*.org'",
       "and(or(within(database_field_value(page), /a), within(database_field_value(page), /b)), "
       "matches(database_field_value(host), *.org))"},
      {FieldNames::Database, "(page within '/a' or '/b' or '/c') and not (host matches_regexp '^a')",
       "and(or(or(within(database_field_value(page), /a), within(database_field_value(page), /b)), "
       "within(database_field_value(page), /c)), not(matches_regexp(database_field_value(host), ^a)))"},
      {FieldNames::Database, "page within '/a' or host within 'b' or session contains '/c'",
       "or(or(within(database_field_value(page), /a), within(database_field_value(host), b)), session_contains(/c))"},
  };
  for (const char* text : {"page = 'x'", "write_file('x', 'y')", "while (true) (page)", "include 'lib'"}) {
    EXPECT_EQ(ValueOrError([&] {
                return Shape(ctx, *ParseInfixStatements(ctx, text, nullptr, FieldNames::Database)->root);
              }).substr(0, 39),
              "Syntax error: A filter can only compare")
        << text;
  }
  for (auto& c : cases) {
    EXPECT_EQ(ValueOrError([&] { return Shape(ctx, *ParseInfixStatements(ctx, c.text, nullptr, c.fieldNames)->root); }),
              c.shape);
  }
}
