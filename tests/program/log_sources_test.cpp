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
