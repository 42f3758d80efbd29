/*
 * Serves files from a scratch directory and checks which targets are answered, when a browser may
 * keep its copy, when text is compressed, and how tag requests are logged. Get builds a request
 * and returns the finished answer, whose content is either a body in memory or an open file. The
 * log tests call TagLog directly and read the file it wrote.
 */
#include "web/static_files.h"

#include <gmock/gmock.h>
#include <sys/stat.h>

#include "support/scratch_directory.h"
#include "web/compression.h"

using testing::AllOf;
using testing::HasSubstr;
using testing::StartsWith;

class StaticFilesTest : public testing::Test {
 protected:
  StaticFilesTest() {
    root.Write("a b.html", "<p>");
    root.Write("graphs/site/x.png", "secret");
    root.Write(".hidden.html", "secret");
    std::filesystem::create_directories(root + "folder.html");
    // Opening a pipe for reading normally blocks until someone writes, so it has to be refused
    // without being read.
    mkfifo((root + "pipe.html").c_str(), 0600);
  }
  HttpAnswer Get(const std::string& target, std::vector<std::pair<std::string, std::string>> headers = {}) {
    return files.Answer({.method = "GET", .target = target, .headers = std::move(headers)});
  }
  // Expects the header to be present and returns the text up to the end of its line.
  static std::string Header(const HttpAnswer& answer, const std::string& name) {
    const size_t start = answer.headers.find(name + ": ") + name.size() + 2;
    return answer.headers.substr(start, answer.headers.find("\r\n", start) - start);
  }

  // Must stay above files, which is built from its path; members are constructed in the order of
  // their declaration.
  ScratchDirectory root;
  StaticFiles files{root.Path(), {{"html", "text/html"}, {"png", "image/png"}, {"gif", "image/gif"}}};
};

TEST_F(StaticFilesTest, NothingElseIsServed) {
  EXPECT_EQ(Get("/a%20b.html").status, 200);
  // Several of these exist on disk: the hidden file, the folder, the pipe and the picture below
  // graphs. The others try to climb out of the root, lack an extension, or put a zero byte before
  // a second extension.
  for (const char* target : {"/", "/none.html", "/../a.html", "/%2e%2e/x.html", "//etc/x.html", "/.hidden.html",
                             "/folder.html", "/pipe.html", "/a%20b", "/graphs/site/x.png", "/a%20b.html%00.png"}) {
    EXPECT_EQ(Get(target).status, 404) << target;
  }
  EXPECT_THAT(Get("/<script>.html").body, HasSubstr("&lt;script&gt;"));
}

TEST_F(StaticFilesTest, WhoHasTheFileIsToldSo) {
  const HttpAnswer answer = Get("/a%20b.html");
  const std::string tag = Header(answer, "ETag"), date = Header(answer, "Last-Modified");
  const std::string longAgo = "Sun, 06 Nov 1994 08:49:37 GMT";
  EXPECT_EQ(Get("/a%20b.html", {{"if-none-match", tag}}).status, 304);
  // The tag is also recognized in a list and with the prefix for weak tags.
  EXPECT_EQ(Get("/a%20b.html", {{"if-none-match", "\"x\", W/" + tag}}).status, 304);
  EXPECT_EQ(Get("/a%20b.html", {{"if-none-match", "\"x\""}}).status, 200);
  EXPECT_EQ(Get("/a%20b.html", {{"if-modified-since", date}}).status, 304);
  EXPECT_EQ(Get("/a%20b.html", {{"if-none-match", tag}, {"if-modified-since", longAgo}}).status, 200);
  // The new content changes the tag, so the browser's old one no longer matches.
  root.Write("a b.html", "<b>new</b>");
  EXPECT_EQ(Get("/a%20b.html", {{"if-none-match", tag}}).status, 200);
}

TEST_F(StaticFilesTest, TextsComeCompressedToThoseWhoTakeThem) {
  root.Write("long.html", std::string(10'000, 'x'));
  struct Case {
    const char* accepted;
    bool isCompressed;
  };
  // Gzip may stand anywhere in the list, but a quality of 0 declines it.
  for (const Case& c :
       {Case{"gzip, deflate, br", true}, Case{"br;q=1, gzip;q=0.8", true}, Case{"gzip;q=0", false}, Case{"", false}}) {
    const HttpAnswer answer = Get("/long.html", {{"accept-encoding", c.accepted}});
    EXPECT_EQ(answer.headers.find("Content-Encoding: gzip") != std::string::npos, c.isCompressed) << c.accepted;
    // An uncompressed answer leaves the body empty and hands over the open file instead.
    EXPECT_EQ(answer.body.size(), c.isCompressed ? Gzip(std::string(10'000, 'x')).size() : 0) << c.accepted;
    EXPECT_EQ(answer.file.IsOpen(), !c.isCompressed) << c.accepted;
  }
}

TEST_F(StaticFilesTest, EachTagIsOneLineOfTheLog) {
  root.Write("kv_taginfo.gif", "GIF89a");
  // The star matches any existing file and would normally lead to 304, but a tag has to be fetched
  // at each view.
  const HttpAnswer answer = Get("/kv_taginfo.gif?x", {{"if-none-match", "*"}});
  EXPECT_EQ(answer.status, 200);
  EXPECT_EQ(Header(answer, "Cache-Control"), "no-store") << "the next view counts, too";
  TagLog log(root + "log");
  ASSERT_TRUE(TagLog::IsTag("/kv_taginfo.gif?x"));
  // The decoded line feed would start a forged entry. It is written as an escape, so the rest
  // stays inside this line, after the address that the server itself has seen.
  log.Add("/kv_taginfo.gif?a=%41b%0A| KVTS: |date=1", "10.0.0.1");
  // Control characters become escapes, including the two-byte one C2 9B, while the letter C3 9F is
  // valid UTF-8 and stays.
  log.Add("/kv_taginfo.gif?a=%1B[2J%C3%9F%C2%9B%7f", "10.0.0.1");
  const std::string text = root.Read("log");
  EXPECT_THAT(text, StartsWith("| KVTS | Version: Korvane "));
  EXPECT_THAT(text, HasSubstr("|client_ip_from_server=10.0.0.1|a=Ab\\x0a| KVTS: |date=1\n"));
  EXPECT_THAT(text, HasSubstr("|a=\\x1b[2Jß\\x9b\\x7f\n"));
}

// A log that is full takes the place of the one before.
TEST_F(StaticFilesTest, TagsOfOneClientLeaveThoseOfOthers) {
  TagLog log(root + "log", 10'000);
  log.Add("/kv_taginfo.gif?page=early", "10.0.0.1");
  // These entries come to over 100,000 bytes, ten times the limit. If one client could use up the
  // log, the early entry would be gone.
  for (int i = 0; i < 100; i++) log.Add("/kv_taginfo.gif?" + std::string(1'000, 'x'), "10.0.0.2");
  log.Add("/kv_taginfo.gif?page=late", "10.0.0.1");
  EXPECT_THAT(root.Read("log"), AllOf(HasSubstr("page=early"), HasSubstr("page=late")));
}
