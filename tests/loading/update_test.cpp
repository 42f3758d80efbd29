/*
 * Loads a log, saves what was seen, changes the log as rotation, cutting, backups or nightly
 * exports would, and checks which lines the next run in ReadMode::New takes for new. Lines makes
 * most of the text, the LogRunTest fixture supplies the directory, the profile and Run, and
 * LetTimePass makes the saved records look older. The order matters: SaveSeenDataRecords has to
 * follow a run before the next one can build on it, and LetTimePass works on what was saved. Run
 * returns one text for each line taken, so the tests compare either the count or the texts
 * themselves.
 */
#include <chrono>
#include <cstring>
#include <filesystem>

#include "base/files.h"
#include "config/node_access.h"
#include "loading/log_run_fixture.h"
#include "logs/compressed_files.h"
#include "logs/sources/seen_data.h"

using testing::ElementsAre;

namespace {

// So many lines, one every ten seconds, with the time in place of "@" and a number in place of "#".
std::string Lines(int first, int count, const std::string& form) {
  std::string lines;
  for (int i = first; i < first + count; i++) {
    // Index 400 gives 11:26:40: the hour is "1" and 400 / 360 = 1, the minute 10 + 66 % 50 = 26,
    // and 400 % 6 = 4 stands before the last zero. Adding 10 keeps the minutes at two digits.
    // Times recur, at the latest after 3600 lines, so it is the number in place of "#" that keeps
    // lines apart.
    const std::string clock =
        "1" + std::to_string(i / 360 % 10) + ":" + std::to_string(10 + i / 6 % 50) + ":" + std::to_string(i % 6) + "0";
    // Each "#" of the form is replaced, also one that belongs to the text: for index 7, "#0
    // shop.php" becomes "70 shop.php". Headings such as "#Date:" are therefore put in front of the
    // result and not into the form.
    lines += ReplaceAll(ReplaceAll(form, "@", clock), "#", std::to_string(i)) + "\n";
  }
  return lines;
}

// As if the last run had been earlier: brings back the times that the database has noted.
void LetTimePass(Profile& profile, int64_t days) {
  const int64_t seconds = days * 24 * 3600;
  // The time of reading is kept in two places, the seen_data records and the file read_lines. Both
  // are moved back by the same amount, so that they still agree.
  DatabaseInfo& info = profile.GetDatabaseInfo();
  for (ConfigNode* record : info.GetNode()->GetSubnodeByPath("seen_data")->Subnodes())
    SetNodeInt(record, "read_at", std::stoll(GetNodeString(record, "read_at")) - seconds);
  info.Write();
  const std::string path = profile.GetMainDirectory() + "read_lines";
  std::string lines = ReadWholeFile(path);
  // The first 16 bytes stay as they are. Then part follows part, each with a header of 24 bytes
  // and eight bytes for each of its lines, so a part of 100 lines is 824 bytes long and the next
  // header begins right behind it.
  for (size_t part = 16; part < lines.size();) {
    int64_t header[3];  // the log, the time, and the number of lines, of eight bytes each
    // Copied out and back, because a part need not begin at an address that is aligned for
    // int64_t.
    memcpy(header, &lines[part], sizeof(header));
    header[1] -= seconds;
    memcpy(&lines[part], header, sizeof(header));
    part += sizeof(header) + header[2] * 8;
  }
  WriteStringToFile(lines, path);
}

}  // namespace

// Whatever has happened to a log: none of its lines is left out that was not read, and few are read again.
TEST_F(LogRunTest, EachLineCountsOnce) {
  SetUpProfile({{"log.fields.name.index", "1"}, {"database.fields.name.type", "string"}});
  // The address fills the first nine characters, so a hidden line differs from its page line in
  // the last digit of the address alone.
  const std::string page = "192.0.2.7 - - [01/Dec/2026:@ +0000] \"GET /#\"", hidden = "192.0.2.0" + page.substr(9);
  const std::string agent = page + std::string(3000, 'x'), huge = page + std::string(3 << 20, 'x');
  // Without a number, checks at the same time are equal: indexes 1800 and 2100 both give 15:10:00.
  // In the case of the next day, 60 of the 1000 added lines thus repeat text that the first run
  // has read, and they have to count all the same.
  const std::string check = "2026-12-01\t@\tGET /health";
  // The first line and 60 frames make the 61 lines that the cases expect. Each frame starts with a
  // line break and gets another one from Lines, which leaves empty lines in between; these are not
  // counted.
  const std::string trace = "2026-12-01 @ ERROR" + Lines(0, 60, "\n\tat example.Service.run(Service.java)");
  const std::string php = "2026-12-01 @ ERROR #\n#0 shop.php(12): run()";
  // These times have no year, so only the time since the last run can tell the same lines apart:
  // 299 of them are known after 7 days and new after 365.
  const std::string syslog = "Dec  1 @ host app: started #";
  // Here the day stands in the heading alone. With another heading the same 900 lines are 900 new
  // ones.
  const std::string w3c = "#Date: 2026-12-01\n", nextW3c = "#Date: 2026-12-02\n", time = "@ GET /#";
  // One page and 89 checks in each block of 90. A cut log has to start at a multiple of 90, as 450
  // is, so that the pages keep their indexes and the remaining lines are the same as before.
  const auto hardlyPages = [&](int first, int end) {
    std::string lines;
    for (int i = first; i < end; i += 90) lines += Lines(i, 1, page) + Lines(i + 1, 89, check);
    return lines;
  };
  // The dates in these lines belong to an address or a title. They must not be taken for the day
  // on which the line was written.
  const std::string datedPage = "@ GET /2026/11/30/#", report = "@ report of 2026-11-30 #";
  // The days run from 10 to 27 and then start again, so the rows are not in the order of time.
  // Going from 90 to 99 rows under a changed title gives 10 new lines: nine rows and the title.
  const auto days = [](int first, int end) {
    std::string rows;
    for (int i = first; i < end; i++) rows += std::to_string(10 + i % 18) + ".12.26;Rent " + std::to_string(i) + "\n";
    return rows;
  };
  const struct {
    const char* name;
    std::string before, after;
    // Counts lines, not entries: the ten new PHP errors have two lines each and make 20. The W3C
    // headings are not included.
    size_t newLines;
    int days = 0;  // between the two
  } cases[] = {
      {"the same trace after a rotation", Lines(0, 90, page) + Lines(90, 1, trace),
       Lines(200, 90, page) + Lines(290, 1, trace) + Lines(291, 9, page), 90 + 61 + 9},
      {"the same long agent", Lines(0, 90, page) + Lines(90, 1, agent),
       Lines(200, 90, page) + Lines(290, 1, agent) + Lines(291, 9, page), 100},
      {"the same checks the next day", Lines(0, 2000, check), Lines(2000, 1000, check), 1000},
      {"times without a date", w3c + Lines(0, 900, time), nextW3c + Lines(0, 900, time), 900},
      {"cut, with times without a date", w3c + Lines(0, 9000, time), w3c + Lines(5000, 4010, time), 10},
      {"the same a year later", Lines(0, 300, syslog), Lines(0, 299, syslog), 299, 365},
      {"the same a week later", Lines(0, 300, syslog), Lines(0, 299, syslog), 0, 7},
      {"its first lines are gone", Lines(0, 900, page), Lines(600, 310, page), 10},
      {"back from a backup, with the same trace", Lines(0, 900, page) + Lines(900, 1, trace),
       Lines(0, 800, page) + Lines(1000, 90, page) + Lines(1090, 1, trace), 90 + 61},
      {"addresses made anonymous", Lines(0, 900, page), Lines(0, 910, hidden), 10},
      {"cut, with traces of PHP", Lines(0, 900, php), Lines(600, 310, php), 20},
      {"cut, with hardly anything but checks", hardlyPages(0, 3510), hardlyPages(450, 3510) + Lines(3510, 10, page),
       10},
      {"cut, with a line of 3 MB", Lines(0, 900, page) + Lines(900, 1, huge),
       Lines(600, 300, page) + Lines(900, 1, huge) + Lines(901, 9, page), 9},
      {"half there", Lines(0, 900, page), Lines(0, 400, page), 0},
      {"times without a date, and pages with one", w3c + Lines(0, 900, datedPage), nextW3c + Lines(0, 900, datedPage),
       900},
      {"some texts have a date, but no time has one", Lines(0, 9, report) + Lines(9, 900, time) + Lines(909, 9, report),
       Lines(0, 9, report) + Lines(2009, 900, time) + Lines(909, 9, report), 918},
      {"a table of days below another title", "Balance;5\n" + days(0, 90), "Balance;7\n" + days(0, 99), 10},
      {"a table with new rows that have no time", Lines(0, 900, page),
       Lines(0, 400, page) + "new\n" + Lines(400, 500, page), 1},
  };
  for (const auto& [name, before, after, newLines, days] : cases) {
    directory.Write("a.log", before);
    Run(ReadMode::All);
    // Without this the next run would have nothing to compare the changed log with.
    SaveSeenDataRecords(GetCurrentProfile(ctx));
    LetTimePass(GetCurrentProfile(ctx), days);
    directory.Write("a.log", after);
    EXPECT_EQ(Run(ReadMode::New).size(), newLines) << name;
    SaveSeenDataRecords(GetCurrentProfile(ctx));
    // A second update shows that the first one has left complete records: only the five lines
    // added now may count.
    directory.Write("a.log", after + Lines(3000, 5, page));
    EXPECT_EQ(Run(ReadMode::New).size(), 5) << name;
  }

  // Logs that say nearly the same. Nothing has the name of the first ones without their numbers.
  const std::string beat = "2026-12-01 @ part # alive";
  // Moves on by one for each log, so two logs of a pair share 999 of their 1000 lines: the first
  // has 0 to 999, the second 1 to 1000. Still, all 1000 lines of the second are new, because it is
  // another log.
  int start = 0;
  for (const auto& [one, other] : {std::pair("worker.1.log", "worker.2.log"), {"192.0.2.12.log", "192.0.2.13.log"}}) {
    directory.Write("a.log", "");
    directory.Write(one, Lines(start++, 1000, beat));
    Run(ReadMode::All);
    SaveSeenDataRecords(GetCurrentProfile(ctx));
    directory.Write(other, Lines(start++, 1000, beat));
    EXPECT_EQ(Run(ReadMode::New).size(), 1000) << other;
  }
  // The second file repeats the first one without its last line. Nothing in the lines tells the
  // years apart, yet both files count in full: 300 + 299.
  Set("log.source.0.pathname", directory + "messages*");
  directory.Write("messages-20251201", Lines(0, 300, syslog));
  directory.Write("messages-20261201", Lines(0, 299, syslog));
  EXPECT_EQ(Run(ReadMode::All).size(), 599);
  Set("log.source.0.pathname", directory + "servers.zip");
  // Two members with the same file name in different folders are two logs, although 999 lines are
  // in both.
  WriteZip(directory + "servers.zip", {{"1/app.log", Lines(0, 1000, beat)}, {"2/app.log", Lines(1, 1000, beat)}});
  EXPECT_EQ(Run(ReadMode::All).size(), 2000);
  // Packed while they were written.
  const std::string one = Lines(0, 1010, beat), other = Lines(1, 1000, beat);
  // A line is 36 bytes long at the end, so 30 bytes less leave "2026-1" of the last one. This
  // piece does not count, which makes 1009 + 1000 lines; the next archive completes it and brings
  // exactly one new line.
  WriteZip(directory + "servers.zip", {{"1/app.log", one.substr(0, one.size() - 30)}, {"2/app.log", other}});
  EXPECT_EQ(Run(ReadMode::All).size(), 2009);
  SaveSeenDataRecords(GetCurrentProfile(ctx));
  WriteZip(directory + "servers.zip", {{"1/app.log", one}, {"2/app.log", other}});
  EXPECT_EQ(Run(ReadMode::New).size(), 1);
  SaveSeenDataRecords(GetCurrentProfile(ctx));
  // Cut and rotated.
  WriteZip(directory + "servers.zip",
           {{"1/app.1.log", Lines(300, 710, beat)}, {"1/app.log", Lines(1010, 20, beat)}, {"2/app.log", other}});
  EXPECT_EQ(Run(ReadMode::New).size(), 20);
}

// A command may print several logs: new lines come in the middle, and its output is shorter after a rotation.
TEST_F(LogRunTest, EachLineOfACommandCountsOnce) {
  SetUpProfile({{"log.fields.name.index", "1"}, {"database.fields.name.type", "string"}});
  Set("log.source.0.type", "command");
  Set("log.source.0.command", "cat " + directory.Path() + "a.log " + directory.Path() + "b.log");
  const std::string one = "2026-12-01 @ one #", other = "2026-12-01 @ other #", syslog = "Dec  1 @ host app: #";
  const std::string longLine = one + std::string(3 << 20, 'x');
  // Each case builds on the records that the cases before it have left, so none can be moved or
  // removed alone. For example, the tenth prints ten new lines of the one log, and of the other
  // 2900 to 2999, of which those up to 2949 are known: 10 + 50 = 60.
  const struct {
    std::string a, b;
    size_t newLines;
    int days = 0;  // since the last run
  } cases[] = {
      {Lines(0, 900, one), Lines(0, 900, other), 1800},
      {Lines(0, 910, one), Lines(0, 900, other), 10},
      {Lines(0, 920, one), Lines(0, 930, other), 40},
      {Lines(0, 920, one), Lines(0, 930, other), 0},
      {Lines(0, 920, one), Lines(0, 930, other) + "2026-12-01 12:00:00 hal", 1},
      {Lines(0, 920, one), Lines(0, 930, other) + "2026-12-01 12:00:00 half\n" + Lines(931, 9, other), 9},
      {Lines(0, 920, one), "2026-12-01 12:00:00 half\n" + Lines(940, 50, other), 50},
      {Lines(0, 925, one), Lines(940, 2000, other), 1955},
      {Lines(600, 330, one), Lines(940, 2010, other), 15},
      {Lines(3000, 10, one), Lines(2900, 100, other), 60},
      {Lines(2900, 100, other), Lines(3000, 12, one), 2},
      {Lines(2900, 100, other), Lines(3000, 15, one), 3, 500},
      {Lines(2950, 50, other), Lines(3000, 15, one) + Lines(3015, 1, longLine), 1, 20},
      {Lines(2950, 50, other), Lines(3000, 15, one) + Lines(3015, 1, longLine) + Lines(3016, 2, one), 2, 20},
      {Lines(2950, 50, other), Lines(3000, 20, one), 5 - 2, 20},
      {Lines(0, 9, syslog), Lines(9, 900, syslog), 909},
      {Lines(0, 9, syslog), Lines(9, 901, syslog), 1, 7},
      {Lines(0, 9, syslog), Lines(9, 901, syslog), 910, 365},
  };
  ReadMode mode = ReadMode::All;
  for (const auto& [a, b, newLines, days] : cases) {
    // Moves the records back before the log changes, so the known lines look as if they had been
    // read that many days ago.
    if (days > 0) LetTimePass(GetCurrentProfile(ctx), days);
    directory.Write("a.log", a);
    directory.Write("b.log", b);
    EXPECT_EQ(Run(mode).size(), newLines) << "of " << a.size() << " and " << b.size() << " bytes";
    SaveSeenDataRecords(GetCurrentProfile(ctx));
    // Only the first case reads everything; the later ones are updates.
    mode = ReadMode::New;
  }
}

// Half a line at the end of what it prints is not the last one of the log.
TEST_F(LogRunTest, ACommandThatFailsLeavesItsLastLine) {
  SetUpProfile({{"log.fields.name.index", "1"}, {"database.fields.name.type", "string"}});
  Set("log.source.0.type", "command");
  // The command stays the same while the script it runs is rewritten for each step. The records
  // thus go on belonging to one log.
  Set("log.source.0.command", "sh " + directory.Path() + "print");
  ReadMode mode = ReadMode::All;
  // Each line has 25 bytes, so 20010 bytes are 800 whole lines and the first ten bytes of another.
  // As the command fails, that piece is left for the next run, which finds the remaining 100
  // lines.
  for (const auto& [command, newLines] : {std::pair("head -c 20010 a.log; exit 1", 800),
                                          {"cat a.log", 100},
                                          {"tail -n 50 a.log", 0},
                                          {"tail -n 50 a.log; echo 2026-12-01 20:00:00 last", 1}}) {
    directory.Write("a.log", Lines(1000, 900, "2026-12-01 @ #"));
    directory.Write("print", "cd " + directory.Path() + "; " + command);
    EXPECT_EQ(Run(mode).size(), newLines) << command;
    SaveSeenDataRecords(GetCurrentProfile(ctx));
    mode = ReadMode::New;
  }
  // Another command is another log.
  Set("log.source.0.command", "tail -n 40 " + directory.Path() + "a.log");
  // Takes away what the earlier runs may have reported, so that the check below sees the message
  // of the next run alone.
  TakeLogChanges(ctx);
  EXPECT_EQ(Run(ReadMode::New).size(), 40);
  EXPECT_THAT(TakeLogChanges(ctx), testing::HasSubstr("COUNTS_TWICE"));
}

// Else the database would grow for ever.
TEST_F(LogRunTest, LinesAreForgottenAfterALongTime) {
  SetUpProfile({{"log.fields.name.index", "1"}, {"database.fields.name.type", "string"}});
  Profile& profile = GetCurrentProfile(ctx);
  const auto update = [&](const std::string& log) {
    directory.Write("a.log", log);
    const size_t newLines = Run(ReadMode::New).size();
    SaveSeenDataRecords(profile);
    return newLines;
  };
  const std::string form = "2026-12-01 @ page #";
  directory.Write("a.log", Lines(0, 900, form));
  Run(ReadMode::All);
  SaveSeenDataRecords(profile);
  // The records have to be saved before this, and the next update is the one that drops the old
  // lines.
  LetTimePass(profile, 500);
  EXPECT_EQ(update(Lines(1000, 100, form)), 100);
  // One header and 100 lines behind the 16 bytes at the start make 840 bytes. The 900 lines of the
  // first run would have taken 7200 more.
  EXPECT_EQ(GetFileSize(profile.GetMainDirectory() + "read_lines"), 16 + 3 * 8 + 100 * 8);
  EXPECT_EQ(update(Lines(1050, 60, form)), 10) << "the others are still known";
}

// The header was read by the run before, but it still says what the columns are. Much new text is looked at before it
// is read.
TEST_F(LogRunTest, UpdatesKnowTheHeaderOfAFileThatHasGrown) {
  const std::string text(500, 'x');
  // Names the columns in another order and is followed by a long remark. The later "#Fields" line
  // has to win, even though it stands more than 20,000 bytes into the file.
  const std::string oldHeader =
      "#Date: 2026-11-30\n#Fields: time name size\n#Remark: " + std::string(20'000, 'x') + "\n";
  const struct {
    const char *kind, *separator;
    std::string header, row;
  } logs[] = {
      {"csv", ",", "Page,Size,Name\n", text + ",#,shop"},
      {"csv", ",", "Time,Size,Name,Page\n", "2026-12-01 @,#,shop," + text},
      {"csv", ",", "Time,Size,Name,Page\n", "Mar  5 @,#,shop," + text},
      {"w3c", " ", "#Date: 2026-12-01\n#Fields: time size name page\n", "@ # shop " + text},
      {"w3c", " ", oldHeader + "#Date: 2026-12-01\n#Fields: time size name page" + '\0' + "\n", "@ # shop " + text},
  };
  for (const auto& [kind, separator, header, row] : logs) {
    SetUpProfile({{"log.miscellaneous.log_data_type", kind},
                  {"log.format.field_separator", separator},
                  {"log.fields.name.type", "flat"},
                  {"log.fields.size.type", "flat"},
                  {"database.fields.name.type", "string"},
                  {"database.fields.size.type", "string"}});
    // Writes the header and the rows, runs, and compares the texts in their order. Both fields are
    // checked, so a column mixed up with another fails even if the count is right.
    const auto expectNewRows = [&](const std::string& log, int first, int count, ReadMode mode = ReadMode::New) {
      directory.Write("a.log", header + log);
      // The name is in the third column of each header here, so index 1 is wrong on purpose:
      // "shop" can only come out if the run finds the column by the header. Set anew for each run,
      // so that no update can rely on an index from the one before.
      Set("log.fields.name.index", "1");
      Set("log.fields.size.index", "2");
      std::vector<std::string> expected;
      for (int i = first; i < first + count; i++) expected.push_back("shop " + std::to_string(i));
      EXPECT_TRUE(Run(mode) == expected) << header << first;
      SaveSeenDataRecords(GetCurrentProfile(ctx));
    };
    expectNewRows(Lines(0, 100, row), 0, 100, ReadMode::All);
    // The 4900 new rows have more than 500 bytes each, about 2.5 MB together, and the header
    // stands before all of them in the part already read.
    expectNewRows(Lines(0, 5000, row), 100, 4900);
    // After a rotation none of the old rows is left, but the header is the same.
    expectNewRows(Lines(20000, 100, row), 20000, 100);
    expectNewRows(Lines(0, 9000, row), 5000, 4000);  // back from a backup
  }
}

// Some people export all rows of a table each night.
TEST_F(LogRunTest, RowsThatWereChangedCountAgainAndThatIsSaid) {
  // Twenty rows share a day: rows 0 to 19 are from the 10th, and row 210 is from the 20th. A row
  // thus has no time of its own, and a changed state makes it a different row with an old date.
  const auto rows = [](int first, int end, const std::string& date, const std::string& state) {
    std::string text;
    for (int i = first; i < end; i++)
      text += ReplaceAll(date, "@", std::to_string(10 + i / 20)) + "," + std::to_string(i) + "," + state + "\n";
    return text;
  };
  for (const auto& [date, kind] : {std::pair("2026-10-@ 08:03", "csv"),
                                   {"10/@/2026 8:03 AM", "csv"},
                                   {"@.10.2026 08:03", "csv"},
                                   {"@-Oct-26", "csv"},
                                   {"10/@/26", "csv"},
                                   {"@OCT2026", "csv"},
                                   {"202610@", "csv"},
                                   {"\"Thu, Oct @, 2026\"", "csv"},
                                   {"2026-10-@ 08:03:00", "csv"},
                                   {"2026-10-@ 08:03:00", "generic"}}) {
    SetUpProfile({{"log.miscellaneous.log_data_type", kind},
                  {"log.format.field_separator", ","},
                  {"log.fields.name.index", "2"},
                  {"database.fields.name.type", "string"}});
    const bool isTable = std::string_view(kind) == "csv";
    // The last night has three new rows: 208 and 209, known as "paid", are now "sent", and 210 was
    // never there. Rows 150 to 154 are "paid" again, as on the first nights, and do not count.
    const struct {
      const char* what;
      std::string text;
      size_t newRows;
      bool isSaid;
    } nights[] = {
        {"all", rows(0, 200, date, "paid"), 200, false},
        {"cut", rows(100, 210, date, "paid"), 10, false},
        {"some changed", rows(100, 150, date, "paid") + rows(150, 155, date, "sent") + rows(155, 210, date, "paid"), 5,
         isTable},
        {"the newest changed", rows(100, 208, date, "paid") + rows(208, 211, date, "sent"), 3, isTable},
    };
    ReadMode mode = ReadMode::All;
    for (const auto& [what, text, newRows, isSaid] : nights) {
      directory.Write("a.log", "Date,Name,State\n" + text);
      // In a generic log the heading is a line like the others, so the first night has 201 lines
      // instead of 200.
      EXPECT_EQ(Run(mode).size(), newRows + (isTable ? 0 : 1)) << date << ": " << what;
      // Takes the messages each night, so that none is left to be found the night after.
      EXPECT_EQ(TakeLogChanges(ctx).empty(), !isSaid) << date << ": " << what;
      SaveSeenDataRecords(GetCurrentProfile(ctx));
      mode = ReadMode::New;
    }
  }
}

// Without dates nobody knows which rows are the same.
TEST_F(LogRunTest, ATableWithoutDatesIsAddedAsAWhole) {
  SetUpProfile({{"log.miscellaneous.log_data_type", "csv"},
                {"log.format.field_separator", ","},
                {"log.fields.name.index", "1"},
                {"database.fields.name.type", "string"}});
  directory.Write("a.log", "Name,Stock\n" + Lines(0, 400, "article #,7"));
  Run(ReadMode::All);
  SaveSeenDataRecords(GetCurrentProfile(ctx));
  // The names are the same and only the stock differs, so no row equals a known one and all 400
  // count again. The message tells the user about it.
  directory.Write("a.log", "Name,Stock\n" + Lines(0, 400, "article #,6"));
  EXPECT_EQ(Run(ReadMode::New).size(), 400);
  EXPECT_THAT(TakeLogChanges(ctx), testing::HasSubstr("TABLE_WRITTEN_ANEW"));
}

// Rotated within a day: new rows may equal known ones.
TEST_F(LogRunTest, EqualRowsOfTheNextTableCount) {
  SetUpProfile({{"log.miscellaneous.log_data_type", "csv"},
                {"log.format.field_separator", ","},
                {"log.fields.name.index", "2"},
                {"database.fields.name.type", "string"}});
  const std::string heading = "Date,Caller\n";
  std::string calls;
  // Rows repeat within the table as well: i = 1 and i = 40 both give caller 1, as 1600 % 41 is 1.
  // Equal rows must be counted as often as they occur.
  for (int i = 0; i < 60; i++) calls += "2026-12-01,caller " + std::to_string(i * i % 41) + "\n";
  directory.Write("a.log", heading + "2026-11-30,caller 1\n" + calls);
  EXPECT_EQ(Run(ReadMode::All).size(), 61);
  SaveSeenDataRecords(GetCurrentProfile(ctx));
  // Only the first row differs, and no other row can have caller 99, since the remainders stay
  // below 41. It has to be enough to show that this is another table, whose 60 equal rows are new
  // calls.
  directory.Write("a.log", heading + "2026-12-01,caller 99\n" + calls);
  EXPECT_EQ(Run(ReadMode::New).size(), 61);
}

// Some programs write their log in blocks, which may end anywhere, and rest for hours.
TEST_F(LogRunTest, HalfALineWaitsForItsRest) {
  SetUpProfile({{"log.fields.name.index", "1"},
                {"log.fields.size.index", "2"},
                {"database.fields.name.type", "string"},
                {"database.fields.size.type", "string"}});
  const auto append = [&](const std::string& text) {
    // The stream is a temporary, closed at the end of this statement. The time has to be set after
    // that, because writing would set it to the present again.
    std::ofstream(directory + "a.log", std::ios::app) << text;
    const auto now = std::filesystem::file_time_type::clock::now();
    std::filesystem::last_write_time(directory + "a.log", now - std::chrono::hours(3));
  };
  // Although the file looks untouched for three hours, "tw" must not be read, neither now nor by
  // the update that finds nothing added.
  append("one 100\ntw");
  EXPECT_THAT(Run(ReadMode::All), ElementsAre("one 100"));
  SaveSeenDataRecords(GetCurrentProfile(ctx));
  EXPECT_THAT(Run(ReadMode::New), ElementsAre());
  SaveSeenDataRecords(GetCurrentProfile(ctx));
  // The end of this text, "three 3", has both fields and would pass for a whole line, but with the
  // size 3 instead of 300.
  append("o 200\nthree 3");
  EXPECT_THAT(Run(ReadMode::New), ElementsAre("two 200"));
  SaveSeenDataRecords(GetCurrentProfile(ctx));
  append("00\n");
  EXPECT_THAT(Run(ReadMode::New), ElementsAre("three 300"));
}

// While the file has just been written, its last line may be unfinished and waits. Once the file
// looks three hours old, the same text without a single new byte gives "two".
TEST_F(LogRunTest, AFileWithoutALastLineEndIsWholeSoonAfterItWasWritten) {
  SetUpProfile({{"log.fields.name.index", "1"}, {"database.fields.name.type", "string"}});
  directory.Write("a.log", "one\ntwo");
  EXPECT_THAT(Run(ReadMode::All), ElementsAre("one"));
  SaveSeenDataRecords(GetCurrentProfile(ctx));
  const auto now = std::filesystem::file_time_type::clock::now();
  std::filesystem::last_write_time(directory + "a.log", now - std::chrono::hours(3));
  EXPECT_THAT(Run(ReadMode::New), ElementsAre("two"));
}

// A run that reads everything takes the last row at once, while an update leaves it for later.
// "two" has got its line end in between and must not count a second time.
TEST_F(LogRunTest, ABuildTakesTheLastRowOfATableWithoutALineEnd) {
  SetUpProfile({{"log.miscellaneous.log_data_type", "csv"},
                {"log.fields.name.index", "1"},
                {"database.fields.name.type", "string"}});
  directory.Write("a.log", "name\none\ntwo");
  EXPECT_THAT(Run(ReadMode::All), ElementsAre("one", "two"));
  SaveSeenDataRecords(GetCurrentProfile(ctx));
  directory.Write("a.log", "name\none\ntwo\nthree\nfour");
  EXPECT_THAT(Run(ReadMode::New), ElementsAre("three")) << "somebody may be writing it";
}

// A crash leaves NULs from the middle of a line on, and some servers keep room behind the last line.
TEST_F(LogRunTest, HolesInALogCostNoLineBehindThem) {
  SetUpProfile({{"log.fields.name.index", "1"},
                {"log.fields.size.index", "2"},
                {"database.fields.name.type", "string"},
                {"database.fields.size.type", "string"}});
  // The two sizes let holes be both short and long; the long one also serves as the room that is
  // kept behind the last line.
  const std::string hole(5000, '\0'), largeHole(300'000, '\0');
  // A single NUL within a line comes out as "@", as in "ei@ght". A long row of real "@" must
  // nevertheless stay text and not be treated as a hole.
  const std::string address = "/" + std::string(60, '@') + "x";  // which a visitor has chosen
  // A hole ends a line as a line break would: "two 2" and "three 3" are separate lines with
  // nothing but NULs between them. "fi" was cut off before its size, which is therefore "(empty)",
  // and a hole between two whole lines adds no line.
  const std::string before = "one 1\ntwo 2" + hole + "three 3\n" + hole + "four 4\nfi" + largeHole + "six 6\n" +
                             address + " 7\nei" + std::string(1, '\0') + "ght 8\n";
  directory.Write("a.log", before + largeHole);
  EXPECT_THAT(Run(),
              ElementsAre("one 1", "two 2", "three 3", "four 4", "fi (empty)", "six 6", address + " 7", "ei@ght 8"));
  SaveSeenDataRecords(GetCurrentProfile(ctx));
  // The new line stands where the room began at the last run. Reading has to go on from the end of
  // the text there, not from the end of the file, or "nine 9" would be missed.
  directory.Write("a.log", before + "nine 9\n" + largeHole);
  EXPECT_THAT(Run(ReadMode::New), ElementsAre("nine 9"));

  // Here the hole is the end of the file. "two 2" counts at once, although no line break follows,
  // and what is written behind the hole later is a line of its own.
  directory.Write("a.log", "one 1\ntwo 2" + hole);
  EXPECT_THAT(Run(), ElementsAre("one 1", "two 2"));
  SaveSeenDataRecords(GetCurrentProfile(ctx));
  directory.Write("a.log", "one 1\ntwo 2" + hole + "three 3\n");
  EXPECT_THAT(Run(ReadMode::New), ElementsAre("three 3"));
}
