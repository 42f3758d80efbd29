/*
 * Runs profiles over small logs and compares the entries that reach the sink, and often the counts
 * of lines, with what is expected. A test sets up its profile, writes its files and calls Run; it
 * may change the profile and call Run again. Errors come back as the only text, so a refused
 * profile is matched like an entry. The filters here are part of the profile and work on lines, on
 * entries collected from several lines, and on the profile itself.
 */
#include "loading/log_run_fixture.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::UnorderedElementsAre;

TEST_F(LogRunTest, CountsWhatBecomesOfEveryLine) {
  SetUpProfile({{"log.format.parsing_regular_expression", "^([^ ]+ [^ ]+) ([a-z]+)"},
                {"log.fields.date_time.type", "date_time"},
                {"log.fields.word.type", "flat"},
                {"log.filters.a", "if (word eq 'no') then 'reject'"},
                {"database.fields.word.type", "string"},
                {"database.fields.date_time.type", "string"}});
  directory.Write("a.log",
                  "# a comment\n"
                  "2024-03-01 04:05:06 first\r\n"
                  "\n"
                  "2024-03-01 04:05:07 no\n"
                  "no date here\n"
                  "2024-03-01 04:05:08 7\n"
                  "2024-03-01 04:05:09 last");
  directory.Write("b.log", "2024-03-02 04:05:09 other");
  EXPECT_THAT(Run(),
              ElementsAre("first 01/Mar/2024 04:05:06", "last 01/Mar/2024 04:05:09", "other 02/Mar/2024 04:05:09"));
  // Seven lines of a.log and one of b.log, though the last line of a.log has no line end. They add
  // up as 3 + 2 + 1 + 1 + 1: the comment and the empty line are headers, "no" falls to the filter,
  // "no date here" fits the expression but "no date" is no date, and the 7 does not fit [a-z]+.
  EXPECT_EQ(counts.lines, 8u);
  EXPECT_EQ(counts.accepted, 3u);
  EXPECT_EQ(counts.headers, 2u);
  EXPECT_EQ(counts.rejectedByFilter, 1u);
  EXPECT_EQ(counts.rejectedByDate, 1u);
  EXPECT_EQ(counts.rejectedByFormat, 1u);
  // A comment is none the less one where the format does not look for them.
  Set("log.format.ignore_format_lines", "true");
  Run();
  EXPECT_EQ(counts.headers, 2u);
}

TEST_F(LogRunTest, TakesTheDateFromWhereverItStands) {
  SetUpProfile({{"log.fields.time.index", "1"},
                {"log.fields.date.index", "2"},
                {"log.format.global_date_regular_expression", "^on ([0-9-]+)"},
                {"log.format.global_date_filename_regular_expression", "([0-9-]+)\\.log"},
                {"database.fields.date_time.type", "string"}});
  // The name of the file gives the date until a line gives a newer one: 04:05:06 gets 31 January,
  // the #Date line moves 04:05:07 to 1 February, and the line with "on" moves 04:05:08 to 2
  // February. The next file starts again from its own name.
  directory.Write("2024-01-31.log", "04:05:06\n#Date: 2024-02-01 00:00:00\n04:05:07\non 2024-02-02\n04:05:08\n");
  directory.Write("2024-03-31.log", "04:05:09\n");
  EXPECT_THAT(Run(), ElementsAre("31/Jan/2024 04:05:06", "01/Feb/2024 04:05:07", "02/Feb/2024 04:05:08",
                                 "31/Mar/2024 04:05:09"));
  EXPECT_STREQ(GetNodeString(state.volatileNode, "global_date_line"), "#Date: 2024-02-01 00:00:00");
}

TEST_F(LogRunTest, FollowsTheHeaderOfEachLog) {
  SetUpProfile({{"database.fields.date_time.type", "string"},
                {"database.fields.page.type", "string"},
                {"database.fields.c_ip.type", "string"}});
  directory.Write("a.log",
                  "format=%Ses->client.ip% - %Req->vars.auth-user% [%SYSDATE%] \"%Req->reqpb.clf-request%\"\n"
                  "10.0.0.1 - J. Doe [10/Oct/2023:13:55:36 -0700] \"GET /a HTTP/1.0\"\n");
  directory.Write("b.log", "#Fields: date time c-ip\n2023-10-11 13:55:36 10.0.0.2\n");
  // The header of b.log replaces the columns of a.log: the first log has a page but no c_ip, the
  // second a c_ip but no page. The blank in the user's name must not shift the columns behind it,
  // and the zone -0700 leaves the time as it was written.
  EXPECT_THAT(Run(), ElementsAre("10/Oct/2023 13:55:36 /a (empty)", "11/Oct/2023 13:55:36 (empty) 10.0.0.2"));
}

// Large tables are cut into files, of which only the first names the columns.
TEST_F(LogRunTest, ARowAtTheBeginningOfAFileIsNoHeader) {
  SetUpProfile({{"log.miscellaneous.log_data_type", "csv"},
                {"log.format.field_separator", ","},
                {"log.format.date_format", "auto"},
                {"log.format.time_format", "auto"},
                {"log.fields.date_time.type", "date_time"},
                {"log.fields.date_time.index", "1"},
                {"log.fields.name.index", "2"},
                {"database.fields.date_time.type", "string"},
                {"database.fields.name.type", "string"}});
  directory.Write("1.log", "date_time,name\n2024-03-05 10:11:12,one\n");
  directory.Write("2.log", "2024-03-05 10:11:13,two\n2024-03-05 10:11:14,three\n");
  // The first line names the same columns in another order, so it is a header and swaps them. The
  // other rows begin like headers or comments of other formats, but in this table they are data,
  // and their beginnings are names.
  directory.Write("3.log",
                  "name,date_time\n#Fields: x,2024-03-05 10:11:15\nformat=%x,2024-03-05 10:11:16\n"
                  "#Date: 1999-01-01,2024-03-05 10:11:17\n!!,2024-03-05 10:11:18\n");
  EXPECT_THAT(Run(), ElementsAre("05/Mar/2024 10:11:12 one", "05/Mar/2024 10:11:13 two", "05/Mar/2024 10:11:14 three",
                                 "05/Mar/2024 10:11:15 #Fields: x", "05/Mar/2024 10:11:16 format=%x",
                                 "05/Mar/2024 10:11:17 #Date: 1999-01-01", "05/Mar/2024 10:11:18 !!"));
}

TEST_F(LogRunTest, PutsOneEntryTogetherFromSeveralLines) {
  SetUpProfile(
      {{"log.fields.id.index", "1"},
       {"log.fields.name.index", "2"},
       {"log.fields.value.index", "3"},
       {"log.fields.from.index", "0"},
       {"log.fields.size.index", "0"},
       {"log.parsing_filters.a",
        "if (name eq 'done') then accept_collected_entry(id, value);"
        "else if (name eq 'list') then collect_listed_fields(id, replace_all(value, ',', ' '), ' ', '=', 'f=from');"
        "else set_collected_field(id, name, value);"
        "'reject'"},
       {"database.fields.from.type", "string"},
       {"database.fields.size.type", "string"}});
  directory.Write("a.log",
                  "A from x\n"
                  "b list f=y,nothing=1,Size=8\n"
                  "a size 7\n"
                  "b done true\n"
                  "a done false\n"
                  "b size 9\n"
                  "b done true\n"
                  "a done false\n"
                  "c nothing 1\n");
  // A and a are one entry, and so are Size and size. The list gives b from=y through 'f=from' and
  // size=8, while "nothing" is no field and is passed over. "done true" puts out "y 8" and keeps
  // the entry, so after "b size 9" the next one puts out "y 9" with the old from. "done false"
  // puts out "x 7" and drops the entry, so the second "a done false" finds nothing.
  EXPECT_THAT(Run(), ElementsAre("y 8", "x 7", "y 9"));
  EXPECT_EQ(counts.collected, 7u);
  EXPECT_EQ(counts.rejectedByFilter, 2u) << "the last two lines say nothing of any entry";
}

TEST_F(LogRunTest, FiltersDecideAboutEntriesOfSeveralLines) {
  SetUpProfile({{"log.fields.id.index", "1"},
                {"log.fields.name.index", "2"},
                {"log.fields.value.index", "3"},
                {"log.fields.to.index", "0"},
                {"log.parsing_filters.a",
                 "matches_regular_expression(id, '(.*)'); set_collected_field(id, name, value);"
                 "accept_collected_entry(id, true); set_collected_field('c', 'to', $1); 'reject'"},
                {"log.filters.a", "matches_regular_expression(to, 'x(.*)'); if (to eq 'test') then 'reject';"},
                {"database.fields.to.type", "string"}});
  directory.Write("a.log", "a to x1\nb to test\n");
  // Both filters match regular expressions, and the parsing filter uses $1 after it has accepted
  // an entry. The entry of a passes with x1, that of b is rejected as 'test'. The 'reject' at the
  // end of the parsing filter does not count for lines that were collected, and what is left
  // waiting under 'c' does not come out.
  EXPECT_THAT(Run(), ElementsAre("x1"));
  EXPECT_EQ(counts.rejectedByFilter, 1u);
}

TEST_F(LogRunTest, FiltersMaySetTheDateInAnyLayout) {
  SetUpProfile({{"log.fields.date_time.type", "date_time"},
                {"log.fields.date_time.index", "1"},
                {"log.fields.new.index", "2"},
                {"log.format.field_separator", ","},
                {"log.format.date_format", "dd/mmm/yyyy:hh:mm:ss"},
                {"log.format.time_format", "dd/mmm/yyyy:hh:mm:ss"},
                {"log.filters.a", "date_time = new"},
                {"database.fields.date_time.type", "string"}});
  const std::string date = "01/Mar/2024:04:05:06,";
  directory.Write("a.log", date + "2024-03-02 10:11:12\n" + date + "03/Mar/2024 10:11:12\n" + date +
                               "04/Mar/2024:10:11:12 +0100\n" + date + "yesterday\n");
  // The value of "new" need not have the layout of the log's own dates. The zone +0100 does not
  // move the time, and "yesterday" costs the entry its date although the line had a valid one.
  EXPECT_THAT(Run(), ElementsAre("02/Mar/2024 10:11:12", "03/Mar/2024 10:11:12", "04/Mar/2024 10:11:12"));
  EXPECT_EQ(counts.rejectedByDate, 1u);
}

// What waits at the end goes through the filters one by one, and those may take others away.
TEST_F(LogRunTest, FiltersMayAcceptEntriesThatAreBeingFinished) {
  SetUpProfile({{"log.fields.id.index", "1"},
                {"log.format.discard_expired_entries", "false"},
                {"log.parsing_filters.a", "set_collected_field(id, 'id', id); 'reject'"},
                {"log.filters.a",
                 "if (id eq 'b') then (accept_collected_entry('a', false); accept_collected_entry('c', false);)"},
                {"database.fields.id.type", "string"}});
  directory.Write("a.log", "c\nb\na\nd\n");
  // When b is filtered, it accepts a and c and removes them while the waiting entries are still
  // being worked off. The four must come out once, in whatever order.
  EXPECT_THAT(Run(), UnorderedElementsAre("a", "b", "c", "d"));
}

TEST_F(LogRunTest, FiltersCanEmptyFields) {
  SetUpProfile({{"log.fields.page.type", "page"},
                {"log.fields.page.index", "1"},
                {"log.fields.note.type", "flat"},
                {"log.filters.a", "page = replace_first(page, '/', ''); if (page eq '') then note = 'none left';"},
                {"database.fields.page.type", "string"},
                {"database.fields.note.type", "string"}});
  directory.Write("a.log", "/\n/a\n");
  // Without its slash the page "/" is an empty text, which the second statement sees at once. The
  // field note has no column, so it stays empty for "/a".
  EXPECT_THAT(Run(), ElementsAre("(empty) none left", "a (empty)"));
}

TEST_F(LogRunTest, FiltersDoNotChangeTheProfileOfTheRun) {
  // The first filter switches to this profile in the middle of the run. It has no field "word", so
  // the filters work only if they keep to the fields of the profile that is being read.
  SetNodeString(AddSubnode(state.profiles, "other"), "log.fields.other.index", "1");
  SetUpProfile({{"log.fields.word.index", "1"},
                {"log.filters.a", "set_active_profile('other'); if (word eq 'b') then 'reject'"},
                {"log.filters.b", "word = word . '!'"},
                {"database.fields.word.type", "string"}});
  directory.Write("a.log", "a\nb\nc\n");
  EXPECT_THAT(Run(), ElementsAre("a!", "c!"));
  EXPECT_STREQ(state.profile->GetName(), "test");

  // Now a filter deletes the profile that the run is using. The run has to notice and end with an
  // error instead of going on with it.
  Set("log.filters.c", "delete_node('profiles.test')");
  EXPECT_THAT(Run(), ElementsAre(HasSubstr("The profile was deleted")));
}

TEST_F(LogRunTest, FiltersCanInsertLines) {
  SetUpProfile(
      {{"log.fields.word.index", "1"},
       {"log.filters.a", "if (word eq 'b' or word eq 'd') then volatile.log_line_insertions.0 = 'inserted line'"},
       {"database.fields.word.type", "string"}});
  directory.Write("a.log", "a\nb\nc\nd\n");
  // The inserted line is parsed like a line of the log, so its first word becomes the value. It
  // comes right behind the line whose filter set it, and also behind d, where the file has no more
  // lines.
  EXPECT_THAT(Run(), ElementsAre("a", "b", "inserted", "c", "d", "inserted"));
}

TEST_F(LogRunTest, RefusesProfilesThatWouldSpoilADatabase) {
  SetUpProfile({{"log.fields.a.type", "page"}, {"log.fields.b.type", "page"}});
  directory.Write("a.log", "a\n");
  EXPECT_THAT(Run(), ElementsAre(HasSubstr("ERROR_MULTIPLE_PAGE_FIELDS")));
  SetUpProfile({{"database.fields.page.type", "string"}, {"database.fields.Page.type", "string"}});
  EXPECT_THAT(Run(), ElementsAre(HasSubstr("ERROR_DUPLICATE_DATABASE_FIELD"))) << "their tables have one name";
  SetUpProfile({{"log.fields.a.type", "page"}});
  // The profile is good this time, but its only file holds no bytes, which is an error too and not
  // an empty result.
  directory.Write("a.log", "");
  EXPECT_THAT(Run(), ElementsAre(HasSubstr("ERROR_NO_DATA_IN_LOG_SOURCE")));
}
