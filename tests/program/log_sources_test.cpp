/*
 * Checks that the program takes log entries from files, commands, its standard input and tables of
 * a database, and that trouble in one source does not stop the rest. Each test sets up its source,
 * lets the program read it and compares the printed entries, reports or errors. The later two
 * tests also change the source and update, to see that old entries are neither read twice nor
 * brought back after their removal.
 */
#include <filesystem>

#include "logs/compressed_files.h"
#include "program/program_test.h"
#include "support/odbc_sources.h"

using testing::HasSubstr;

TEST_F(ProgramTest, ReadsLogsWhereverTheyComeFrom) {
  std::string log;
  for (int i = 0; i < 10'000; i++) log += "file" + std::to_string(i * i) + "\n";
  WriteGzip(directory + "a.gz", {log});
  // Half of the compressed file still unpacks to its first lines, so these must be printed
  // although the end is missing.
  std::filesystem::resize_file(directory + "a.gz", std::filesystem::file_size(directory + "a.gz") / 2);
  AddProfile("mixed",
             "log.fields.word.index = \"1\" database.fields.word = { } log.source = {"
             " 0 = { type = \"local\" pathname = \"" +
                 directory +
                 "*.gz\" }"
                 " 1 = { type = \"command\" command = \"echo command; echo gone >&2; exit 3\" }"
                 " 2 = { type = \"stdin\" } }");
  // The third argument is what the run gets on its standard input. The entries of all three
  // sources are printed in the order of their numbers, and only the status 255 and the errors tell
  // that two of them had trouble.
  RunResult run = Run({"-p", "mixed", "-a", "process_logs"}, {}, "input");
  EXPECT_EQ(run.status, 255);
  EXPECT_THAT(run.output, testing::StartsWith("word\nfile0\nfile1\nfile4\n"));
  EXPECT_THAT(run.output, testing::EndsWith("\ncommand\ninput\n"));
  EXPECT_THAT(run.errors, HasSubstr("The log file '" + directory + "a.gz' is damaged: unexpected end of the file."));
  EXPECT_THAT(run.errors, HasSubstr("The command 'echo command; echo gone >&2; exit 3' failed (exit status 3: gone)."));
}

// The command goes on only when a report shows what it has printed.
TEST_F(ProgramTest, ShowsWhatIsStillBeingWritten) {
  const auto line = [](const std::string& page) {
    return "192.0.2.1 - - [05/Mar/2024:04:05:06 +0000] \"GET " + page + " HTTP/1.1\" 200 9 \"-\" \"x\"\n";
  };
  WriteFile("first.log", line("/first"));
  WriteFile("second.log", line("/second"));
  // The script prints the first line and then asks for the report up to 100 times. It prints the
  // second line only once a report shows /first, so if reports had to wait for the end of the
  // build, /second would never come and the check below would fail.
  WriteFile("follow", "cat " + logAnalysisInfo + "first.log\nfor i in $(seq 100); do\n  if " + program + " -laid " +
                          logAnalysisInfo +
                          " -p live -a export_csv_table -rn page 2>&1 | grep -q /first; then exec cat " +
                          logAnalysisInfo + "second.log; fi\ndone\n");
  Output({"-a", "new_profile", "-name", "live", "-log", logAnalysisInfo + "first.log"});
  // The profile is made from a plain file, and this second file then puts the command in its
  // place.
  WriteFile("profiles/live.cfga",
            "live = { log.source.0 = { type = \"command\" command = \"sh " + logAnalysisInfo + "follow\" } }");
  Output({"-p", "live", "-a", "build_database"});
  EXPECT_THAT(Output({"-p", "live", "-a", "export_csv_table", "-rn", "page"}),
              testing::AllOf(HasSubstr("/first,1,"), HasSubstr("/second,1,")));
  // What was removed is not read again, though the command prints it from another line on.
  Output({"-p", "live", "-a", "remove_database_data", "-f", "page within '/second'"});
  // The line for /second was the second one that the command printed and is now the first, so its
  // place cannot tell the program that it is known.
  WriteFile("follow", "cat " + logAnalysisInfo + "second.log\n");
  Output({"-p", "live", "-a", "update_database"});
  EXPECT_THAT(Output({"-p", "live", "-a", "export_csv_table", "-rn", "page"}),
              testing::AllOf(HasSubstr("/first,1,"), testing::Not(HasSubstr("/second"))));
}

TEST_F(ProgramTest, ReadsTablesOfOtherPrograms) {
  const OdbcSources sources{{"desk"}};
  const MariaDBServer& server = MariaDBServer::Get();
  // In the first 899 rows closed is NULL, so the first 500 rows that the query fetches show no
  // value in that column. With a limit of 500, the 1200 rows take batches of 500, 500 and 200,
  // each beginning behind the last id.
  server.Run(
      "CREATE OR REPLACE DATABASE desk; CREATE TABLE desk.tickets (id INT AUTO_INCREMENT PRIMARY KEY, closed DATETIME, "
      "created DATETIME, country TEXT, time TIME, agent TEXT, clf INT); INSERT INTO desk.tickets SELECT NULL, "
      "IF(seq < 900, NULL, '2026-02-01'), '2026-01-31 10:00:00', 'Peru', '00:05:00', 'Anna Smith', 5 "
      "FROM desk.seq_1_to_1200");
  Output({"-a", "new_profile", "-name", "tickets", "-log", "odbc://desk/desk", "-query",
          "select * from tickets where id > ? order by id limit 500"});
  Output({"-p", "tickets", "-a", "build_database"});
  // Of the three new rows only the first has a date. It becomes entry 1201, which also shows that
  // all 1200 rows were read before and none was read again.
  server.Run(
      "INSERT INTO desk.tickets (created, country) VALUES ('2026-02-03', 'a, b'), (NULL, 'Chad'), (NULL, 'Chad')");
  const RunResult update = Run({"-p", "tickets", "-a", "update_database"});
  EXPECT_THAT(update.errors, HasSubstr("without a date in the column 'created': 2."));
  EXPECT_THAT(ReadFile("Databases/tickets/outcome.cfg"),
              testing::AllOf(HasSubstr("Entries added: 1,"), HasSubstr("Left out, as they have no date: 2 rows.")));
  const std::string entries = Output({"-p", "tickets", "-a", "dump_main_table"});
  // The column created appears as date_time and time as time_2, while id is no field. The 7 is the
  // Saturday of 31/Jan/2026.
  EXPECT_THAT(entries, testing::StartsWith("loadorder\tclosed\tdate_time\tbottomleveldate\tday_of_week\thour_of_day\t"
                                           "country\ttime_2\tagent\tclf\tevents\t\n"
                                           "1\t(empty)\t31/Jan/2026 10:00:00\t31/Jan/2026 __:__:__\t7\t10\tPeru\t"
                                           "00:05:00\tAnna Smith\t5\t1\t\n"));
  EXPECT_THAT(entries, HasSubstr("\n1201\t(empty)\t03/Feb/2026 00:00:00\t"));
}
