/*
 * Checks how a text with $references and {= scripts =} is turned into what is shown. A value is
 * either a template, whose references and scripts work, or data, which is shown exactly as it
 * stands. The tests follow both kinds through joining, variables, nodes, errors and a saved file.
 * Expand() gives the expanded text or the error message, Run() the result of a script, and both
 * work on the nodes that Set() has filled before.
 */
#include "config/cfg_reader.h"
#include "config/cfg_writer.h"
#include "config/config_node.h"
#include "script/script_fixture.h"
#include "support/scratch_directory.h"

TEST_F(ScriptTest, TextGivesWayToTheValuesOfItsReferences) {
  Set("volatile.x", "X");
  Set("volatile.a.b", "<$volatile.x>");
  Set("volatile.two words", "2");
  Set("volatile.self", "me and $volatile.self");
  // The same signs as in a template, but as data: wherever this value turns up below, they have to
  // stay as they are.
  Set("volatile.data", "$volatile.x {= 1 =}", TextKind::Data);
  // A name ends before a dot that nothing follows, and names with blanks need parentheses. The
  // blocks of one text share their variables, also with its $references: i is 2 in the block and
  // in $i, hence "22". A return ends the whole text, not just its block. Two template pieces may
  // join to a reference, '$' and 'volatile.x', but a '$' before data stays a plain sign.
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
      {"$volatile.self", "The script calls itself without end, or is nested too deeply"},
      {"a{= 1 + 1 =}b", "a2b"},
      {"{= '$' . 'volatile.x' =}", "X"},
      {"{= int i = 1; =}{= i++; i =}$i", "22"},
      {"{= subroutine(twice(string s), (s . s)); =}{= twice('{= 1 =}') =}", "11"},
      {"one {= if true then return; =} two", "one "},
      {"{= print('$volatile.x') # a comment =}", "X"},
      {"{= 1; # a comment\r 2 =}", "12"},
      // Templates among the values of statements are expanded, and data between them stays what it is.
      {"{= 'a$volatile.x' . volatile.data . '<$volatile.x>' =}", "aX$volatile.x {= 1 =}<X>"},
      {"{= subroutine(show(string s), ('[$s]' . volatile.data)); =}{= show('1') . show('2') =}",
       "[1]$volatile.x {= 1 =}[2]$volatile.x {= 1 =}"},
      {"{= int i; while (i < 3) ('$i'; i++;) =}", "012"},
      {"{= '$' . volatile.data =}", "$$volatile.x {= 1 =}"},
      {"{= string s = 'x$volatile.x'; s =}{= s . volatile.data =}", "xXxX$volatile.x {= 1 =}"},
  };
  for (auto& c : cases) EXPECT_EQ(Expand(c.text), c.expanded) << c.text;
  EXPECT_EQ(Run("i").substr(0, 12), "Syntax error") << "variables of a text end with it";
}

TEST_F(ScriptTest, ReferencesWithoutAMeaningRaise) {
  // Has to come before the first match, since the groups of a match stay available to later texts.
  EXPECT_EQ(Expand("$1"), "Reference to $1, but last regular expression did not match");
  EXPECT_EQ(Expand("a $(b"), "Evaluation error: ')' is missing after '(b'");
  EXPECT_EQ(Expand("$nowhere"), "unknown variable 'nowhere' in expression");

  EXPECT_EQ(Run("matches_regular_expression('user=$x', '([a-z]+)=(.*)(y)?')"), "true");
  // $2 is the matched "$x", which is not looked up again. The optional third group took no part
  // and there is no group 44, so both are empty and only the blanks before them remain.
  EXPECT_EQ(Expand("$1 $2 $3 $44"), "user $x  ") << "matched text is data";
}

TEST_F(ScriptTest, ErrorsInTextsNameTheirPlace) {
  Set("templates.page", "one\n$templates.part\n");
  Set("templates.part", "{= int i; while (i < 3) (i++; i) =}\n{= volatile.n =}\n$volatile.n");
  EXPECT_EQ(Expand("$templates.page"), "unknown variable 'volatile.n' in expression");
  EXPECT_NE(traceback.find("Tivlex at templates.part:2"), std::string::npos) << traceback;
  Set("lib.show", "\nprint(templates.page)");
  RunNode("lib.show");
  // The error is placed in the inserted part and then in the calling script. The page between them
  // has no entry of its own.
  EXPECT_NE(traceback.find("Tivlex at templates.part:2\n          called from Tivlex at lib.show:2"), std::string::npos)
      << traceback;
  Set("volatile.n", "5");
  EXPECT_EQ(Expand("$templates.page"), "one\n123\n5\n5\n");
  Set("templates.part", "\n$nowhere");
  // For a plain reference the message itself names node and line; for one inside a script block,
  // as above, the traceback does.
  EXPECT_EQ(Expand("$templates.page"), "unknown variable 'nowhere' in templates.part:2");
  Set("templates.part", "a\nb $(c");
  EXPECT_EQ(Expand("$templates.page"), "Evaluation error: ')' is missing after '(c' (at templates.part:2)");
}

// Values that come from logs, requests and file names, on every road that leads to where a text is shown.
TEST_F(ScriptTest, OutsideTextIsShownAsItStands) {
  ScratchDirectory directory;
  // Would betray any expansion: the script would create a file, the reference would show the
  // secret, and the backslash before $x would vanish.
  const std::string evil = "{=write_file('" + directory.Path() + "x','y')=}$volatile.secret \\$x";
  Set("volatile.secret", "secret");
  Set("volatile.evil", evil, TextKind::Data);
  Set("lang_messages.ERROR_X", "Can't open '$param1'");

  EXPECT_EQ(ValueOrError([&]() -> std::string { throw Error("$lang_messages.ERROR_X", {evil}); }),
            "Can't open '" + evil + "'");
  // Joined, handed about, kept in variables and nodes, printed again and again.
  for (const char* page : {
           "$volatile.evil",
           "{= volatile.evil =}",
           "{= print(volatile.evil) =}",
           "{= print(print(volatile.evil)) =}",
           "{= escape(volatile.evil) =}",
           "{= print(escape(volatile.evil)) =}",
           "{= string s = volatile.evil; s =}",
           "{= string s; s .= volatile.evil; print(s) =}",
           "{= volatile.a = volatile.evil; volatile.b = volatile.a; =}$volatile.b",
           "{= subroutine(f(string s), (s)); f(volatile.evil) =}",
           "{= clone_node('volatile.evil', 'volatile.c'); set_subnode_value('volatile', 'd', volatile.c); "
           "=}$volatile.d",
           "{= volatile.e = 1; overlay_node('volatile.e', 'volatile.evil'); volatile.e =}",
           "{= if (matches_regular_expression(volatile.evil, '^(.*)$')) then $1 =}",
       })
    EXPECT_EQ(Expand(page), evil) << page;
  // A string that holds data is data as a whole, also when it is not empty at first.
  EXPECT_EQ(Expand("{= string s = '$volatile.secret'; s .= volatile.evil; s =}"), "$volatile.secret" + evil);
  EXPECT_EQ(Run("compile(volatile.evil)"), "$lang_messages.ERROR_COMPILING_DATA");
  Set("volatile.cfg", "x = { y = \"$volatile.secret\" }", TextKind::Data);
  // A node read from a text that was data holds data too, or the reference would be replaced on
  // printing.
  EXPECT_EQ(Run("print(node_value(subnode_by_name(string_to_node(volatile.cfg), 'y')))"), "$volatile.secret");
  // No script in the data has run on any of the roads above.
  EXPECT_EQ(directory.Count(), 0U);

  // Texts of the installation may act, wherever they are inserted.
  for (const char* page :
       {"$templates.part", "{= print(templates.part) =}", "{= volatile.p = templates.part; volatile.p =}"}) {
    Set("templates.part", "{=write_file('" + directory.Path() + "x','y')=}");
    EXPECT_EQ(Expand(page), "");
    EXPECT_EQ(directory.Count(), 1U) << page;
    // Removed so that the next round has to create the file itself to reach a count of 1.
    std::filesystem::remove(directory.Path() + "x");
  }
}

// What was data before the program ended is data when it starts again.
TEST_F(ScriptTest, OutsideTextComesBackFromAFileAsItWas) {
  // Quotes, backslashes, line ends and the signs of references meet here because the file needs
  // some of them for its own notation. Each text is saved once as data and once as a template, and
  // both must come back with the same characters.
  for (const char* text : {"$x", "\\$x", "{=exit=}", "\\\\{=exit=} \"$\" {", "$x\n{=1=}\\", "plain"}) {
    Set("volatile.saved.data", text, TextKind::Data);
    Set("volatile.saved.template", text);
    const std::string file = ToConfigText(state.volatileNode->FindSubnode("saved"));
    OwnedNode read(NewNode(ctx, nullptr, "saved"));
    ParseConfigText(read.get(), file, "test");
    for (const char* name : {"data", "template"}) EXPECT_STREQ(GetNodeString(read.get(), name), text) << file;
    EXPECT_EQ(GetShownText(read->FindSubnode("data")), text) << file;
    EXPECT_EQ(read->FindSubnode("template")->GetTextKind(), TextKind::Template) << file;
  }
}
