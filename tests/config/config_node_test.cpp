#include "config/config_node.h"

#include <gmock/gmock.h>

#include "base/errors.h"
#include "config/node_access.h"
#include "config/weak_node.h"
#include "support/error_of.h"
#include "support/test_context.h"

using testing::ElementsAre;

class ConfigNodeTest : public testing::Test, protected TestContext {
 protected:
  std::vector<std::string> Names(ConfigNode* node) {
    std::vector<std::string> names;
    for (ConfigNode* subnode : node->Subnodes()) names.push_back(subnode->GetName());
    return names;
  }
};

TEST_F(ConfigNodeTest, KeepsSubnodesInOrderThroughChanges) {
  OwnedNode group(NewNode(ctx, nullptr, "group"));
  ConfigNode* b = AddSubnode(group.get(), "b");
  ConfigNode* d = AddSubnode(group.get(), "d");
  group->InsertSubnode(NewNode(ctx, nullptr, "a"), b);
  group->InsertSubnode(NewNode(ctx, nullptr, "c"), nullptr, b);
  group->InsertSubnode(NewNode(ctx, nullptr, "e"), nullptr, d);
  EXPECT_THAT(Names(group.get()), ElementsAre("a", "b", "c", "d", "e"));

  group->DeleteSubnode(b);
  group->DetachSubnode(d);
  const OwnedNode e(group->FindSubnode("e"));
  group->ReplaceSubnode(e.get(), d);
  EXPECT_THAT(Names(group.get()), ElementsAre("a", "c", "d"));
  EXPECT_EQ(e->GetParent(), nullptr);
  EXPECT_EQ(d->GetParent(), group.get());
  EXPECT_EQ(ErrorOf([&] { group->GetSubnodeByNumber(3); }),
            "Internal: Attempt to get node number 3 from node group, which has only 3 subnodes");
}

// The same look-ups with few siblings, which are searched one by one, and with many, which have an index.
TEST_F(ConfigNodeTest, FindsSubnodesByNameWhateverTheirNumber) {
  for (int count : {5, 1000}) {
    SCOPED_TRACE(count);
    OwnedNode group(NewNode(ctx, nullptr, "group"));
    for (int i = 0; i < count; ++i) AddSubnode(group.get(), "n" + std::to_string(i));
    ConfigNode* third = group->FindSubnode("n3");
    ASSERT_EQ(third, group->GetSubnodeByNumber(3));
    EXPECT_EQ(group->FindSubnode("N3"), nullptr);

    third->SetName("renamed");
    EXPECT_EQ(group->FindSubnode("n3"), nullptr);
    EXPECT_EQ(group->FindSubnode("renamed"), third);

    // Of namesakes the first one is found, also when the one before it goes.
    ConfigNode* second = AddSubnode(group.get(), "renamed");
    ConfigNode* last = AddSubnode(group.get(), "renamed");
    EXPECT_EQ(group->FindSubnode("renamed"), third);
    group->DeleteSubnode(third);
    EXPECT_EQ(group->FindSubnode("renamed"), second);
    group->DeleteSubnode(second);
    EXPECT_EQ(group->FindSubnode("renamed"), last);
    group->DeleteSubnode(last);
    EXPECT_EQ(group->FindSubnode("renamed"), nullptr);

    for (int i = 0; i < count; ++i) {
      if (i != 3) group->DeleteSubnode(group->FindSubnode("n" + std::to_string(i)));
    }
    EXPECT_EQ(group->GetSubnodeCount(), 0u);
  }
}

TEST_F(ConfigNodeTest, DeletingLeavesBorrowedNodesAndEndsWeakReferences) {
  ConfigNode* borrowed = NewStringNode(ctx, "still here");
  borrowed->borrowed = true;
  ConfigNode* group = NewNode(ctx, nullptr, "group");
  group->InsertSubnode(borrowed);
  ConfigNode* owned = AddSubnode(group, "owned");
  WeakNode cached(owned);
  OwnedNode reference(NewNodeReferenceNode(ctx, owned));
  EXPECT_EQ(cached.Get(), owned);
  EXPECT_STREQ(reference->GetStringValue(), "group.owned");

  DeleteNode(group);
  OwnedNode reuse(NewStringNode(ctx, "takes the record"));
  EXPECT_EQ(cached.Get(), nullptr);
  EXPECT_EQ(reference->GetNodeValue(), nullptr);
  EXPECT_STREQ(reference->GetStringValue(), "NULL");
  EXPECT_STREQ(borrowed->GetStringValue(), "still here");
  DeleteNode(borrowed);
}

TEST_F(ConfigNodeTest, ConvertsValuesByTheStoredType) {
  struct Case {
    ConfigNode* node;
    std::string text;
    bool boolean;
    int32_t integer;
    int64_t integer64;
    double real;
  };
  const Case cases[] = {
      {NewStringNode(ctx, "true"), "true", true, 0, 0, 0},
      {NewStringNode(ctx, "True"), "True", false, 0, 0, 0},
      {NewStringNode(ctx, " 12abc"), " 12abc", false, 12, 12 * 1024, 12},
      {NewStringNode(ctx, "2.5"), "2.5", false, 2, 2 * 1024, 2.5},
      {NewBoolNode(ctx, true), "true", true, 1, 1, 1},
      {NewIntNode(ctx, -5), "-5", true, -5, -5, -5},
      {NewUint64Node(ctx, 5'000'000'000), "5000000000", true, 705032704, 5'000'000'000, 5e9},
      {NewFloatNode(ctx, 0.1), "0.1", true, 0, 0, 0.1},
      {NewFloatNode(ctx, 1e300), "1e+300", true, -1, INT64_MAX, 1e300},
      {NewTableNode(ctx, nullptr), "[NULL TABLE]", false, 0, 0, 0},
      {NewDataNode(ctx, std::make_shared<DataBuffer>(DataBuffer{"bytes"})), "bytes", false, 0, 0, 0},
      {NewNodeReferenceNode(ctx, nullptr), "NULL", false, 0, 0, 0},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.text);
    EXPECT_EQ(c.node->GetStringValue(), c.text);
    EXPECT_EQ(c.node->GetBoolValue(), c.boolean);
    EXPECT_EQ(c.node->GetIntValue(), c.integer);
    EXPECT_EQ(c.node->GetInt64Value(), c.integer64);
    EXPECT_EQ(c.node->GetFloatValue(), c.real);
    OwnedNode copy(NewNodeWithValueOf(c.node));
    EXPECT_EQ(copy->GetType(), c.node->GetType());
    EXPECT_EQ(copy->GetStringValue(), c.text);
    DeleteNode(c.node);
  }
}

TEST_F(ConfigNodeTest, AssignmentKeepsTheTypeOfTheVariable) {
  OwnedNode number(NewIntNode(ctx, 0));
  OwnedNode text(NewStringNode(ctx, "12"));
  number->CopyValueFrom(text.get());
  EXPECT_EQ(number->GetType(), NodeType::Int);
  EXPECT_EQ(number->GetIntValue(), 12);
  number->SetIntValue(5);
  text->CopyValueFrom(number.get());
  EXPECT_EQ(text->GetType(), NodeType::String);
  EXPECT_STREQ(text->GetStringValue(), "5");

  OwnedNode reference(NewNodeReferenceNode(ctx, nullptr));
  text->SetStringValue("volatile.local");
  reference->CopyValueFrom(text.get());
  EXPECT_EQ(reference->GetNodeValue(), state.local);
}

TEST_F(ConfigNodeTest, TextGrowsInPlaceAndSurvivesBeingItsOwnSource) {
  OwnedNode node(NewStringNode(ctx, ""));
  std::string expected;
  for (int i = 0; i < 200; ++i) {
    node->AppendToStringValue(std::to_string(i));
    expected += std::to_string(i);
    ASSERT_EQ(node->GetText(), expected);
  }
  node->AppendToStringValue(node->GetText());
  EXPECT_EQ(node->GetText(), expected + expected);
  node->SetStringValue(node->GetText().substr(3, 50));
  EXPECT_EQ(node->GetText(), expected.substr(3, 50));
  node->SetStringValue(node->GetText().substr(3, 5));
  node->SetStringValue(node->GetText().substr(1));
  EXPECT_EQ(node->GetText(), expected.substr(7, 4));
}

TEST_F(ConfigNodeTest, FollowsPaths) {
  SetNodeString(state.root, "volatile.a.b.c", "deep");
  ConfigNode* b = state.volatileNode->GetSubnodeByPath("a.b");
  EXPECT_STREQ(GetNodeString(state.root, "root.volatile.a.b.c"), "deep");
  EXPECT_STREQ(GetNodeString(b, "..a.b.c"), "deep");
  EXPECT_STREQ(GetNodeString(state.volatileNode, "*.c"), "deep");
  EXPECT_EQ(b->FindSubnode("c")->GetFullName(), "volatile.a.b.c");
  EXPECT_EQ(b->FindSubnode("..a"), nullptr);
  EXPECT_FALSE(state.root->HasSubnode("volatile.x.y"));
  EXPECT_EQ(ErrorOf([&] { GetNodeString(state.root, "volatile.x.y"); }),
            "Unknown configuration group \"x\" in node \"volatile\"");
  EXPECT_EQ(ErrorOf([&] { GetNodeString(b, "d"); }), "Couldn't find node d in volatile.a.b");
  EXPECT_EQ(ErrorOf([&] { GetNodeString(state.volatileNode, "*.nowhere"); }), "Couldn't find node nowhere in volatile");
  EXPECT_THAT(ErrorOf([&] { GetNodeString(state.profiles, "mine"); }), testing::StartsWith("unknown profile 'mine'"));
  EXPECT_EQ(ErrorOf([&] { GetNodeString(nullptr, "a.b"); }), "Attempt to access NULL configuration node \"a.b\"");
}

TEST_F(ConfigNodeTest, ChangesMarkTheGroupsAbove) {
  SetNodeString(state.preferences, "server.port", "8988");
  state.root->ClearModified(true);
  uint64_t stamp = state.preferences->GetModificationStamp();
  SetNodeString(state.preferences, "server._cache", "x");
  EXPECT_FALSE(state.preferences->IsModified());
  SetNodeString(state.preferences, "server.port", "80");
  EXPECT_TRUE(state.preferences->IsModified());
  EXPECT_GT(state.preferences->GetModificationStamp(), stamp);
  EXPECT_FALSE(state.internal->IsModified());
}
