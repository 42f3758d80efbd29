#include <gmock/gmock.h>

#include "base/errors.h"
#include "config/cfg_reader.h"
#include "config/cfg_writer.h"
#include "config/config_node.h"
#include "config/node_access.h"
#include "support/error_of.h"
#include "support/test_context.h"

using testing::HasSubstr;

class CfgTextTest : public testing::Test, protected TestContext {
 protected:
  ConfigNode* Read(std::string_view text, CfgKind kind = CfgKind::TakeName) {
    ConfigNode* node = AddSubnode(state.volatileNode, "node");
    ParseConfigText(node, text, "test.cfg", kind);
    return node;
  }
  std::string Error(std::string_view text, CfgKind kind = CfgKind::TakeName) {
    return ErrorOf(ctx, [&] { Read(text, kind); });
  }
};

TEST_F(CfgTextTest, ReadsEveryForm) {
  ConfigNode* site = Read(R"(# C:\
    site = {
      title = "My logs"  options.port = 8080 # a path\
      notes ;
      empty = ""
      value = own
      named = { value = { a = 1 } value = 2 }
      several = { { name = "first" } { name = 'it"s' } }
      escaped = "say \"hi\"\n\\."   sign = \#   joined = ab"c d"  brace = "{"
      "dotted.name" = 1
    })");
  EXPECT_EQ(ToConfigText(site), R"(site = {
  value = "own"
  title = "My logs"
  options = {
    port = "8080"
  } # options
  notes ; 
  empty = ""
  named = {
    value = "2"
    "value" = {
      a = "1"
    }
  } # named
  several = {
    {
      name = "first"
    }
    {
      name = "it\"s"
    }
  } # several
  escaped = "say \"hi\"\n\\."
  sign = "#"
  joined = "abc d"
  brace = "{"
  "dotted.name" = "1"
} # site
)");
}

// Whatever a node is called and holds, its text gives the same tree again.
TEST_F(CfgTextTest, ReadsBackWhatItWrites) {
  const char* texts[] = {"{",  "}",   "=",     ";",        "value", "inherit",  "a b",    "a.b",  ".",
                         "*",  "#",   "a#b",   "\"",       "'",     "`",        "\\",     "\\n",  "\n",
                         "\t", "\r",  "\r\n",  "a\"b'c`d", "} # x", "uttl_int", "lang_x", "root", "-p",
                         "ä",  "a=b", "{=x=}", "$x",       " a ",   "\\\""};
  ConfigNode* tree = NewNode(ctx, nullptr, "tree");
  for (const char* name : texts) {
    ConfigNode* group = AddSubnode(tree, name, name);
    for (const char* value : texts) AddSubnode(group, value, value);
    AddSubnode(tree, "uttl_int", name);
  }
  AddSubnode(tree, "uttl_int");
  std::string text = ToConfigText(tree);
  OwnedNode copy(NewNode(ctx, nullptr, "tree"));
  ParseConfigText(copy.get(), text, "copy");
  EXPECT_EQ(ToConfigText(copy.get()), text);

  std::function<void(ConfigNode*, ConfigNode*)> expectEqual = [&](ConfigNode* a, ConfigNode* b) {
    EXPECT_STREQ(a->GetName(), b->GetName());
    EXPECT_EQ(a->GetText(), b->GetText());
    ASSERT_EQ(a->GetSubnodeCount(), b->GetSubnodeCount());
    for (unsigned i = 0; i < a->GetSubnodeCount(); ++i) expectEqual(a->GetSubnodeByNumber(i), b->GetSubnodeByNumber(i));
  };
  expectEqual(tree, copy.get());
  DeleteNode(tree);
}

TEST_F(CfgTextTest, MergesIntoWhatExists) {
  ConfigNode* base = Read("base = { _label = Base  x = 1  group = { a = 1 b = 2 } }");
  ConfigNode* site = Read("site = { x = 0  group.b = 0  inherit = volatile.base  group.a = 3 }");
  EXPECT_EQ(ToConfigText(site), R"(site = {
  x = "1"
  group = {
    b = "2"
    a = "3"
  } # group
  "inherit" = "volatile.base"
} # site
)");
  ParseConfigText(site, "site = { group.c = 4 }", "overlay");
  EXPECT_STREQ(GetNodeString(site, "group.c"), "4");
  EXPECT_FALSE(site->IsModified());
  ParseConfigText(site, "site = { group.c = 4 }", "edit", CfgKind::Edit);
  EXPECT_TRUE(site->IsModified());
  EXPECT_STREQ(GetNodeString(site, "group.a"), "3");
  // Into a part of itself.
  MergeNode(base->FindSubnode("group"), base);
  EXPECT_STREQ(GetNodeString(base, "group.group.b"), "2");
  EXPECT_FALSE(base->HasSubnode("group.group.group"));
}

TEST_F(CfgTextTest, StaysBelowItsNode) {
  SetNodeString(state.volatileNode, "secret", "kept");
  ConfigNode* node = Read("a = { .secret = 1  b = { ..secret = 1 }  *.secret = 1 }");
  EXPECT_STREQ(GetNodeString(state.volatileNode, "secret"), "kept");
  EXPECT_EQ(node->GetSubnodeCount(), 3u);
  ParseConfigText(node, "a = { inherit = volatile }", "option", CfgKind::Option);
  EXPECT_EQ(node->GetSubnodeCount(), 4u);
}

TEST_F(CfgTextTest, ErrorsSayWhatIsWrongAndWhere) {
  struct Case {
    const char* text;
    const char* key;
    const char* parameter;
    const char* value;
  };
  const Case cases[] = {
      {"a = {\n\n b = 'open\n\n", "ERROR_UNTERMINATED_QUOTE", "param2", "3"},
      {"a = { b = 1", "ERROR_UNEXPECTED_END_OF_CONFIG_UNTERMINATED_CURLY", nullptr, nullptr},
      {"a =", "ERROR_UNEXPECTED_END_OF_CONFIG", nullptr, nullptr},
      {"a = { b", "ERROR_UNEXPECTED_END_OF_CONFIG", nullptr, nullptr},
      {"a = { b = { c d } }", "ERROR_UNEXPECTED_EQUAL", "param1", "volatile.a.b.c"},
      {"a = { b = 1 } } c = 2", "ERROR_TEXT_AFTER_END_OF_CONFIG", "param1", "}"},
      {"a = { value 5 }", "ERROR_SYNTAX_ERROR_AFTER_NODE_NAME", "token", "5"},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.text);
    std::string message = Error(c.text);
    EXPECT_THAT(message, HasSubstr(c.key));
    EXPECT_THAT(message, HasSubstr("\n    Error occurred while reading config 'test.cfg', line "));
    if (c.parameter) {
      EXPECT_STREQ(GetNodeString(state.volatileNode, c.parameter), c.value);
    }
  }
  EXPECT_THAT(Error("a=b", CfgKind::Text), HasSubstr("ERROR_UNEXPECTED_NODE_NAME"));
  EXPECT_STREQ(GetNodeString(state.volatileNode, "found_name"), "a=b");
  std::string groups, path;
  for (int i = 0; i < 100'000; ++i) {
    groups += "a = { ";
    path += "a.";
  }
  EXPECT_THAT(Error(groups), HasSubstr("ERROR_CONFIG_NESTED_TOO_DEEPLY"));
  EXPECT_THAT(Error("a = { " + path + "b = 1 }"), HasSubstr("ERROR_CONFIG_NESTED_TOO_DEEPLY"));
}
