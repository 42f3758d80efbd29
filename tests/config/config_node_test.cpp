#include "config/config_node.h"

#include <gmock/gmock.h>

#include "base/errors.h"
#include "config/node_access.h"
#include "support/error_of.h"
#include "support/test_context.h"

using testing::ElementsAre;

class ConfigNodeTest : public testing::Test, protected TestContext {
 protected:
  std::vector<std::string> Names(ConfigNode* node) {
    std::vector<std::string> names;
    for (ConfigNode* subnode : node->Subnodes(ctx)) names.push_back(subnode->GetName());
    return names;
  }
  template <class Value>
  ConfigNode* NewNodeWith(NodeType type, void (ConfigNode::*set)(RunContext&, Value),
                          std::type_identity_t<Value> value) {
    ConfigNode* node = NewStringNode(ctx, "");
    node->SetType(type);
    (node->*set)(ctx, std::move(value));
    return node;
  }
  ConfigNode* NewIntNode(int64_t value) { return NewNodeWith(NodeType::Int, &ConfigNode::SetIntValue, value); }
  ConfigNode* NewReferenceNode(ConfigNode* target) {
    ConfigNode* node = NewStringNode(ctx, "");
    node->SetNodeReference(ctx, target);
    return node;
  }
};

TEST_F(ConfigNodeTest, KeepsSubnodesInOrderThroughChanges) {
  OwnedNode group(ctx, NewNode(ctx, nullptr, "group"));
  ConfigNode* b = AddSubnode(ctx, group.get(), "b");
  ConfigNode* d = AddSubnode(ctx, group.get(), "d");
  group->InsertSubnode(ctx, NewNode(ctx, nullptr, "a"), b);
  group->InsertSubnode(ctx, NewNode(ctx, nullptr, "c"), nullptr, b);
  group->InsertSubnode(ctx, NewNode(ctx, nullptr, "e"), nullptr, d);
  EXPECT_THAT(Names(group.get()), ElementsAre("a", "b", "c", "d", "e"));

  group->DeleteSubnode(ctx, b);
  group->DetachSubnode(ctx, d);
  group->InsertSubnode(ctx, d, nullptr, group->FindSubnode(ctx, "c"));
  EXPECT_THAT(Names(group.get()), ElementsAre("a", "c", "d", "e"));
  EXPECT_EQ(d->GetParent(), group.get());
  EXPECT_EQ(ErrorOf([&] { group->GetSubnodeByNumber(ctx, 4); }),
            "Internal: Attempt to get node number 4 from node group, which has only 4 subnodes");
}

// The same look-ups with few siblings, which are searched one by one, and with many, which have an index.
TEST_F(ConfigNodeTest, FindsSubnodesByNameWhateverTheirNumber) {
  for (int count : {5, 1000}) {
    SCOPED_TRACE(count);
    OwnedNode group(ctx, NewNode(ctx, nullptr, "group"));
    for (int i = 0; i < count; ++i) AddSubnode(ctx, group.get(), "n" + std::to_string(i));
    ConfigNode* third = group->FindSubnode(ctx, "n3");
    ASSERT_EQ(third, group->GetSubnodeByNumber(ctx, 3));
    EXPECT_EQ(group->FindSubnode(ctx, "N3"), nullptr);

    third->SetName(ctx, "renamed");
    EXPECT_EQ(group->FindSubnode(ctx, "n3"), nullptr);
    EXPECT_EQ(group->FindSubnode(ctx, "renamed"), third);

    // Of namesakes the first one is found, also when the one before it goes.
    ConfigNode* second = AddSubnode(ctx, group.get(), "renamed");
    ConfigNode* last = AddSubnode(ctx, group.get(), "renamed");
    EXPECT_EQ(group->FindSubnode(ctx, "renamed"), third);
    group->DeleteSubnode(ctx, third);
    EXPECT_EQ(group->FindSubnode(ctx, "renamed"), second);
    group->DeleteSubnode(ctx, second);
    EXPECT_EQ(group->FindSubnode(ctx, "renamed"), last);
    group->DeleteSubnode(ctx, last);
    EXPECT_EQ(group->FindSubnode(ctx, "renamed"), nullptr);

    for (int i = 0; i < count; ++i) {
      if (i != 3) group->DeleteSubnode(ctx, group->FindSubnode(ctx, "n" + std::to_string(i)));
    }
    EXPECT_EQ(group->GetSubnodeCount(ctx), 0u);
  }
}

TEST_F(ConfigNodeTest, DeletingLeavesBorrowedNodesAndEndsWeakReferences) {
  ConfigNode* borrowed = NewStringNode(ctx, "still here");
  borrowed->borrowed = true;
  ConfigNode* group = NewNode(ctx, nullptr, "group");
  group->InsertSubnode(ctx, borrowed);
  ConfigNode* owned = AddSubnode(ctx, group, "owned");
  WeakNode cached(owned);
  OwnedNode reference(ctx, NewReferenceNode(owned));
  EXPECT_EQ(cached.Get(), owned);
  EXPECT_STREQ(reference->GetStringValue(ctx), "group.owned");

  DeleteNode(ctx, group);
  OwnedNode reuse(ctx, NewStringNode(ctx, "takes the record"));
  EXPECT_EQ(cached.Get(), nullptr);
  EXPECT_EQ(reference->GetNodeValue(ctx), nullptr);
  EXPECT_STREQ(reference->GetStringValue(ctx), "NULL");
  EXPECT_STREQ(borrowed->GetStringValue(ctx), "still here");
  DeleteNode(ctx, borrowed);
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
      {NewNodeWith(NodeType::Bool, &ConfigNode::SetBoolValue, true), "true", true, 1, 1, 1},
      {NewIntNode(-5), "-5", true, -5, -5, -5},
      {NewNodeWith(NodeType::Uint64, &ConfigNode::SetUint64Value, 5'000'000'000), "5000000000", true, 705032704,
       5'000'000'000, 5e9},
      {NewNodeWith(NodeType::Float, &ConfigNode::SetFloatValue, 0.1), "0.1", true, 0, 0, 0.1},
      {NewNodeWith(NodeType::Float, &ConfigNode::SetFloatValue, 1e300), "1e+300", true, -1, INT64_MAX, 1e300},
      {NewNodeWith(NodeType::Table, &ConfigNode::SetTableValue, nullptr), "[NULL TABLE]", false, 0, 0, 0},
      {NewNodeWith(NodeType::Data, &ConfigNode::SetDataValue, std::make_shared<DataBuffer>(DataBuffer{"bytes"})),
       "bytes", false, 0, 0, 0},
      {NewReferenceNode(nullptr), "NULL", false, 0, 0, 0},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.text);
    EXPECT_EQ(c.node->GetStringValue(ctx), c.text);
    EXPECT_EQ(c.node->GetBoolValue(ctx), c.boolean);
    EXPECT_EQ(c.node->GetIntValue(ctx), c.integer);
    EXPECT_EQ(c.node->GetInt64Value(ctx), c.integer64);
    EXPECT_EQ(c.node->GetFloatValue(ctx), c.real);
    OwnedNode copy(ctx, NewStringNode(ctx, ""));
    copy->CopyTypeAndValueFrom(ctx, c.node);
    EXPECT_EQ(copy->GetType(), c.node->GetType());
    EXPECT_EQ(copy->GetStringValue(ctx), c.text);
    DeleteNode(ctx, c.node);
  }
}

TEST_F(ConfigNodeTest, AssignmentKeepsTheTypeOfTheVariable) {
  OwnedNode number(ctx, NewIntNode(0));
  OwnedNode text(ctx, NewStringNode(ctx, "12"));
  number->CopyValueFrom(ctx, text.get());
  EXPECT_EQ(number->GetType(), NodeType::Int);
  EXPECT_EQ(number->GetIntValue(ctx), 12);
  number->SetIntValue(ctx, 5);
  text->CopyValueFrom(ctx, number.get());
  EXPECT_EQ(text->GetType(), NodeType::String);
  EXPECT_STREQ(text->GetStringValue(ctx), "5");

  OwnedNode reference(ctx, NewReferenceNode(nullptr));
  text->SetStringValue(ctx, "volatile.local");
  reference->CopyValueFrom(ctx, text.get());
  EXPECT_EQ(reference->GetNodeValue(ctx), state.local);
}

TEST_F(ConfigNodeTest, TextGrowsInPlaceAndSurvivesBeingItsOwnSource) {
  OwnedNode node(ctx, NewStringNode(ctx, ""));
  std::string expected;
  for (int i = 0; i < 200; ++i) {
    node->AppendToStringValue(ctx, std::to_string(i));
    expected += std::to_string(i);
    ASSERT_EQ(node->GetText(ctx), expected);
  }
  node->AppendToStringValue(ctx, node->GetText(ctx));
  EXPECT_EQ(node->GetText(ctx), expected + expected);
  node->SetStringValue(ctx, node->GetText(ctx).substr(3, 50));
  EXPECT_EQ(node->GetText(ctx), expected.substr(3, 50));
  node->SetStringValue(ctx, node->GetText(ctx).substr(3, 5));
  node->SetStringValue(ctx, node->GetText(ctx).substr(1));
  EXPECT_EQ(node->GetText(ctx), expected.substr(7, 4));
}

TEST_F(ConfigNodeTest, FollowsPaths) {
  SetNodeString(ctx, state.root, "volatile.a.b.c", "deep");
  ConfigNode* b = state.volatileNode->GetSubnodeByPath(ctx, "a.b");
  EXPECT_STREQ(GetNodeString(ctx, state.root, "root.volatile.a.b.c"), "deep");
  EXPECT_STREQ(GetNodeString(ctx, b, "..a.b.c"), "deep");
  EXPECT_STREQ(GetNodeString(ctx, state.volatileNode, "*.c"), "deep");
  EXPECT_EQ(b->FindSubnode(ctx, "c")->GetFullName(ctx), "volatile.a.b.c");
  EXPECT_EQ(b->FindSubnode(ctx, "..a"), nullptr);
  EXPECT_FALSE(state.root->HasSubnode(ctx, "volatile.x.y"));
  EXPECT_EQ(ErrorOf([&] { GetNodeString(ctx, state.root, "volatile.x.y"); }),
            "Unknown configuration group \"x\" in node \"volatile\"");
  EXPECT_EQ(ErrorOf([&] { GetNodeString(ctx, b, "d"); }), "Couldn't find node d in volatile.a.b");
  EXPECT_EQ(ErrorOf([&] { GetNodeString(ctx, state.volatileNode, "*.nowhere"); }),
            "Couldn't find node nowhere in volatile");
  EXPECT_THAT(ErrorOf([&] { GetNodeString(ctx, state.profiles, "mine"); }),
              testing::StartsWith("unknown profile 'mine'"));
  EXPECT_EQ(ErrorOf([&] { GetNodeString(ctx, nullptr, "a.b"); }), "Attempt to access NULL configuration node \"a.b\"");
}

TEST_F(ConfigNodeTest, ChangesMarkTheGroupsAbove) {
  SetNodeString(ctx, state.preferences, "server.port", "8988");
  state.root->ClearModified(true);
  uint64_t stamp = state.preferences->GetModificationStamp();
  SetNodeString(ctx, state.preferences, "server._cache", "x");
  EXPECT_FALSE(state.preferences->IsModified());
  SetNodeString(ctx, state.preferences, "server.port", "80");
  EXPECT_TRUE(state.preferences->IsModified());
  EXPECT_GT(state.preferences->GetModificationStamp(), stamp);
  EXPECT_FALSE(state.internal->IsModified());
}
