#include "base/secrets.h"

#include <gtest/gtest.h>

#include <vector>

TEST(Secrets, NoPasswordIsShown) {
  struct Case {
    std::vector<sstring> words;
    const char* shown;
  };
  const Case cases[] = {
      {{"-p", "site", "-a", "lr"}, " -p site -a lr"},
      {{"-database.options.server.password", "x1", "-a", "bd"}, " -database.options.server.password ***** -a bd"},
      {{"-p", "password_site", "-smtp_Password", "x1"}, " -p password_site ***** *****"},
      {{"p=site&password=x1&a=lr"}, " p=site&password=*****&a=lr"},
      {{"-database.options.server", "_group:server = { password = x1 }"}, " -database.options.server _group:*****"},
      {{"-log", "ftp://user:x1@host:21/a.log"}, " -log ftp://user:*****@host:21/a.log"},
      {{"-log", "ftp://user:x1/y2@host/a.log"}, " -log ftp://user:*****@host/a.log"},
      {{"-c", "dump --all --password x1 site", "sh"}, " -c dump --all --password ***** *****"},
      {{"-log", "http://host:80/a@b"}, " -log http://host:80/a@b"},
  };
  for (const Case& c : cases) EXPECT_STREQ(DescribeArguments(c.words).c_str(), c.shown);
}
