#include "logs/sources/rotated_files.h"

#include <gtest/gtest.h>

#include "support/scratch_directory.h"

TEST(RotatedFiles, APatternNamesAllPartsOfALogAndNoOtherFile) {
  const struct {
    std::vector<std::string> files;  // the first one is chosen
    std::string pattern;
  } cases[] = {
      {{"access.log"}, "access.log*"},
      {{"access.log", "access.log.1", "access.log.2.gz", "error.log"}, "access.log*"},
      {{"access.log", "access-2026-12-01.log"}, "access*.log*"},
      {{"access.1.log", "access.log"}, "access*.log*"},
      {{"access.log", "access-2026-12-01T10-00-00.000.log.gz", "access-shop.log"},
       "^access([-_.][0-9][-_.T0-9]*)?[.]log([-_.][0-9][-_.T0-9]*)?([.](gz|bz2|zip|xz|zst))?$"},
      {{"u_ex261201.log", "u_ex261202.log"}, "u_ex*.log*"},
      {{"maillog-20230613.gz", "maillog"}, "maillog*"},
      {{"messages", "messages-20261201"}, "messages*"},
      {{"orders-2026-01-01.csv", "orders-2026-02-01.csv"}, "orders-2026-01-01.csv"},
      {{"notes.txt", "notes.txt.old"}, "notes.txt"},
  };
  for (const auto& c : cases) {
    ScratchDirectory directory;
    for (const std::string& name : c.files) directory.Write(name, "");
    EXPECT_EQ(FindPatternOfLog(directory + c.files[0]), directory + c.pattern);
  }
}
