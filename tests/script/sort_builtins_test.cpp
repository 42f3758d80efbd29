/*
 * Checks the script built-in sort() by the order in which it leaves subnodes. Sort() fills
 * volatile.list with one row per value, runs the script and joins the keys in their new order, so
 * that an expectation is a single string. The list stays in the tree after the call, and the test
 * of wrong methods builds on that.
 */
#include <numeric>

#include "config/config_node.h"
#include "script/builtins_fixture.h"

class BuiltinsSortTest : public BuiltinsTest {
 protected:
  // The values in the order that a sort by them leaves, separated by "|".
  std::string Sort(const std::vector<std::string>& values, const std::string& typeAndDirection) {
    ConfigNode* list = state.volatileNode->GetSubnodeByPath("list", IfMissing::Create);
    list->DeleteAllSubnodes();
    for (size_t i = 0; i < values.size(); i++) {
      AddSubnode(AddSubnode(list, "row" + std::to_string(i)), "key", values[i]);
    }
    // A sort that works evaluates to an empty text. Other text is an error and is returned in
    // place of the order, so that a failed expectation shows it.
    std::string error = Run("sort('volatile.list', 'field:key," + typeAndDirection + "')");
    if (!error.empty()) return error;
    std::string result;
    for (ConfigNode* row : list->Subnodes()) result += GetNodeString(row, "key") + std::string("|");
    return result;
  }
};

TEST_F(BuiltinsSortTest, OrdersByTypeAndDirection) {
  EXPECT_EQ(Sort({"10", "9", "100"}, "integer,ascending"), "9|10|100|");
  EXPECT_EQ(Sort({"10", "9", "100"}, "integer,"), "100|10|9|");
  // "nan" stands before -2, so it does not count as 0.
  EXPECT_EQ(Sort({"1.5", "nan", "-2", "1.25"}, "float,ascending"), "nan|-2|1.25|1.5|");
  // Case is ignored, since by bytes "Banana" would precede "apple". The two bytes above 0x7F come
  // before the letters.
  EXPECT_EQ(Sort({"cherry", "Banana", "apple", "\xC3\xA9", ""}, "alphabetical,ascending"),
            "|\xC3\xA9|apple|Banana|cherry|");
  EXPECT_EQ(
      Sort({"05/Mar/2024 10:00:00", "none", "01/Dec/2023 00:00:00", "05/Mar/2024 09:59:59"}, "chronological,ascending"),
      "none|01/Dec/2023 00:00:00|05/Mar/2024 09:59:59|05/Mar/2024 10:00:00|");
  ExpectValues({
      {"volatile.v.a = 2; volatile.v.b = 1; sort('volatile.v', 'field:value,integer,ascending'); "
       "node_name(subnode_by_number('volatile.v', 0))",
       "b"},
      {"volatile.empty = ''; sort('volatile.empty', 'nonsense')", ""},
  });
}

// Keys come from logs: whatever they hold, they are only compared.
TEST_F(BuiltinsSortTest, ComparesTemplatesAsTheyAreShownAndDataAsItStands) {
  // Expanded, the second key would be "zzz" and stand behind "b". As it stands, $ (0x24) precedes
  // b (0x62) and { (0x7B).
  SetNodeString(state.currentLanguage, "lang_stats.last", "zzz");
  EXPECT_EQ(Sort({"{=volatile.ran = 'yes'=}", "$lang_stats.last", "b"}, "alphabetical,ascending"),
            "$lang_stats.last|b|{=volatile.ran = 'yes'=}|");
  EXPECT_FALSE(state.volatileNode->HasSubnode("ran"));
  // A key that the script itself assigns is compared as "zzz", so "y" comes first.
  EXPECT_EQ(Run("volatile.x.a.key = '$lang_stats.last'; volatile.x.b.key = 'y';"
                "sort('volatile.x', 'field:key,alphabetical,ascending'); node_name('volatile.x'[0])"),
            "b");
}

TEST_F(BuiltinsSortTest, RefusesWrongMethods) {
  // Rows must be there: with an empty list even the method 'nonsense' passes.
  Sort({"1", "2"}, "integer,ascending");
  ExpectErrors({
      {"sort('volatile.list', 'key')", "Evaluation error: $lang_messages.ERROR_UNKNOWN_SORT_METHOD"},
      {"sort('volatile.list', 'field:key,integer')",
       "Evaluation error: $lang_messages.ERROR_INVALID_FIELD_SORT_SYNTAX"},
      {"sort('volatile.list', 'field:key,number,ascending')",
       "Evaluation error: $lang_messages.ERROR_UNKNOWN_SORT_TYPE"},
      {"sort('volatile.list', 'field:none,integer,ascending')", "Subnode none not found in first node of data"},
  });
}
