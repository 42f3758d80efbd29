#include "logs/sources/rotated_files.h"

#include <gtest/gtest.h>

#include "base/dates.h"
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
      {{"access-2026-05.log", "access-2026-06.log"}, "access*.log*"},
      {{"access.log", "access.log.1", "202606.txt"}, "access.log*"},
      {{"u_ex261201.log", "u_ex261202.log"}, "u_ex*.log*"},
      {{"u_ex2612.log", "u_ex2701.log"}, "u_ex*.log*"},
      {{"shop200512.log", "shop200611.log"}, "shop200512.log*"},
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

TEST(RotatedFiles, FoldersMayHaveTheDate) {
  const std::pair<const char*, const char*> cases[] = {
      {"/none/2026/12/01/access.log", "/none/????/??/??/access.log*"},
      {"/none/web/2026-12-01/orders.csv", "/none/web/????-??-??/orders.csv"},
      {"/none/202612/web/access.log", "/none/??????/web/access.log*"},
      {"/none/site200512/17/access.log", "/none/site200512/17/access.log*"},
  };
  for (const auto& [path, pattern] : cases) EXPECT_EQ(FindPatternOfLog(path), pattern);
}

TEST(RotatedFiles, TheirNamesTellADate) {
  const std::pair<const char*, int64_t> cases[] = {
      {"/log/access-2026-06-05.log.gz", DateToDays(2026, 6, 5)},
      {"/log/access-2026-06.log", DateToDays(2026, 6, 1)},
      {"/log/u_ex260605.log", DateToDays(2026, 6, 5)},
      {"/log/u_ex2606.log", DateToDays(2026, 6, 1)},
      {"/log/access.1780617600", DateToDays(2026, 6, 5)},
      {"/log/access.log.1", 0},
      {"/log/server200606.log", 0},
      {"stdin", 0},
  };
  for (const auto& [path, day] : cases) EXPECT_EQ(FindDateOfPart(path), day * 86'400) << path;
}
