/*
 * Runs the script functions for files, directories and locks in a scratch directory and looks at
 * the results both from scripts and directly on disk. Scripts find the directory in volatile.d.
 * The cases of a list run in order in one process state, so later ones build on the files and
 * nodes that earlier ones leave behind.
 */
#include <filesystem>

#include "script/builtins_fixture.h"
#include "support/scratch_directory.h"

class BuiltinsFilesTest : public BuiltinsTest {
 protected:
  // The path ends with a slash, since scripts append names to it directly.
  BuiltinsFilesTest() { SetNodeString(state.volatileNode, "d", directory.Path()); }

  ScratchDirectory directory;
};

TEST_F(BuiltinsFilesTest, WritesReadsMovesAndDeletes) {
  // The file goes from a.txt to b.txt and then onto itself under another spelling of its path,
  // which must not lose the content. Deleting a directory takes its subdirectories along, and one
  // that does not exist is no error. Missing parents are created for files as well as for
  // directories.
  ExpectValues({
      {"write_file(volatile.d . 'new/sub/a.txt', 'one\\ntwo'); read_file(volatile.d . 'new/sub/a.txt')", "one\ntwo"},
      {"move_file(volatile.d . 'new/sub/a.txt', volatile.d . 'b.txt'); "
       "file_exists(volatile.d . 'new/sub/a.txt') . file_exists(volatile.d . 'b.txt')",
       "falsetrue"},
      {"move_file(volatile.d . 'b.txt', volatile.d . './b.txt'); read_file(volatile.d . 'b.txt')", "one\ntwo"},
      {"delete_file(volatile.d . 'b.txt'); delete_directory(volatile.d . 'new'); delete_directory(volatile.d . 'none');"
       "make_directory(volatile.d . 'x/y/')",
       ""},
  });
  // Only x is left at the top; everything else has been moved or deleted.
  EXPECT_EQ(directory.Count(), 1U);
  EXPECT_TRUE(std::filesystem::is_directory(directory + "x/y"));
  ExpectErrors({
      {"read_file(volatile.d)", "$lang_messages.ERROR_FILE_IS_DIRECTORY"},
      {"write_file(volatile.d . 'x', '')", "$lang_messages.ERROR_FILE_IS_DIRECTORY"},
      {"move_file(volatile.d . 'none', volatile.d . 'x')", "$lang_messages.ERROR_RENAME_FILE"},
  });
  EXPECT_TRUE(std::filesystem::is_directory(directory + "x/y"));  // a missing source does not cost the target
}

TEST_F(BuiltinsFilesTest, ReadsAndWritesOpenFiles) {
  // The end is noticed only when a read meets it, as with feof() in C. The loop therefore reads
  // once more after the last line and gets an empty text.
  ExpectValues({
      {"int f = open_file(volatile.d . 'lines', 'w'); write_string_to_file(f, \"one\\ntwo\\n\");"
       "write_string_to_file(f, ''); close_file(f)",
       ""},
      {"int f = open_file(volatile.d . 'lines', 'r');"
       "while (!end_of_file(f)) ('[' . read_line_from_file(f) . ']');"
       "close_file(f)",
       "[one\n][two\n][]"},
  });
  {
    ProcessState stateOfPage;  // the process goes on with other pages
    RunContext page(stateOfPage);
    stateOfPage.SetUpRoot(page);
    const std::string script = "write_string_to_file(open_file('" + directory.Path() + "left', 'w'), 'x')";
    // The script leaves its file open. The end of the block destroys the state of the page, and by
    // then the text must be on disk.
    GetCompiledCode(page, script).Text(page);
  }
  EXPECT_EQ(directory.Read("left"), "x");
  ExpectErrors({
      {"open_file(volatile.d . 'none', 'r')", "Can't open file " + directory.Path() + "none (mode=r)"},
      {"read_line_from_file(99)", "read_line_from_file() got '99', which is no open file"},
      {"close_file('x')", "close_file() got 'x', which is no open file"},
  });
}

TEST_F(BuiltinsFilesTest, DescribesFilesAndDirectories) {
  std::filesystem::create_directories(directory + "dir/inner/empty");
  directory.Write("dir/file", "12345");
  // The second listing goes into the same node as the first. It has one entry and replaces only
  // number 0, so number 1 is still "inner" from before. A trailing slash does not count for the
  // name, the parent comes without one except for the root, and a missing path gets a single
  // subnode, exists.
  ExpectValues({
      {"get_directory_contents(volatile.d . 'dir', 'volatile.list'); num_subnodes('volatile.list')", "2"},
      {"volatile.list.0.label . volatile.list.0.type . volatile.list.0.file_size . volatile.list.0.is_directory",
       "filefile5false"},
      {"volatile.list.1.label . volatile.list.1.type . volatile.list.1.has_subdirectories . volatile.list.1.is_empty",
       "innerdirectorytruefalse"},
      {"get_directory_contents(volatile.list.1.pathname . '/', 'volatile.list');"
       "volatile.list.0.label . volatile.list.0.is_empty . volatile.list.0.has_subdirectories . volatile.list.1.label",
       "emptytruefalseinner"},
      {"get_directory_contents(volatile.d . 'none', 'volatile.none'); num_subnodes('volatile.none')", "0"},
      {"get_file_info(volatile.d . 'dir/file', 'volatile.info'); volatile.info.type . volatile.info.size . "
       "volatile.info.filename . (volatile.info.parent eq volatile.d . 'dir') . (volatile.info.modification_time > 0)",
       "file5filetruetrue"},
      {"get_file_info(volatile.d . 'dir/', 'volatile.info'); volatile.info.type . volatile.info.filename",
       "directorydir"},
      {"get_file_info('/tmp', 'volatile.info'); volatile.info.parent . volatile.info.filename", "/tmp"},
      {"get_file_info(volatile.d . 'none', 'volatile.missing');"
       "volatile.missing.exists . num_subnodes('volatile.missing')",
       "false1"},
  });
}

TEST_F(BuiltinsFilesTest, LocksFiles) {
  // Creating a lock does not take it yet. The check goes by the path and also sees a lock that
  // this same process holds, while taking and releasing need the value that create_file_lock()
  // returned.
  ExpectValues({
      {"volatile.lock = create_file_lock(volatile.d . 'lock'); check_file_lock(volatile.d . 'lock')", "false"},
      {"acquire_file_lock(volatile.lock); check_file_lock(volatile.d . 'lock')", "true"},
      {"release_file_lock(volatile.lock); check_file_lock(volatile.d . 'lock')", "false"},
  });
  ExpectErrors({{"acquire_file_lock('none')", "acquire_file_lock() got 'none', which is no open file and no lock"}});
}
