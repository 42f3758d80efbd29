/*
 * Feeds texts that look like script, variables or paths through file names, node names, error
 * messages and the evaluator. Each test checks that such a text comes out unchanged or escaped and
 * that nothing in it was carried out. The constructor creates files with such names and lists them
 * under volatile.files. The last test turns to script itself and who may have it run.
 */
#include <fstream>

#include "script/builtins_fixture.h"
#include "support/error_of.h"

// Names of files, lines of logs and the like may hold script text. It must appear as it stands, and never run.
class OutsideTextTest : public BuiltinsTest {
 protected:
  OutsideTextTest() {
    std::filesystem::create_directories(installation + "data");
    // The names try a variable, a variable behind a backslash, a script with a visible effect, and
    // the special characters of HTML.
    for (const char* name : {"$x", "\\$volatile.d", "{=write_file('x','y')=}", "{a} <b> & \"c\""})
      installation.Write(std::string("data/") + name, "");
    SetNodeString(state.volatileNode, "d", installation + "data");
    Run("get_directory_contents(volatile.d, 'volatile.files')");
  }
};

TEST_F(OutsideTextTest, AppearsOnPagesAsItStands) {
  // Descending order puts the brace first, then the backslash, then the dollar sign; of the two
  // names with a brace, 'a' comes after '='. Besides the characters of HTML, html() also escapes
  // braces, dollars and backslashes, so the output has no mark left that could start a script or a
  // variable.
  EXPECT_EQ(ExpandText(ctx,
                       "{= sort('volatile.files', 'field:label,alphabetical,descending');"
                       "node file; foreach file 'volatile.files'"
                       "  (html(node_value(subnode_by_name(file, 'label'))) . '|') =}"),
            "&#123;a} &lt;b&gt; &amp; &quot;c&quot;|&#123;=write_file(&#39;x&#39;,&#39;y&#39;)=}|"
            "&#92;&#36;volatile.d|&#36;x|");
  // Had the name been run as script, write_file() would have been called for x.
  EXPECT_FALSE(std::filesystem::exists("x"));
}

TEST_F(OutsideTextTest, LeadsToNoOtherNode) {
  SetNodeString(state.volatileNode, "secret", "secret");
  std::string deep = "d";
  // Taken as a path, this text would be 100001 levels deep.
  for (int i = 0; i < 100'000; ++i) deep += ".d";
  for (const std::string& page : {std::string(".secret"), std::string("..volatile.secret"), std::string("*.secret"),
                                  std::string("/a..b"), deep}) {
    SetNodeString(state.volatileNode, "page", page);
    // The whole text has to serve as the name of one subnode. It is unknown at first, is then set
    // to 5 and raised to 6 through another way of access, and hits[1] is that subnode because x
    // has number 0. The node volatile.secret keeps its value, and hits is deleted so that the next
    // text starts afresh.
    EXPECT_EQ(
        Run("volatile.hits.x = 1; node hits = 'volatile.hits'; string page = volatile.page; string known = hits?{page};"
            "hits{page} = 5; set_subnode_value(hits, page, @hits{page} + 1);"
            "known . hits?{page} . @hits{page} . node_name(hits[1]) . volatile.secret; delete_node('volatile.hits')"),
        "falsetrue6" + page + "secret");
  }
}

TEST_F(OutsideTextTest, ANameWithANulIsNoDirectory) {
  // A C string ends at the NUL, so a file function would see 'profiles.%00' as nothing but the
  // part before it.
  EXPECT_EQ(Run("node_exists(convert_escapes('%00')) . node_exists(convert_escapes('profiles.%00'))"), "falsefalse");
}

TEST_F(OutsideTextTest, AppearsInMessagesAsItStands) {
  // The message is a template, so $param1 is replaced, but the path put in its place must not be
  // expanded in turn.
  SetNodeString(state.currentLanguage, "lang_messages.ERROR_FILE_IS_DIRECTORY", "No file: '$param1'!",
                TextKind::Template);
  // A directory in place of a file makes read_file() fail with the message set above.
  std::filesystem::create_directories(installation + "data/{=write_file('x','y')=}$y");
  EXPECT_EQ(Run("read_file(volatile.d . \"/{=write_file('x','y')=}$y\")"),
            "No file: '" + installation.Path() + "data/{=write_file('x','y')=}$y'!");
  EXPECT_FALSE(std::filesystem::exists("x"));
}

// Should a text of a request reach the evaluator by a mistake, it does nothing for who may change nothing.
TEST_F(OutsideTextTest, RunsForVisitorsOnlyWhereTheInstallationHasIt) {
  const std::string script = "'ran'";
  // These two nodes are written before the flag is set, and they keep working for visitors.
  SetNodeString(state.root, "lib.own", script, TextKind::Template);
  SetNodeString(state.root, "templates.own", "{= " + script + " =}", TextKind::Template);
  const auto refused = "$lang_messages.ERROR_CHANGE_NOT_ALLOWED";
  for (const bool servesVisitor : {false, true}) {
    state.servesVisitor = servesVisitor;
    // This node is written in each round after the flag, and for a visitor its script is refused.
    SetNodeString(state.volatileNode, "own", script, TextKind::Template);
    const std::string expected = servesVisitor ? refused : "ran";
    EXPECT_EQ(Run(script), expected);
    // The inner check is reached when nothing is thrown; otherwise ErrorOf() returns the text of
    // the error.
    EXPECT_EQ(ErrorOf([&] { EXPECT_EQ(CompileNodeByPath(ctx, "volatile.own").Text(ctx), "ran"); }),
              servesVisitor ? refused : "no error");
    EXPECT_EQ(ErrorOf([&] { EXPECT_EQ(ExpandText(ctx, "{= " + script + " =}"), "ran"); }),
              servesVisitor ? refused : "no error");
    EXPECT_EQ(CompileNodeByPath(ctx, "lib.own").Text(ctx), "ran");
    EXPECT_EQ(ExpandText(ctx, "$templates.own"), "ran");
  }
}
