/*
 * Runs scripts that declare, assign and delete variables and nodes. The tests cover conversion to
 * the declared type, nodes whose text runs repeatedly, and nodes that vanish while a script still
 * refers to them.
 */
#include "config/config_node.h"
#include "script/script_fixture.h"

TEST_F(ScriptTest, AssignsInTheTypeOfTheVariable) {
  Set("volatile.x", "4");
  // The type of the variable decides what is kept: '12x' becomes 12 in an int, and 4 .= 2 becomes
  // 42, so that i + 1 is 43. Declaring a variable again without a value resets it. The += case
  // needs the 4 that was set above.
  ExpectValues({
      {"int a = '12x', b; b = a * 2; b . a", "2412"},
      {"string s = 5; s .= '!'; s .= s; s", "5!5!"},
      {"int i = 4; i .= 2; i + 1", "43"},
      {"float f = 1; f += 0.5; f++; f -= 1; f", "1.5"},
      {"bool t = 't'; t", "true"},
      {"volatile.x += 3; volatile.x", "7"},
      {"volatile.new.path = 'made'; volatile.new.path", "made"},
      {"'volatile'{'x'} = 9; @'volatile.x' = @'volatile.x' + 1; volatile.x", "10"},
      {"string name = 'volatile.x'; $name = 'by name'; $name . volatile.x", "by nameby name"},
      {"node n = 'volatile.x'; @n = 'by reference'; volatile.x", "by reference"},
      {"int again = 3; int again; again", "0"},
      {"data d; d . 'x'", "x"},
      {"table none = ''; none", "[NULL TABLE]"},
  });
}

TEST_F(ScriptTest, RunsTheTextOfNodesAgainAndAfterChanges) {
  Set("lib.counter", "volatile.n = volatile.n + 1; volatile.n");
  Set("volatile.n", "0");
  for (const char* value : {"1", "2", "3"}) EXPECT_EQ(RunNode("lib.counter"), value);
  // The variable that the script has found is gone, then there is another one.
  state.volatileNode->DeleteNodeByPath("n");
  // The next run must find the new node by its name: 10 + 1 gives 11.
  Set("volatile.n", "10");
  EXPECT_EQ(RunNode("lib.counter"), "11");
  ConfigNode* code = state.root->GetSubnodeByPath("lib.counter");
  code->SetStringValue("'changed'");
  // The text was changed directly, so the node is marked before it runs again. The old text would
  // give 12.
  code->MarkModified();
  EXPECT_EQ(RunNode("lib.counter"), "changed");
}

TEST_F(ScriptTest, NodesMayGoWhileTheyAreInUse) {
  // In the first case the argument r is deleted while the arguments of the same call are
  // evaluated. In the foreach case the loop variable itself goes, yet the body still yields its
  // value and ends the loop. In the last one n is a subroutine before the parenthesis and a
  // variable inside it.
  ExpectValues({
      {"node r = new_node(); set_node_value(r, delete_node(r))", "NULL node in set_node_value(); node name=NULL\n"},
      {"node r = new_node(); delete_node(r); r . '|' . @r", "NULL node in node_value(); node name=NULL\n"},
      {"node unset; $unset = 1", "The node that is to be read or set doesn't exist"},
      {"volatile.v = ''; foreach volatile.v 'volatile' (delete_node('volatile.v'); 'once'; last)", "once"},
      {"delete_node('volatile'); 'never'", "delete_node() can't delete volatile, which the program needs"},
      {"subroutine(n(int x), (x)); int n = 4; n(n)", "4"},
  });
}
