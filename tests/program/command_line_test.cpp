/*
 * Starts the built program as users do, with arguments and environment, and checks its output, its
 * errors, its exit status and the files it leaves. The tests first put profiles, actions and
 * settings into a data folder of their own and then run the program on it. Small actions that
 * print an expression show which value has arrived inside the program. Two tests change the owners
 * of files, which only root can do, and are skipped for other users.
 */
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <sstream>
#include <utility>

#include "paths.h"
#include "program/program_test.h"

using testing::HasSubstr;
using testing::Not;

class CommandLineTest : public ProgramTest {};

TEST_F(CommandLineTest, HelpIsAPageForPeople) {
  const std::string help = Output({"--help"});
  EXPECT_THAT(help, HasSubstr("korvane -a new_profile"));
  // Variables in texts begin with this sign, so one in the help would be a variable that nobody
  // replaced.
  EXPECT_THAT(help, Not(HasSubstr("$")));
}

TEST_F(CommandLineTest, RunsConfiguredActions) {
  AddProfile("site");
  // An action may have several shortcuts, of which the help shows the first. A parameter can be
  // given by its shortcut or by its full name, and "how" falls back to its default, so -w alone
  // gives "Hello you!".
  WriteFile("actions/greet.cfg", R"(greet = {
    shortcut = "gr1 hello"
    requires_profile = "true"
    parameters = { who = { shortcut = "w" required = "true" } how = { shortcut = "h" default = "Hello" } }
    expression = "action_parameters.how . ' ' . action_parameters.who . '!'"
  })");
  EXPECT_THAT(Output({"--help"}), HasSubstr("\n  greet (gr1)"));
  EXPECT_EQ(Output({"-v", "0", "-p", "site", "-a", "greet", "-w", "you"}), "Hello you!");
  // The profile is found although it is written with a capital and with the ending of its file.
  EXPECT_EQ(Output({"-v", "0", "-p", "Site.cfg", "-a", "gr1", "-w", "a b", "-how", "Hi"}), "Hi a b!");
  EXPECT_EQ(Output({"-p", "site", "-a", "hello", "-w", "you"}), "Hello you!");
  EXPECT_THAT(Run({"-a", "greet", "-w", "you"}).errors, HasSubstr("requires a profile to be specified with -p"));
  EXPECT_THAT(Run({"-p", "site", "-a", "greet"}).errors, HasSubstr("The -w (who) parameter is required"));
}

TEST_F(CommandLineTest, WordsArriveAsTheyWereGiven) {
  struct Case {
    const char* word;
    const char* value;
  };
  // A word must come through without losing quotes, backslashes or percent signs. Only a complete
  // {=...=} is evaluated, so {=1 + 2=} becomes 3, while "{= y" without its end stays as it is.
  const Case cases[] = {
      {"a b", "a b"},
      {"", ""},
      {"o'brien", "o'brien"},
      {"say \"hi\"", "say \"hi\""},
      {"a#b", "a#b"},
      {"tab\there", "tab\there"},
      {"page within '/my%20docs/a%22%23%5c'", "page within '/my%20docs/a%22%23%5c'"},
      {R"(/p\d+ c:\new \\server)", R"(/p\d+ c:\new \\server)"},
      {R"({=1 + 2=}\d%20$x)", R"(3\d%20$x)"},
      {"$x {= y", "$x {= y"},
      {"x=y&z", "x=y&z"},
  };
  AddAction("show", "command_line.filters");
  for (const Case& c : cases) EXPECT_EQ(Output({"-v", "0", "-a", "show", "-f", c.word}), c.value) << c.word;
  // Options from the environment are one string, so quotes are needed there to keep "a b"
  // together.
  EXPECT_EQ(Run({"-v", "0", "-a", "show"}, {"KORVANE_EXTRA_OPTIONS=-f 'a b'"}).output, "a b");
  // The shell may have put the name of a file there, and that can be anything.
  const std::string name = directory + "{=1 + 2=}$x%20\\n.log";
  // The file has to exist: a word that names no file would have its {=1 + 2=} evaluated, as in the
  // cases above.
  std::ofstream(name) << "x";
  EXPECT_EQ(Output({"-v", "0", "-a", "show", "-f", name}), name);
  // Nothing is evaluated in a process that Korvane itself started.
  EXPECT_EQ(Run({"-v", "0", "-a", "show", "-f", "{=1 + 2=}"}, {"KORVANE_CHILD=1"}).output, "{=1 + 2=}");
}

TEST_F(CommandLineTest, ScriptsKnowWhatAnEntryIsCalled) {
  AddProfile("site");
  // The second argument is a setting inside the profile. Without it, or without any profile, the
  // entry is called a hit.
  AddProfile("mail", "statistics.miscellaneous.entry_name = \"delivery\"");
  EXPECT_EQ(Evaluate("print('$ENTRY_NAME')"), "hit");
  EXPECT_EQ(Evaluate("print('$ENTRY_NAME')", {"-p", "site"}), "hit");
  EXPECT_EQ(Evaluate("print('$ENTRY_NAME')", {"-p", "mail"}), "delivery");
}

// Profiles whose files somebody has named himself
TEST_F(CommandLineTest, ProfilesMayHaveOtherNames) {
  // Capitals and a hyphen are accepted in a name, but dots are not: the error proposes the name
  // with underscores. With "*" the other profile still runs, and only the failed one is listed at
  // the end.
  AddProfile("Site-2");
  AddProfile("shop.example.com");
  EXPECT_EQ(Output({"-p", "Site-2", "-a", "list_log_fields"}), "");
  EXPECT_THAT(
      Run({"-p", "*", "-a", "list_log_fields"}).errors,
      AllOf(HasSubstr("'shop_example_com' would do"), HasSubstr("failed for some profiles: shop.example.com.")));
}

// One line that names what is wrong, on standard error, and status 255.
TEST_F(CommandLineTest, MistakesEndInOneLine) {
  struct Case {
    std::vector<std::string> arguments;
    const char* named;  // what the line must mention
  };
  // What the user typed comes back unchanged, so "$x{=1" must not be evaluated in the message. The
  // former name of an option leads to its present one. Three file names after -log are what the
  // shell makes of a pattern without quotes, hence the hint.
  const Case cases[] = {
      {{"-a", "no_such_action"}, "no_such_action"},
      {{"-a", "$x{=1"}, "$x{=1"},
      {{"-p", "no_such_profile", "-a", "list_reports"}, "no_such_profile"},
      {{"-a", "list_reports"}, "-p"},
      {{"-no_such_option", "1"}, "no_such_option"},
      {{"-a", "list_profiles", "-p"}, "no value"},
      {{"-a"}, "no value"},
      {{"-v", "x", "-a", "list_profiles"}, "'x'"},
      {{"-f", "x"}, "-a"},
      {{"-a", "list_profiles", "-f", "x"}, "takes no filter"},
      {{"-a", "list_profiles", "-force_rebuild", "yes"}, "true or false"},
      {{"-dp", "no_such_page"}, "no_such_page"},
      {{"-gr", "x"}, "generate_report_files"},
      {{"-log.format.nosuch", "1", "-a", "list_profiles"}, "log.format.nosuch"},
      {{"-database.options.mysql_server_socket", "/x", "-a", "list_profiles"}, "name: database.options.server.socket"},
      {{"-laid", "/nowhere", "-a", "list_profiles"}, "/nowhere"},
      {{"-a", "new_profile", "-name", std::string(300, 'x'), "-log", KORVANE_SOURCE "/samples/squid.log"}, "too long"},
      {{"-a", "new_profile", "-name", "x", "-log", "/no/such.log"}, "/no/such.log"},
      {{"-a", "new_profile", "-name", "Default profile", "-log", KORVANE_SOURCE "/samples/squid.log"}, "another name"},
      {{"-a", "new_profile", "-log", "a.log", "b.log", "c.log", "-name", "x"}, "needs quotes"},
  };
  for (const Case& c : cases) {
    RunResult result = Run(c.arguments);
    EXPECT_EQ(result.status, 255) << c.named;
    EXPECT_THAT(result.errors, HasSubstr(c.named));
    // Counting line ends catches both a second message and a missing line end.
    EXPECT_EQ(std::count(result.errors.begin(), result.errors.end(), '\n'), 1) << result.errors;
  }
}

// There stands, too, in which language and how errors are shown.
TEST_F(CommandLineTest, MistakesInTheMainFilesAreNamed) {
  // The broken preferences.cfg is still there in the second round, where the error must name
  // command_line.cfg all the same.
  for (const std::string name : {"preferences", "command_line"}) {
    WriteFile(name + ".cfg", name + " = {\n  server.https true\n}\n");
    const RunResult result = Run({"-a", "list_profiles"});
    EXPECT_EQ(result.status, 255);
    EXPECT_THAT(result.errors, testing::AllOf(HasSubstr("'=' is missing after"), HasSubstr(name + ".cfg', line 2")));
  }
}

// Whoever wrote a script is told where it is wrong.
TEST_F(CommandLineTest, MistakesInScriptsAreNamedWithTheirPlace) {
  // These fail in different ways, from an unknown node to an error that the script raises itself,
  // and each must name the node that holds the script.
  for (const char* script : {"nosuch.node", "node_value('nosuch')", "if (1", "read_file('/no/such')", "error('No!')"}) {
    AddAction("wrong", script);
    EXPECT_THAT(Run({"-a", "wrong"}).errors, HasSubstr("actions.wrong.expression")) << script;
  }
  for (const auto& [script, place] :
       {std::pair("error('No!')", "(actions.late.expression:4)"), {"nosuch(1);", "(line 4)"}}) {
    WriteFile("actions/late.cfg",
              "# The file counts\nlate = {\n  expression = \"\n" + std::string(script) + "\n\"\n}\n");
    EXPECT_THAT(Run({"-a", "late"}).errors, HasSubstr(place));
  }
  // This one message is no failure: it ends the run with status 0 and prints nothing.
  AddAction("done", "error('No error -- exit')");
  const RunResult done = Run({"-a", "done"});
  EXPECT_EQ(done.status, 0) << "a script ends the run like this";
  EXPECT_EQ(done.errors, "");
  // Whoever uses an action of the program has written none.
  EXPECT_THAT(Run({"-a", "new_profile", "-name", "x", "-log", "/etc/passwd"}).errors, Not(HasSubstr("expression")));
  WriteFile("actions/empty.cfg", "\n");
  EXPECT_THAT(Run({"-a", "empty"}).errors, HasSubstr("actions/empty.cfg is empty"));
  WriteFile("actions/open.cfg", "open = {\n\n  expression = \"1\n}\n");
  EXPECT_THAT(Run({"-a", "open"}).errors, HasSubstr("actions/open.cfg', line 3"));
}

// Who has copied only the new program over the old one is told what is missing.
TEST_F(CommandLineTest, ErrorsNameDataOfAnotherBuild) {
  // With the data in order, a simple mistake must not send the user to the installation script.
  EXPECT_THAT(Run({"-a", "no_such_action"}).errors, Not(HasSubstr("install-data")));
  std::filesystem::remove(logAnalysisInfo + "language/english/lang_messages.cfg");
  // With the messages gone and a list of checksums that names no file, the data does not match the
  // program, and the error must give the command that installs it.
  WriteFile("checksums.cfg", "checksums = { files = { } }");
  EXPECT_THAT(Run({"-a", "no_such_action"}).errors, HasSubstr("scripts/install-data " + logAnalysisInfo));
  std::filesystem::remove(logAnalysisInfo + "checksums.cfg");
  std::filesystem::create_directory(logAnalysisInfo + "checksums.cfg");  // no list can be read there
  EXPECT_EQ(Run({"-a", "no_such_action"}).status, 255);
}

TEST_F(CommandLineTest, PasswordsStayHidden) {
  AddProfile("site");
  // Logging and debugging are switched on so that as much as possible is written where the
  // password could turn up.
  const std::vector<std::string> environment = {"KORVANE_MESSAGE_LOGGING=1", "KORVANE_DEBUG=1"};
  const std::vector<std::string> runs[] = {
      {"-p", "*", "-a", "list_reports"}, {"-a", "no_such_action"}, {"-no_such_option", "1"}};
  // Each round takes a copy, since the password and the verbosity are inserted in front of it.
  for (std::vector<std::string> arguments : runs) {
    arguments.insert(arguments.begin(), {"-v", "egbPcdtT", "-database.options.server.password", "x1secretx1"});
    RunResult result = Run(arguments, environment);
    EXPECT_THAT(result.output + result.errors, Not(HasSubstr("x1secretx1")));
  }
  // The stars show that the option was logged and its value masked. Without this check the next
  // one would pass even if nothing had been logged.
  EXPECT_THAT(ReadFile("Messages.log"), HasSubstr("*****"));
  for (const std::string& file : Files()) EXPECT_THAT(ReadFile(file), Not(HasSubstr("x1secretx1"))) << file;

  // The first start has made the preferences.
  const auto permissions = std::filesystem::status(logAnalysisInfo + "preferences.cfg").permissions();
  // The preferences can hold passwords, such as the one for SMTP below, so other users get no
  // rights to the file.
  EXPECT_EQ(permissions & std::filesystem::perms::others_all, std::filesystem::perms::none);

  // Others can read the command line of a process, of ours as of those that we start.
  AddAction("look", "read_file('/proc/self/cmdline') . '|' . preferences.email.smtp_password . '\n'");
  // "site" runs in the process that was started here, while "*" has the program start others.
  for (const char* profile : {"site", "*"}) {
    const std::string seen =
        Run({"-v", "0", "-p", profile, "-preferences.email.smtp_password", "x1secretx1", "-a", "look"}).output;
    EXPECT_THAT(seen, testing::EndsWith("|x1secretx1\n"));
    // The first and the last place are the same only if the password occurs once. That one is the
    // value printed after the bar, so the command line before it has none.
    EXPECT_EQ(seen.find("x1secretx1"), seen.rfind("x1secretx1")) << seen;
  }
}

// Gives the folder itself and then all below it to one user and the group of the same number; the
// iterator does not return the folder. lchown changes a symbolic link rather than the file it
// points to.
static void GiveTo(uid_t owner, const std::string& directory) {
  lchown(directory.c_str(), owner, owner);
  for (const auto& entry : std::filesystem::recursive_directory_iterator(directory)) {
    lchown(entry.path().c_str(), owner, owner);
  }
}

// What root typed must not close the installation to the user who runs the web server.
TEST_F(CommandLineTest, RootWorksAsTheOwnerOfTheData) {
  if (geteuid() != 0) GTEST_SKIP() << "Only root can be somebody else";
  constexpr uid_t owner = 12345;  // nobody has this number, which is no reason to stay root
  // He may have no way to the folder where it was built, such as /root/korvane.
  std::filesystem::copy(std::exchange(program, directory + "korvane"), directory + "korvane");
  // The lock and the version file lie in the data folder, the log outside it. They are made before
  // the folder changes hands and are then given back to root, with rights for root alone.
  const std::string lock = "IPC/Task-99999999-Lock", version = "IPC/Version", log = directory + "closed.log";
  for (const std::string& file : {lock, version}) WriteFile(file, "x");
  std::ofstream(log) << "x";
  GiveTo(owner, directory);
  // These only root can read, who has left two of them there once.
  for (const std::string& path : {logAnalysisInfo + lock, logAnalysisInfo + version, log}) {
    chown(path.c_str(), 0, 0);
    chmod(path.c_str(), 0600);
  }

  // The two closed files in the data folder must not stop the count. The new file then tells by
  // its owner as whom the program has worked.
  AddAction("tasks", "count_running_tasks(); write_file('" + directory + "new', 'x')");
  EXPECT_EQ(Output({"-v", "0", "-a", "tasks"}), "0");
  struct stat info {};
  EXPECT_EQ(stat((directory + "new").c_str(), &info), 0);
  EXPECT_EQ(info.st_uid, owner);
  // Root could read this log, so the error also shows that the program has given up root's rights
  // before it opens the file.
  const RunResult closed = Run({"-a", "new_profile", "-name", "x", "-log", log});
  EXPECT_THAT(closed.errors, AllOf(HasSubstr("'12345' may not read"), HasSubstr("closed.log")));

  // Written by the test as root after the folder was handed over, so the file is root's and closed
  // to the owner of the data.
  WriteFile("server.key", "x");
  chmod((logAnalysisInfo + "server.key").c_str(), 0600);
  EXPECT_THAT(Run({"-ws", "true", "-preferences.server.https", "true"}).errors,
              AllOf(HasSubstr("'12345' may not read"), HasSubstr("server.key")));

  // Whoever owns the data can have commands run, which must not type others for root's shell.
  AddAction("type", "authenticate('anna', '', false)");
  // The command tries to put input into the terminal and writes the error it gets to a file. The
  // refusal must be the one for lack of permission; another text would mean that the call failed
  // for a different reason.
  const std::string typeOnTerminal =
      "perl -MPOSIX -e 'ioctl(STDIN, 0x5412, 0); print strerror(errno())' >" + directory + "typed";
  Run({"-a", "type", "-preferences.security.authentication_command_line", typeOnTerminal});
  std::ifstream typed(directory + "typed");
  EXPECT_EQ(std::string(std::istreambuf_iterator<char>(typed), {}), "Operation not permitted");
}

// Scripts in the data run with the rights of whoever types "korvane", and others may write to the folder where he is.
TEST_F(CommandLineTest, DataOfOthersInTheFolderDoesNotCount) {
  if (geteuid() != 0) GTEST_SKIP() << "Only root can make files of others";
  AddProfile("here");
  const std::string installation = directory + "installation/";
  std::filesystem::create_directory(installation);
  std::filesystem::copy_file(program, installation + "korvane");
  // With -laid the program works as user 12345, who needs a way through this folder to reach his
  // data.
  std::filesystem::permissions(directory, std::filesystem::perms::others_exec, std::filesystem::perm_options::add);
  // Runs the command by its bare name, found through PATH, from the folder that has
  // LogAnalysisInfo in it. Output and errors go to one file, so the text returned shows either the
  // list or the refusal.
  const auto list = [&](const std::string& command) {
    const std::string answer = directory + "answer", path = "PATH=" + installation + ":$PATH ";
    EXPECT_NE(std::system(("cd " + directory + "; " + path + command + " -a list_profiles >answer 2>&1").c_str()), -1);
    std::ostringstream text;
    text << std::ifstream(answer).rdbuf();
    return text.str();
  };
  EXPECT_EQ(list("korvane"), "here\n") << "the program has no data of its own";
  // The same data now belongs to somebody else, so it must be refused and its profile not listed,
  // unless -laid names the folder outright.
  GiveTo(12345, logAnalysisInfo);
  EXPECT_THAT(list("korvane"), AllOf(HasSubstr("belongs to another user"), Not(HasSubstr("here\n"))));
  EXPECT_EQ(list("korvane -laid LogAnalysisInfo"), "here\n");
  GiveTo(0, logAnalysisInfo);
  // Now the program has data beside it. This must win over the folder where the user stands, even
  // though that is root's again; removing the profile from the copy tells the two apart, as the
  // list is empty.
  std::filesystem::copy(logAnalysisInfo, installation + "LogAnalysisInfo", std::filesystem::copy_options::recursive);
  std::filesystem::remove(installation + "LogAnalysisInfo/profiles/here.cfg");
  EXPECT_EQ(list("korvane"), "");
}

TEST_F(CommandLineTest, UsersAreMadeAndAskedInTheTerminal) {
  const std::string add = "save_user('', 'anna', 'role_2', '', 'a password', '', '')";
  EXPECT_EQ(Evaluate(add), "");
  // The name is taken by now, so the second attempt must give an error that mentions it.
  EXPECT_THAT(Evaluate(add), HasSubstr("anna"));
  EXPECT_EQ(Evaluate("authenticate('anna', 'a password', false) . authenticate('anna', 'wrong', true)"), "truefalse");
}

TEST_F(CommandLineTest, PatternsRunEveryMatchingProfile) {
  for (const char* name : {"web_one", "web_two", "mail"}) AddProfile(name);
  AddAction("name", "internal.profile_name . '\n'");
  // The profiles run in alphabetical order, and mail does not match the pattern.
  EXPECT_EQ(Output({"-v", "0", "-a", "name", "-p", "pattern:web*"}), "web_one\nweb_two\n");
  EXPECT_EQ(Output({"-v", "0", "-p", "*", "-a", "name"}), "mail\nweb_one\nweb_two\n");
  EXPECT_THAT(Run({"-v", "0", "-p", "pattern:wbe*", "-a", "name"}).errors, HasSubstr("No profile is named 'wbe*'"));

  // Each has its own place for what it writes, seen from the folder where the user stands.
  AddAction("places", "command_line.output_directory . ' ' . command_line.output_file . '\n'");
  // The program gives absolute paths, so the expected ones are built from the folder of the test,
  // which the program inherits.
  const std::string here = std::filesystem::current_path(), above = std::filesystem::path(here).parent_path();
  // With several profiles each gets a folder of its own below "out", and its name goes before the
  // ending of the file: b.pdf becomes b-web_one.pdf. Otherwise the second would overwrite the
  // first. A single profile uses the folder as it was given.
  EXPECT_EQ(
      Output({"-v", "0", "-a", "places", "-p", "web*", "-od", "out", "-of", "../a/b.pdf"}),
      here + "/out/web_one " + above + "/a/b-web_one.pdf\n" + here + "/out/web_two " + above + "/a/b-web_two.pdf\n");
  EXPECT_EQ(Output({"-v", "0", "-a", "places", "-p", "mail", "-od", "/out"}), "/out \n");

  // Fails for all but mail. The run must go on after a failure, name each profile that failed and
  // still end with 255.
  AddAction("fail", "if (internal.profile_name ne 'mail') then error('no')");
  const RunResult result = Run({"-v", "0", "-p", "*", "-a", "fail"});
  EXPECT_EQ(result.status, 255);
  EXPECT_THAT(result.errors, HasSubstr("failed for some profiles: web_one, web_two."));
}

TEST_F(CommandLineTest, ListsNames) {
  // The log and the database have different fields here, so a list taken from the wrong one would
  // show. The profile has no reports, which gives an empty list.
  AddProfile("site", "log.fields = { page = { type = page } } database.fields = { hits = { type = int } }");
  EXPECT_EQ(Output({"-v", "0", "-a", "lp"}), "site\n");
  EXPECT_EQ(Output({"-v", "0", "-p", "site", "-a", "list_log_fields"}), "page\n");
  EXPECT_EQ(Output({"-v", "0", "-p", "site", "-a", "ldf"}), "hits\n");
  EXPECT_EQ(Output({"-v", "0", "-p", "site", "-a", "lr"}), "");
}
