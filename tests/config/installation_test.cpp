// Groups of nodes in the files of an installation: loading, saving, languages.

#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/resource.h>
#include <unistd.h>

#include <csignal>

#include "base/errors.h"
#include "config/cfg_writer.h"
#include "config/language.h"
#include "config/node_access.h"
#include "config/node_files.h"
#include "support/error_of.h"
#include "support/killed_writer.h"
#include "support/test_context.h"

using testing::HasSubstr;

// The tests go both ways: they write files into the installation and look at them through the node
// tree, or change the tree and look at the files. Get() starts at state.root, so a dotted path has
// to find and load its file by itself.
class InstallationTest : public testing::Test, protected TestContext {
 protected:
  void Write(const char* name, const char* text) { installation.Write(name, text); }
  std::string Read(const char* name) { return installation.Read(name); }
  std::string Get(const char* path) { return GetNodeString(state.root, path); }
};

TEST_F(InstallationTest, ReadsEachFileWhenItIsFirstUsed) {
  std::filesystem::create_directories(installation.Path() + "log_formats/web");
  Write("log_formats/apache.cfg", "apache = { label = Apache  order = 1 }");
  // The .cfga file is laid over the .cfg file of the same name. It brings only order, so label
  // stays Apache while order goes from 1 to 2.
  Write("log_formats/apache.cfga", "apache = { order = 2 }");
  Write("log_formats/broken.cfg", "broken = {");
  // A .cfv file is the value of one node as it stands. The open brace would be an error in a .cfg
  // file; here it is text, and the newline at the end is kept too.
  Write("log_formats/web/text.cfv", "raw { text\n");
  EXPECT_EQ(Get("log_formats.apache.label"), "Apache");
  EXPECT_EQ(Get("log_formats.apache.order"), "2");
  EXPECT_EQ(Get("log_formats.web.text"), "raw { text\n");
  // The broken file lies in the same directory as apache.cfg, yet the lookups above succeed. It is
  // parsed, and complains, only when a path leads into it.
  EXPECT_THAT(ErrorOf([&] { Get("log_formats.broken.label"); }), HasSubstr("log_formats/broken.cfg'"));
  // A file that another process has made meanwhile
  Write("log_formats/new.cfg", "new = { label = New }");
  EXPECT_EQ(Get("log_formats.new.label"), "New");
  // Names of nodes become names of files, so one that would climb out of the directory of its
  // group has to count as missing. It raises no error.
  EXPECT_FALSE(state.root->HasSubnode("log_formats.../internal"));
  EXPECT_EQ(state.profiles->FindSubnode("../internal"), nullptr);
}

TEST_F(InstallationTest, RestoresADeletedDefaultFile) {
  std::filesystem::create_directories(installation.Path() + "default");
  Write("default/spiders.cfg", "spiders = { a = 1 }");
  EXPECT_EQ(Get("spiders.a"), "1");
  // Reading a value was enough to put a copy of the default file into the installation, with its
  // text unchanged. Without a file in default, as for the next group, the lookup ends in an error.
  EXPECT_EQ(Read("spiders.cfg"), "spiders = { a = 1 }");
  EXPECT_EQ(ErrorOf([&] { Get("default_profile.x"); }), "Unknown configuration group \"default_profile\" in node \"\"");
}

TEST_F(InstallationTest, SavesWhatWasChangedAndOnlyThat) {
  Write("profiles/one.cfg", "one = { x = 1  y = 1 }");
  Write("profiles/two.cfg", "two = { x = 1 }");
  SetNodeString(state.root, "profiles.one.x", "2");
  SetNodeString(state.root, "preferences.server.port", "80");
  // This marker drops job from the saved file while its sibling other is written.
  SetNodeString(state.root, "schedule.job.delete_this_node_before_saving", "true");
  SetNodeString(state.root, "schedule.other.action", "build");
  SaveModifiedNodes(ctx);
  // A changed group is written anew as a whole, in the layout of the writer, so y gets its quotes
  // and its own line although only x was set. The one-line form of two.cfg shows that it was left
  // alone.
  EXPECT_EQ(Read("profiles/one.cfg"), "one = {\n  x = \"2\"\n  y = \"1\"\n} # one\n");
  EXPECT_EQ(Read("profiles/two.cfg"), "two = { x = 1 }");
  EXPECT_THAT(Read("preferences.cfg"), HasSubstr("port = \"80\""));
  EXPECT_THAT(Read("schedule.cfg"), testing::AllOf(HasSubstr("build"), testing::Not(HasSubstr("job"))));
  // Saving takes the marks of modification away. Otherwise the next save would write the same
  // groups again.
  EXPECT_FALSE(state.root->IsModified());

  SetNodeFloat(state.root, "rates.euro", 1.5);
  // The volatile node lives in memory only. Setting a value there must not bring forth a file with
  // content, even when the groups beside it are saved.
  SetNodeString(state.volatileNode, "x", "1");
  SaveModifiedGroups(state.root);
  EXPECT_THAT(Read("rates.cfg"), HasSubstr("euro = \"1.5\""));
  EXPECT_EQ(Read("volatile.cfg"), "");
  SetNodeString(state.root, "statistics.misc.a", "1");
  state.root->GetSubnodeByPath("statistics.misc")->SaveToFile();
  EXPECT_THAT(Read("statistics/misc.cfg"), HasSubstr("misc = {"));
  // The name would put the file outside of profiles, so it is refused.
  EXPECT_THAT(ErrorOf([&] { AddSubnode(state.profiles, "../evil")->SaveToFile(); }),
              HasSubstr("ERROR_NOT_A_FILE_NAME"));
}

TEST_F(InstallationTest, NeverSavesAGroupThatCouldNotBeRead) {
  const char* text = "broken = { precious = 1  open = \"...";
  Write("profiles/broken.cfg", text);
  EXPECT_THAT(ErrorOf([&] { SetNodeString(state.root, "profiles.broken.x", "1"); }), HasSubstr("UNTERMINATED_QUOTE"));
  // The failed assignment need not have left a mark, so the node is marked by hand. Now the save
  // has a reason to write a group whose content it does not know.
  state.root->GetSubnodeByPath("profiles.broken")->MarkModified();
  // Saving has to read the group first and passes on the error. Writing what is in memory would
  // lose the value of precious.
  EXPECT_THAT(ErrorOf([&] { SaveModifiedNodes(ctx); }), HasSubstr("UNTERMINATED_QUOTE"));
  EXPECT_EQ(Read("profiles/broken.cfg"), text);
  // It can be used as soon as somebody has mended it.
  Write("profiles/broken.cfg", "broken = { precious = 1 }");
  // A failed reading is not remembered as the content of the group: the next lookup tries the file
  // again.
  EXPECT_EQ(Get("profiles.broken.precious"), "1");
}

// The old file stays whole when the disk is full, and when the process is killed at any moment.
TEST_F(InstallationTest, AFailedSaveLeavesTheOldFile) {
  Write("profiles/site.cfg", "site = { x = old }");
  // 2000 values of 100 characters make more than 200,000 bytes, so the write is sure to cross the
  // limit of 100,000 set below.
  for (int i = 0; i < 2000; ++i)
    SetNodeString(state.root, "profiles.site.option" + std::to_string(i), std::string(100, 'x'));
  std::string complete = ToConfigText(state.profiles->FindSubnode("site"));

  // By default this signal ends the process when a file outgrows its limit. Ignored, it leaves the
  // write to fail with an error that the save can report.
  signal(SIGXFSZ, SIG_IGN);
  // Only the soft limit is lowered. The hard one stays infinite, so that the old limit can be set
  // again afterwards.
  rlimit unlimited, full{100'000, RLIM_INFINITY};
  getrlimit(RLIMIT_FSIZE, &unlimited);
  setrlimit(RLIMIT_FSIZE, &full);
  EXPECT_THAT(ErrorOf([&] { SaveModifiedNodes(ctx); }), HasSubstr("ERROR_WRITE_SHORT"));
  setrlimit(RLIMIT_FSIZE, &unlimited);
  EXPECT_EQ(Read("profiles/site.cfg"), "site = { x = old }");

  for (size_t saves = 0; saves < 15; saves++) {
    RunAndKill(
        [&](const Report& report) {
          for (uint32_t n = 1;; n++) {
            // A finished save clears the marks, so without a new one the later rounds would write
            // nothing and there would be nothing to interrupt.
            MarkNodeByPath(state.root, "profiles.site");
            SaveModifiedNodes(ctx);
            report(n);
          }
        },
        saves);
    // Either text is right, as the kill may come before the first save is complete. A part of the
    // new text or a mixture of both is not.
    EXPECT_THAT(Read("profiles/site.cfg"), testing::AnyOf("site = { x = old }", complete));
  }
}

TEST_F(InstallationTest, DeletingAProfileDeletesItsFiles) {
  Write("profiles/site.cfg", "site = { }");
  Write("profiles/site.cfg.old", "site = { }");
  std::filesystem::create_directories(installation.Path() + "talkback/profiles/site");
  Write("talkback/profiles/site/first_build.cfg", "first_build = { }");
  state.profile = state.root->GetSubnodeByPath("profiles.site", IfMissing::Raise);
  SetNodeString(state.internal, "profile_name", "site");
  // Besides the file itself, its .old copy and the directory of the profile under talkback have to
  // go. The process must also forget the profile: both the pointer and the recorded name are
  // cleared.
  DeleteProfile(state.profile);
  EXPECT_TRUE(std::filesystem::is_empty(installation.Path() + "profiles"));
  EXPECT_TRUE(std::filesystem::is_empty(installation.Path() + "talkback/profiles"));
  EXPECT_EQ(state.profile, nullptr);
  EXPECT_EQ(Get("internal.profile_name"), "");
}

TEST_F(InstallationTest, AnswersInTheChosenLanguageWithEnglishForTheRest) {
  std::filesystem::create_directories(installation.Path() + "language/german");
  Write("language/german/lang_stats.cfg", "lang_stats = { hits = Treffer }");
  Write("language/english/lang_stats.cfg", "lang_stats = { hits = Hits  visits = Visits }");
  state.SetUpRoot(ctx);  // the languages are listed once
  // Preferences and command line disagree on purpose: the command line wins.
  SetNodeString(state.preferences, "miscellaneous.language", "english");
  SetNodeString(state.commandLine, "language", "german");
  SelectCurrentLanguage(ctx);
  EXPECT_EQ(Get("lang_stats.hits"), "Treffer");
  // The German file has no visits, so this one value comes from English while hits, in the same
  // group, stays German. A path that names a language, as language.english does below, passes by
  // the choice.
  EXPECT_EQ(Get("lang_stats.visits"), "Visits");
  EXPECT_EQ(Get("language.lang_stats.hits"), "Treffer");
  EXPECT_EQ(Get("language.lang_stats.visits"), "Visits");
  EXPECT_EQ(Get("language.english.lang_stats.hits"), "Hits");
  EXPECT_EQ(Get("volatile.language"), "german");
  EXPECT_EQ(Get("volatile.current_language"), "english");  // of the documentation

  // A language is a directory, so its name could lead elsewhere. What is not among the listed
  // languages gives the fallback language.
  SetNodeString(state.commandLine, "language", "../../profiles");
  SelectCurrentLanguage(ctx);
  EXPECT_EQ(state.currentLanguage, state.fallbackLanguage);
}
