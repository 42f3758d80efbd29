#include <filesystem>

#include "logs/compressed_files.h"
#include "program/program_test.h"

using testing::HasSubstr;

TEST_F(ProgramTest, ReadsLogsWhereverTheyComeFrom) {
  std::string log;
  for (int i = 0; i < 10'000; i++) log += "file" + std::to_string(i * i) + "\n";
  WriteGzip(directory + "a.gz", {log});
  std::filesystem::resize_file(directory + "a.gz", std::filesystem::file_size(directory + "a.gz") / 2);
  AddProfile("mixed",
             "log.fields.word.index = \"1\" database.fields.word = { } log.source = {"
             " 0 = { type = \"local\" pathname = \"" +
                 directory +
                 "*.gz\" }"
                 " 1 = { type = \"command\" command = \"echo command; exit 3\" }"
                 " 2 = { type = \"stdin\" } }");
  RunResult run = Run({"-p", "mixed", "-a", "process_logs"}, {}, "input");
  EXPECT_EQ(run.status, 255);
  EXPECT_THAT(run.output, testing::StartsWith("word\nfile0\nfile1\nfile4\n"));
  EXPECT_THAT(run.output, testing::EndsWith("\ncommand\ninput\n"));
  EXPECT_THAT(run.errors, HasSubstr("The log file '" + directory + "a.gz' is damaged: unexpected end of the file."));
  EXPECT_THAT(run.errors, HasSubstr("The command 'echo command; exit 3' failed (exit status 3)."));
}

// The command goes on only when a report shows what it has printed.
TEST_F(ProgramTest, ShowsWhatIsStillBeingWritten) {
  const auto line = [](const std::string& page) {
    return "192.0.2.1 - - [05/Mar/2024:04:05:06 +0000] \"GET " + page + " HTTP/1.1\" 200 9 \"-\" \"x\"\n";
  };
  WriteFile("first.log", line("/first"));
  WriteFile("second.log", line("/second"));
  WriteFile("follow", "cat " + logAnalysisInfo + "first.log\nfor i in $(seq 100); do\n  if " + program + " -laid " +
                          logAnalysisInfo +
                          " -p live -a export_csv_table -rn page 2>&1 | grep -q /first; then exec cat " +
                          logAnalysisInfo + "second.log; fi\ndone\n");
  Output({"-a", "new_profile", "-name", "live", "-log", logAnalysisInfo + "first.log"});
  WriteFile("profiles/live.cfga",
            "live = { log.source.0 = { type = \"command\" command = \"sh " + logAnalysisInfo + "follow\" } }");
  Output({"-p", "live", "-a", "build_database"});
  EXPECT_THAT(Output({"-p", "live", "-a", "export_csv_table", "-rn", "page"}),
              testing::AllOf(HasSubstr("/first,1,"), HasSubstr("/second,1,")));
}
