#include "net/ftp_listing.h"

#include <gmock/gmock.h>

static std::string Describe(const RemoteFile& file) {
  return file.name + "|" +
         (file.isDirectory ? "directory"
          : file.isLink    ? "link"
                           : std::to_string(file.size)) +
         "|" + std::to_string(file.modified);
}

TEST(FtpListing, KnowsManyStyles) {
  const std::pair<const char*, const char*> cases[] = {
      {"-rw-r--r--    1 0        0         2888893 Dec 31 21:17 a.log", "a.log|2888893|0"},
      {"-rw-r--r-- 1 ftp ftp 123456 Mar 14  2006 access.log", "access.log|123456|0"},
      {"drwxr-xr-x   2 ftp ftp 4096 Jan  5 10:20 logs", "logs|directory|0"},
      {"lrwxrwxrwx 1 ftp ftp 7 Jan 5 10:20 current -> logs/a", "current|link|0"},
      {"-rw-r--r--+ 1 www domain users 42 Jan 5 10:20 my file 7.log ", "my file 7.log |42|0"},
      {"-rw-r--r-- 1 www 42 Jan 15 10:20 a", "a|42|0"},
      {"-rw-r--r-- 1 www www 5000000000 2024-03-05 10:20 a", "a|5000000000|0"},
      {"-rw-r--r-- 1 www www 42 2024-03-05 10:20:30.123456789 +0100 a", "a|42|0"},
      {"-rw-r--r-- 1 www www 42 5 mars 10:20 a", "a|42|0"},
      {"-rw-r--r-- 1 www www 42 14. Mär 2006 a", "a|42|0"},
      {"03-14-06  10:20AM       <DIR>          logs", "logs|directory|0"},
      {"03-14-2006  10:20AM            123456 my access.log", "my access.log|123456|0"},
      {"2006-03-14  10:20            123456 a", "a|123456|0"},
  };
  for (const auto& [line, expected] : cases) {
    std::string strangeLine;
    const auto files = ParseListing("total 24\r\n\r\n" + std::string(line) + "\r\nstrange", strangeLine);
    ASSERT_EQ(files.size(), 1U) << line;
    EXPECT_EQ(Describe(files[0]), expected) << line;
    EXPECT_EQ(strangeLine, "");
  }
  std::string strangeLine;
  EXPECT_TRUE(ParseListing("total 24\nfirst\r\nsecond", strangeLine).empty());
  EXPECT_EQ(strangeLine, "first");
}

TEST(FtpListing, KnowsMachineListings) {
  const auto files = ParseMachineListing(
      "type=cdir;modify=20240305101112; .\r\nType=file;Size=5000000000;Modify=20240305101112.345; my file\r\n"
      "type=OS.unix=slink:/a;size=1; link\r\ntype=dir; logs\r\n");
  ASSERT_EQ(files.size(), 4U);
  EXPECT_EQ(Describe(files[1]), "my file|5000000000|1709633472");
  EXPECT_EQ(Describe(files[2]), "link|link|0");
  EXPECT_EQ(Describe(files[3]), "logs|directory|0");
}
