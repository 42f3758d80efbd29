/*
 * Checks that a DatabaseFiles still knows its fields after the profile it was made from has been
 * replaced. The fixture sets up a profile of log and database fields, GetDatabaseSettings turns it
 * into the settings for `files`, and an empty profile then takes its place. What the cases expect
 * of order, comparison rules and items can therefore come only from `files`.
 */
#include "database/database_settings.h"

#include <gtest/gtest.h>

#include "support/test_context.h"
#include "support/test_profile.h"

namespace {

struct DatabaseSettingsTest : testing::Test, TestContext {
  DatabaseSettingsTest() {
    SetUpTestProfile(ctx, {{"log.fields.date_time.type", "date_time"},
                           {"log.fields.hour_of_day.type", "flat"},
                           {"log.fields.page.type", "page"},
                           {"log.fields.page.case_sensitive", "true"},
                           {"log.fields.host.type", "host"},
                           {"log.field_options.sessions_page_field", "page"},
                           {"log.field_options.sessions_visitor_id_field", "host"},
                           {"database.fields.date_time", ""},
                           {"database.fields.hour_of_day", ""},
                           {"database.fields.page", ""},
                           {"database.fields.host.always_include_bottom_level_items", "true"},
                           {"database.fields.visitors.type", "unique"},
                           {"database.fields.visitors.log_field", "host"},
                           {"database.fields.pages_seen.type", "unique"},
                           {"database.fields.pages_seen.log_field", "page"},
                           {"database.fields.ssession_user", ""},
                           {"database.fields.ssession_users.type", "unique"},
                           {"database.fields.ssession_page", ""},
                           {"database.fields.ssession_id", ""}});
  }
};

TEST_F(DatabaseSettingsTest, KnowTheFieldsAlsoWhenTheProfileIsGone) {
  DatabaseFiles files(GetDatabaseSettings(GetCurrentProfile(ctx)), DatabaseFiles::ReadOnly);
  // This has to follow the construction of `files`, which needs the full profile. From here on the
  // current profile has no fields to look up.
  SetUpTestProfile(ctx, {});
  struct Case {
    const char* field;
    StoredField::Order order;
    bool caseSensitive, packsIpAddresses;
    // The field whose item numbers the column uses. "visitors" has the log field "host", so it
    // shares the items of "host" and packs IP addresses too, while "ssession_page" gets its case
    // sensitivity from "page" through sessions_page_field.
    const char* fieldOfItems;
  } cases[] = {
      {"date_time", StoredField::Order::Time, false, false, "date_time"},
      {"hour_of_day", StoredField::Order::Number, false, false, "hour_of_day"},
      {"page", StoredField::Order::Text, true, false, "page"},
      {"host", StoredField::Order::Text, false, true, "host"},
      {"visitors", StoredField::Order::Text, false, true, "host"},
      {"pages_seen", StoredField::Order::Text, true, false, "pages_seen"},  // "page" cuts its values
      {"ssession_page", StoredField::Order::Text, true, false, "page"},
      {"ssession_user", StoredField::Order::Text, false, true, "host"},
      {"ssession_users", StoredField::Order::Text, false, true, "host"},
      {"ssession_id", StoredField::Order::Text, false, false, "ssession_id"},  // the log gives none
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.field);
    const StoredField& field = files.GetField(files.FindField(c.field));
    EXPECT_EQ(field.name, c.field);
    EXPECT_EQ(field.order, c.order);
    EXPECT_EQ(field.rules.caseSensitive, c.caseSensitive);
    EXPECT_EQ(field.rules.packsIpAddresses, c.packsIpAddresses);
    // Both sides are indexes of fields, so for "visitors" this compares with the index of "host",
    // not with a name.
    EXPECT_EQ(field.fieldOfItems, files.FindField(c.fieldOfItems));
  }
  // Names of fields are matched by case, even where the values of the field "page" are not in
  // question; -1 means there is no such field.
  EXPECT_EQ(files.FindField("Page"), -1);
}

}  // namespace
