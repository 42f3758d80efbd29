/*
 * Checks how the description of a log format, either a header line or a string of format codes,
 * becomes log fields and parsing options in a profile. FormatFields works on the profile it is
 * given: it names the fields, assigns their indexes and, when asked, adds database fields.
 * DeriveFormatFromFieldsLine and the two converters feed it, and the tests read the outcome back
 * from the profile's nodes as compact text. Each table case sets up its profile anew, as fields
 * left by an earlier case would appear in the lists.
 */
#include "logs/formats/format_fields.h"

#include <gtest/gtest.h>

#include <string>

#include "base/errors.h"
#include "base/regexp.h"
#include "config/config_node.h"
#include "config/log_fields.h"
#include "config/node_access.h"
#include "logs/formats/format_codes.h"
#include "logs/formats/header_line.h"
#include "support/test_context.h"
#include "support/test_profile.h"

namespace {

class FormatFieldsTest : public testing::Test, protected TestContext {
 protected:
  FormatFieldsTest() { SetUpTestProfile(ctx, {}); }

  std::string Option(const char* path) { return GetNodeString(state.profile, path); }
  // "name:type:index.subindex name:..." of all log fields, or the names of the database fields.
  std::string LogFields() {
    std::string text;
    for (ConfigNode* field : state.profile->GetSubnodeByPath("log.fields")->Subnodes()) {
      text += (text.empty() ? "" : " ") + std::string(field->GetName()) + ":" + GetNodeString(field, "type") + ":" +
              GetNodeString(field, "index");
      std::string subindex = GetNodeString(field, "subindex");
      // A subindex of 0 is left out, so a whole column reads date:date:1 and a part of one
      // page:page:5.2.
      if (subindex != "0") text += "." + subindex;
    }
    return text;
  }
  std::string DatabaseFields() {
    std::string text;
    for (ConfigNode* field : state.profile->GetSubnodeByPath("database.fields")->Subnodes()) {
      text += (text.empty() ? "" : " ") + std::string(field->GetName());
    }
    return text;
  }
};

TEST_F(FormatFieldsTest, DatabaseFieldsFollowFromTheTypesOfLogFields) {
  SetNodeString(state.profile, "auto_setup.omit_database_fields", "a,b,c,location");
  // Without DatabaseFields::Add this field goes into the log fields alone.
  FormatFields(state.profile).AddLogField("before", "flat", {});
  FormatFields fields(state.profile, FormatFields::DatabaseFields::Add);
  fields.AddLogField("date", "date", {.index = 1});
  fields.AddLogField("time", "time", {.index = 2});
  fields.AddLogField("c-ip", "host", {.index = 3});
  // A second host field becomes flat and brings only itself into the database, without the domain
  // fields that c_ip brings.
  fields.AddLogField("s-ip", "host", {.index = 4});
  fields.AddLogField("cs(User-Agent)", "agent", {.index = 5});
  fields.AddLogField("b", "flat", {.index = 6});
  // ab takes index 6 from b, which falls back to 0. The list of omitted fields holds whole names:
  // b is kept out of the database, ab is not.
  fields.AddLogField("ab", "flat", {.index = 6});
  EXPECT_EQ(LogFields(),
            "before:flat:0 date:date:1 time:time:2 c_ip:host:3 s_ip:flat:4 cs_user_agent:agent:5 b:flat:0 ab:flat:6");
  EXPECT_EQ(DatabaseFields(),
            "date_time day_of_week hour_of_day c_ip domain_description organization domain isp s_ip web_browser "
            "operating_system spider ab");
}

TEST_F(FormatFieldsTest, HeaderLines) {
  struct Case {
    const char* kind;
    const char* line;
    const char* fields;
    // A tab right after "#Fields:" is enough to make the tab the separator, even if blanks divide
    // the names. With blanks alone the option stays empty.
    const char* separator;
    const char* timeFormat;
  };
  // In the Netscape line the lone - is column 2 without a field, so the user is column 3, and the
  // parts of the request share column 5 as 5.1 to 5.3. In CSV headings commas and blanks become
  // underscores while quotes and question marks vanish. A heading with nothing left is called
  // empty_field, and a name met again gets a number: Q1! becomes q1_2.
  const Case cases[] = {
      {"W3C", "#Fields: date time c-ip cs-method cs-uri-stem sc-status sc-bytes cs(User-Agent)",
       "date:date:1 time:time:2 c_ip:host:3 cs_method:flat:4 cs_uri_stem:page:5 sc_status:response:6 sc_bytes:size:7 "
       "cs_user_agent:agent:8",
       "", "hh:mm:ss"},
      {"W3C", "#Fields:\tdate\ttime\tc-ip", "date:date:1 time:time:2 c_ip:host:3", "\t", "h:m:s"},
      {"W3C", "#Fields:\tdate time c-ip cs-method", "date:date:1 time:time:2 c_ip:host:3 cs_method:flat:4", "\t",
       "h:m:s"},
      {"W3C", "#Fields:   date   time  x-some%thing", "date:date:1 time:time:2 x_something:flat:3", "", "hh:mm:ss"},
      {"Netscape",
       "format=%Ses->client.ip% - %Req->vars.auth-user% [%SYSDATE%] \"%Req->reqpb.clf-request%\" "
       "%Req->srvhdrs.clf-status% %Req->srvhdrs.content-length%",
       "ses__client_ip:host:1 req__vars_auth_user:flat:3 date_time:date_time:4.1 operation:flat:5.1 page:page:5.2 "
       "protocol:flat:5.3 req__srvhdrs_clf_status:response:6 req__srvhdrs_content_length:size:7",
       "", "dd/mmm/yyyy:hh:mm:ss"},
      {"WebSTAR", "!!LOG_FORMAT DATE TIME URL BYTES_SENT", "date:date:1 time:time:2 url:page:3 bytes_sent:size:4", "\t",
       "hh:mm:ss"},
      {"FW1", "num;date;time;orig;proto", "num:flat:1 date:date:2 time:time:3 orig:flat:4 proto:flat:5", ";", "auto"},
      {"CSV", "\"Date\",\"Time\",\"Host Name\",bytes", "date:date:1 time:time:2 host_name:flat:3 bytes:size:4", ",",
       "auto"},
      {"CSV", "#, \"Which, if \"\"any\"\", of\n these?\" ,Q1?;;;;,Q1!,1st,Имя,",
       "empty_field:flat:1 "
       "which__if_any__of__these:flat:2 q1:flat:3 q1_2:flat:4 1st:flat:5 empty_field_2:flat:6",
       ",", "auto"},
  };
  for (const Case& c : cases) {
    SetUpTestProfile(ctx, {{"log.format.field_separator", ""}, {"log.format.time_format", "auto"}});
    // The second run finds the fields of the first in the profile and must reuse them, not add
    // copies such as date_2.
    for (int run = 1; run <= 2; run++) {  // each run reads the header again
      FormatFields fields(state.profile);
      DeriveFormatFromFieldsLine(fields, c.line, c.kind, false);
      EXPECT_EQ(LogFields(), c.fields) << c.line;
      EXPECT_EQ(Option("log.format.field_separator"), c.separator) << c.line;
      EXPECT_EQ(Option("log.format.time_format"), c.timeFormat) << c.line;
    }
  }
}

// Fields were once called by the bytes of such a heading. The profile reads its log as before.
TEST_F(FormatFieldsTest, HeadingsInLatin1) {
  // The two bytes above ASCII give two underscores; the same letters in UTF-8 take four bytes and
  // give four. Either name must be found again and get index 2, with no new field beside it.
  for (const char* field : {"gr__e", "gr____e"}) {
    SetUpTestProfile(ctx, {{std::string("log.fields.") + field + ".type", "flat"}});
    FormatFields fields(state.profile);
    // The e is written as \x65 because \xDFe would be read as a single escape.
    DeriveFormatFromFieldsLine(fields, "Name,Gr\xF6\xDF\x65", "CSV", false);
    EXPECT_EQ(LogFields(), std::string(field) + ":flat:2 name:flat:1");
  }
}

TEST_F(FormatFieldsTest, FormatStringsBecomeExpressions) {
  struct Case {
    void (*convert)(FormatFields&, const char*);
    const char* format;
    const char* fields;
    const char* line;  // each group of it starts a field, in the order of the fields
    const char* values;
  };
  // The date_time group takes 10/Oct/2000:13:55:36 and leaves out the zone, which the expression
  // must still get past.
  const Case cases[] = {
      {FormatCodesToRegexp, "%h %l %u %t \"%r\" %>s %b",
       "hostname:host:0 client_id:flat:0 authenticated_user:flat:0 date_time:date_time:0 operation:flat:0 page:page:0 "
       "protocol:flat:0 server_response:integer:0 bytes:flat:0",
       "10.0.0.1 - anna [10/Oct/2000:13:55:36 -0700] \"GET /a HTTP/1.0\" 200 2326",
       "10.0.0.1|-|anna|10/Oct/2000:13:55:36|GET|/a|HTTP/1.0|200|2326"},
      // Visitors can send blanks, brackets and quotes, which servers escape.
      {FormatCodesToRegexp, "%h %u %t \"%r\" %s \"%{Referer}i\" \"%{User-agent}i\" %D",
       "hostname:host:0 authenticated_user:flat:0 date_time:date_time:0 operation:flat:0 page:page:0 protocol:flat:0 "
       "server_response:integer:0 referrer:url:0 agent:agent:0 time_taken:flat:0",
       R"(10.0.0.1 a \"[b [10/Oct/2000:13:55:36 -0700] "GET /a\"b" 401 "" "x\" 200 \"-\" \"y\\" 7)",
       R"(10.0.0.1|a \"[b|10/Oct/2000:13:55:36|GET|/a\"b||401||x\" 200 \"-\" \"y\\|7)"},
      // Braces stand for themselves, and a name that comes twice needs two fields.
      {FormatCodesToRegexp, "{%m} \"%r\"\\t%{referer}i|%%",
       "operation:flat:0 operation_2:flat:0 page:page:0 protocol:flat:0 referrer:url:0",
       "{GET} \"GET / HTTP/1.1\"\thttp://x/|%", "GET|GET|/|HTTP/1.1|http://x/"},
      {FormatCodesToRegexp, "%{%Y-%m-%d}t %{%T}t %{Host}i", "date:date:0 time:time:0 host:flat:0",
       "2024-05-01 10:11:12 www.example.org", "2024-05-01|10:11:12|www.example.org"},
      {SpaceFormatCodesToRegexp, "%g %a %r %s",
       "date_time:date_time:0 source_ip:flat:0 operation:flat:0 url:page:0 "
       "protocol:flat:0 server_response:integer:0",
       "1000000000.12 10.0.0.1 GET /x HTTP/1.1 200", "1000000000.12|10.0.0.1|GET|/x|HTTP/1.1|200"},
  };
  for (const Case& c : cases) {
    // An older field without a place in the line. New fields must go in front of it, since groups
    // belong to fields by their order.
    SetUpTestProfile(
        ctx, {{"log.fields.older.type", "flat"}, {"log.fields.older.index", "0"}, {"log.fields.older.subindex", "0"}});
    FormatFields fields(state.profile);
    c.convert(fields, c.format);
    EXPECT_EQ(LogFields(), std::string(c.fields) + " older:flat:0") << c.format;
    RegexpMatch match;
    ASSERT_TRUE(CompileRegexp(Option("log.format.parsing_regular_expression")).Search(c.line, match)) << c.format;
    std::string values;
    // Group 0 is the whole match. An empty group still gets its bar: the request GET /a\"b has no
    // protocol, which gives /a\"b||401.
    for (size_t i = 1; i < match.Count(); i++) values += (i > 1 ? "|" : "") + std::string(match[i]);
    EXPECT_EQ(values, c.values) << c.format;
  }
  FormatFields fields(state.profile);
  // An unknown code stops the conversion even after a valid one. So does a time format with %b
  // below, while %Y-%m-%d passes above.
  EXPECT_THROW(FormatCodesToRegexp(fields, "%h %Z"), Error);
  EXPECT_THROW(FormatCodesToRegexp(fields, "%{%d/%b/%Y}t"), Error);
}

}  // namespace
