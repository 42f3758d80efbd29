/*
 * Checks what an update hands over after logs have grown or been rotated, packed, cut, copied or
 * replaced. A test typically writes logs into the scratch directory, calls Build for a new
 * database, changes the files and compares the result of Update, which has one text for each file
 * or archive member with something new. Both leave records of the seen data behind, so the result
 * of an update depends on the calls before it. Run reads without saving these records; tests that
 * drive a LogDataReader themselves call SaveSeenDataRecords where the next run is to know what
 * they read.
 */
#include "logs/sources/seen_data.h"

#include <fcntl.h>
#include <unistd.h>

#include <filesystem>
#include <random>
#include <set>
#include <sstream>

#include "base/descriptor.h"
#include "config/config_node.h"
#include "logs/compressed_files.h"
#include "logs/log_source_fixture.h"

using testing::ElementsAre;

class SeenDataTest : public LogSourceTest {
 protected:
  // The pattern also covers names after a rotation, such as "a.log.1" or "big.log.1.gz", so a
  // renamed log stays in the source.
  SeenDataTest() { SetPath("*.log*"); }

  // As if nobody had written to the file for a while.
  void Rest(const std::string& name, int hours = 1) {
    std::filesystem::last_write_time(directory + name,
                                     std::filesystem::file_time_type::clock::now() - std::chrono::hours(hours));
  }
};

TEST_F(SeenDataTest, UpdatesReadOnlyWhatIsNew) {
  const std::string big = MakeLines("big", 10'000), small = MakeLines("small", 3);
  directory.Write("big.log", big);
  directory.Write("small.log", small);
  EXPECT_THAT(Build(), ElementsAre(big, small));
  EXPECT_THAT(Update(), ElementsAre());

  Append("big.log", "more\n");
  Append("small.log", "more of small\n");
  EXPECT_THAT(Run(ReadMode::New), ElementsAre("more\n", "more of small\n")) << "and is killed before it can save";
  EXPECT_THAT(Update(), ElementsAre("more\n", "more of small\n"));
  EXPECT_THAT(Update(), ElementsAre());

  // Rotated and compressed, it is still the same log.
  WriteGzip(directory + "big.log.1.gz", {big + "more\nlast\n"});
  // All of the archive but "last" was read while it was still big.log. The new big.log shares
  // nothing with its former text and is read from the start.
  directory.Write("big.log", "a new beginning\n");
  EXPECT_THAT(Update(), testing::UnorderedElementsAre("a new beginning\n", "last\n"));
  // The same text now comes without the name and time of a file, and has to be recognized by its
  // content.
  Set("log.source.0.type", "command");
  Set("log.source.0.command", "zcat " + directory.Path() + "big.log.1.gz; echo '!'");
  EXPECT_THAT(Update(), ElementsAre("!\n"));
  Set("log.source.0.type", "local");

  directory.Write("big.log.1", big.substr(0, big.size() / 2));
  EXPECT_THAT(Update(), ElementsAre()) << "a part of what is known";
  EXPECT_THAT(Build(), testing::SizeIs(3)) << "a new database has nothing, and counts the copy once";
}

// Else each update would decompress all old logs.
TEST_F(SeenDataTest, FilesThatHaveNotChangedAreNotOpened) {
  WriteZip(directory + "a.log.zip", {{"1", "first\n"}, {"2", "second\n"}});
  directory.Write("b.log", "third\n");
  EXPECT_THAT(Build(), testing::SizeIs(3));
  for (const char* name : {"a.log.zip", "b.log"}) {
    auto time = std::filesystem::last_write_time(directory + name);
    // This does not truncate: "third\n" becomes "other\n" and keeps its 6 bytes. Once the old time
    // is set again, neither size nor time shows the change.
    std::fstream(directory + name) << "other";  // which shows only to those who look into the file
    std::filesystem::last_write_time(directory + name, time);
  }
  // A new name alone must not make the update open the file. Only the new time below does, and
  // then "other" is found.
  std::filesystem::rename(directory + "b.log", directory + "b.log.1");
  EXPECT_THAT(Update(), ElementsAre());
  EXPECT_THAT(Update(), ElementsAre());
  std::filesystem::last_write_time(directory + "b.log.1", std::filesystem::file_time_type::clock::now());
  EXPECT_THAT(Update(), ElementsAre("other\n"));
}

// A header alone must not stand for all files that begin with it.
TEST_F(SeenDataTest, FilesWithTheSameHeaderDiffer) {
  const std::string header = "#Fields: a b\n", first = MakeLines("first", 10'000), second = MakeLines("second", 10'000);
  directory.Write("1.log", header);
  EXPECT_THAT(Build(), ElementsAre(header));
  Append("1.log", first);
  EXPECT_THAT(Update(), ElementsAre(first));
  // If the record of 1.log still stood for no more than the 13 bytes of the header, this file
  // would pass for the same log and lose its first line.
  directory.Write("2.log", header + second);
  EXPECT_THAT(Update(), ElementsAre(header + second));
}

// As the logs of several sites, which the same program looks at every ten seconds.
TEST_F(SeenDataTest, LogsThatBeginAlikeDiffer) {
  const std::string checks = MakeLines("check", 3000);
  // The third log is just the beginning of the other two, and the build still has to read all
  // three in full.
  const std::string sites[] = {checks + MakeLines("a", 3000), checks + MakeLines("b", 1000), checks};
  for (size_t i = 0; i < 3; i++) directory.Write(std::to_string(i) + ".log", sites[i]);
  EXPECT_THAT(Build(), testing::UnorderedElementsAreArray(sites));
  for (size_t i = 0; i < 3; i++) Append(std::to_string(i) + ".log", "more of " + std::to_string(i) + "\n");
  EXPECT_THAT(Update(), testing::UnorderedElementsAre("more of 0\n", "more of 1\n", "more of 2\n"));

  // Packed, and with a copy of the time before.
  WriteGzip(directory + "1.log.1.gz", {sites[1] + "more of 1\nlast of 1\n"});
  directory.Write("0.log.1", sites[0]);
  EXPECT_THAT(Update(), ElementsAre("last of 1\n"));
}

// They know neither the ends of the files nor the keys by which records are found.
TEST_F(SeenDataTest, GoesOnWithRecordsOfEarlierVersions) {
  const std::string big = MakeLines("big", 10'000), small = MakeLines("small", 20);
  directory.Write("big.log", big);
  directory.Write("small.log", small);
  Build();
  DatabaseInfo& info = GetCurrentProfile(ctx).GetDatabaseInfo();
  // Without these checksums, the records look like those of an earlier version. The first run
  // below meets them in this state, the later runs meet what the run before has made of them.
  for (ConfigNode* record : info.GetNode()->GetSubnodeByPath("seen_data")->Subnodes()) {
    for (const char* name : {"end_checksum", "start_checksum"})
      if (ConfigNode* node = record->FindSubnode(name)) record->DeleteSubnode(node);
  }
  info.Write();
  for (int run = 0; run < 3; run++) {
    const std::string line = "line of run " + std::to_string(run) + "\n";
    Append("big.log", line);
    Append("small.log", line);
    EXPECT_THAT(Update(), ElementsAre(line, line)) << run;
  }
}

// The program that writes the log does not append, so that it goes on where it was.
TEST_F(SeenDataTest, LeavesOutWhatEmptyingLeavesInAFile) {
  const std::string lines = MakeLines("before", 5000);
  directory.Write("a.log", lines);
  Build();
  directory.Write("a.log.1", lines + "last\n");
  // The log was copied to a.log.1 and then emptied, but its writer keeps the old offset, which is
  // 5 bytes behind "lines" because of "last\n". The gap before "new" reads as NUL bytes, which
  // must not come out as text.
  directory.Write("a.log", std::string(lines.size() + 5, '\0') + "new\n");
  EXPECT_THAT(Update(), ElementsAre("last\n", "new\n"));
  Append("a.log", "newer\n");
  EXPECT_THAT(Update(), ElementsAre("newer\n"));
}

TEST_F(SeenDataTest, LinesThatAreBeingWrittenAreReadOnce) {
  directory.Write("a.log", "first\nsec");
  EXPECT_THAT(Build(), ElementsAre("first\n")) << "\"sec\" may go on";
  Append("a.log", "ond\nthi");
  EXPECT_THAT(Update(), ElementsAre("second\n"));
  // The "\r" may be the first half of "\r\n", so the line is not over yet.
  Append("a.log", "rd\r");
  EXPECT_THAT(Update(), ElementsAre());
  Append("a.log", "\nlast");
  EXPECT_THAT(Update(), ElementsAre("third\r\n"));
  Rest("a.log");
  EXPECT_THAT(Update(), ElementsAre()) << "a log that grows may rest for hours";
  Rest("a.log", 25);
  EXPECT_THAT(Update(), ElementsAre("last"));
  // The first line end belongs to "last", which was already read, and must not come out as an
  // empty line.
  Append("a.log", "\nafter\n");
  EXPECT_THAT(Update(), ElementsAre("after\n"));

  WriteGzip(directory + "b.log.gz", {"packed\nlast"});
  EXPECT_THAT(Update(), ElementsAre("packed\nlast")) << "nobody writes on there";

  // Tables often lack their last line end.
  directory.Write("table.log", "one,1\ntwo,2");
  // After an hour, "two,2" is taken, which has as many fields as the line above it. "tw" has fewer
  // and has to wait.
  directory.Write("half.log", "one,1\ntw");
  for (const char* name : {"table.log", "half.log"}) Rest(name);
  EXPECT_THAT(Update(), testing::UnorderedElementsAre("one,1\ntwo,2", "one,1\n"));
  // The line was "two,22" after all, but "two,2" has been handed over. The remaining "2" is
  // dropped, and a message tells of it.
  Append("table.log", "2\n");
  EXPECT_THAT(Update(), ElementsAre());
  EXPECT_THAT(TakeLogChanges(ctx), testing::HasSubstr("LINE_WAS_CUT"));
}

// The new log is another one, though it has the same lines.
TEST_F(SeenDataTest, ARotatedLogTakesItsRecordAlong) {
  std::string known;
  while (known.size() < 10'000) known += "no date\n";
  directory.Write("a.log", known);
  Build();
  for (const char* part : {"a.log.1", "a.log.2"}) {
    if (std::filesystem::exists(directory + "a.log.1"))
      std::filesystem::rename(directory + "a.log.1", directory + "a.log.2");
    std::filesystem::rename(directory + "a.log", directory + "a.log.1");
    // These 4000 bytes are 500 lines, equal to the start of the logs that were just renamed. They
    // must be read nevertheless, as the known text has moved on to another name.
    const std::string log = known.substr(0, 4000);
    directory.Write("a.log", log + part + "\n");
    EXPECT_THAT(Update(), ElementsAre(log + part + "\n"));
  }
}

static std::string MakeDatedLines(const std::string& name, int count) {
  std::string lines;
  // The hours go round from 10 to 19, and the number keeps the lines apart: for 12 and "a", the
  // line is "2026-12-01 12:30:00 a 12".
  for (int i = 0; i < count; i++)
    lines += "2026-12-01 1" + std::to_string(i % 10) + ":30:00 " + name + " " + std::to_string(i) + "\n";
  return lines;
}

// As after an import, or with a database of an earlier version.
TEST_F(SeenDataTest, NotesKnownLinesThatItLacks) {
  const std::string log = MakeDatedLines("a", 5000), old = MakeDatedLines("old", 5000),
                    last = "2026-12-01 20:30:00 b\n";
  directory.Write("a.log.1", old);
  directory.Write("a.log", log);
  Build();
  // The records stay, but the known lines are gone. The next update hands over nothing and still
  // has to note them again, because the files are then cut at the front and no longer begin as
  // their records say.
  std::filesystem::remove(GetCurrentProfile(ctx).GetMainDirectory() + "read_lines");
  EXPECT_THAT(Update(), ElementsAre());
  directory.Write("a.log.1", old.substr(old.find('\n', old.size() / 2) + 1));
  directory.Write("a.log", log.substr(log.find('\n', log.size() / 2) + 1) + last);
  EXPECT_THAT(Update(), ElementsAre(last));
}

// A log may lose any of its text between two updates.
TEST_F(SeenDataTest, GoesOnWhereTheKnownTextIsNow) {
  const std::string known = MakeDatedLines("known", 5000), more = MakeDatedLines("more", 100);
  const std::string news = MakeDatedLines("new", 50);
  const std::string all = known + more, twice = "COUNTS_TWICE", anew = "BEGUN_ANEW";
  const auto findLine = [&](size_t from) { return known.find('\n', from) + 1; };
  // All three are starts of lines. "second" is 28, as the first line has 27 characters and a line
  // end; "later" is 20,020, where the line with the number 671 begins; "middle" is 76,948.
  const size_t middle = findLine(known.size() / 2), second = findLine(0), later = findLine(20'000);
  const struct {
    const char* name;
    std::string log, expected;
    std::string told;
  } cases[] = {
      {"cut from the front", all.substr(middle) + news, news, ""},
      {"cut at the beginning and in the middle", all.substr(second, later - second) + all.substr(middle) + news, news,
       ""},
      {"cut behind the beginning", all.substr(0, later) + all.substr(middle) + news, news, ""},
      {"as it was at the last update", known + news, news, ""},
      {"as it was then, and longer than now", known + MakeDatedLines("new", 500), MakeDatedLines("new", 500), ""},
      {"with a hole at its end", all.substr(0, known.size()) + std::string(more.size(), '\0') + news,
       std::string(more.size(), '\0') + news, ""},
      {"with new lines in front", news + all, news + all, twice},
      {"with many new lines in front", MakeDatedLines("older", 9000) + all, MakeDatedLines("older", 9000) + all, twice},
      {"another log", MakeDatedLines("other", 5000), MakeDatedLines("other", 5000), anew},
  };
  // Each case builds anew and then updates once, so the last known state is "all", while "known"
  // is an older one. The line appended at the end shows that the log is followed normally
  // afterwards, whatever the case did to it.
  for (const auto& [name, log, expected, told] : cases) {
    directory.Write("a.log", known);
    Build();
    directory.Write("a.log", all);
    EXPECT_THAT(Update(), ElementsAre(more));
    TakeLogChanges(ctx);
    directory.Write("a.log", log);
    EXPECT_THAT(Update(), ElementsAre(expected)) << name;
    const std::string changes = TakeLogChanges(ctx);
    EXPECT_THAT(changes, testing::HasSubstr(told)) << name;
    // HasSubstr finds an empty text anywhere, so it is this line that demands silence where no
    // message is expected.
    EXPECT_EQ(changes.empty(), told.empty()) << changes;
    const std::string last = "2026-12-02 10:00:00 last\n";
    Append("a.log", last);
    EXPECT_THAT(Update(), ElementsAre(last)) << name;
  }

  // Edited, and later back from a backup.
  const std::string edited = known.substr(0, second) + known.substr(later);
  directory.Write("a.log", known);
  Build();
  for (const auto& [log, expected] :
       {std::pair(edited, std::string()), {edited + more, more}, {all, ""}, {all + news, news}}) {
    directory.Write("a.log", log);
    const std::vector<std::string> read = Update();
    EXPECT_EQ(read.empty() ? "" : read[0], expected);
  }

  const std::string last = directory.Read("a.log"), rest = MakeDatedLines("rest", 100);
  directory.Write("a.log.1", last.substr(last.find('\n', last.size() / 2) + 1) + rest);
  directory.Write("a.log", "first\n");
  EXPECT_THAT(Update(), ElementsAre(rest, "first\n")) << "cut, and then rotated";
}

// It may be the log of one server after the other, so another beginning makes another log.
TEST_F(SeenDataTest, SaysWhenTheStandardInputCountsTwice) {
  const std::string known = MakeDatedLines("known", 5000), more = MakeDatedLines("more", 100),
                    other = MakeDatedLines("other", 5000), twice = "COUNTS_TWICE";
  // Tests that run later in this process need the real standard input, so a copy is kept and put
  // back at the end.
  const int saved = dup(STDIN_FILENO);
  Set("log.source.0.type", "stdin");
  for (const auto& [input, expected, told] : {std::tuple(known, known, std::string()),
                                              {known + more, more, ""},
                                              {other, other, ""},
                                              {more + known, more + known, twice},
                                              {more + known + other, other, ""}}) {
    directory.Write("input", input);
    // Opened anew in each round, so the input starts at offset 0, as if the whole log were piped
    // in again. "more + known" begins unlike the inputs before it and is therefore read in full,
    // although "known" was counted already.
    const Descriptor file(open((directory + "input").c_str(), O_RDONLY));
    dup2(file.Get(), STDIN_FILENO);
    EXPECT_THAT(Update(), ElementsAre(expected));
    EXPECT_THAT(TakeLogChanges(ctx), testing::HasSubstr(told));
  }
  dup2(saved, STDIN_FILENO);
  close(saved);
}

// A server writes, its log is rotated and compressed, and updates run at any moment; some are killed.
TEST_F(SeenDataTest, EveryLineIsReadOnce) {
  std::mt19937 random(17);
  std::string written = "0 first\n", read;
  directory.Write("a.log", written);
  read = Build()[0];
  auto rotate = [&] {
    // Goes from the highest number down, because a rename replaces its target and would else
    // overwrite the next archive. Only the one with number 9 is lost.
    for (int i = 9; i > 1; i--) {
      std::string name = "a.log." + std::to_string(i - 1) + ".gz";
      if (std::filesystem::exists(directory + name)) {
        std::filesystem::rename(directory + name, directory + ("a.log." + std::to_string(i) + ".gz"));
      }
    }
    // The newest rotated log stays unpacked until the next rotation, so updates meet the same text
    // first plain and then compressed.
    if (std::filesystem::exists(directory + "a.log.0")) {
      WriteGzip(directory + "a.log.1.gz", {directory.Read("a.log.0")});
      std::filesystem::remove(directory + "a.log.0");
    }
    std::filesystem::rename(directory + "a.log", directory + "a.log.0");
    directory.Write("a.log", "");
  };
  for (int step = 1; step < 1000; step++) {
    std::string line = std::to_string(step) + std::string(random() % 2000, 'x') + "\n";
    // In about a third of the steps the line is cut, perhaps before its first byte, so that the
    // runs below see it half written.
    size_t half = random() % 3 == 0 ? random() % line.size() : line.size();
    Append("a.log", line.substr(0, half));
    // The result is thrown away, as with a killed update. The next Update has to bring these lines
    // again.
    if (random() % 10 == 0) Run(ReadMode::New);
    if (random() % 5 == 0) {
      for (const std::string& text : Update()) read += text;
    }
    Append("a.log", line.substr(half));
    written += line;
    if (random() % 50 == 0) rotate();
  }
  for (const std::string& text : Update()) read += text;

  auto sorted = [](const std::string& text) {
    std::istringstream stream(text);
    std::multiset<std::string> lines;
    // Files may be read in another order than they were written, so the lines are compared as a
    // multiset, in which a line that was read twice shows too. The step number in front and the
    // length tell lines apart and keep a failure short.
    for (std::string line; std::getline(stream, line);) lines.insert(line.substr(0, 20) + std::to_string(line.size()));
    return lines;
  };
  EXPECT_EQ(sorted(read), sorted(written));
}

TEST_F(SeenDataTest, CanBeSavedInTheMiddleOfAFile) {
  const std::string log = MakeLines("line", 10'000);
  directory.Write("a.log", log);
  for (size_t blocks : {1, 7}) {
    auto source = CreateSources(ReadMode::All);
    LogDataReader reader(*source);
    ASSERT_TRUE(reader.NextFile());
    std::string text(10'000, '\0');
    for (size_t i = 0; i < blocks; i++) ASSERT_EQ(reader.Read(text.data(), text.size()), text.size());
    // The bytes behind the last line end: a block that ends in "\nli" leaves 2. Without a line
    // end, rfind gives npos, adding 1 wraps to 0, and the whole block counts as unfinished.
    size_t unfinished = text.size() - (text.rfind('\n') + 1);
    reader.MarkProcessed(unfinished);
    SaveSeenDataRecords(GetCurrentProfile(ctx));
    // The next run has to begin with the line that was cut, so the unfinished bytes are taken off
    // what was read.
    EXPECT_THAT(Run(ReadMode::New), ElementsAre(log.substr(blocks * text.size() - unfinished)));
  }
}

// As a busy log just after its rotation: it grows between the look at its beginning and the first block.
TEST_F(SeenDataTest, KnowsAShortLogThatGrowsWhileItIsRead) {
  for (ReadMode mode : {ReadMode::All, ReadMode::New}) {
    Append("a.log", "next\n");
    auto source = CreateSources(mode);
    LogDataReader reader(*source);
    ASSERT_TRUE(reader.NextFile());
    Append("a.log", "more\n");
    std::string text(10'000, '\0');
    while (reader.Read(text.data(), text.size()) > 0) reader.MarkProcessed(0);
    SaveSeenDataRecords(GetCurrentProfile(ctx));
    EXPECT_THAT(Update(), ElementsAre());
  }
}

// As one that "curl -o" fetches each night.
TEST_F(SeenDataTest, AKnownLogMayBeWrittenAnewDuringAnUpdate) {
  const std::string log = MakeDatedLines("known", 1000), last = "2026-12-02 10:00:00 last\n";
  const size_t middle = log.find('\n', log.size() / 2) + 1;
  directory.Write("a.log", log);
  Build();
  directory.Write("a.log", log.substr(0, middle));
  auto source = CreateSources(ReadMode::New);
  LogDataReader reader(*source);
  ASSERT_TRUE(reader.NextFile());
  // Half of the log was there when the reader opened it, the other half arrives before the first
  // Read. Known lines that come this late must be skipped as well.
  Append("a.log", log.substr(middle) + last);
  std::string text(100'000, '\0');
  text.resize(reader.Read(text.data(), text.size()));
  EXPECT_EQ(text, last);
}

// As logrotate does with copytruncate and olddir.
TEST_F(SeenDataTest, ACopyInAnotherFolderMayLackTheLastLines) {
  SetPath("*/a.log*");
  const std::string log = MakeDatedLines("known", 1000), last = "2026-12-02 10:00:00 last\n";
  for (const char* folder : {"log", "old"}) std::filesystem::create_directory(directory + folder);
  directory.Write("log/a.log", log + last);
  Build();
  // The copy lacks "last", which was written between the copying and the emptying. All its text is
  // known, so it brings neither lines nor a message.
  directory.Write("old/a.log-20261202", log);
  directory.Write("log/a.log", "2026-12-03 10:00:00 first\n");
  EXPECT_THAT(Update(), ElementsAre("2026-12-03 10:00:00 first\n"));
  EXPECT_EQ(TakeLogChanges(ctx), "");
  // Where the known log goes on with "last", this one has a different line. It is another log with
  // the same beginning and is read in full.
  const std::string other = log + "2026-12-02 10:00:00 of another server\n";
  directory.Write("old/a.log", other);
  EXPECT_THAT(Update(), ElementsAre(other));
}

// As when both are due at midnight. Nobody has to do anything: the next update reads what the rotation has moved.
TEST_F(SeenDataTest, ALogMayBeRotatedDuringAnUpdate) {
  directory.Write("a.log", MakeDatedLines("known", 100));
  Build();
  auto source = CreateSources(ReadMode::New);
  LogDataReader reader(*source);
  // The reader was made while the old a.log was in place. It gets the new file under that name,
  // and "rest" moves to a name that this run does not read.
  Append("a.log", "2026-12-02 10:00:00 rest\n");
  std::filesystem::rename(directory + "a.log", directory + "a.log.1");
  directory.Write("a.log", "2026-12-03 10:00:00 first\n");
  EXPECT_THAT(Read(reader), ElementsAre("2026-12-03 10:00:00 first\n"));
  SaveSeenDataRecords(GetCurrentProfile(ctx));
  // The sum is "no error" only if TakeLogChanges adds nothing, so this checks both calls.
  EXPECT_EQ(FindMissingData() + TakeLogChanges(ctx), "no error");
  EXPECT_THAT(Update(), ElementsAre("2026-12-02 10:00:00 rest\n"));
}

TEST_F(SeenDataTest, FollowsTheOptions) {
  Set("log.processing.ignore_regexp_for_skip_checksum", "^#Date: [0-9]+");
  directory.Write("a.log", "#Date: 17\n" + MakeLines("a", 5000));
  Build();
  // The expression keeps the changed number out of the comparison, so this is still the known log,
  // and only its last line is new.
  directory.Write("a.log", "#Date: 18\n" + MakeLines("a", 5001));
  EXPECT_THAT(Update(), ElementsAre("a 5000\n"));

  Set("log.processing.skip_processed_filenames_on_update", "true");
  // Now the name decides: a.log is passed over despite its new text, while "A.log" counts as
  // another name because of its capital.
  directory.Write("a.log", "something else\n");
  directory.Write("A.log", "another file\n");
  EXPECT_THAT(Update(), ElementsAre("another file\n"));
  EXPECT_THAT(Update(), ElementsAre());

  Set("log.processing.skip_processed_filenames_on_update", "false");
  Set("log.processing.skip_most_recent_file", "true");
  // Makes A.log the most recent file, which is the one to skip. a.log is judged by its content
  // again and turns out to be new.
  Rest("a.log");
  EXPECT_THAT(Update(), ElementsAre("something else\n"));
}
