/*
 * Checks which files a local log source finds and in what order, by running the script function
 * get_files_matching_log_source on a scratch directory. Find describes the source in the volatile
 * node, runs the function and joins the names that it has left there. That node is emptied for
 * each call, but files made within a test stay for its later calls.
 */
#include <sys/stat.h>

#include <filesystem>

#include "config/config_node.h"
#include "script/builtins_fixture.h"
#include "support/scratch_directory.h"

class LocalFilesTest : public BuiltinsTest {
 protected:
  LocalFilesTest() {
    std::filesystem::create_directories(directory + "old/older");
    std::filesystem::create_directories(directory + "rotated");
    for (const char* name :
         {"access.log", "access1.log", "xaccess.log", "notes", "old/access.log", "old/older/access9"})
      directory.Write(name, "x");
    // The link leads back to the top, so a search through subdirectories that followed it would go
    // in circles.
    std::filesystem::create_directory_symlink(directory.Path(), directory + "old/circle");
    // Opening a pipe without a writer blocks. It is found when its own name is given, but a
    // pattern such as access* passes over it.
    mkfifo((directory + "access.pipe").c_str(), 0600);
  }

  // The names of the files that an entry finds, below the scratch directory.
  std::string Find(const std::string& pathname, std::initializer_list<const char*> options = {}) {
    state.volatileNode->DeleteAllSubnodes();
    SetNodeString(state.volatileNode, "source.0.type", "local");
    SetNodeString(state.volatileNode, "source.0.pathname", directory + pathname);
    for (const char* option : options) SetNodeString(state.volatileNode, std::string("source.0.") + option, "true");
    std::string error = Run("get_files_matching_log_source('volatile.source', 'volatile.files')");
    // The error takes the place of the names, so a test can compare either.
    if (!error.empty()) return error;
    std::string names;
    for (ConfigNode* file : state.volatileNode->FindSubnode("files")->Subnodes()) {
      names += std::filesystem::path(file->GetStringValue()).lexically_relative(directory.Path()).string() + " ";
    }
    return names;
  }

  ScratchDirectory directory;
};

TEST_F(LocalFilesTest, FindsFilesByNameAndPattern) {
  EXPECT_EQ(Find("notes"), "notes ");
  EXPECT_EQ(Find("access.pipe"), "access.pipe ");
  EXPECT_EQ(Find("missing"), "");
  // A directory stands for the files directly in it; older/access9 is not among them.
  EXPECT_EQ(Find("old"), "old/access.log ");
  EXPECT_EQ(Find("access*.log"), "access.log access1.log ");
  EXPECT_EQ(Find("access[0-9].log", {"pattern_is_regular_expression"}), "access1.log ");
  EXPECT_EQ(Find("access*", {"process_subdirectories"}), "access.log access1.log old/access.log old/older/access9 ");
  // Patterns work in each part of the path, and ? stands for exactly one character: access? takes
  // access9 but not access.log.
  EXPECT_EQ(Find("?ld/*/access?"), "old/older/access9 ");
  EXPECT_EQ(Find("*/access.log"), "old/access.log ");
  directory.Write("\u00e9/x.log", "");
  EXPECT_EQ(Find("?/x.log"), "\u00e9/x.log ") << "a letter of several bytes";
  EXPECT_EQ(Find("[o]l?/access.log"), "") << "only * and ? stand for others";
  // As a regular expression this star has nothing to repeat, yet the names that end in .log are
  // found.
  EXPECT_EQ(Find("*.log", {"pattern_is_regular_expression"}), "access.log access1.log xaccess.log ");
  // A missing directory in front of a pattern is an error, while a missing file above just gives
  // no names.
  EXPECT_EQ(Find("none/*").find("$lang_messages.ERROR_READ_DIR_CONTENTS"), 0U);
}

// Then a log that moves on to its next name during the run was read already.
TEST_F(LocalFilesTest, ReadsTheOldestFirstAndEachOnce) {
  for (auto [name, age] : {std::pair{"access.log", 1}, {"access.log.1", 2}, {"access.log.2", 3}}) {
    directory.Write(name, "x");
    std::filesystem::last_write_time(directory + name,
                                     std::filesystem::file_time_type::clock::now() - std::chrono::hours(age));
  }
  std::filesystem::create_symlink("access.log", directory + "access.log.current");
  std::filesystem::create_symlink("notes", directory + "access.log.notes");
  // The link to access.log is dropped, as its target is in the list already. The link to notes
  // stays and comes last, because notes was written just now.
  EXPECT_EQ(Find("access.log*"), "access.log.2 access.log.1 access.log access.log.notes ");
  EXPECT_EQ(Find("access.log.current"), "access.log.current ");

  // This file delivers kernel messages without end, so a pattern must not pick it up.
  std::filesystem::create_symlink("/proc/kmsg", directory + "access.log.endless");
  EXPECT_EQ(Find("access.log.e*"), "");
  EXPECT_EQ(Find("access.log.endless"), "access.log.endless ") << "somebody wants it";
}

// Copies of logs have the time at which they were made.
TEST_F(LocalFilesTest, NamesTellTheOrderOfRotatedFiles) {
  // Each row runs from the oldest to the newest by name: 10 comes before 2 as a number, and dates
  // go across the end of a year.
  const std::vector<std::string> logs[] = {
      {"a.log.10.gz", "a.log.2.gz", "a.log.1", "a.log"},
      {"b.log-20251231.gz", "b.log-20260101", "b.log-20260102", "b.log"},
      {"c-2025-12-31.log", "c-2026-01-01.log", "c.log"},
      {"u_ex251231.log", "u_ex260101.log"},
  };
  const auto now = std::filesystem::file_time_type::clock::now();
  for (const auto& files : logs) {
    std::string expected;
    for (size_t i = 0; i < files.size(); i++) {
      directory.Write("rotated/" + files[i], "x");
      // The times contradict the names: the oldest log by name gets the newest time, so sorting by
      // time would reverse the row.
      std::filesystem::last_write_time(directory + "rotated/" + files[i], now - std::chrono::hours(i));
      expected += "rotated/" + files[i] + " ";
    }
    EXPECT_EQ(Find("rotated/*"), expected);
    // Otherwise the pattern of the next row would find these files too.
    std::filesystem::remove_all(directory + "rotated");
    std::filesystem::create_directory(directory + "rotated");
  }
}
