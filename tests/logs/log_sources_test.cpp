/*
 * Puts logs, archives and commands behind the log sources of a profile and compares the text that
 * arrives, file by file, with what was written. Most tests need a single Read. Those about
 * rotation are sequences: Build and Update save what they have seen, and the next Update is judged
 * against that record, so their steps cannot be reordered. What could not be read does not show in
 * the text and is asked for after the run.
 */
#include <fcntl.h>
#include <unistd.h>

#include <filesystem>

#include "logs/compressed_files.h"
#include "logs/log_source_fixture.h"
#include "logs/sources/log_file.h"
#include "support/shipped_data.h"

using testing::ElementsAre;
using testing::HasSubstr;

static std::string MakeLog(size_t lines) {
  std::string log;
  for (size_t i = 0; i < lines; i++) log += "line " + std::to_string(i * i) + (i % 3 ? "\r\n" : "\n");
  return log + "without an end";
}

// Low byte first, behind the mark FF FE. Adding a zero byte is right for ASCII text alone.
static std::string ToUTF16(const std::string& text) {
  std::string wide = "\xFF\xFE";
  for (char c : text) wide += {c, '\0'};
  return wide;
}

TEST_F(LogSourceTest, EverySourceGivesTheSameText) {
  const std::string log = MakeLog(20'000);
  // The packed files get the log in three parts. The empty one in the middle must not be taken for
  // the end.
  const std::string start = log.substr(0, 1001), rest = log.substr(1001);
  directory.Write("plain.log", log);
  directory.Write("mark.log", "\xEF\xBB\xBF" + log);
  directory.Write("wide.log", ToUTF16(log));
  // Without its first two bytes the text has no mark, so its encoding must be found from the text
  // itself.
  directory.Write("wide_rest.log", ToUTF16(log).substr(2));
  // Plain text despite its name: the content decides, not the ending.
  directory.Write("not_really.gz", log);
  WriteGzip(directory + "a.GZ", {start, "", rest});
  std::ofstream(directory + "a.GZ", std::ios::app) << std::string(512, '\0');  // padding
  WriteBzip2(directory + "b.bz2", {start, "", rest});
  WriteZip(directory + "c.zip", {{"old/", ""}, {"old/log", log}});
  Set("log.source.0.command", "cat " + directory.Path() + "plain.log");

  for (const char* name :
       {"plain.log", "mark.log", "wide.log", "wide_rest.log", "not_really.gz", "a.GZ", "b.bz2", "c.zip", "command"}) {
    Set("log.source.0.type", std::string_view(name) == "command" ? "command" : "local");
    SetPath(name);
    // Two sizes that cut lines in many places, and one that is larger than the whole log of about
    // 300 kB.
    for (size_t blockSize : {1024, 4099, 1 << 20}) {
      auto files = Read(ReadMode::Once, blockSize);
      EXPECT_TRUE(files.size() == 1 && files[0] == log) << name << " in blocks of " << blockSize;
    }
  }
}

TEST_F(LogSourceTest, ReadsEveryLetterOfUTF16) {
  const std::string text = "Žofie € 日本 😀\n";
  // The last picture character takes two units of UTF-16, which must become one character of four
  // bytes. The mark in front is not part of the expected text.
  const std::u16string wide = u"\uFEFFŽofie € 日本 😀\n";
  std::string little, big;
  for (char16_t unit : wide) {
    // Taking the units apart by value gives both byte orders on whatever machine the test runs.
    const char low = static_cast<char>(unit & 0xFF), high = static_cast<char>(unit >> 8);
    little += {low, high};
    big += {high, low};
  }
  for (const std::string& data : {little, big}) {
    directory.Write("a.log", data);
    SetPath("a.log");
    EXPECT_EQ(Read(ReadMode::Once, 1024), std::vector{text});
  }
}

TEST_F(LogSourceTest, ReadsTheStandardInput) {
  directory.Write("input", "from outside\n");
  // The copy keeps the real standard input, which is put back before the copy is closed.
  int saved = dup(STDIN_FILENO);
  int input = open((directory + "input").c_str(), O_RDONLY);
  dup2(input, STDIN_FILENO);
  Set("log.source.0.type", "stdin");
  EXPECT_THAT(Read(), ElementsAre("from outside\n"));
  dup2(saved, STDIN_FILENO);
  close(input);
  close(saved);
}

TEST_F(LogSourceTest, ReadsOneSourceAfterTheOther) {
  directory.Write("a.log", "a");
  WriteZip(directory + "b.zip", {{"1", "b1"}, {"2", "b2"}});
  // Nothing but a mark: this still counts as a file, with an empty text.
  directory.Write("c.log", "\xEF\xBB\xBF");
  SetPath("*");
  Set("log.source.1.type", "command");
  Set("log.source.1.command", "echo d");
  Set("log.source.2.type", "unknown");
  Set("log.source.2.disabled", "true");
  EXPECT_THAT(Read(), ElementsAre("a", "b1", "b2", "", "d\n"));
  // A source of an unknown type does no harm while it is disabled. Enabled, it makes the whole
  // read fail, and nothing of the two sources before it is returned.
  Set("log.source.2.disabled", "false");
  EXPECT_THAT(Read(), ElementsAre("Unknown log source type 'unknown'"));
}

// By which lines get their year that tell none: archives are made later, and copied.
TEST_F(LogSourceTest, FilesInArchivesKeepTheirTimes) {
  // The year is given in full here and the month counts from 0, so 5 is June. localtime counts
  // years from 1900, hence the sum below.
  WriteZip(directory + "a.zip", {{"1", "a"}},
           {.tm_sec = 0, .tm_min = 30, .tm_hour = 12, .tm_mday = 20, .tm_mon = 5, .tm_year = 2019});
  SetPath("a.zip");
  auto source = CreateSources(ReadMode::All);
  ASSERT_TRUE(LogDataReader(*source).NextFile());
  const time_t time = source->GetLatestTime();
  EXPECT_EQ(localtime(&time)->tm_year + 1900, 2019);
}

TEST_F(LogSourceTest, DamageCostsOnlyTheLinesBehindIt) {
  const std::string log = MakeLog(200'000);
  WriteGzip(directory + "a.gz", {log});
  WriteBzip2(directory + "b.bz2", {log});
  WriteZip(directory + "c.zip", {{"1", log}, {"2", "second"}});
  directory.Write("d.zip", "PK\x03\x04 no archive");
  directory.Write("e.log", "the last file");
  std::filesystem::resize_file(directory + "a.gz", std::filesystem::file_size(directory + "a.gz") / 2);
  for (const char* name : {"b.bz2", "c.zip"}) {
    // Opened for reading and writing, the file keeps its length, and six bytes in its middle are
    // overwritten. In c.zip these belong to the long first file, so the second must survive.
    std::fstream file(directory + name);
    file.seekp(std::filesystem::file_size(directory + name) / 2);
    file << "damage";
  }
  SetPath("*");
  // Without the shipped messages an error would show its bare name and not the files concerned.
  AddShippedData(ctx, "language/english/lang_messages", state.currentLanguage);
  auto files = Read();
  const std::string missing = FindMissingData();
  // How much survives depends on the compression, so a tenth of the log is enough for each of the
  // three damaged files.
  EXPECT_EQ(std::count_if(files.begin(), files.end(),
                          [&](const std::string& text) { return text.starts_with(log.substr(0, log.size() / 10)); }),
            3);
  EXPECT_THAT(files, testing::IsSupersetOf({"second", "the last file"}));
  for (const char* name : {"a.gz", "b.bz2", "c.zip", "d.zip"}) EXPECT_THAT(missing, HasSubstr(directory + name));
}

// A line that was cut between two files of an archive is one line; whole lines never run together.
TEST_F(LogSourceTest, PiecesOfOneLogBelongTogether) {
  const std::string first = "10.1.1.1 [05/Mar/2024:10:11:12] a\n10.1.1.2 [05/Mar/2024:10:11:13] b";
  const std::string second = "10.1.1.3 [05/Mar/2024:10:11:14] c";  // nor does the last line have an end
  // Every place is tried, also within an address and right at the line end. A cut of 5 gives
  // "10.1." and "1.1 [05/Mar...".
  for (size_t cut = 1; cut < first.size(); cut++) {
    std::filesystem::remove(directory + "a.zip");
    WriteZip(directory + "a.zip", {{"1", first.substr(0, cut)}, {"2", first.substr(cut)}, {"3", second}});
    SetPath("a.zip");
    std::string text;
    // A piece without a line end gets one here, so a cut line that arrived as two pieces would
    // break in the middle and the comparison would fail.
    for (const std::string& piece : Read()) text += piece + (piece.ends_with('\n') ? "" : "\n");
    EXPECT_EQ(text, first + "\n" + second + "\n") << cut;
  }
}

TEST_F(LogSourceTest, SaysWhichArchivesItCannotRead) {
  // A tar header is a block of 512 bytes with "ustar" at offset 257.
  std::string tar(512, '\0');
  tar.replace(257, 5, "ustar");
  directory.Write("a.tar", tar);
  WriteGzip(directory + "b.tgz", {tar});
  // The text is in two parts because the 7 would otherwise be read as a further digit of the
  // escape.
  directory.Write("c.log.xz",
                  "\xFD"
                  "7zXZ");
  directory.Write("d.log", "text");
  AddShippedData(ctx, "language/english/lang_messages", state.currentLanguage);
  for (auto [name, kind] : {std::pair{"a.tar", "tar"}, {"b.tgz", "tar"}, {"c.log.xz", "xz"}}) {
    SetPath(name);
    // Such an archive gives no file at all, not an empty one. The .tgz is named as tar, so what
    // lies within the compression is looked at too.
    EXPECT_THAT(Read(), ElementsAre());
    EXPECT_THAT(FindMissingData(), testing::AllOf(HasSubstr(name), HasSubstr(std::string("(") + kind + ")")));
  }
  SetPath("*");
  EXPECT_THAT(Read(), ElementsAre("text"));
  EXPECT_THAT(FindMissingData(), HasSubstr("c.log.xz"));
}

TEST_F(LogSourceTest, SaysWhatCannotBeRead) {
  SetPath("missing.log");
  EXPECT_THAT(Read(), ElementsAre(HasSubstr("ERROR_LOG_FILE_DOES_NOT_EXIST")));
  // A pattern that fits nothing has an error of its own, and the option set below turns just that
  // case into an empty result.
  SetPath("missing*");
  EXPECT_THAT(Read(ReadMode::New), ElementsAre(HasSubstr("ERROR_NO_LOG_FILE_FITS")));
  Set("log.processing.allow_empty_log_source", "true");
  EXPECT_THAT(Read(), ElementsAre());
  Set("log.source.0.type", "command");
  // The redirection closes the error output, which keeps the shell's complaint out of the test's
  // output. A failed command delivers an empty file and is then reported as missing.
  Set("log.source.0.command", "/no/such/program 2>&-");
  EXPECT_THAT(Read(), ElementsAre(""));
  EXPECT_THAT(FindMissingData(), HasSubstr("ERROR_LOG_SOURCES_MISSING"));
  Set("log.source.0.type", "subprocess");
  Set("log.source.0.directory", directory.Path());
  // A folder in the place of the data file: the name exists, but reading it fails.
  std::filesystem::create_directory(directory + "logdata.log");
  EXPECT_THAT(Read(), ElementsAre(HasSubstr("ERROR_READ_FILE_MSG")));
}

// "access.log" as the log, with the daily rotation between two updates.
// Else what stands behind an error of the disk would count as something new. The memory of this process cannot be read
// at its beginning, and can where a variable is.
TEST_F(LogSourceTest, AFileThatHasFailedGivesNothingMore) {
  const auto file = OpenPlainFile("/proc/self/mem");
  const char known = 'x';
  char byte;
  for (int run = 0; run < 2; run++) {
    EXPECT_EQ(file->Read(&byte, 1), 0);
    EXPECT_FALSE(file->IsComplete());
    // This position is the address of known, where memory can be read. Without a remembered
    // failure the next Read would return a byte.
    EXPECT_TRUE(file->Skip(reinterpret_cast<uint64_t>(&known)));
    EXPECT_EQ(file->Read(&byte, 1), 0);
    // Restart goes back to the beginning, where the second round must meet the same failure again.
    file->Restart();
  }
}

TEST_F(LogSourceTest, SaysWhatARotationHasTakenAway) {
  SetPath("a.log");
  AddShippedData(ctx, "language/english/lang_messages", state.currentLanguage);
  const std::string lines = MakeLines("old", 5000);
  directory.Write("a.log", lines);
  Build();
  // The old log gained a line between the last run and the rotation, and the profile looks at
  // a.log alone.
  directory.Write("a.log.1", lines + "the rest\n");
  directory.Write("a.log", "new\n");
  EXPECT_THAT(Update(), ElementsAre("new\n"));
  EXPECT_THAT(FindMissingData(), HasSubstr("the rest is in '" + directory.Path() + "a.log.1'"));
  Append("a.log", "newer\n");
  // The hint about the lost line is given once; the next update does not repeat it.
  EXPECT_THAT(Update(), ElementsAre("newer\n"));
  EXPECT_EQ(FindMissingData(), "no error");

  SetPath("a.log*");
  // With the wider pattern a.log.1 is read for the first time, yet its 5000 known lines are passed
  // over.
  EXPECT_THAT(Update(), ElementsAre("the rest\n"));
  std::filesystem::rename(directory + "a.log.1", directory + "a.log.2");
  std::filesystem::rename(directory + "a.log", directory + "a.log.1");
  directory.Write("a.log", "");
  EXPECT_THAT(Update(), ElementsAre());
  EXPECT_EQ(FindMissingData(), "no error");

  // Moved to where the profile does not look.
  std::filesystem::create_directory(directory + "old");
  const std::string moved = MakeLines("moved", 5000);
  directory.Write("a.log", moved);
  EXPECT_THAT(Update(), ElementsAre(moved));
  directory.Write("old/a.log.1", moved + "unread\n");
  directory.Write("a.log", "next\n");
  // The text does not matter here. As the moved log can be found nearby, the run names a pattern
  // to add and reports no log that has begun anew.
  Update();
  EXPECT_THAT(FindMissingData(), HasSubstr("Add '" + directory.Path() + "old/a.log*'"));
  EXPECT_EQ(TakeLogChanges(ctx), "");

  // Moved out of its folder: nobody knows what it had gained.
  directory.Write("a.log", MakeLines("last", 3));
  Update();
  EXPECT_THAT(TakeLogChanges(ctx), HasSubstr("'" + directory.Path() + "a.log' has begun anew"));
  Append("a.log", "more\n");
  Update();
  EXPECT_EQ(TakeLogChanges(ctx), "");

  // Packed in a form that cannot be read: after its lines were read, and before.
  const auto changed = std::filesystem::last_write_time(directory + "a.log.2");
  std::filesystem::remove(directory + "a.log.2");
  directory.Write("a.log.3.xz",
                  "\xFD"
                  "7zXZ");
  // With the time of the log that was read, the packed file holds nothing unknown. A second later
  // it might, so it is named once and not again in the next run.
  for (const auto& [seconds, answer] :
       {std::pair{0, "no error"}, {0, "no error"}, {1, "a.log.3.xz"}, {1, "no error"}}) {
    std::filesystem::last_write_time(directory + "a.log.3.xz", changed + std::chrono::seconds(seconds));
    Update();
    EXPECT_THAT(FindMissingData(), HasSubstr(answer)) << seconds;
  }

  // Moved to where the profile looks, and made anonymous.
  SetPath("*/b.log*");
  std::filesystem::create_directory(directory + "log");
  std::string known, hidden;
  // Hours run from 10 to 14 and minutes from 10 to 59, so both always have two digits: 125 gives
  // 12:35.
  for (int i = 0; i < 300; i++) {
    const std::string line = " - - [01/Dec/2026:1" + std::to_string(i / 60) + ":" + std::to_string(10 + i % 50) +
                             ":00 +0000] \"GET /" + std::to_string(i) + "\"\n";
    known += "192.0.2.7" + line;
    hidden += "192.0.2.0" + line;
  }
  directory.Write("log/b.log", known);
  EXPECT_THAT(Update(), ElementsAre(known));
  const std::string rest = "192.0.2.0 - - [02/Dec/2026:00:00:00 +0000] \"GET /rest\"\n";
  // The known lines return in another folder with a changed address. They must be recognised by
  // the rest of the line, so that just the last one is new.
  directory.Write("old/b.log.1", hidden + rest);
  directory.Write("log/b.log", "the next day\n");
  EXPECT_THAT(Update(), testing::UnorderedElementsAre(rest, "the next day\n"));
  EXPECT_EQ(TakeLogChanges(ctx), "");
}

// Parts of a log may be changed days after a rotation, and each night may add the log to one archive.
TEST_F(LogSourceTest, LinesOfRotatedLogsCountOnce) {
  // Each third line lacks the name of the site and is therefore the same for all sites. The number
  // must have one digit, because a zero is put before it.
  const auto day = [](int number, const std::string& site = "") {
    std::string lines;
    for (int i = 0; i < 300; i++) {
      lines += "192.0.2.7 - - [0" + std::to_string(number) + "/Dec/2026:1" + std::to_string(i / 60) + ":" +
               std::to_string(10 + i % 50) + ":00 +0000] \"GET /" + (i % 3 == 0 ? "" : site) + std::to_string(i) +
               "\"\n";
    }
    return lines;
  };
  const auto hide = [](const std::string& lines) { return ReplaceAll(lines, "192.0.2.7", "192.0.2.0"); };
  for (const char* folder : {"log", "old", "site1", "site2", "site1-old", "site2-old"})
    std::filesystem::create_directory(directory + folder);

  SetPath("*/a.log*");
  directory.Write("old/a.log.1", day(1));
  directory.Write("log/a.log", day(2));
  EXPECT_EQ(Build().size(), 2);
  std::filesystem::rename(directory + "old/a.log.1", directory + "old/a.log.2");
  // Day 2 was read as log/a.log and now stands at the head of another file, so day 3 alone is new
  // there.
  directory.Write("old/a.log.1", day(2) + day(3));
  directory.Write("log/a.log", day(4));
  EXPECT_THAT(Update(), testing::UnorderedElementsAre(day(3), day(4)));
  // Files that were read completely are rewritten with changed addresses, which must not count as
  // new.
  directory.Write("old/a.log.2", hide(day(1)));
  directory.Write("old/a.log.1", hide(day(2) + day(3)));
  EXPECT_THAT(Update(), ElementsAre());

  // The last second of a day goes on in the next log, of which some have hardly any line when they are read.
  SetPath("log/b.log*");
  const std::string first = day(1, "b").substr(0, day(1, "b").find('\n') + 1);
  std::string log = day(1, "b"), archive;
  for (int night = 2; night < 6; night++) {
    // Two different lines of the same second: for night 2 both are dated the 12th at 10:10:00, one
    // for "/0" and one for "/other".
    const std::string last = ReplaceAll(first, "[01/", "[1" + std::to_string(night) + "/");
    const std::string other = ReplaceAll(last, "/0", "/other");
    log += last + other;
    directory.Write("log/b.log", log);
    EXPECT_THAT(Update(), ElementsAre(log));
    // The archive grows by the log as it was read, followed by what was written after that. Just
    // this second part may be delivered.
    archive += log + day(night, "b");
    directory.Write("log/b.log.1", archive);
    directory.Write("log/b.log", "");
    EXPECT_THAT(Update(), ElementsAre(day(night, "b")));
    // Even nights leave the next log empty, so it is read with two lines. Odd nights begin it with
    // the same two lines in reverse order, and these must be delivered again: equal lines alone do
    // not make a log a known one.
    log = night % 2 == 0 ? "" : other + last + day(night + 1, "b");
  }

  // Two sites have a third of their lines in common.
  SetPath("site*/c.log*");
  for (const std::string site : {"site1", "site2"}) directory.Write(site + "/c.log", day(1, site));
  EXPECT_EQ(Update().size(), 2);
  for (const std::string site : {"site1", "site2"}) {
    // The pattern fits the -old folders too. Each copy must be matched with the log of its own
    // site, although the other shares 100 of its 300 lines.
    directory.Write(site + "-old/c.log.1", hide(day(1, site)));
    directory.Write(site + "/c.log", day(2, site));
  }
  EXPECT_THAT(Update(), testing::UnorderedElementsAre(day(2, "site1"), day(2, "site2")));
  EXPECT_EQ(TakeLogChanges(ctx), "");
}

// Nobody waits for a command whose output is no longer wanted.
TEST_F(LogSourceTest, EndsACommandThatGoesOn) {
  Set("log.source.0.type", "command");
  // With exec the sleeping program takes the place of the shell, so no child of a shell is left to
  // wait for.
  Set("log.source.0.command", "echo first; exec sleep 1000");
  auto source = CreateSources(ReadMode::Sample);
  LogDataReader reader(*source);
  ASSERT_TRUE(reader.NextFile());
  char block[1024];
  // The six bytes of "first\n" must come at once, without waiting for a full block.
  EXPECT_EQ(reader.Read(block, sizeof block), 6U);
}

TEST_F(LogSourceTest, ConvertsCharacterSets) {
  Set("log.processing.convert_log_data_charset", "true");
  Set("log.processing.convert_log_data_from_charset", "UTF-8");
  Set("log.processing.convert_log_data_to_charset", "ISO-8859-1");
  std::string utf8 = "x", latin1 = "x";  // characters of two bytes at odd places: blocks cut them
  for (int i = 0; i < 100'000; i++) {
    utf8 += "é";
    latin1 += '\xE9';
  }
  // A byte that is never valid, a character broken off by the z, one that the target set lacks,
  // and one cut off by the end: all are dropped, and the z stays.
  directory.Write("a.log", utf8 + "\xFF\xE2\x82z€\xE2\x82");
  SetPath("a.log");
  EXPECT_TRUE(Read(ReadMode::Once, 1024) == std::vector{latin1 + "z"});

  Set("log.processing.convert_log_data_to_charset", "UTF-8");
  Set("log.processing.convert_log_data_from_charset", "TIS-620");
  // The text grows to 300,000 bytes, so a block of input no longer fits into a block of output.
  directory.Write("a.log", std::string(100'000, '\xA1'));
  std::string thai;
  for (int i = 0; i < 100'000; i++) thai += "ก";
  EXPECT_TRUE(Read(ReadMode::Once, 1024) == std::vector{thai}) << "each byte becomes three";
}

TEST_F(LogSourceTest, TakesPiecesFromAnotherProcess) {
  Set("log.source.0.type", "subprocess");
  Set("log.source.0.directory", directory.Path());
  directory.Write("logdata.log", "one li");
  // The producer waits until the first piece has been taken away. It writes the second under
  // another name and moves it into place, so that no half-written piece is seen, and it announces
  // the end last.
  std::string produce = "cd " + directory.Path() +
                        "; while [ -e logdata.log ]; do sleep 0.01; done; printf 'ne\\n' >new; mv new logdata.log; "
                        "touch no_more_log_data";
  FILE* producer = popen(produce.c_str(), "r");
  EXPECT_THAT(Read(), ElementsAre("one line\n"));
  // Waits for the producer to finish, so it no longer works in the directory when the test ends.
  pclose(producer);
}
