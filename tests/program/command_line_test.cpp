#include "program/program_test.h"

using testing::HasSubstr;
using testing::Not;

class CommandLineTest : public ProgramTest {};

TEST_F(CommandLineTest, HelpIsAPageForPeople) {
  const std::string help = Output({"--help"});
  EXPECT_THAT(help, HasSubstr("-a build_database"));
  EXPECT_THAT(help, Not(HasSubstr("$")));
}

TEST_F(CommandLineTest, PasswordsStayHidden) {
  RunResult result = Run({"-database.options.server.password", "x1secretx1", "-preferences.email.smtp_password",
                          "x1secretx1", "-a", "no_such_action", "-no_such_option", "1"},
                         {"KORVANE_MESSAGE_LOGGING=1", "KORVANE_DEBUG=1"});
  EXPECT_EQ(result.status, 255);
  EXPECT_THAT(result.output + result.errors, Not(HasSubstr("x1secretx1")));
  for (const std::string& file : Files()) EXPECT_THAT(ReadFile(file), Not(HasSubstr("x1secretx1"))) << file;
}

TEST_F(CommandLineTest, ListsNames) {
  AddProfile("site", "log.fields = { page = { type = page } } database.fields = { hits = { type = int } }");
  EXPECT_EQ(Output({"-v", "0", "-a", "lp"}), "site\n");
  EXPECT_EQ(Output({"-v", "0", "-p", "site", "-a", "list_log_fields"}), "page\n");
  EXPECT_EQ(Output({"-v", "0", "-p", "site", "-a", "ldf"}), "hits\n");
  EXPECT_EQ(Output({"-v", "0", "-p", "site", "-a", "lr"}), "");
}
