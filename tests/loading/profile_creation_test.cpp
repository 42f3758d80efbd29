/*
 * Makes profiles from sample logs and from logs written on the spot, and checks what the detection
 * of formats, the preview, the creation and the re-creation find in them. A test puts the answers
 * of a user below `volatile.new_profile`, then either calls `CreateProfile` and reads
 * `state.profile`, or evaluates the script function `preview_profile` and reads
 * `volatile.preview`. The log has to be in place before that call, because the answers hold its
 * path and not its content. Tables of cases share one installation within a test, so each profile
 * made there needs a name of its own, and the answers are built anew for each case.
 */
#include "loading/profiles/profile_creation.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/stat.h>

#include <filesystem>

#include "base/errors.h"
#include "config/cfg_writer.h"
#include "config/config_node.h"
#include "config/messages.h"
#include "config/node_access.h"
#include "config/node_files.h"
#include "config/profile.h"
#include "logs/entries/log_entries.h"
#include "logs/entries/log_entry.h"
#include "logs/formats/format_fields.h"
#include "logs/formats/header_line.h"
#include "paths.h"
#include "script/interp/evaluate.h"
#include "support/error_of.h"
#include "support/installed_context.h"
#include "support/shipped_data.h"
#include "tasks/task_progress.h"

namespace {

// Appends the text `count` times, so that a count of zero gives an empty string. Large counts
// serve to push a telling line far down in a log, or to outnumber it with lines of another kind.
std::string Repeat(const std::string& text, int count) {
  std::string all;
  for (int i = 0; i < count; i++) all += text;
  return all;
}

// The tests reach the installation folder, the state and the context through the inherited members
// `installation`, `state` and `ctx`. What all of them need besides is a set of answers, which they
// then change for their case.
class ProfileCreation : public testing::Test, protected InstalledContext {
 protected:
  // Builds the answers for one local log file or folder and returns their node, for the caller to
  // add or change some. Each call deletes the node of the call before, so a pointer from an
  // earlier call must not be used after a later one.
  ConfigNode* Answers(const std::string& log, const std::string& format = "") {
    // Without this, answers such as `further_fields` or `numerical_fields` that one case has added
    // would still hold in the next case.
    if (ConfigNode* older = state.volatileNode->FindSubnode("new_profile")) {
      state.volatileNode->DeleteSubnode(older);
    }
    ConfigNode* answers = AddSubnode(state.volatileNode, "new_profile");
    SetNodeString(answers, "profile_name", "My site");
    SetNodeString(answers, "log_format_type", "standalone");
    // An empty format leaves the choice to the detection, while a name asks for that format even
    // where the log does not fit it, which then ends in an error.
    SetNodeString(answers, "log_format", format);
    SetNodeString(answers, "log_source.0.type", "local");
    SetNodeString(answers, "log_source.0.pathname", log);
    SetNodeString(answers, "database.server.type", "internal_sql");
    return answers;
  }
};

TEST_F(ProfileCreation, TheProfileHasWhatItsLogNeeds) {
  // The name and the label differ in their case on purpose: the argument "My Site" becomes the
  // name `my_site`, while the label "My site" comes from `profile_name` in the answers.
  CreateProfile(ctx, "My Site", Answers(KORVANE_SOURCE "/samples/apache_combined.log"));
  ASSERT_STREQ(state.profile->GetName(), "my_site");
  // The values come from different places: the label and the path from the answers, the format
  // from the detection, and the database fields and the visitor's field from what that format
  // offers. The braces deduce the same pair of `const char*` for each row, which the loop over
  // such a list requires.
  for (auto [path, value] : {
           std::pair{"label", "My site"},
           std::pair{"log.source.0.pathname", KORVANE_SOURCE "/samples/apache_combined.log"},
           std::pair{"log.fields.page.hierarchy_dividers", "/?"},
           std::pair{"log.field_options.sessions_visitor_id_field", "hostname"},
           std::pair{"log.field_options.sessions_event_field", "page_views"},
           std::pair{"database.fields.hits.entries_field", "true"},
           std::pair{"database.fields.visitors.log_field", "hostname"},
           std::pair{"database.fields.date_time.display_format_type", "date_time"},
           std::pair{"database.fields.ssession_page.log_field", "page"},
           std::pair{"database.cross_reference_groups.by_page.fields.size", ""},
           std::pair{"create_profile_wizard_info.log_format", "apache_combined"},
       }) {
    EXPECT_STREQ(GetNodeString(state.profile, path), value) << path;
  }
  // The profile must have neither of these nodes. Its source is expected under a number, as
  // `log.source.0`, and its numbers as database fields such as `hits`.
  EXPECT_FALSE(state.profile->HasSubnode("log.source.default"));
  EXPECT_FALSE(state.profile->HasSubnode("database.numerical_fields"));
  // Nothing here saves the nodes, so the file proves that the creation itself has written it.
  EXPECT_TRUE(std::filesystem::exists(installation.Path() + "profiles/my_site.cfg"));
}

// The format of the messages is laid over that of syslog.
TEST_F(ProfileCreation, LogsThatCameThroughSyslog) {
  // This format consists of a label alone. Fields that turn up in the profile can therefore not
  // come from it.
  SetNodeString(state.root, "log_formats.doors.log.format.format_label", "Doors");
  ConfigNode* answers = Answers(KORVANE_SOURCE "/samples/syslog.log");
  // For syslog, two other answers take the place of this one: the format of the frame and that of
  // the messages within it.
  answers->DeleteNodeByPath("log_format");
  SetNodeString(answers, "log_format_type", "syslog");
  SetNodeString(answers, "syslog_format", "syslog");
  SetNodeString(answers, "syslog_required_format", "doors");
  CreateProfile(ctx, "doors", answers);
  // The label is that of `doors` and the field `program` that of the frame, so both formats have
  // to arrive in one profile, with the label of the messages on top.
  EXPECT_STREQ(GetNodeString(state.profile, "log.format.format_label"), "Doors");
  EXPECT_TRUE(state.profile->HasSubnode("log.fields.program"));
}

// Whoever opens the overview for the first time finds what matters in such a log.
TEST_F(ProfileCreation, TheOverviewShowsWhatMattersInEachKindOfLog) {
  // One row for each kind of log. The format is at the same time the name of the sample file and
  // of the new profile, so a format may stand here once at most: a second profile of the same name
  // would be refused.
  const struct {
    const char* format;
    const char* number;
    // The names of the elements on the overview, in their order and with a blank between them. A
    // changed order fails as well as a missing element.
    const char* lists;
    // Three words, as in "errors content hits": the report `errors` stands in the group `content`
    // and counts `hits`. A report without a number of its own leaves the third word empty, which
    // is why "entry_pages sessions " ends with a blank.
    const char* another;  // report, with its group and number
  } cases[] = {
      {"apache_combined", "page_views", "page referrer errors hostname web_browser hour_of_day", "errors content hits"},
      {"w3c_extended", "page_views", "cs_uri_stem referrer errors c_ip web_browser hour_of_day",
       "entry_pages sessions "},
      {"haproxy", "hits", "backend server page server_response termination_state hour_of_day",
       "frontend participants hits"},
      {"squid", "size", "authenticated_user hostname page content_type cache_result hour_of_day",
       "server_response content hits"},
      {"postfix", "deliveries", "status reason sender recipient client hour_of_day",
       "not_delivered participants deliveries"},
      {"openssh", "failed_logins", "event source_ip country authenticated_user authentication_method hour_of_day",
       "event content events"},
      {"vsftpd", "transfers", "page authenticated_user hostname country operation hour_of_day",
       "hostname visitors size"},
  };
  for (auto& c : cases) {
    CreateProfile(ctx, c.format, Answers(std::string(KORVANE_SOURCE "/samples/") + c.format + ".log"));
    // A profile without reports raises an error here, instead of giving a null pointer to the
    // lines below.
    ConfigNode* reports = state.profile->GetSubnodeByPath("statistics.reports", IfMissing::Raise);
    std::string lists;
    for (ConfigNode* list : reports->GetSubnodeByPath("overview.report_elements")->Subnodes()) {
      lists += (lists.empty() ? "" : " ") + std::string(list->GetName());
    }
    EXPECT_EQ(lists, c.lists);
    EXPECT_EQ(std::string(OptionText(reports, "overview.number")), c.number);
    // Takes the text up to the first blank: for "errors content hits" `strcspn` gives 6, and the
    // name is "errors". The same name then leads to the group and the number, and the three are
    // put together again to be compared with the whole text.
    std::string name(c.another, strcspn(c.another, " "));
    EXPECT_EQ(name + " " + std::string(OptionText(reports, name + ".group")) + " " +
                  std::string(OptionText(reports, name + ".number")),
              c.another);
  }
}

TEST_F(ProfileCreation, AFailureLeavesNothingBehind) {
  std::string sample = KORVANE_SOURCE "/samples/squid.log";
  std::string noLog = installation.Path() + "notes.txt";
  // The text looks like script code and variables, and so does one of the paths below. Messages
  // have to show such text as it is and must not evaluate it.
  installation.Write("notes.txt", "Buy milk\n{=write_file('x','y')=} $nothing\n");
  installation.Write("empty.log", "");
  // This profile serves two ends: its name is taken for the first case, and it is the current
  // profile that each failure has to leave in place.
  CreateProfile(ctx, "taken", Answers(sample));

  struct Case {
    const char* name;
    std::string log;
    const char* format;
    const char* message;
  };
  // Messages are compared by their beginning, since paths and lists of formats follow. The cases
  // cover the name, an unknown format, a log that is missing, empty or unreadable as any format,
  // and a format that was named but does not fit. An empty log fails in two ways: with no format
  // there is nothing to detect, and with `csv` the columns are unknown.
  for (const Case& c : {
           Case{"taken", sample, "", "There is a profile 'taken' already"},
           Case{"...", sample, "", "'...' cannot be the name of a profile"},
           Case{"x", sample, "apache", "There is no log format 'apache'. These are known: apache_combined, "},
           Case{"x", sample, "w3c_extended", "The first lines of"},
           Case{"x", "/no/such.log", "", "There is no log file '/no/such.log'"},
           Case{"x", "/no/{=write_file('x','y')=}.log", "", "There is no log file '/no/{=write_file('x','y')=}.log'"},
           Case{"x", noLog, "", "No log format recognises"},
           Case{"x", sample, "apache_combined", "None of the first 5 lines of"},
           Case{"x", noLog, "w3c_extended", "The first lines of"},
           Case{"x", installation.Path() + "empty.log", "", "The log is still empty, so that nothing tells its format"},
           Case{"x", installation.Path() + "empty.log", "csv", "The log is still empty, and this log format needs"},
       }) {
    try {
      CreateProfile(ctx, c.name, Answers(c.log, c.format));
      // This is reached when the creation throws nothing, and names the message that was expected.
      ADD_FAILURE() << c.message;
    } catch (const Error& error) {
      EXPECT_TRUE(GetErrorText(ctx, error).starts_with(c.message)) << GetErrorText(ctx, error);
    }
    // After each failure the earlier profile is still the current one, and neither a node nor a
    // file of the new one is left.
    EXPECT_STREQ(state.profile->GetName(), "taken");
    EXPECT_EQ(state.profiles->FindSubnode("x"), nullptr);
    EXPECT_FALSE(std::filesystem::exists(installation.Path() + "profiles/x.cfg"));
  }
}

// Changes a profile in many ways, has it made again from its stored answers, and checks which
// changes survive. Settings that a user makes and nodes that he adds are kept, what derives from
// the log is made anew, and changes that get lost are printed and stay in a copy of the file. At
// the end, failures must leave all as it was.
TEST_F(ProfileCreation, RecreatedFromItsAnswers) {
  // The log is a copy within the installation because the test removes it at the end to provoke a
  // failure.
  installation.Write("site.log", ReadTestFile(KORVANE_SOURCE "/samples/squid.log"));
  ConfigNode* answers = Answers(installation.Path() + "site.log");
  // The password must reach the source in the profile, where it is also found after the
  // re-creation, but the stored answers hold no second copy of the source.
  SetNodeString(answers, "log_source.0.password", "secret");
  CreateProfile(ctx, "site", answers);
  EXPECT_FALSE(state.profile->HasSubnode("create_profile_wizard_info.log_source"));
  // The format of dates follows from the log, so the re-creation restores
  // `seconds_since_jan1_1970` and reports the lost value `mmdd` among the later changes.
  SetNodeString(state.profile, "log.format.date_format", "mmdd");
  SetNodeString(state.profile, "label", "My site");
  // Such a label belongs to what is made anew: the changed text is expected in the output and not
  // in the checks of what was kept.
  SetNodeString(state.profile, "database.fields.page.label", "My pages");
  SetNodeString(state.profile, "log.processing.date_offset", "2");  // the settings page offers it
  SetNodeString(state.profile, "log.processing.convert_log_data_from_charset", "ISO-8859-2");
  SetNodeString(state.profile, "output.progress_page_interval", "1");  // as earlier versions wrote 1.0
  // Filters run in their order, and a column that the log no longer has is nothing that somebody has added.
  ConfigNode* filters = state.profile->GetSubnodeByPath("log.filters");
  // Kept as a string, since the filter is looked up by this name again in the tree that the
  // re-creation has built.
  const std::string shipped = filters->GetSubnodeByNumber(0)->GetName();
  ConfigNode* mine = NewStringNode(ctx, "hits = 2");
  mine->SetName("mine");
  // The new filter goes before the first one, because a filter that was kept but moved to the end
  // would act on entries in another order. The check below asks for position 0 for that reason.
  filters->InsertSubnode(mine, filters->GetSubnodeByNumber(0));
  SetNodeString(state.profile, "log.filters." + shipped, "hits = 3");
  SetNodeString(state.profile, "statistics.reports.mine.label", "Mine");
  SetNodeString(state.profile, "statistics.reports.overview.report_elements.mine.label", "Mine");
  const std::string noted = "create_profile_wizard_info.first_entries.log.fields";
  // Adds `gone` to the fields that are noted as those of the first creation. Together with the
  // field made in the next line this looks like a column that the log had at that time and has no
  // longer, so it must vanish. A field that is not noted would count as the user's own.
  SetNodeString(state.profile, noted, std::string(GetNodeString(state.profile, noted)) + " gone");
  SetNodeString(state.profile, "log.fields.gone.type", "flat");
  SetNodeString(state.profile, "statistics.reports.overview.label", "My numbers");
  // This changes an answer and not a result, so the next creation starts from other input than the
  // first.
  SetNodeString(state.profile, "create_profile_wizard_info.numerical_fields.size", "false");  // so all reports differ
  // The changes have to be in the file, since the copy `site.cfg.old` is checked for them below.
  SaveModifiedNodes(ctx);

  // The list of lost changes goes to the standard output. The capture has to begin before the
  // action and ends where the text is fetched.
  testing::internal::CaptureStdout();
  RecreateProfileAction(ctx);
  EXPECT_THAT(testing::internal::GetCapturedStdout(),
              testing::MatchesRegex(
                  ".*site.* later changes: statistics.reports.overview[.].* log.format.date_format \\(mmdd\\), "
                  "database.fields.page.label \\(My pages\\).*\n"));
  EXPECT_THAT(installation.Read("profiles/site.cfg.old"), testing::HasSubstr("My numbers")) << "it is lost else";
  EXPECT_STREQ(GetNodeString(state.profile, "label"), "My site");
  EXPECT_STREQ(GetNodeString(state.profile, "log.processing.date_offset"), "2");
  EXPECT_STREQ(GetNodeString(state.profile, "log.processing.convert_log_data_from_charset"), "ISO-8859-2");
  // Fetched anew, as the old pointer belongs to the tree from before the re-creation.
  filters = state.profile->GetSubnodeByPath("log.filters");
  // Both filters are there and in order: the added one at the front, and the shipped one with its
  // changed text "hits = 3" instead of the shipped text.
  EXPECT_EQ(filters->GetSubnodeByNumber(0)->GetText(), "hits = 2");
  EXPECT_EQ(filters->GetSubnodeByPath(shipped)->GetText(), "hits = 3");
  EXPECT_STREQ(GetNodeString(state.profile, "statistics.reports.mine.label"), "Mine");
  EXPECT_TRUE(state.profile->HasSubnode("statistics.reports.overview.report_elements.mine"));
  EXPECT_FALSE(state.profile->HasSubnode("log.fields.gone"));
  EXPECT_STREQ(GetNodeString(state.profile, "log.format.date_format"), "seconds_since_jan1_1970");
  EXPECT_STREQ(GetNodeString(state.profile, "log.source.0.password"), "secret");
  // The profile was replaced and not put beside the old one.
  EXPECT_EQ(state.profiles->GetSubnodeCount(), 1u);

  SetNodeString(state.profile, "database.fields.page.label", "Our pages");
  SaveModifiedNodes(ctx);
  // The first run loses the label "Our pages" and keeps it in the copy. The second one finds a
  // profile that is already as it would make it, and must not write that over the copy, or the
  // only trace of the user's change would be lost.
  for (int run = 0; run < 2; run++) {  // where the second one changes nothing
    RecreateProfileAction(ctx);
    EXPECT_THAT(installation.Read("profiles/site.cfg.old"), testing::HasSubstr("Our pages"));
  }

  std::string file = installation.Path() + "profiles/site.cfg";
  std::string before = ReadTestFile(file);
  // A folder in the place of the database is enough to see that a failed re-creation deletes no
  // data.
  std::string database = installation.Path() + "Databases/site";
  std::filesystem::create_directories(database);
  // Runs the action, which has to throw, and compares the file, the database folder and the
  // current profile with what was there before. It captures by reference and is called once for
  // each kind of failure.
  const auto expectFailureKeepsAll = [&] {
    EXPECT_THROW(RecreateProfileAction(ctx), Error);
    EXPECT_EQ(ReadTestFile(file), before);
    EXPECT_TRUE(std::filesystem::exists(database));
    EXPECT_STREQ(state.profile->GetName(), "site");
  };
  // This change is not saved, so the file still equals `before`, and a difference afterwards would
  // come from the failed action.
  SetNodeString(state.profile, "create_profile_wizard_info.log_format", "gone");
  expectFailureKeepsAll();
  // Now the log itself is missing too, which has to leave as little behind.
  std::filesystem::remove(installation.Path() + "site.log");
  expectFailureKeepsAll();
}

// Filters set all numbers of their format, also those that nobody wants to count.
TEST_F(ProfileCreation, AnyNumberMayBeLeftOut) {
  // Counts on over all formats, so that the names p0, p1 and so on do not repeat.
  int number = 0;
  for (ConfigNode* format : state.root->GetSubnodeByPath("log_formats", IfMissing::Raise)->Subnodes()) {
    const std::string name = format->GetName();
    if (name.ends_with("_custom")) continue;  // a text that comes with the log says what they are
    ConfigNode* numbers = format->GetSubnodeByPath("database.numerical_fields", IfMissing::Raise);
    for (ConfigNode* left : numbers->Subnodes()) {
      // The format is named instead of detected, so that the sample is certainly read with the
      // format whose numbers are tried.
      ConfigNode* answers = Answers(KORVANE_SOURCE "/samples/" + name + ".log", name);
      for (ConfigNode* other : numbers->Subnodes()) {
        // Writes false for the one that is left out and true for the others, so nothing depends on
        // which numbers are chosen by default.
        SetNodeBool(answers, std::string("numerical_fields.") + other->GetName(), other != left);
      }
      CreateProfile(ctx, ("p" + std::to_string(number++)).c_str(), answers);  // which tries it
    }
  }
}

// The page for a new profile shows this, and nothing of it stays.
TEST_F(ProfileCreation, PreviewsShowTheFirstEntries) {
  ConfigNode* answers = Answers(KORVANE_SOURCE "/samples/apache_combined.log");
  // Names two fields, separated by a comma, that are wanted in addition. The value "GET" of
  // `operation` in the first entry shows that they were taken up.
  SetNodeString(answers, "further_fields", "operation, query");
  // The script function gets two paths: where the answers are and where the preview goes. It is
  // called as a page would call it, through the evaluation of code.
  GetCompiledCode(ctx, "preview_profile('volatile.new_profile', 'volatile.preview')");
  for (auto [path, value] :
       {std::pair{"format", "apache_combined"}, std::pair{"numbers.page_views", "Page views"},
        std::pair{"fields.server_response", "Server response"},
        std::pair{"entries.0.date_time", "04/Mar/2024 08:01:12"}, std::pair{"entries.0.operation", "GET"}}) {
    EXPECT_STREQ(GetNodeString(state.volatileNode, std::string("preview.") + path), value) << path;
  }
  EXPECT_EQ(state.profiles->GetSubnodeCount(), 0u);
  // Whether the times are in UTC depends on the format. The times of squid are seconds since 1970,
  // which have no local zone, while those of the web server are written in the zone of the server.
  for (auto [log, isInUtc] :
       {std::pair{"apache_combined", "false"}, std::pair{"squid", "true"}, std::pair{"json_access", "true"}}) {
    Answers(std::string(KORVANE_SOURCE "/samples/") + log + ".log");
    GetCompiledCode(ctx, "preview_profile('volatile.new_profile', 'volatile.preview')");
    EXPECT_STREQ(GetNodeString(state.volatileNode, "preview.is_in_utc"), isInUtc) << log;
  }
  answers = Answers(KORVANE_SOURCE "/samples/apache_combined.log");
  // After four previews there is still no current profile, besides the count of zero above.
  EXPECT_EQ(state.profile, nullptr);
  // This log offers no such field, and the creation has to say so instead of leaving it out
  // silently.
  SetNodeString(answers, "further_fields", "cookie");
  EXPECT_THROW(CreateProfile(ctx, "site", answers), Error);
}

// A folder may hold several logs; the largest one counts, and not the one that was written last.
TEST_F(ProfileCreation, TheFormatIsThatOfMostOfTheLog) {
  const std::string folder = installation.Path() + "logs/";
  std::filesystem::create_directory(folder);
  std::string log;
  // Twenty copies make this log far larger than the other one, so that size and time point to
  // different files.
  for (int i = 0; i < 20; i++) log += ReadTestFile(KORVANE_SOURCE "/samples/apache_combined.log");
  installation.Write("logs/access.log", log);
  installation.Write("logs/error.log", ReadTestFile(KORVANE_SOURCE "/samples/apache_error.log"));
  // An hour earlier than the error log, which was written just now. A choice by time would take
  // that one and detect another format.
  std::filesystem::last_write_time(folder + "access.log",
                                   std::filesystem::file_time_type::clock::now() - std::chrono::hours(1));
  CreateProfile(ctx, "site", Answers(folder));
  EXPECT_STREQ(GetNodeString(state.profile, "create_profile_wizard_info.log_format"), "apache_combined");
}

// HAProxy writes connections that are no requests in another way.
TEST_F(ProfileCreation, TheNextFormatIsTriedWhenTheFirstReadsNoLine) {
  // The line comes from haproxy but describes a plain connection, without a request. The format of
  // that name claims such lines and reads none of them, so the detection has to go on to `syslog`,
  // which knows the beginning of the line.
  installation.Write(
      "tcp.log",
      "Feb  6 12:12:56 lb haproxy[143]: 10.0.1.2:333 [06/Feb/2009:12:12:51.443] fnt bck/srv1 0/0/5007 212 "
      "-- 0/0/0/0/3 0/0\n");
  CreateProfile(ctx, "site", Answers(installation.Path() + "tcp.log"));
  EXPECT_STREQ(GetNodeString(state.profile, "create_profile_wizard_info.log_format"), "syslog");
}

// Who needs a format of his own begins with a copy of the nearest one, which still knows the logs of that.
TEST_F(ProfileCreation, CopiesOfFormatsGiveWayToTheShippedOne) {
  ConfigNode* formats = state.root->GetSubnodeByPath("log_formats");
  ConfigNode* copy = formats->GetSubnodeByPath("squid")->Clone();
  copy->SetName("a_copy");
  // The copy stands first, so that whoever takes the first of two equal formats would get it.
  formats->InsertSubnode(copy, formats->GetSubnodeByNumber(0));
  // The list of checksums names the file of `squid` and none for `a_copy`. That is the difference
  // by which the shipped format can be told from its copy, as both read the log equally well.
  SetNodeString(state.root, "checksums.files.1.pathname", "log_formats/squid.cfg");
  CreateProfile(ctx, "site", Answers(KORVANE_SOURCE "/samples/squid.log"));
  EXPECT_STREQ(GetNodeString(state.profile, "create_profile_wizard_info.log_format"), "squid");
}

// The second log has a header that was read before, for another profile.
TEST_F(ProfileCreation, ServersWithTheSameHeaderGetTheSameFields) {
  installation.Write("site.log", "#Fields: date time c-ip cs-uri-stem\n2024-02-06 00:00:04 10.1.2.3 /a\n");
  // Both profiles are made from the same file and in the same process. Whatever was remembered
  // from the first reading of the header must give the second profile a field of type `host` too.
  for (const char* name : {"first", "second"}) {
    CreateProfile(ctx, name, Answers(installation.Path() + "site.log"));
    EXPECT_STREQ(GetNodeString(state.profile, "log.fields.c_ip.type"), "host") << name;
  }
}

TEST_F(ProfileCreation, AnyHeaderTellsWhoTheVisitorsAre) {
  // Four ways to name the columns, each with the field that has to be the visitor. Names become
  // those of nodes, in small letters and with underscores: `c-ip` gives `c_ip`, and
  // `%Ses->client.ip%` gives `ses__client_ip`, with one underscore for each of the two characters
  // of the arrow. The field also serves as the name of the profile, so it differs in each row.
  for (auto [log, client] :
       {std::pair{"#Fields: date time c-dns cs-uri-stem\n2024-02-06 00:00:04 10.1.2.3 /a\n", "c_dns"},
        std::pair{"# Date\tTime\tc-ip\tcs-uri\n2024-02-06\t00:00:04\t10.1.2.3\t/a\n", "c_ip"},
        std::pair{"!!LOG_FORMAT DATE TIME URL HOSTNAME\n02/06/24\t00:00:04\t/a\t10.1.2.3\n", "hostname"},
        std::pair{"format=%Ses->client.ip% - %Req->vars.auth-user% [%SYSDATE%] "
                  "\"%Req->reqpb.clf-request%\" %Req->srvhdrs.clf-status%\n"
                  "10.1.2.3 - - [06/Feb/2024:00:00:04 +0000] \"GET /a HTTP/1.0\" 200\n",
                  "ses__client_ip"}}) {
    installation.Write("site.log", log);
    CreateProfile(ctx, client, Answers(installation.Path() + "site.log"));
    EXPECT_STREQ(GetNodeString(state.profile, "create_profile_wizard_info.log_format"), "w3c_extended") << log;
    EXPECT_EQ(OptionText(state.profile, "database.fields.visitors.log_field"), client) << log;
  }
}

TEST_F(ProfileCreation, PreviewsShowAddressesAsReportsDo) {
  installation.Write("site.log",
                     "192.0.2.1 - - [04/Mar/2024:08:01:12 +0000] \"GET /caf%C3%A9/a%20b HTTP/1.1\" 200 5\n");
  Answers(installation.Path() + "site.log");
  GetCompiledCode(ctx, "preview_profile('volatile.new_profile', 'volatile.preview')");
  // The escapes %C3%A9 are the two bytes of "é" and are shown as that letter, while %20 stays as
  // it is, so that no blank appears within an address.
  EXPECT_STREQ(GetNodeString(state.volatileNode, "preview.entries.0.page"), "/café/a%20b");
}

TEST_F(ProfileCreation, TablesMayHaveOtherSeparators) {
  for (const char* separator : {",", ";", "\t"}) {
    std::string table = "Time|Größe|Name\n2024-05-01 10:11:12|5|\"a|b\"\n";
    // The bar stands for the separator and is replaced everywhere, also within the quotes. The
    // last cell therefore contains the separator itself, as in "a;b", and has to remain one value.
    std::replace(table.begin(), table.end(), '|', *separator);
    installation.Write("table.csv", table);
    SetNodeString(Answers(installation.Path() + "table.csv"), "log_format", "");
    GetCompiledCode(ctx, "preview_profile('volatile.new_profile', 'volatile.preview')");
    EXPECT_EQ(GetNodeString(state.volatileNode, "preview.entries.0.name"), std::string("a") + separator + "b");
    // In UTF-8, "ö" and "ß" have two bytes each, and each byte becomes an underscore: "Größe"
    // gives `gr____e`. The heading keeps the letters.
    EXPECT_STREQ(GetNodeString(state.volatileNode, "preview.fields.gr____e"), "Größe");
  }
}

TEST_F(ProfileCreation, TablesSayHowTheyWriteDates) {
  // All of these mean the first of May 2024 at 10:11:12; 1714558272 is that time in seconds since
  // 1970. The last one carries a line break and a second row with it: 1/5/2024 alone could also be
  // the fifth of January, but the 31 in 31/12/2023 can be nothing but a day.
  for (const char* date : {"2024-05-01 10:11:12", "2024-05-01T10:11:12Z", "1714558272", "01/May/2024:10:11:12 +0200",
                           "05/01/2024 10:11:12", "1/5/2024 10:11:12\nben,31/12/2023 10:11"}) {
    std::string header = "Name,Timestamp,Bytes";
    installation.Write("table.csv", header + "\nanna," + date + ",5\n");
    CreateProfile(ctx, (std::string("t") + date).c_str(), Answers(installation.Path() + "table.csv"));
    FormatFields fields(state.profile);
    // The header is applied to the fields of the profile first, since the line below is read by
    // itself and says nothing about its columns.
    DeriveFormatFromFieldsLine(fields, header, "CSV", false);  // as every run does
    std::string line = std::string("anna,") + date + ",5";
    LogEntries entries(GetCurrentProfile(ctx));
    LogEntry entry(entries);
    // Cuts the second row off where there is one. Without a line break `find` gives `npos`, and
    // `substr` then takes the whole line. The entry gets a view, so `line` has to live until the
    // entry has been read.
    entry.StartLine(std::string_view(line).substr(0, line.find('\n')));
    // The offset +0200 and the Z do not shift the time: the entry has the hour as it is written.
    EXPECT_EQ(entry.GetNormalizedDateTime(), "01/May/2024 10:11:12") << date;
  }
  // Eight digits could also be an ordinary number. The heading and the value together make it a
  // date, and `auto` is enough to read it.
  installation.Write("table.csv", "Date,Amount\n20240501,5\n");
  CreateProfile(ctx, "packed", Answers(installation.Path() + "table.csv"));
  EXPECT_STREQ(GetNodeString(state.profile, "log.format.date_format"), "auto");
}

// Whatever they call the column that has them. Numbers can be chosen, and sizes are numbers without that.
TEST_F(ProfileCreation, ValuesOfTablesTellDatesAndNumbers) {
  // Each table has a date at 10:11:12, an `amount`, a `version` that is no number and a size in
  // `bytes`. The rows vary what makes this hard: a date of birth before the real one, date and
  // time in two columns, milliseconds, commas and points in either role, and a dash for a missing
  // number. In the last table one version is a plain 4, which must not outweigh the 1.2.3.
  for (const char* table :
       {"born,created_at,amount,version,bytes\n1980-02-03,2024-05-01T10:11:12Z,5,1.2.3,9\n",
        "Datum;Zeit;amount;version;bytes\n01.05.2024;10:11:12;2.5;1.2.3;9\n",
        "seen;amount;version;bytes\n1714558272123;1.234,5;1.2.3;9\n",
        "\"Event Time\",amount,version,bytes\n\"May 1, 2024 10:11:12 AM\",\"-1,234.5\",1.2.3,9\n",
        "Date,Uhrzeit,amount,version,bytes\n2024-05-01,10:11:12,5,1.2.3,9\n",
        "seen,amount,version,bytes\n2024-05-01 10:11:12, -   ,1.2.3,9\n2024-05-02,\" 1,234.50 \",4,9\n"}) {
    installation.Write("table.csv", table);
    ConfigNode* answers = Answers(installation.Path() + "table.csv");
    GetCompiledCode(ctx, "preview_profile('volatile.new_profile', 'volatile.preview')");
    ConfigNode* preview = state.volatileNode->FindSubnode("preview");
    EXPECT_STREQ(GetNodeString(preview, "entries.0.date_time"), "01/May/2024 10:11:12") << table;
    // The column is offered as a number but not chosen, unlike `bytes` in the next line.
    EXPECT_STREQ(GetNodeString(preview, "numbers.amount.default"), "false") << table;
    EXPECT_STREQ(GetNodeString(preview, "numbers.bytes.default"), "true") << table;
    EXPECT_FALSE(preview->HasSubnode("numbers.version")) << table;

    // Does what a user does who ticks the number. The answers were made before the preview and are
    // still valid here, as no other call of `Answers` came between.
    SetNodeBool(answers, "numerical_fields.amount", true);
    // The beginning of the table makes the name. Thirty characters are enough to tell the tables
    // apart and keep the file name short.
    CreateProfile(ctx, (std::string("t") + table).substr(0, 30).c_str(), answers);
    EXPECT_STREQ(GetNodeString(state.profile, "database.fields.amount.type"), "float") << table;
  }
}

// The names of the columns do not matter then.
TEST_F(ProfileCreation, FilesNamedSoAreTables) {
  // Headers that other formats might claim or that say little: one column, an empty first line,
  // text with signs of its own, a comment sign, and a heading that goes over a line break. The
  // ending `.csv` has to settle it for all of them.
  for (const char* table :
       {"a,b\n", "a\n", "\na,b\n", "2024 total;x=y;[z]\n", "#,Name:\n", "id,\"which,\nof these\",\n"}) {
    installation.Write("table.csv", std::string(table) + "1,2,3\n");
    CreateProfile(ctx, (std::string("t") + table).c_str(), Answers(installation.Path() + "table.csv"));
    EXPECT_STREQ(GetNodeString(state.profile, "create_profile_wizard_info.log_format"), "csv") << table;
  }
}

// What a table calls its columns is a hint: they keep their headings where the values are something else.
TEST_F(ProfileCreation, NamesOfColumnsCountOnlyWhereTheValuesFit) {
  // In the first row "time" holds 12.5, which is no time of day, so the column becomes `time_2`
  // and keeps its heading. "date" with the value Monday becomes `date_2` likewise. Where date and
  // time stand in two columns, as 2024-10-26 and 23:10, they are joined, but a duration like 25:10
  // stays a field.
  const struct {
    // The table with "Größe" mixes bytes of Latin-1 with those of UTF-8, and both have to come out
    // as letters. Its literal is split after \xDF because the "e" that follows is a hexadecimal
    // digit and would become a part of the escape.
    std::string table;
    // Written as `name(heading)=value`, with blanks between the fields. The heading is left out
    // where it equals the name, and for `date_time`. Columns without a heading are numbered, as in
    // `column_1(column 1)=Mazda`.
    const char* entry;  // fields, their headings where they are not the names, and the values of the first row
  } cases[] = {
      {"runner,time,laps\nanna,12.5,3\n", "runner=anna time_2(time)=12.5 laps=3"},
      {"date,url,time\n2024-10-26,/a,120\n", "date_time=26/Oct/2024 00:00:00 url=/a time_2(time)=120"},
      {"Date,URL\n2024-10-26,/a\n", "date_time=26/Oct/2024 00:00:00 url(URL)=/a"},
      {"date,visitors\nMonday,12\n", "date_2(date)=Monday visitors=12"},
      {"time,agent,calls\n2024-10-26 10:00:00,Anna Smith,3\n",
       "date_time=26/Oct/2024 10:00:00 agent=Anna Smith calls=3"},
      {"birthday,date\n1980-02-03,2024-10-26\n", "birthday=1980-02-03 date_time=26/Oct/2024 00:00:00"},
      {"day,started,took\n2024-10-26,23:10,25:10\n", "date_time=26/Oct/2024 23:10:00 took=25:10"},
      {"Gr\xF6\xDF"
       "e;Ort\n5;M\xFCnchen \xC3\xBC\n",
       "gr____e(Größe)=5 ort(Ort)=München ü"},
      {"Tag;Betrag\n16.12.24;5\n", "date_time=16/Dec/2024 00:00:00 betrag(Betrag)=5"},
      {"day,amount\n26-10-24,5\n27-10-24,5\n", "date_time=26/Oct/2024 00:00:00 amount=5"},
      {"ip,Time,url\n10.0.0.1,[29/Nov/2017:06:58:55,GET /a\n", "ip=10.0.0.1 date_time=29/Nov/2017 06:58:55 url=GET /a"},
      {"ts,mm\n202010300036,5\n", "date_time=30/Oct/2020 00:36:00 mm=5"},
      {"visit,mm\n05MAR2024:10:11:12,5\n", "date_time=05/Mar/2024 10:11:12 mm=5"},
      {"visit,mm\n5Mar2024,5\n", "date_time=05/Mar/2024 00:00:00 mm=5"},
      {"name,birthday\nanna,1990-02-03\nben,1950-02-03\n", "name=anna birthday=1990-02-03"},
      {"id|name|seen\n7|a,b|2024-10-26 10:00:00\n", "id=7 name=a,b date_time=26/Oct/2024 10:00:00"},
      {"sep=;\nname;seen\nanna;2024-10-26 10:00:00\n", "name=anna date_time=26/Oct/2024 10:00:00"},
      {"Date/Time,Calls\n2024-10-26 10:00,3\n", "date_time=26/Oct/2024 10:00:00 calls(Calls)=3"},
      {"id,closed,created\n1,,2024-10-26\n2,,2024-10-27\n3,2024-10-28,2024-10-27\n",
       "id=1 closed= date_time=26/Oct/2024 00:00:00"},
      {"Call date,Duration,From\n2024-10-26,0:05:12,anna\n2024-10-26,1:05:12,ben\n2024-10-26,0:00:09,ben\n",
       "date_time=26/Oct/2024 00:00:00 duration(Duration)=0:05:12 from(From)=anna"},
      {"day,item,price\n2024-10-26,27\" Dell,5\n2024-10-27,\"24\"\" Dell\",5\n",
       "date_time=26/Oct/2024 00:00:00 item=27\" Dell price=5"},
      {"day,item,price\n2024-10-26,\"27\\\" Dell, new\",5\n",
       "date_time=26/Oct/2024 00:00:00 item=27\" Dell, new price=5"},
      {"day,said\n2024-10-26,\"so \"yes\"\"\n", "date_time=26/Oct/2024 00:00:00 said=so \"yes\""},
      {"day,folder,size\n2024-10-26,\"C:\\a\\\",5\n", "date_time=26/Oct/2024 00:00:00 folder=C:\\a\\ size=5"},
      {"\"\",when,,mpg\nMazda,2024-10-26,1,21\nHonda,2024-10-27,2,30\n",
       "column_1(column 1)=Mazda date_time=26/Oct/2024 00:00:00 mpg=21"},
      {"when\tmpg\nMazda\t2024-10-26\t21\nHonda\t2024-10-27\t30\n",
       "column_1(column 1)=Mazda date_time=26/Oct/2024 00:00:00 mpg=21"},
      {"Level,Date and Time,Source,Event ID\nError,10/26/2024 8:03:00 AM,Disk,7,\"The\nend\"\n"
       "Information,10/27/2024 8:03:00 PM,Setup,5,ok\nError,10/27/2024 8:04:00 PM,Disk,7,ok\n",
       "level(Level)=Error date_time=26/Oct/2024 08:03:00 source(Source)=Disk event_id(Event ID)=7 "
       "column_5(column 5)=The\nend"},
      {",,\nday,item,price\n,,\n2024-10-26,a,5\n;;\n\"\",\"\",\"\"\n", "date_time=26/Oct/2024 00:00:00 item=a price=5"},
      {"name,when\nanna,2024-10-26\n" + Repeat("ben,2024-10-27\n", 39) + Repeat("cy,\n", 2),
       "name=anna date_time=26/Oct/2024 00:00:00"},
      {"number,day\n1700000001,2024-10-26\n", "number=1700000001 date_time=26/Oct/2024 00:00:00"},
      {"Date,Time,item\n2024-10-26,all day,a\n2024-10-27,10:00,b\n2024-10-28,11:00,b\n",
       "date_time=26/Oct/2024 00:00:00 item=a"},
      // Of a database
      {"#Software: Korvane ODBC Query Exporter\nid,country,order_date,clf,localtime,item\n1,Peru,2026-02-01,x,5,a\n",
       "country=Peru date_time=01/Feb/2026 00:00:00 clf=x localtime=5 item=a"},
      // The sample ends inside a comment.
      {"created,comment\n" + Repeat("2024-10-26 10:00:00,\"a\nb\nc\nd\"\n", 40),
       "date_time=26/Oct/2024 10:00:00 comment=a\nb\nc\nd"},
  };
  for (const auto& c : cases) {
    installation.Write("table.csv", c.table);
    Answers(installation.Path() + "table.csv");
    GetCompiledCode(ctx, "preview_profile('volatile.new_profile', 'volatile.preview')");
    std::string entry;
    // Fields are taken in the order of the preview, so the text compared below also checks the
    // order of the columns.
    for (ConfigNode* field : state.volatileNode->GetSubnodeByPath("preview.fields", IfMissing::Raise)->Subnodes()) {
      // Copied into strings, so that the comparisons below look at the text and not at pointers.
      const std::string name = field->GetName();
      const std::string label = field->GetStringValue();
      // These three are no columns of the table: they come from the date or count the rows.
      // Leaving them out keeps the expected texts short.
      const bool isDerived = name == "day_of_week" || name == "hour_of_day" || name == "events";
      if (isDerived) continue;
      // For the field `time_2` with the label "time" this gives "(time)", and for `laps` with the
      // label "laps" nothing.
      const std::string heading = name == "date_time" || label == name ? "" : "(" + label + ")";
      entry += (entry.empty() ? "" : " ") + name + heading + "=" +
               GetNodeString(state.volatileNode, "preview.entries.0." + name);
    }
    EXPECT_EQ(entry, c.entry) << c.table;
  }
}

// Programs write dates in many ways, with much around them.
TEST_F(ProfileCreation, LinesThatBeginWithADate) {
  // The date is taken out of the line and the rest is the message, also what stands before the
  // date: "7:M 26 Oct 2024 22:04:17.059 * Ready" leaves "7:M * Ready". Quotes and brackets around
  // the date, fractions of a second and the zone go with it, and 10:04:17 PM becomes 22:04:17.
  const struct {
    const char* line;
    const char* dateTime;
    const char* message;
  } cases[] = {
      {"10/26/2024 10:04:17 PM x", "26/Oct/2024 22:04:17", "x"},
      {"2024-10-26 22:04:17\tx", "26/Oct/2024 22:04:17", "x"},
      {"2024-10-26 22:04:17;x", "26/Oct/2024 22:04:17", "x"},
      {"\"2024-10-26 22:04:17\" x", "26/Oct/2024 22:04:17", "x"},
      {"(2024-10-26 22:04:17) x", "26/Oct/2024 22:04:17", "x"},
      {"[26/Oct/2024:22:04:17 +0200] x", "26/Oct/2024 22:04:17", "x"},
      {"Oct 26, 2024 22:04:17 x", "26/Oct/2024 22:04:17", "x"},
      {"20241026 22:04:17 x", "26/Oct/2024 22:04:17", "x"},
      {"241026  9:04:17 [Note] x", "26/Oct/2024 09:04:17", "[Note] x"},
      {"241026 22:04:17\t    5 Connect\troot@localhost", "26/Oct/2024 22:04:17", "5 Connect\troot@localhost"},
      {"Apr-07-13 07:08:36 x", "07/Apr/2013 07:08:36", "x"},
      {"[INFO] 2024-10-26 22:04:17 x", "26/Oct/2024 22:04:17", "[INFO] x"},
      {"7:M 26 Oct 2024 22:04:17.059 * Ready", "26/Oct/2024 22:04:17", "7:M * Ready"},
      {"2024-10-26 22:04:17 GET /a", "26/Oct/2024 22:04:17", "GET /a"},
      {"2024-10-26 22:04:17 134334 [Warning]", "26/Oct/2024 22:04:17", "134334 [Warning]"},
      {"2024-10-26 22:04:17.123 UTC [7] x", "26/Oct/2024 22:04:17", "[7] x"},
      {"Sat Oct 26 22:04:17 2024 x", "26/Oct/2024 22:04:17", "x"},
      {"Oct 26 2024 22:04:17: %ASA-4-106023: x", "26/Oct/2024 22:04:17", "%ASA-4-106023: x"},
      // What stands behind the date are neither hosts nor programs of syslog.
      {"2024-10-26 22:04:17 1t4Xk0-0001Ab-2C H=mail [10.0.0.5]: x", "26/Oct/2024 22:04:17",
       "1t4Xk0-0001Ab-2C H=mail [10.0.0.5]: x"},
      {"2024-10-26 22:04:17 UTC [1234]: [1-1] user=app LOG:  x", "26/Oct/2024 22:04:17",
       "[1234]: [1-1] user=app LOG:  x"},
      {"2024-10-26 22:04:17,978 INFO org.apache.hadoop.hdfs.DFSClient: x", "26/Oct/2024 22:04:17",
       "INFO org.apache.hadoop.hdfs.DFSClient: x"},
      {"2024-10-26 22:04:17 [scrapy.core.engine] INFO: x", "26/Oct/2024 22:04:17", "[scrapy.core.engine] INFO: x"},
      {"2024-10-26 22:04:17,123:INFO:Connected to Testnet: x", "26/Oct/2024 22:04:17", "INFO:Connected to Testnet: x"},
  };
  for (const auto& c : cases) {
    installation.Write("some.log", std::string(c.line) + "\n");
    Answers(installation.Path() + "some.log");
    GetCompiledCode(ctx, "preview_profile('volatile.new_profile', 'volatile.preview')");
    ConfigNode* preview = state.volatileNode->FindSubnode("preview");
    // The format is checked as well as the entry, since another format might read the same date
    // and take host or program out of the message.
    EXPECT_EQ(OptionText(preview, "format"), "dated_lines") << c.line;
    EXPECT_EQ(OptionText(preview, "entries.0.date_time"), c.dateTime) << c.line;
    EXPECT_EQ(OptionText(preview, "entries.0.message"), c.message) << c.line;
  }
}

// Logs are seldom of one kind throughout.
TEST_F(ProfileCreation, TheFormatIsTheOneThatKnowsTheLines) {
  const std::string nginx =
      "2024/10/26 22:04:17 [error] 7#7: *5 open() failed, client: 10.0.0.1, server: a, request: \"GET /x HTTP/1.1\"\n";
  const std::string ftpCommand = "Sat Oct 26 22:04:10 2024 [pid 3] FTP command: Client \"10.0.0.1\", \"PASV\"\n";
  const std::string cron = "Oct 26 22:04:17 srv CRON[7]: x\n";
  const std::string login = "Oct 26 22:04:18 srv sshd[8]: Accepted publickey for anna from 10.0.0.1 port 5 ssh2\n";
  // A container says how it starts, with a line for each processor.
  const auto startServer = [](const std::string& before, int processors, int requests = 12) {
    std::string lines = Repeat(before + "/docker-entrypoint.sh: Launching /docker-entrypoint.d/20-envsubst.sh\n", 9) +
                        Repeat(before + "2024/10/26 22:04:17 [notice] 1#1: OS: Linux 6.8.0\n", 6);
    for (int i = 0; i < processors; i++)
      lines += before + "2024/10/26 22:04:17 [notice] 1#1: start worker process " + std::to_string(29 + i) + "\n";
    return lines + Repeat(before + "10.0.0.1 - - [26/Oct/2024:22:04:18 +0000] \"GET /a HTTP/1.1\" 200 5 \"-\" \"x\"\n",
                          requests);
  };
  // The date has a blank on either side, so that it fits between the client and the request. The
  // JSON text opens an object that each case has to close.
  const std::string request = " [26/Oct/2024:22:04:18 +0000] ", json = "{\"time\":\"2024-10-26T22:04:17Z\",";
  // Wraps a request into the JSON line in which a container keeps its output, with the quotes of
  // the inner line escaped. `start` is what stands before the date, and `end` follows the name of
  // the browser, where some servers write the forwarded address.
  const auto inDocker = [&](const std::string& start, const std::string& asked, const std::string& end = "") {
    // What does not begin with GET gets the status 400. One case sends an escaped quote followed
    // by "200 5" as its request, and the expected 400 shows that the status is read behind the
    // request and not within it.
    const bool isRead = asked.starts_with("GET");
    return "{\"log\":\"" + start + request + "\\\"" + asked + "\\\" " + (isRead ? "200" : "400") +
           " 5 \\\"-\\\" \\\"x\\\"" + end + "\\n\",\"stream\":\"stdout\"}\n";
  };
  // Ends with a blank, because the cases go on with the request, which is a whole address, a bare
  // word or a path.
  const std::string balanced =
      "10.0.0.1:4 [26/Oct/2024:22:04:17.5] web app/s1 0/0/0/11/11 200 108 - - ---- 1/1/0/0/0 0/0 ";
  // Each row names the format that has to win and one field of its first entry, since a format may
  // be right while its columns are shifted. Many rows mix lines of several kinds: what counts is
  // which format knows lines that the general ones, `syslog` and `dated_lines`, would read without
  // understanding them.
  const struct {
    std::string log;
    const char* format;
    const char* field;
    const char* value;
    // The name of the file takes part in the decision. Sixty lines of cron and one login are
    // `openssh` in `auth.log` but `syslog` in `some.log`, and without the login `auth.log` is
    // `syslog` too. Rows that do not test this leave the name out.
    const char* file = "some.log";
  } cases[] = {
      {startServer("", 1), "apache_combined", "page", "/a"},
      {startServer("", 64), "apache_combined", "page", "/a"},
      {startServer("", 8, 5), "apache_combined", "page", "/a"},
      {startServer("nginx_1  | ", 200), "apache_combined", "hostname", "10.0.0.1"},
      {startServer("2024-10-26T22:04:17.123456789Z ", 4), "apache_combined", "hostname", "10.0.0.1"},
      {startServer("nginx_1  | 2024-10-26T22:04:17.123456789Z ", 4), "apache_combined", "hostname", "10.0.0.1"},
      {"nginx_1  | 2024-10-26T22:04:17.123456789Z 10.0.0.1 - -" + request + "\"GET /a HTTP/1.1\" 200 5\n",
       "apache_common", "hostname", "10.0.0.1"},
      {"INFO | main | started\n" + Repeat("2024-10-26 22:04:17 | INFO | main | x\n", 5), "dated_lines", "message",
       "INFO | main | x"},
      {"Oct 26 22:04:17 _gateway dnsmasq[7]: x\n", "syslog", "logging_device", "_gateway"},
      {"2024-10-26 22:04:17 srv dnsmasq[7]: x\n", "syslog", "program", "dnsmasq"},
      {"2024-10-26T22:04:17.123Z srv dnsmasq[7]: x\n", "syslog", "program", "dnsmasq"},
      {"2024-10-26T22:04:17.123+02:00 srv kernel: x\n", "syslog", "program", "kernel"},
      {"2024-10-26T22:04:17Z ERROR server: x\n", "dated_lines", "message", "ERROR server: x"},
      {"Oct 26 22:04:17 srv proftpd[7] mx (a[::ffff:192.0.2.1]): USER x\nOct 26 22:04:17 srv cron[7]: y\n", "syslog",
       "message", "mx (a[::ffff:192.0.2.1]): USER x"},
      {Repeat("2024/10/26 22:04:11 started\n", 6) + nginx + nginx + Repeat("2024/10/26 22:04:18 stopped\n", 6),
       "dated_lines", "message", "started"},
      {Repeat("[Oct 26 22:04:11] NOTICE[1] x: y\n", 40) + "Oct 26 22:04:41 host asterisk[7]: hello\n", "dated_lines",
       "message", "NOTICE[1] x: y"},
      {Repeat(ftpCommand, 40) + "Sat Oct 26 22:05:11 2024 [pid 3] [anna] OK DOWNLOAD: Client \"10.0.0.1\", \"/pub/a\", "
                                "12 bytes, 12.00Kbyte/sec\n",
       "vsftpd", "page", "/pub/a"},
      // The site stands in the second column.
      {"203.0.113.7 www.example.org - [05/Mar/2024:04:05:06 +0000] \"GET /a HTTP/1.1\" 200 18 \"-\" \"curl/7.88\"\n",
       "apache_further", "page", "/a"},
      {"{\"time\":\"2024-10-26T22:04:17Z\",\"host\":\"node7\",\"http_host\":\"shop.example.org\",\"url\":\"/"
       "a\",\"status\":200}\n",
       "json_access", "virtual_host", "shop.example.org"},
      {"{\"time\":\"2024-10-26T22:04:17Z\",\"domain\":\"shop.example.org\",\"path\":\"/a\",\"status\":200}\n",
       "json_access", "page", "/a"},
      {"{\"httpRequest\":{\"remoteIp\":\"203.0.113.7\",\"requestMethod\":\"GET\",\"requestUrl\":\"https://"
       "shop.example.org/a?b\","
       "\"status\":200},\"timestamp\":\"2024-10-26T22:04:17Z\"}\n",
       "json_access", "page", "/a?b"},
      {"5000 10.0.0.1 - - [26/Oct/2024:22:04:18 +0000] \"GET /a HTTP/1.1\" 200 5 \"-\" \"x\"\n", "apache_combined",
       "hostname", "10.0.0.1"},
      // Behind a proxy, as nginx writes it by itself
      {"172.18.0.5 - -" + request + "\"GET /a HTTP/1.1\" 200 5 \"-\" \"x\" \"203.0.113.7\"\n", "apache_combined",
       "hostname", "203.0.113.7"},
      {"172.18.0.5 - -" + request + "\"GET /a HTTP/1.1\" 200 5 0.005 \"-\" \"x\" \"203.0.113.7\"\n", "apache_further",
       "hostname", "203.0.113.7"},
      {"172.31.5.9 (203.0.113.7) - -" + request + "\"GET /a HTTP/1.1\" 200 5 \"-\" \"x\"\n", "apache_combined",
       "hostname", "203.0.113.7"},
      {inDocker("172.18.0.5 - -", "GET /a HTTP/1.1", " \\\"203.0.113.7, 10.0.0.6\\\""), "json_access", "hostname",
       "203.0.113.7"},
      {inDocker("172.18.0.5 - -", "GET /a HTTP/1.1", " \\\"192.168.1.5\\\""), "json_access", "hostname", "172.18.0.5"},
      {inDocker("www.example.org 203.0.113.7 - -", "GET /a HTTP/1.1"), "json_access", "hostname", "203.0.113.7"},
      {inDocker("www.example.org 203.0.113.7 - -", "GET /a HTTP/1.1"), "json_access", "virtual_host",
       "www.example.org"},
      {inDocker("203.0.113.7 172.31.5.9 - -", "GET /a HTTP/1.1"), "json_access", "hostname", "203.0.113.7"},
      {inDocker(", x, 203.0.113.7 - -", "GET /a HTTP/1.1"), "json_access", "hostname", "x"},
      {inDocker("a, -x, 203.0.113.7 - -", "GET /a HTTP/1.1"), "json_access", "hostname", "a"},
      {inDocker("203.0.113.7 - -", "\\\\\\\" 200 5"), "json_access", "server_response", "400"},
      {json + "\"client\":\"203.0.113.7\",\"uri\":\"/a\",\"status\":200}\n", "json_access", "hostname", "203.0.113.7"},
      {json + "\"server_addr\":\"198.51.100.1\",\"host\":\"203.0.113.7\",\"uri\":\"/a\",\"status\":200}\n",
       "json_access", "hostname", "203.0.113.7"},
      {json + "\"ClientAddress\":\"203.0.113.7:4711\",\"RequestUri\":\"/a\",\"ResponseStatus\":200}\n", "json_access",
       "hostname", "203.0.113.7"},
      {json + "\"ClientAddress\":\"203.0.113.7:4711\",\"RequestUri\":\"/a\",\"ResponseStatus\":200}\n", "json_access",
       "server_response", "200"},
      {json + "\"remote_addr\":\"172.18.0.5\",\"http_x_forwarded_for\":\"\\\"x, "
              "203.0.113.7\",\"uri\":\"/a\",\"status\":200}\n",
       "json_access", "hostname", "203.0.113.7"},
      {json + "\"clientip\":\"10.0.0.1\",\"url\":\"/a\",\"status\":\"200\",\"xff\":\"203.0.113.7\"}\n", "json_access",
       "hostname", "203.0.113.7"},
      {json + "\"remote_ip\":\"203.0.113.7\",\"path\":\"/a\",\"status\":200,\"redis_read_bytes\":99}\n", "json_access",
       "size", ""},
      {json + "\"remote_ip\":\"203.0.113.7\",\"request\":\"/a\",\"status\":200}\n", "json_access", "page", "/a"},
      {"Jun 14 15:16:01 srv sendmail[12]: x5EFG1aa: ruleset=check_rcpt, arg1=<ben@example.org>, relay=[203.0.113.9], "
       "reject=553 5.3.0 <ben@example.org>... Spam refused\n",
       "postfix", "reason", "Spam refused"},
      // BusyBox writes the priority behind the host.
      {"Oct 26 22:04:17 srv cron.info crond[7]: x\n", "syslog", "program", "crond"},
      {"Oct 26 22:04:17 srv auth.info sshd[7]: Accepted publickey for anna from 10.0.0.1 port 5 ssh2\n", "openssh",
       "authenticated_user", "anna"},
      {"Oct 26 22:04:17 srv mail.info postfix/smtpd[7]: NOQUEUE: reject: RCPT from x[10.0.0.1]: 554 5.7.1 No; "
       "to=<b@a>\n",
       "postfix", "client", "x[10.0.0.1]"},
      {"Oct 26 22:04:17 srv kern.warn kernel: [ 1.5] DROP IN=eth0 OUT= SRC=10.0.0.1 DST=10.0.0.2 LEN=40 PROTO=TCP\n",
       "iptables", "source_ip", "10.0.0.1"},
      // An ICMP error, with the packet that it is about
      {"Oct 26 22:04:17 srv kernel: [ 1.5] DROP IN= OUT=eth0 SRC=10.0.0.2 DST=10.0.0.1 LEN=88 PROTO=ICMP TYPE=3 CODE=3 "
       "[SRC=10.0.0.1 DST=10.0.0.2 LEN=60 PROTO=UDP SPT=40112 DPT=53 LEN=40 ] \n",
       "iptables", "source_ip", "10.0.0.2"},
      {Repeat(cron, 60) + login, "openssh", "authenticated_user", "anna", "auth.log"},
      {Repeat(cron, 60), "syslog", "program", "CRON", "auth.log"},
      {Repeat(cron, 60) + login, "syslog", "program", "CRON"},
      {balanced + "\"GET /a HTTP/1.1\"\n", "haproxy", "hostname", "10.0.0.1"},
      {balanced + "\"GET https://www.example.com/a?u=https://b/ HTTP/2.0\"\n", "haproxy", "page", "/a?u=https://b/"},
      {"{\"log\":\"" + balanced + "\\\"GET /a HTTP/1.1\\\"\\n\"}\n", "haproxy", "hostname", "10.0.0.1"},
      {"{\"log\":\"" + balanced + "\\\"PING\\\"\\n\"}\n", "haproxy", "operation", "PING"},
      {"2024/10/26 22:04:17 [error] 7#7: *5 recv() failed, client: 10.0.0.1 using starttls, server: 10.0.0.2:143, "
       "login: "
       "\"anna\"\n",
       "nginx_error", "hostname", "10.0.0.1"},
      {"[Sat Oct 26 22:04:17.1 2024] [authz_core:error] [pid 3:tid 4] [remote 10.0.0.1:5] AH01630: client denied: /x\n",
       "apache_error", "hostname", "10.0.0.1"},
  };
  for (const auto& c : cases) {
    // The file is written over for each case, so a preview must not keep anything from the content
    // that the same path had before.
    installation.Write(c.file, c.log);
    Answers(installation.Path() + c.file);
    GetCompiledCode(ctx, "preview_profile('volatile.new_profile', 'volatile.preview')");
    ConfigNode* preview = state.volatileNode->FindSubnode("preview");
    EXPECT_EQ(OptionText(preview, "format"), c.format) << c.log;
    EXPECT_EQ(OptionText(preview, std::string("entries.0.") + c.field), c.value) << c.log;
  }
}

// Visitors can write what looks like a part of a line, and servers escape little of it.
TEST_F(ProfileCreation, NobodyPutsOthersIntoReports) {
  // The beginnings of lines as the servers write them. What follows in the cases is partly text
  // that a visitor has chosen, such as a user name, a path or a referrer.
  const std::string ftp = "Sat Oct 26 22:04:10 2024 [pid 3] ", nginx = "2024/10/26 22:04:17 [error] 7#7: *5 ";
  // The end that the server itself adds, with the real address of the client. A case can put other
  // text before or behind it.
  const std::string client = ", client: 10.0.0.1, server: a, request: \"GET /x HTTP/1.1\", host: \"a\"";
  const std::string apache = "[Sat Oct 26 22:04:10.1 2024] [core:info] [pid 3:tid 4] ",
                    mail = "Oct 26 22:04:17 mx postfix/";
  const std::string sent = mail +
                           "smtp[7]: A1: to=<b@example.org>, relay=mx2[192.0.2.3]:25, delay=1, delays=0/0/1/0, "
                           "dsn=2.0.0, status=sent (ok, relay=[9.9.9.9], delay=2, dsn=5.0.0, status=bounced)\n";
  const struct {
    std::string log;
    const char* field;
    const char* value;
  } cases[] = {
      {ftp + "[x] OK LOGIN: Client \"9.9.9.9\"] FAIL LOGIN: Client \"10.0.0.1\"\n", "hostname", "10.0.0.1"},
      {ftp + "[x] OK LOGIN: Client \"9.9.9.9] FAIL LOGIN: Client \"10.0.0.1\"\n", "hostname", "10.0.0.1"},
      {ftp +
           "[x] OK LOGIN: Client \"9.9.9.9\"] FTP response: Client \"10.0.0.1\", \"331 Please specify the "
           "password.\"\n" +
           ftp + "CONNECT: Client \"10.0.0.1\"\n",
       "hostname", "10.0.0.1"},
      {ftp + "[a]b] FAIL LOGIN: Client \"10.0.0.1\"\n", "hostname", "10.0.0.1"},
      {ftp + "[a] OK UPLOAD: Client \"10.0.0.1\", \"/x\", 99 bytes\", 5 bytes, 1.00Kbyte/sec\n", "size", "5"},
      {ftp + "[a] OK MKDIR: Client \"10.0.0.1\", \"/x] FAIL LOGIN: Client \"9.9.9.9\"\n", "hostname", ""},
      {apache + "[client 10.0.0.1:5] AH00128: File does not exist: /x, referer: http://a/[client 9.9.9.9] b\n",
       "hostname", "10.0.0.1"},
      {nginx + "open() \"/x\" failed" + client + ", referrer: \"http://a/, client: 9.9.9.9, b\"\n", "hostname",
       "10.0.0.1"},
      {nginx + "open() \"/x, client: 9.9.9.9, server: b, c\" failed" + client + "\n", "hostname", ""},
      {mail + "smtpd[7]: A1: client=real[10.0.0.1]\n" + mail + "cleanup[7]: A1: message-id=<x: client=y>\n" + sent,
       "client", "real[10.0.0.1]"},
      {sent, "relay", "mx2[192.0.2.3]:25"},
      {"Oct 26 22:04:17 srv sshd[7]: Bad protocol version identification 'x' from 9.9.9.9 port 5' from 10.0.0.1 port "
       "6\n",
       "source_ip", "10.0.0.1"},
      {"Oct 26 22:04:17 mx sm-mta[7]: ruleset=check_rcpt, arg1=<\"a, relay=[9.9.9.9], reject=5\"@b>, relay=[10.0.0.1], "
       "reject=553 5.3.0 Spam\n",
       "client", "[10.0.0.1]"},
      {"10.0.0.1, -, 10/26/24, 22:04:17, W3SVC1, A, 10.0.0.5, 1, 3, 4, 200, 0, GET, /a,b, -,\n", "page", "/a,b"},
      {"#Fields: date time cs-uri-stem cs-uri-query c-ip\n2024-10-26 22:04:17 /a x=\" 10.0.0.1\n", "c_ip", "10.0.0.1"},
      {"{\"log\":\"10.0.0.1 - [ [26/Oct/2024:22:04:18 +0000] \\\"GET /a HTTP/1.1\\\" 401 5 \\\"-\\\" \\\"x\\\"\\n\"}\n",
       "hostname", "10.0.0.1"},
      {"10.0.0.1 - [ [26/Oct/2024:22:04:18 +0000] \"GET /a HTTP/1.1\" 401 5 7 \"-\" \"x\"\n", "hostname", "10.0.0.1"},
  };
  for (const auto& c : cases) {
    installation.Write("some.log", c.log);
    Answers(installation.Path() + "some.log");
    GetCompiledCode(ctx, "preview_profile('volatile.new_profile', 'volatile.preview')");
    // The last argument keeps a missing entry apart from an empty field. Without it, the rows that
    // expect an empty value would also pass if the line was not read at all.
    EXPECT_EQ(OptionText(state.volatileNode, std::string("preview.entries.0.") + c.field, "no entry"), c.value)
        << c.log;
  }
}

// Such a log says what its columns are, in any order. Without that, an address that follows a name may be the visitor.
TEST_F(ProfileCreation, TheColumnsOfWebServersMayHaveAnyOrder) {
  const std::string date = "[26/Oct/2024:22:04:17 +0200]", request = "\"GET /a HTTP/1.1\" 200";
  const std::string client = "%Ses->client.ip%", user = "%Req->vars.auth-user%",
                    agent = "\"%Req->headers.user-agent%\"";
  // Each pair holds the columns as the header names them and the beginning of a line that follows
  // them. The values are harder than the columns suggest: a user name with a blank in it, and a
  // browser with brackets before the date, which has brackets as well.
  const std::pair<std::string, std::string> cases[] = {
      {client + " - " + user + " [%SYSDATE%]", "10.0.0.1 - anna smith " + date},
      {client + " %Req->headers.host% " + user + " [%SYSDATE%]", "10.0.0.1 www.example.org anna " + date},
      {"[%SYSDATE%] " + client, date + " 10.0.0.1"},
      {agent + " " + client + " [%SYSDATE%]", "\"Mozilla/5.0 (X11) [en]\" 10.0.0.1 " + date},
  };
  for (const auto& [columns, line] : cases) {
    // The request and the status are added to both parts here, so that the header and the line
    // keep the same number of columns.
    installation.Write("some.log", "format=" + columns + " \"%Req->reqpb.clf-request%\" %Req->srvhdrs.clf-status%\n" +
                                       line + " " + request + "\n");
    // The format is named because the test is about the columns. That such a header is detected by
    // itself is checked in another test.
    Answers(installation.Path() + "some.log", "w3c_extended");
    GetCompiledCode(ctx, "preview_profile('volatile.new_profile', 'volatile.preview')");
    ConfigNode* entry = state.volatileNode->GetSubnodeByPath("preview.entries.0", IfMissing::Raise);
    EXPECT_EQ(OptionText(entry, "date_time"), "26/Oct/2024 22:04:17") << columns;
    EXPECT_EQ(OptionText(entry, "ses__client_ip"), "10.0.0.1") << columns;
    EXPECT_EQ(OptionText(entry, "page"), "/a") << columns;
  }
  // The same order of columns as in one of the cases, but without a header. An address behind a
  // name could be the visitor or the server, so the creation has to fail instead of guessing.
  installation.Write("some.log", "www.example.org 10.0.0.1 - " + date + " " + request + " 5 \"-\" \"x\"\n");
  EXPECT_THAT(ErrorOf([&] { CreateProfile(ctx, "site", Answers(installation.Path() + "some.log")); }),
              testing::HasSubstr("ERROR_LOG_FORMAT_NOT_DETECTED"));
}

// Nothing says which number is what but the days themselves: a log goes on from one to the next.
TEST_F(ProfileCreation, TheOrderOfADateIsTheOneThatMakesTheLogShortest) {
  // From 05/11 to 06/11 is one day if the day comes first and 31 days if the month does, so it is
  // November. From 05/11 to 05/12 it is the other way round: one day in May against 30 days. With
  // a single day the order is open, and the time of the file decides.
  const struct {
    const char* first;
    const char* last;
    // A file written on 5 November fits 05/Nov, and one written on 11 May fits 11/May. One of 1
    // June cannot hold entries of November, so that May remains whichever number comes first.
    const char* written;  // the file, where it has one day alone
    const char* date;
  } cases[] = {
      {"05/11/2024", "06/11/2024", "", "05/Nov/2024"},
      {"05/11/2024", "05/12/2024", "", "11/May/2024"},
      {"24/10/26", "24/10/27", "", "26/Oct/2024"},
      {"05/11/2024", "05/11/2024", "2024-11-05 12:00", "05/Nov/2024"},
      {"05/11/2024", "05/11/2024", "2024-05-11 12:00", "11/May/2024"},
      {"05/11/2024", "05/11/2024", "2024-06-01 12:00", "11/May/2024"},
      {"11/05/2024", "11/05/2024", "2024-06-01 12:00", "11/May/2024"},
  };
  for (const auto& c : cases) {
    const std::string log = installation.Path() + "some.log";
    // The last day comes behind the sample.
    installation.Write("some.log", Repeat(c.first + std::string(" 10:00:00 x\n"), 200) + c.last + " 10:00:00 y\n");
    tm local = {};
    // An empty text does not match the pattern, `strptime` then gives null, and the file keeps the
    // time at which it was just written.
    if (strptime(c.written, "%Y-%m-%d %H:%M", &local)) {
      // `mktime` reads the fields as local time, and the zeroed structure says that there is no
      // summer time. Noon leaves enough room that an hour more or less does not change the day.
      const timespec time = {mktime(&local), 0};
      // The first time is that of the last access and the second that of the last change. Both are
      // set to the same value.
      const timespec times[] = {time, time};
      utimensat(AT_FDCWD, log.c_str(), times, 0);
    }
    Answers(log);
    GetCompiledCode(ctx, "preview_profile('volatile.new_profile', 'volatile.preview')");
    // The first 11 characters are the date, as in "05/Nov/2024". The time is 10:00:00 in all of
    // the lines and says nothing here.
    EXPECT_EQ(std::string(OptionText(state.volatileNode, "preview.entries.0.date_time")).substr(0, 11), c.date)
        << c.first << " " << c.last << " " << c.written;
  }
}

// By a date late in the log, or as tables of months hold the first day of each.
TEST_F(ProfileCreation, TheWholeLogSaysWhichNumberIsTheDay) {
  // What follows the date in a line of the web server. The cases put an address and a date with
  // two digits for the year before it.
  const std::string request = ", 00:00:05, W3SVC1, SRV, 10.0.0.5, 150, 379, 4712, 200, 0, GET, /a, -,\n";
  // Writes 30 rows, one for each month from January 2020 to June 2022, with the month between the
  // two given texts. "1/" and "/" give 1/1/2020, 1/2/2020 and so on, with the day first; an empty
  // text and "/1/" give 1/1/2020, 2/1/2020, with the month first.
  const auto listMonths = [](const std::string& before, const std::string& behind) {
    std::string table = "Date,Sales\n";
    for (int month = 0; month < 30; month++) {
      table += before + std::to_string(month % 12 + 1) + behind + std::to_string(2020 + month / 12) + ",5\n";
    }
    return table;
  };
  // After 300 rows of 02/01/2024 the last row decides: 13/01/2024 can only begin with the day, and
  // 01/13/2024 only with the month. The format `auto` stands for the month first, so a format with
  // the day first has to be written into the profile. In the tables of months no number exceeds
  // 12, and what helps is that one of them is 1 throughout.
  const struct {
    std::string log;
    const char* format;
  } cases[] = {
      {"Date,Name\n" + Repeat("02/01/2024,anna\n", 300) + "13/01/2024,ben\n", "d/m/yyyy"},
      {"Date,Name\n" + Repeat("02/01/2024,anna\n", 300) + "01/13/2024,ben\n", "auto"},
      {Repeat("10.0.0.1, -, 03/01/24" + request, 300) + "10.0.0.1, -, 13/01/24" + request, "d/m/yy"},
      {"#Fields: date time c-ip cs-uri-stem\n05/11/2024 10:00:00 10.0.0.1 /a\n06/11/2024 10:00:00 10.0.0.1 /a\n",
       "d/m/yyyy"},
      {listMonths("1/", "/"), "d/m/yyyy"},
      {listMonths("", "/1/"), "auto"},
  };
  for (size_t i = 0; i < std::size(cases); i++) {
    installation.Write("days.csv", cases[i].log);
    // The number of the case makes the name of the profile, since all cases use the same file.
    CreateProfile(ctx, ("days" + std::to_string(i)).c_str(), Answers(installation.Path() + "days.csv"));
    EXPECT_STREQ(GetNodeString(state.profile, "log.format.date_format"), cases[i].format) << i;
  }
}

// Large tables are cut into files, of which only the first names the columns.
TEST_F(ProfileCreation, RowsAtTheBeginningOfAFileNameNoColumns) {
  std::filesystem::create_directory(installation.Path() + "parts");
  installation.Write("parts/1.csv", "when,name\n2024-10-26,anna\n");
  installation.Write("parts/2.csv", "2024-10-27,ben\n2024-10-28,cara\n");
  // Makes each part the older one in turn. In the first round part 1 is an hour old and part 2 is
  // new; in the second, part 2 is set back by two hours while part 1 keeps its one hour. The
  // result must not depend on which part is looked at first.
  for (int oldest : {1, 2}) {
    std::filesystem::last_write_time(installation.Path() + "parts/" + std::to_string(oldest) + ".csv",
                                     std::filesystem::file_time_type::clock::now() - std::chrono::hours(oldest));
    const std::string name = "parts" + std::to_string(oldest);
    CreateProfile(ctx, name.c_str(), Answers(installation.Path() + "parts"));
    // The column `name` is known from the first part, and "ben", which begins the second part's
    // rows as a value, has not become a field.
    EXPECT_TRUE(state.profile->HasSubnode("database.fields.name"));
    EXPECT_FALSE(state.profile->HasSubnode("log.fields.ben"));
  }
}

// As the pages for a new profile do it: first look at the log, then make the profile from the user's choice.
TEST_F(ProfileCreation, DetectionAndCreationFromScripts) {
  // Runs the detection as a page does and puts the two results into one text: whether the source
  // is invalid, and the formats that were found. The id stands both in the answers and in the
  // call, as the later creation finds the sample by it. The progress of the task is ended, so that
  // the next evaluation can begin one of its own.
  auto detect = [&](const std::string& log) {
    ConfigNode* answers = Answers(log);
    SetNodeString(answers, "autodetecting_id", "4711");
    GetCompiledCode(ctx, "autodetect_log_format('volatile.new_profile.log_source', 'volatile.formats', '4711')");
    EndTaskProgress(ctx);
    return std::string(GetNodeString(state.root, "volatile.invalid_log_source")) + " " +
           ToConfigText(state.volatileNode->FindSubnode("formats"));
  };
  // A missing log is no error for the script: it marks the source as invalid and leaves the list
  // of formats empty.
  EXPECT_THAT(detect("/no/such/log"), testing::StartsWith("true formats = \"\""));
  // The expression has to match the whole text, and [^2]* allows no 2 after the first format. A
  // second entry in the list would therefore fail.
  EXPECT_THAT(detect(KORVANE_SOURCE "/samples/postfix.log"), testing::MatchesRegex("false .*1 = \"postfix\"[^2]*"));

  // The sample of the detection is enough.
  SetNodeString(state.volatileNode, "new_profile.log_source.0.pathname", "/no/longer/there.log");
  SetNodeString(state.volatileNode, "new_profile.log_format", "postfix");
  GetCompiledCode(ctx, "create_profile('mail')");
  // The path goes into the profile as the answers have it, although nothing is there.
  EXPECT_STREQ(GetNodeString(state.profile, "log.source.0.pathname"), "/no/longer/there.log");
  // An id that contains a path has to be refused with an error, and nothing may be detected for
  // it.
  EXPECT_THROW(GetCompiledCode(ctx, "autodetect_log_format('volatile.new_profile.log_source', 'volatile.x', '../x')"),
               Error);
}

}  // namespace
