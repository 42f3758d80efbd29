/*
 * Checks how the words of a command line, a single string of options or the parameters of a URL
 * become values in the node tree. A name is looked up among the program's own options, the
 * shortcuts, the parameters of the chosen action, the profile and the preferences, and the value
 * goes to the node it stands for. The tests read that node, or the error that refused the words.
 * They also check what a later save writes to the files.
 */
#include "config/options.h"

#include <gmock/gmock.h>

#include "base/errors.h"
#include "config/config_node.h"
#include "config/node_access.h"
#include "config/node_files.h"
#include "support/error_of.h"
#include "support/test_context.h"

using testing::EndsWith;
using testing::StartsWith;

class OptionsTest : public testing::Test, protected TestContext {
 protected:
  void SetUp() override {
    installation.Write("command_line.cfg", "command_line = { action = \"\" profile = \"\" sql_query = \"\" }");
    // The tree of option_info gives the shortcuts and, by their place, what they stand for: dd
    // lies under profile.database.options.server, so -dd sets that path in the chosen profile.
    installation.Write("option_info.cfg", R"(option_info = {
        command_line = { action = { shortcut = a shortcut2 = cm } profile = { shortcut = p } }
        profile = { database = { options = { server = { database_directory = { shortcut = dd } } } } }
        foo = { }
      })");
    installation.Write("profiles/my_site.cfg", "my_site = { label = x  database.options.server.type = internal_sql }");
    installation.Write("profiles/old.cfg", "old = { }");
    std::filesystem::create_directories(installation.Path() + "actions");
    installation.Write("actions/new_profile.cfg",
                       "new_profile = { shortcut = np  parameters = { log = { shortcut = l } depth = { default = 3 } "
                       "word = { default = - } } }");
    state.SetUpRoot(ctx);
  }
  std::string Get(const char* path) { return GetNodeString(state.root, path); }
  // Within the fixture this name hides the class Error. It gives the text of the error that the
  // words cause.
  std::string Error(std::vector<std::string> words) {
    return ErrorOf([&] { ConfigNodeParseCommandLine(ctx, words); });
  }
};

TEST_F(OptionsTest, FindsWhatEachNameStandsFor) {
  // My.Site.cfg finds my_site: the ending is dropped, capitals become small letters and the dot
  // becomes an underscore. A name works without its dash too, as label shows.
  ConfigNodeParseCommandLine(
      ctx, {"-p", "My.Site.cfg", "-dd", "/data", "label", "New", "-sql_query", "it's # 1", "-foo.bar", "5"});
  EXPECT_EQ(state.profile, state.root->GetSubnodeByPath("profiles.my_site"));
  EXPECT_EQ(Get("command_line.profile"), "my_site");
  EXPECT_EQ(Get("internal.profile_name"), "my_site");
  EXPECT_EQ(Get("profiles.my_site.database.options.server.database_directory"), "/data");
  EXPECT_EQ(Get("profiles.my_site.label"), "New");
  // A value is taken as it is. Quote and number sign would mean something in a configuration file,
  // but not here.
  EXPECT_EQ(Get("command_line.sql_query"), "it's # 1");
  EXPECT_EQ(Get("foo.bar"), "5");

  // Options in a single string are split into words first, and the quotes keep "6 7" together.
  ConfigNodeParseCommandLine(ctx, "-foo.bar '6 7'", "KORVANE_EXTRA_OPTIONS");
  EXPECT_EQ(Get("foo.bar"), "6 7");
  // Without a dash, a word with "=" is read as URL parameters: split at "&", then at the first
  // "=", so that the value may contain another one.
  ConfigNodeParseCommandLine(ctx, {"foo.bar=1&foo.x=y=z"});
  EXPECT_EQ(Get("foo.x"), "y=z");
  // After _group: comes configuration text with percent signs. It is decoded first, %20 to a
  // blank, and then read as the content of foo.
  ConfigNodeParseCommandLine(ctx, {"-foo", "_group:foo%20=%20{%20y%20=%20\"a\\.b\"%20}"});
  EXPECT_EQ(Get("foo.y"), "a\\.b");
  ConfigNodeParseCommandLine(ctx, {"-foo", "_clear"});
  EXPECT_FALSE(state.root->HasSubnode("foo.y"));
}

// What a run was told is not saved with what it changes, and comments stay where they explain something.
TEST_F(OptionsTest, OfOneRunAreNotSaved) {
  const std::string text = R"(# What this is about
my_site = {

  # How it is called
  label = "x"  # on pages
  database = {
    options = {
      server = {
        type = "internal_sql"
      } # server
    } # options
    # No more
  } # database
} # my_site)";
  installation.Write("profiles/my_site.cfg", text);
  installation.Write("default/default_profile.cfg", "default_profile = { log.processing.date_offset = 0 }");
  // Both options are set in memory for this run. One hides a value that the file has, the other
  // one that only the default profile has.
  ConfigNodeParseCommandLine(ctx, {"-p", "my_site", "-label", "secret", "-log.processing.date_offset", "3"});
  SaveModifiedNodes(ctx);
  EXPECT_EQ(installation.Read("profiles/my_site.cfg"), text) << "nothing was changed";
  SetNodeString(state.profile, "database.options.server.type", "mysql");
  SaveModifiedNodes(ctx);
  // A real change makes the file be written anew. Comments and the blank line survive, label is
  // still "x" and not "secret", and the newline that the text lacked is added.
  EXPECT_EQ(installation.Read("profiles/my_site.cfg"), ReplaceAll(text, "internal_sql", "mysql") + "\n");
  // Nor does another file get them that inherits from the profile.
  installation.Write("profiles/other.cfg", "other = { inherit = profiles.my_site  x = 1 }");
  // Saving this profile writes out what it inherits, so the values of the command line could slip
  // in by this way. The label has to be the one from the file.
  SetNodeString(state.root, "profiles.other.x", "2");
  SaveModifiedNodes(ctx);
  EXPECT_THAT(installation.Read("profiles/other.cfg"), testing::HasSubstr("label = \"x\""));
  EXPECT_THAT(installation.Read("profiles/other.cfg"), testing::Not(testing::HasSubstr("date_offset")));
  // Once a script assigns the label, the new value is no longer that of the command line and is
  // saved.
  SetNodeString(state.profile, "label", "changed by a script");
  SaveModifiedNodes(ctx);
  EXPECT_THAT(installation.Read("profiles/my_site.cfg"), testing::HasSubstr("changed by a script"));
}

// A profile need not have all of its options, and need not stand first. A typing error is none of them.
TEST_F(OptionsTest, KnowsTheOptionsOfProfilesAndPreferences) {
  installation.Write(
      "default/default_profile.cfg",
      "default_profile = { log = { format = { date_format = auto } fields = { } source.default = { } } }");
  installation.Write("default/preferences.cfg", "preferences = { server = { port = 1 } }");
  // The -p comes last, yet the options before it land in my_site, so the profile has to be picked
  // before the others are assigned. The default profile makes the names known: page and 1 are
  // entries that can be added to its groups fields and source.
  ConfigNodeParseCommandLine(ctx, {"-log.format.date_format", "mmdd", "-log.fields.page.type", "page",
                                   "-log.source.1.pathname", "x", "-preferences.server.port", "2", "-p", "my_site"});
  EXPECT_EQ(Get("profiles.my_site.log.format.date_format"), "mmdd");
  EXPECT_EQ(Get("profiles.my_site.log.fields.page.type"), "page");
  EXPECT_EQ(Get("profiles.my_site.log.source.1.pathname"), "x");
  EXPECT_EQ(Get("preferences.server.port"), "2");

  // The prefix "profile." means the current profile, which is still the one from the call above.
  // The error names the option without it.
  ConfigNodeParseCommandLine(ctx, {"-profile.log.format.date_format", "auto"});
  EXPECT_EQ(Get("profiles.my_site.log.format.date_format"), "auto");
  EXPECT_THAT(Error({"-profile.foo", "1"}), StartsWith("Unknown command line options: 'foo'"));

  // One wrong letter in the option, in the group or in a preference must give an error, not a new
  // node that nobody reads.
  for (const char* name : {"log.format.dateformat", "log.formats.date_format", "preferences.server.prot"}) {
    EXPECT_THAT(Error({"-p", "my_site", name, "1"}), StartsWith("Unknown command line options: '" + std::string(name)));
  }
  // An option of the preferences may be named without its first part.
  for (const char* name : {"server.port", "-server.port"}) {
    ConfigNodeParseCommandLine(ctx, {name, "3"});
    EXPECT_EQ(Get("preferences.server.port"), "3");
  }
  EXPECT_THAT(Error({"-servr.port", "3"}), StartsWith("Unknown command line options: 'servr.port'"));
  EXPECT_THAT(Error({"-server.port", "many"}), StartsWith("The option 'server.port' needs a number, not 'many'"));
  EXPECT_THAT(Error({"-server.port", "5.5"}), StartsWith("The option 'server.port' needs a whole number, not '5.5'"));
  // A text may have been digits until now, and a refusal shows no password.
  SetNodeString(state.profile, "label", "2024");
  // The old value looks like a switch, which the new text is not. Whatever the answer is, it must
  // not repeat the password.
  SetNodeString(state.profile, "log.source.1.password", "true");
  ConfigNodeParseCommandLine(ctx, {"-label", "Shop"});
  EXPECT_EQ(Get("profiles.my_site.label"), "Shop");
  EXPECT_THAT(Error({"-log.source.1.password", "geheim"}), testing::Not(testing::HasSubstr("geheim")));
  EXPECT_THAT(Error({"-log", "x"}), StartsWith("'log' is a group of options. Name one of them, such as log.format"));
  // The name is known from the default profile, but there is no profile to put the value in, so
  // the error tells how to name one.
  state.profile = nullptr;
  EXPECT_THAT(Error({"-log.format.date_format", "1"}), testing::HasSubstr("name the profile with -p"));
}

TEST_F(OptionsTest, AnActionBringsItsParameters) {
  // np is the shortcut of the action, and only the action makes -l and -word known. Parameters
  // that are not given get their default, here depth = 3.
  ConfigNodeParseCommandLine(ctx, {"-a", "np", "-l", "/var/log/x", "-word", "any"});
  EXPECT_EQ(Get("action_parameters.log"), "/var/log/x");
  EXPECT_EQ(Get("action_parameters.depth"), "3");
  EXPECT_EQ(Get("action_parameters.word"), "any");
  // The action of the first call still holds. The default of depth is a number and so must its
  // value be; that of word is "-", so any text was accepted there.
  EXPECT_THAT(Error({"-depth", "many"}), StartsWith("The option 'depth' needs a number"));
}

TEST_F(OptionsTest, ErrorsNameTheOptionAndHideSecrets) {
  // The message repeats the command line, so the word after -password has to be replaced before it
  // is built.
  EXPECT_EQ(Error({"-foo", "<b>", "-password", "geheim"}),
            "Unknown command line options: 'foo' ('korvane --help' shows the options); while processing command line "
            "options: '-foo <b> -password "
            "***** '");
  EXPECT_THAT(Error({"-p"}), StartsWith("$lang_messages.ERROR_UNEXPECTED_END_OF_COMMAND_LINE"));
  EXPECT_EQ(Error({"a=1&b"}), "Invalid URL parameter: 'b'; missing =");
  EXPECT_THAT(Error({"-p", "nowhere"}), StartsWith("unknown profile 'nowhere'"));
  // The label of my_site is x, which is not its name. Such a mix-up has a message of its own,
  // unlike a profile that does not exist.
  EXPECT_THAT(Error({"-p", "X"}), StartsWith("$lang_messages.ERROR_LABEL_OF_PROFILE"));
  EXPECT_THAT(Error({"-p", "old"}), StartsWith("$lang_admin.general.profile_is_v7_profile_info"));
}
