#include <gtest/gtest.h>

#include "base/errors.h"
#include "config/config_node.h"
#include "config/database_fields.h"
#include "config/log_fields.h"
#include "support/error_of.h"
#include "support/test_context.h"
#include "support/test_profile.h"

class FieldsTest : public testing::Test, protected TestContext {
 protected:
  const LogFieldDef& LogField(const char* name) { return GetLogFieldSet(ctx).GetField(FindLogField(ctx, name)); }
};

TEST_F(FieldsTest, ReadsLogFields) {
  SetUpTestProfile(ctx, {{"log.fields.plain.index", "1"},
                         {"log.fields.referrer.type", "URL"},
                         {"log.fields.referrer.hierarchy_dividers", "."},
                         {"log.fields.path.type", "hierarchical"},
                         {"log.fields.path.hierarchy_dividers", "\\"},
                         {"log.fields.path.left_to_right", "false"},
                         {"log.fields.when.type", "date/time"},
                         {"log.fields.column_999.index", "999"},
                         {"log.fields.nowhere.index", "999"},
                         {"log.fields.nowhere.subindex", "999"}});
  EXPECT_TRUE(LogField("column_999").HasColumn());
  EXPECT_FALSE(LogField("nowhere").HasColumn());
  EXPECT_EQ(LogField("plain").GetType(), LogFieldType::Flat);
  EXPECT_STREQ(LogField("plain").GetHierarchyDividers(), "/");
  EXPECT_TRUE(LogField("plain").IsLeftToRight());
  EXPECT_STREQ(LogField("referrer").GetHierarchyDividers(), "/?");
  EXPECT_FALSE(LogField("path").IsLeftToRight());
  EXPECT_EQ(LogField("when").GetType(), LogFieldType::DateTime);
  EXPECT_EQ(FindLogField(ctx, "Plain"), -1);

  SetNodeString(ctx.processState.profile, "log.fields.path.type", "tree");
  EXPECT_NE(ErrorOf([&] { GetLogFieldSet(ctx); }), "no error");
  SetNodeString(ctx.processState.profile, "log.fields.path.type", "flat");
  EXPECT_EQ(LogField("path").GetType(), LogFieldType::Flat);
}

TEST_F(FieldsTest, DerivesStandardFieldsFromTheirSources) {
  SetUpTestProfile(ctx, {{"log.fields.day.type", "date"},
                         {"log.fields.time.type", "time"},
                         {"log.fields.client.type", "agent"},
                         {"log.fields.visitor.type", "host"},
                         {"log.fields.country.index", "7"}});
  ctx.processState.profile->ClearModified(true);
  const LogFieldNumbers& numbers = GetLogFieldSet(ctx).Numbers();
  EXPECT_EQ(LogField("date_time").GetFirstSource(), numbers.date);
  EXPECT_EQ(LogField("date_time").GetSecondSource(), numbers.time);
  EXPECT_EQ(LogField("hour_of_day").GetFirstSource(), numbers.dateTime);
  EXPECT_EQ(LogField("web_browser").GetFirstSource(), FindLogField(ctx, "client"));
  EXPECT_STREQ(LogField("web_browser").GetHierarchyDividers(), "/.");
  EXPECT_NE(numbers.dayOfYear, -1);
  EXPECT_EQ(numbers.fileType, -1) << "there is no page field";
  EXPECT_FALSE(LogField("country").IsDerived()) << "the log itself delivers it";
  EXPECT_TRUE(LogField("city").IsDerived());
  EXPECT_FALSE(ctx.processState.profile->IsModified()) << "derived fields are no change by the user";
}

TEST_F(FieldsTest, AddsUnknownLogFieldsOnDemand) {
  SetUpTestProfile(ctx, {{"log.fields.page.type", "page"}});
  Profile& profile = GetCurrentProfile(ctx);
  const LogFieldDef& page = GetLogFieldSet(ctx).GetField(0);
  int number = GetLogFieldNum(profile, "extra");
  EXPECT_EQ(FindLogField(ctx, "extra"), number);
  EXPECT_EQ(GetLogFieldNum(profile, "extra"), number);
  EXPECT_TRUE(ctx.processState.profile->HasSubnode("log.fields.extra"));
  EXPECT_STREQ(page.GetName(), "page") << "definitions outlive a change of the fields";
  EXPECT_EQ(ErrorOf([&] { GetLogFieldNum(profile, "a.b"); }), "Log field name 'a.b' contains a dot (.)");
}

TEST_F(FieldsTest, ReadsHowDatabaseFieldsAggregate) {
  struct Case {
    const char *name, *type, *method;
    Aggregation expected;
    bool hasItems;
  };
  for (const Case& test : std::initializer_list<Case>{
           {"page", "", "", Aggregation::None, true},
           {"hits", "INT", "", Aggregation::IntSum, false},
           {"size", "float", "maximum", Aggregation::Max, false},
           {"size", "float", "average", Aggregation::Sum, false},
           {"size", "int", "avrage", Aggregation::None, false},
           {"ssession_end", "int", "max", Aggregation::SessionEnd, false},
           {"ssession_begin", "int", "minimum", Aggregation::SessionBegin, false},
           {"visitors", "unique", "", Aggregation::Unique, true},
           {"visitors", "unique", "count", Aggregation::Count, false},
       }) {
    SCOPED_TRACE(testing::Message() << test.name << " " << test.type << " " << test.method);
    SetUpTestProfile(ctx, {});
    ConfigNode* field = AddSubnode(ctx.processState.profile->GetSubnodeByPath("database.fields"), test.name);
    if (*test.type) AddSubnode(field, "type", test.type);
    if (*test.method) AddSubnode(field, "aggregation_method", test.method);
    EXPECT_EQ(GetDatabaseFieldSet(ctx).GetField(0).GetAggregation(), test.expected);
    EXPECT_EQ(GetDatabaseFieldSet(ctx).GetField(0).HasItemNums(), test.hasItems);
  }
}

TEST_F(FieldsTest, FindsTheFieldsThatSessionsNeed) {
  SetUpTestProfile(ctx, {{"log.fields.visitor.type", "host"},
                         {"log.fields.date_time.index", "1"},
                         {"log.fields.page.type", "page"},
                         {"log.field_options.sessions_visitor_id_field", "visitor"},
                         {"log.fields.views.type", "integer"},
                         {"log.field_options.sessions_page_field", "none"},
                         {"log.field_options.sessions_event_field", "views"},
                         {"database.fields.views.log_field", "views"},
                         {"database.fields.date_time.type", "string"},
                         {"database.fields.host.log_field", "visitor"},
                         {"database.fields.visitors.log_field", "visitor"},
                         {"database.fields.visitors.type", "unique"},
                         {"database.fields.ssession_end.log_field", "date_time"},
                         {"database.fields.ssession_user.log_field", "visitor"}});
  EXPECT_FALSE(GetDatabaseFieldSet(ctx).AreSessionsPossible());
  SetNodeString(ctx.processState.profile, "database.fields.ssession_events.type", "int");

  const DatabaseFieldSet& set = GetDatabaseFieldSet(ctx);
  EXPECT_TRUE(set.AreSessionsPossible());
  EXPECT_EQ(set.Numbers().dateTime, set.FindField("date_time"));
  EXPECT_EQ(set.Numbers().sessionVisitorId, set.FindField("host"));
  EXPECT_EQ(set.Numbers().sessionPage, -1);
  EXPECT_TRUE(set.IsSessionField(set.FindField("ssession_user")));
  EXPECT_FALSE(set.IsSessionField(set.FindField("visitors")));
  SetNodeString(ctx.processState.profile, "database.fields.host.color", "006600");
  EXPECT_EQ(GetDatabaseFieldSet(ctx).GetField(set.FindField("host")).GetColor(), (Color{0, 0x66, 0}));
}
