#include "script/script_fixture.h"
#include "support/scratch_directory.h"

TEST_F(ScriptTest, TextGivesWayToTheValuesOfItsReferences) {
  Set("volatile.x", "X");
  Set("volatile.a.b", "<$volatile.x>");
  Set("volatile.two words", "2");
  Set("volatile.self", "me and $volatile.self");
  const struct {
    const char* text;
    const char* expanded;
  } cases[] = {
      {"", ""},
      {"plain { } \\ text", "plain { } \\ text"},
      {"see $volatile.a.b.", "see <X>."},
      {"$(volatile.two words)$volatile.x$", "2X$"},
      {"\\$x \\{=1=} \\n $volatile.x", "$x {=1=} \\n X"},
      {"$ ", "(EMPTYVARNAME) "},
      {"$volatile.self", "me and $volatile.self"},
      {"a{= 1 + 1 =}b", "a2b"},
      {"{= '$' . 'volatile.x' =}", "X"},
      {"{= int i = 1; =}{= i++; i =}$i", "22"},
      {"{= subroutine(twice(string s), (s . s)); =}{= twice('{= 1 =}') =}", "11"},
      {"one {= if true then return; =} two", "one "},
      {"{= print('$volatile.x') # a comment =}", "X"},
  };
  for (auto& c : cases) EXPECT_EQ(Expand(c.text), c.expanded) << c.text;
  EXPECT_EQ(Run("i").substr(0, 12), "Syntax error") << "variables of a text end with it";
}

TEST_F(ScriptTest, ReferencesWithoutAMeaningRaiseUnlessTheyCameWithAValue) {
  Set("volatile.value", "save $50 of $nowhere, $(x {= oops( =} 5 $, $volatile.value");
  EXPECT_EQ(Expand("$volatile.value"), Get("volatile.value"));
  EXPECT_EQ(Expand("$1"), "Reference to $1, but last regular expression did not match");
  EXPECT_EQ(Expand("a $(b"), "Evaluation error: ')' is missing after '(b'");
  EXPECT_EQ(Expand("$nowhere"), "unknown variable 'nowhere' in expression");

  EXPECT_EQ(Run("matches_regular_expression('user=$x', '([a-z]+)=(.*)(y)?')"), "true");
  EXPECT_EQ(Expand("$1 $2 $3 $44"), "user $x  ") << "matched text is data";
}

TEST_F(ScriptTest, ErrorsInTextsNameTheirPlace) {
  Set("templates.page", "one\n$templates.part\n");
  Set("templates.part", "{= int i; while (i < 3) (i++; i) =}\n{= volatile.n =}\n$volatile.n");
  EXPECT_EQ(Expand("$templates.page"), "unknown variable 'volatile.n' in expression");
  EXPECT_NE(traceback.find("Tivlex at templates.part:2"), std::string::npos) << traceback;
  Set("lib.show", "\nprint(templates.page)");
  RunNode("lib.show");
  EXPECT_NE(traceback.find("Tivlex at templates.part:2\n          called from Tivlex at lib.show:2"), std::string::npos)
      << traceback;
  Set("volatile.n", "5");
  EXPECT_EQ(Expand("$templates.page"), "one\n123\n5\n5\n");
  Set("templates.part", "\n$nowhere");
  EXPECT_EQ(Expand("$templates.page"), "unknown variable 'nowhere' in templates.part:2");
  Set("templates.part", "a\nb $(c");
  EXPECT_EQ(Expand("$templates.page"), "Evaluation error: ')' is missing after '(c' (at templates.part:2)");
}

// Values that come from logs, requests and file names, on every road that leads through an expansion.
TEST_F(ScriptTest, OutsideTextIsShownAsItStands) {
  ScratchDirectory directory;
  const std::string evil = "{=write_file('" + directory.Path() + "x','y')=}";
  const std::string alsoReads = evil + "$volatile.secret";
  Set("volatile.secret", "secret");
  Set("lang_messages.ERROR_X", "Can't open '$param1'");
  Set("lang_messages.ERROR_READ_FILE_MSG", "Can't read '$param1'");

  EXPECT_EQ(ValueOrError([&]() -> std::string { RaiseMessage(ctx, "$lang_messages.ERROR_X", {alsoReads}); }),
            "Can't open '" + alsoReads + "'");
  EXPECT_NE(Run("read_file(\"" + alsoReads + "\")").find(alsoReads), std::string::npos);

  Set("volatile.rows.a.label", evil);
  Set("volatile.rows.b.label", "{");
  EXPECT_EQ(Run("sort('volatile.rows', 'field:label,alphabetical,ascending', true); node_name('volatile.rows'[0])"),
            "b");
  EXPECT_EQ(Run("print(volatile.rows.a.label)"), evil);
  EXPECT_EQ(Expand("$volatile.rows.a.label {= volatile.rows.a.label =}"), evil + " " + evil);
  // Escaped once is enough, whether the page prints the text, joins it or inserts it.
  Set("volatile.value", alsoReads);
  EXPECT_EQ(Expand("{= print(escape(volatile.value)); escape(volatile.value) =}"), alsoReads + alsoReads);
  EXPECT_EQ(Expand("{= length(print('\\$')) . print('\\$') =}"), "1$");

  Set("volatile.twice", "{= print(volatile.twice) . print(volatile.twice) =}");
  EXPECT_EQ(Expand("$volatile.twice"), Get("volatile.twice"));

  // Nor does it prepare something that acts later, with the rights of other code.
  for (const char* statement :
       {"volatile.secret = 1", "set_node_value('volatile.secret', 1)", "split('1', ',', 'volatile.secret')",
        "subroutine(f(), (1))", "delete_node('volatile.secret')"}) {
    std::string text = std::string("{=") + statement + "=}";
    Set("volatile.value", text);
    EXPECT_EQ(Expand("$volatile.value"), text);
    EXPECT_EQ(Run("volatile.secret"), "secret");
  }
  EXPECT_EQ(directory.Count(), 0U);

  for (const char* text : {"$templates.part", "{= print(templates.part) =}", "{= print(@'templates.part') =}"}) {
    Set("templates.part", evil);
    EXPECT_EQ(Expand(text), "");
    EXPECT_EQ(directory.Count(), 1U) << text << ": texts of the installation may act";
    std::filesystem::remove(directory.Path() + "x");
  }
}
