/*
 * Checks how scripts look up, change, move, copy and merge nodes of the configuration tree. The
 * constructor plants a small tree under volatile.n, and the scripts of a test run one after the
 * other on what the previous ones left, so an expected value often depends on the entries above
 * it. The order of subnodes is part of the contract, and many scripts end with a loop that prints
 * it. Failing calls must leave the tree as it was, and endless growth must end in an error.
 */
#include "script/builtins_fixture.h"

class BuiltinsNodesTest : public BuiltinsTest {
 protected:
  BuiltinsNodesTest() {
    // Each leaf holds its own path as its value, so a value tells after a move or copy where the
    // node came from. The node b comes into being through its subnodes.
    for (const char* path : {"a", "b.x", "b.y", "c"}) SetNodeString(state.volatileNode, "n." + std::string(path), path);
  }
  // "a b c" for the subnodes of volatile.n.
  static constexpr const char* names = "; node shown; foreach shown 'volatile.n' (node_name(shown) . ' ')";
};

TEST_F(BuiltinsNodesTest, ReadsNodes) {
  // A shortcut is found below option_info, and the answer is the path between option_info and the
  // shortcut: preferences.server.port.
  SetNodeString(state.root, "option_info.preferences.server.port.shortcut", "pt");
  // subnode_by_name() creates what it doesn't find, so 'new' is missing before the call and there
  // after it. A path given in place of a shortcut comes back unchanged, and an unknown shortcut
  // gives an empty text.
  ExpectValues({
      {"node_name('volatile.n.b')", "b"},
      {"node_value('volatile.n.a')", "a"},
      {"node_exists('volatile.n.b.x') . node_exists('volatile.n.b.z') . node_exists('profiles.none')",
       "truefalsefalse"},
      {"num_subnodes('volatile.n') + num_subnodes('volatile.n.a')", "3"},
      {"node_name(subnode_by_number('volatile.n', 0))", "a"},
      {"subnode_exists('volatile.n', 'new') . node_name(subnode_by_name('volatile.n', 'new')) . "
       "subnode_exists('volatile.n', 'new')",
       "falsenewtrue"},
      {"node_name(node_parent('volatile.n.b.x'))", "b"},
      {"node_parent(new_node())", "NULL"},
      {"volatile.none = get_node_name_from_shortcut('no such option');"
       "get_node_name_from_shortcut('pt') . ' ' . get_node_name_from_shortcut('volatile.n.a') . volatile.none",
       "preferences.server.port volatile.n.a"},
  });
  // The count of 4 includes the node 'new' from above, so the valid numbers are 0 to 3. Reading
  // the value of a missing node is an error, whereas node_exists() just answers false.
  ExpectErrors({
      {"subnode_by_number('volatile.n', 9)",
       "Internal: Attempt to get node number 9 from node volatile.n, which has only 4 subnodes"},
      {"node_value('volatile.n.z')", "Couldn't find node z in volatile.n"},
      {"subnode_by_name(5, 'x')", "NULL node in subnode_by_name(); node name="},
      {"node_as_string('')", "Evaluation error: $lang_messages.ERROR_NODE_AS_STRING_ZERO_LENGTH"},
  });
}

TEST_F(BuiltinsNodesTest, SetsValuesByTheirTypes) {
  // set_node_value() keeps the type of the node and converts the value: 5 becomes a text in a
  // string node, and '12 apples' becomes 12 in an int node. set_subnode_value() brings the type
  // along. An unknown type name makes a string.
  ExpectValues({
      // Into the type of the node, or together with the type.
      {"int i = 5; set_node_value('volatile.n.a', i); node_type('volatile.n.a') . volatile.n.a", "string5"},
      {"set_subnode_value('volatile.n', 'd.e', 2 + 3); node_type('volatile.n.d.e') . volatile.n.d.e", "int5"},
      {"set_node_type('volatile.n.c', 'int'); set_node_value('volatile.n.c', '12 apples'); volatile.n.c", "12"},
      {"set_node_type('volatile.n.c', 'nonsense'); node_type('volatile.n.c')", "string"},
      {"set_by_reference('volatile.n.r', 'volatile.n.b', 8); node_type('volatile.n.r') . node_name(volatile.n.r)",
       "nodeb"},
      {"set_by_reference('volatile.n.r', '7', 3); node_type('volatile.n.r') . volatile.n.r", "int7"},
      {"node_type(new_node()) . node_value(new_node())", "string"},
      {"node a = 'volatile.n.a'; node b = 'volatile.n.b'; node c = a; (a == c) . (a == b) . (a != null) . "
       "(node_parent(b) == null)",
       "truefalsetruefalse"},
  });
}

// Each script starts from the order that the one before it printed.
TEST_F(BuiltinsNodesTest, MakesMovesAndDeletesNodes) {
  // insert_node() counts the position without the node that moves: a taken out of "a b c" leaves
  // "b c", and place 1 there gives "b a c". A position past the end, such as 7, means the end.
  // Renaming keeps the place, while a clone that replaces a node goes to the end. Deleting a
  // missing node does nothing.
  ExpectValues({
      {std::string("insert_node('volatile.n', 'volatile.n.a', 1)") + names, "b a c "},
      {std::string("insert_node('volatile.n', 'volatile.n.c', 0)") + names, "c b a "},
      {std::string("insert_node('volatile.n', 'volatile.n.c', 7)") + names, "b a c "},
      {std::string("add_subnode('volatile.n', 'volatile.n.b.y')") + names, "b a c y "},
      {"num_subnodes('volatile.n.b')", "1"},
      {std::string("delete_node('volatile.n.y'); delete_node('volatile.n.none')") + names, "b a c "},
      {std::string("rename_node('volatile.n.a', 'z')") + names, "b z c "},
      {std::string("clone_node('volatile.n.b', 'volatile.n.z'); volatile.n.z.x") + names, "b.xb c z "},
      {"node copy = clone_node('volatile.n.b'); set_subnode_value(copy, 'x', '1'); node_name(copy) . volatile.n.b.x",
       "untitledb.x"},
      // A copy that replaces a node above its source.
      {std::string("clone_node('volatile.n.b.x', 'volatile.n.b'); volatile.n.b") + names, "b.xc z b "},
      {"node s = string_to_node('top = { one = 1 }'); node_name(s) . node_value(subnode_by_name(s, 'one'))", "top1"},
  });
  // A position below 0 is an error, unlike one past the end. The second call would make volatile.n
  // a descendant of itself, and walks through the tree would not end.
  ExpectErrors({
      {"insert_node('volatile.n', 'volatile.n.b', -1)", "Internal: Attempt to get node number -1 from node volatile.n"},
      {"add_subnode('volatile.n.z', 'volatile.n')", "add_subnode() can't put a node below itself"},
  });
  // The order is that of the last clone, so neither failed call has taken a node out first.
  EXPECT_EQ(Run(std::string("''") + names), "c z b ");
}

TEST_F(BuiltinsNodesTest, OverlaysANode) {
  SetNodeString(state.volatileNode, "one.beta", "3");
  SetNodeString(state.volatileNode, "one.gamma", "4");
  SetNodeString(state.volatileNode, "two.alpha", "1");
  SetNodeString(state.volatileNode, "two.beta", "2");
  // beta exists in both and takes the new value in its old place, gamma stays, and alpha is added
  // at the end.
  ExpectValues(
      {{"overlay_node('volatile.one', 'volatile.two'); node n; foreach n 'volatile.one' "
        "(node_name(n) . '=' . node_value(n) . ' ')",
        "beta=2 gamma=4 alpha=1 "}});
}

TEST_F(BuiltinsNodesTest, GroupsThatWereNotReadYetCanBeMovedAndRenamed) {
  // Each group lies in a file of its own, and its value1 repeats the name of the file. Seeing that
  // value under the new path shows that the content came along.
  for (const char* name : {"a", "b", "c"})
    installation.Write(std::string("actions/") + name + ".cfg",
                       std::string(name) + " = { value1 = \"" + name + "\" }\n");
  // The first access to each group is the move itself, which therefore has to read the file before
  // it changes the name or the parent. The last entry renames the parent and finds the group
  // renamed by the first.
  ExpectValues({
      {"rename_node('actions.a', 'x'); actions.x.value1", "a"},
      {"volatile.m = 1; add_subnode('volatile.m', 'actions.b'); volatile.m.b.value1", "b"},
      {"insert_node('volatile.m', 'actions.c', 0); volatile.m.c.value1", "c"},
      {"rename_node('actions', 'deeds'); deeds.x.value1", "a"},
  });
}

TEST_F(BuiltinsNodesTest, NodesAreNotNestedWithoutEnd) {
  // The text of the error is set here so that the scripts return something short to compare.
  SetNodeString(state.currentLanguage, "lang_messages.ERROR_CONFIG_NESTED_TOO_DEEPLY", "too deep");
  // None of these loops has a way out but the error. The first puts the tree so far under a new
  // node, and the others copy a node into its own subnode, so each round adds a level. Without a
  // limit the test would not end.
  ExpectValues({
      {"node n = new_node(); node m; while (true) (m = new_node(); add_subnode(m, n); n = m)", "too deep"},
      {"volatile.n.n = 1; while (true) clone_node('volatile.n', 'volatile.n.n')", "too deep"},
      {"volatile.m.n = 1; while (true) overlay_node('volatile.m.n', 'volatile.m')", "too deep"},
  });
}
