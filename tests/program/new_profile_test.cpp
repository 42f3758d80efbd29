#include <signal.h>

#include <filesystem>
#include <map>
#include <regex>
#include <sstream>

#include "paths.h"
#include "program/program_test.h"
#include "support/server_process.h"
#include "support/shipped_data.h"

using testing::AllOf;
using testing::HasSubstr;

class NewProfileTest : public ProgramTest {};

// From a log of each kind to its entries, as a user goes: the format is detected.
TEST_F(NewProfileTest, EveryKindOfLogGivesItsEntries) {
  struct Case {
    const char* format;
    const char* entry;  // part of one that the log holds
    const char* another = "";
  };
  const Case cases[] = {
      {"apache_combined",
       "/products/?sort=price,(empty),198.51.100.7,(unknown country),(IP address),-,200,"
       "https://www.google.com/search?q=garden+chairs,Google,garden chairs,Safari/17.3,iPhone/17_3,"
       "(empty),(not a worm),1,1,198.51.100.7,14021\n"},
      {"apache_common",
       "10/Oct/2023 14:01:44,3,14,/dav/notes.txt,TXT,192.0.2.55,(unknown country),(IP address),john doe,201,"},
      {"apache_vhost",
       "shop.example.org:443,/admin/stock,(empty),198.51.100.61,(unknown country),(IP address),maria,200,"},
      {"apache_error",
       "15/Apr/2024 08:12:44,2,8,error,(13)Permission denied: AH00035: access to /private denied,203.0.113.9,(unknown "
       "country),core,"
       "https://www.example.org/",
       ",warn,PHP Warning:  Undefined variable $title in /srv/www/index.php on line 12,2001:db8::22,(unknown "
       "country),php,"},
      {"apache_further",
       "/a.html,HTML,203.0.113.7,(unknown country),(IP "
       "address),-,200,https://www.example.org/x,(empty),(empty),(spider),",
       "/b.html,HTML,203.0.113.8,(unknown country),(IP address),anna,200,-,(empty),(empty),(spider),"},
      {"aws_load_balancer",
       "/cart?add=7,(empty),203.0.113.24,(unknown country),(IP "
       "address),shop.example.org:443,10.0.0.66:9000,200,GET,Firefox/125.0,",
       "05/Mar/2024 09:12:01,3,9,/{default},(empty),192.0.2.144,"},  // of a classic one
      {"csv",
       "11/Mar/2024 08:15:00,2,8,203.0.113.24,(IP address),/index.html,HTML,(not a worm),200,"
       "\"first visit, new customer\",1,5316\n"},
      {"dated_lines", "05/Mar/2024 10:11:13,3,10,[1240] anna@shop ERROR:  relation \"orders\" does not exist",
       "select *,1\n"},
      {"fortigate",
       "14/May/2024 09:31:09,3,9,deny,10.1.100.57,(unknown country),25,198.51.100.66,SMTP,traffic,forward,warning,0,",
       ",ssl-login-fail,198.51.100.31,"},
      // The server did not answer: its time counts neither for the sum nor for the number that divides it.
      {"haproxy",
       "app,app2,/account/export,504,sH--,web,(empty),POST,198.51.100.90,(unknown country),(not a "
       "worm),1,0,198.51.100.90,214,5002,0,0"},
      {"iis_native", "/plans/2022.htm,HTM,198.51.100.8,(unknown country),(IP address),EXAMPLE\\hmiller,404,"},
      {"iptables", "forward,10.0.0.42,(unknown country),53,198.51.100.53,UDP,eth1,eth0,gate,1,10.0.0.42,71\n"},
      {"json_access",
       "/cart,(empty),198.51.100.8,(unknown country),(IP "
       "address),anna,shop.example.org,200,https://www.google.com/search?q=garden+chairs,",
       // From Docker, which puts a line of the combined format into an object
       "203.0.113.9,5316\n05/Mar/2024 10:11:15,3,10,/find?q=a&page=2,(empty),203.0.113.80,"},
      {"nginx_error",
       ",error,open() \"/srv/www/price list.pdf\" failed (2: No such file or directory),/price "
       "list.pdf?v=2,198.51.100.7,(unknown country),"
       "www.example.org,",
       ",notice,signal process started,(empty),(empty),"},
      // A message that was repeated, then the only sign of an attack on a server that takes nothing but keys.
      {"openssh", "Failed login,192.0.2.66,(unknown country),root,password,srv3,4,0,4,192.0.2.66\n",
       "Failed login,198.51.100.140,(unknown country),backup,(empty),srv3,1,0,1,"},
      {"page_tags",
       "/chairs/{default},198.51.100.7,(unknown country),(IP "
       "address),https://www.google.com/search?q=garden+chairs,Google,",
       "/cart,203.0.113.9,(unknown country),(IP address),(empty),"},  // whatever address the visitor invents
      {"postfix",
       "sent,(empty),ben@example.com,carl@example.net,mail.example.com[203.0.113.25],(unknown country),"
       "mx.example.net[198.51.100.25]:25,"
       "2.0.0,"
       "mail,1,1,ben@example.com,carl@example.net,18342,1700\n",
       // It has nothing of the refusal before it.
       ",rejected,Client host rejected: Access denied,(empty),(empty),unknown[192.0.2.201],(unknown "
       "country),(empty),5.7.1,mail,1,"},
      {"squid", "ben,192.168.4.36,mail.example.com:443,-,TCP_TUNNEL,200,CONNECT,HIER_DIRECT,198.51.100.25,1,0,0,"},
      {"syslog", "su,combo,pam_unix(su:session): session opened for user news by (uid=0),1\n"},
      {"syslog_rfc5424", ",backup,srv3,notice,Done [2 warnings] after 14 s,1\n"},
      {"table",
       "11/Mar/2024 08:15:00,2,8,203.0.113.24,/index.html,HTML,(not a worm),200,Firefox/123.0,Linux,(empty),"
       "first visit,1,5316\n"},
      {"vsftpd",
       "\"/home/anna/2024, spring/plan.pdf\",anna,203.0.113.50,(unknown "
       "country),UPLOAD,OK,PDF,1,1,203.0.113.50,88120\n"},
      // The second half of this log has other columns.
      {"w3c_extended", "06/Feb/2024 08:30:00,3,8,GET,/orders/list.aspx,ASPX,(not a worm),(empty),198.51.100.14,"},
      {"windows_firewall",
       "17/Jan/2024 12:03:44,4,12,DROP,198.51.100.77,(unknown country),445,192.168.1.20,TCP,1,198.51.100.77,52\n"},
      {"xferlog",
       "/pub/images/extras.iso,guest@example.com,198.51.100.17,(unknown country),download,incomplete,ISO,1,"},
  };
  for (const Case& c : cases) {
    std::string log = std::string(KORVANE_SOURCE "/samples/") + c.format + ".log";
    EXPECT_THAT(Output({"-a", "new_profile", "-name", c.format, "-log", log}),
                HasSubstr(std::string("for logs of the format ") + c.format));
    EXPECT_THAT(Run({"-p", c.format, "-a", "process_logs"}).output, AllOf(HasSubstr(c.entry), HasSubstr(c.another)));
  }
}

// The rows of a table with tabs between the columns, each as a map from the names in its first line.
static std::vector<std::map<std::string, std::string>> ReadRows(const std::string& table) {
  std::vector<std::map<std::string, std::string>> rows;
  std::vector<std::string> names;
  std::istringstream lines(table);
  for (std::string line; std::getline(lines, line);) {
    std::istringstream columns(line);
    if (!names.empty()) rows.emplace_back();
    size_t column = 0;
    for (std::string text; std::getline(columns, text, '\t'); column++) {
      if (rows.empty()) {
        names.push_back(text);
      } else {
        rows.back()[names.at(column)] = text;
      }
    }
  }
  return rows;
}

// The database keeps the upper levels of some texts: "Firefox/125." of "Firefox/125.0".
static bool IsStoredAs(std::string printed, const std::string& stored) {
  if (printed.starts_with('"')) printed = std::regex_replace(printed, std::regex("^\"|\"$|(\")\""), "$1");
  const bool isLevel = !stored.empty() && !isalnum(stored.back()) && printed.starts_with(stored);
  const bool isNoNumber = (printed == "(empty)" || printed == "-") && stored == "0";
  return printed == stored || isLevel || isNoNumber;
}

// Lines that repeat texts take a shorter road into the database, and other machines may parse them.
TEST_F(NewProfileTest, TheDatabaseHasWhatTheLinesSay) {
  const pid_t server = StartProcess([&] {
    const std::string address = GetOwnAddress();
    return execl(program.c_str(), program.c_str(), "-laid", logAnalysisInfo.c_str(), "-a", "start_parsing_server",
                 "-psh", address.c_str(), "-psp", "0", nullptr);
  });
  ASSERT_TRUE(WaitFor([&] { return Exists("IPC/ManualParsingServerPort.done"); }));
  const std::vector<std::string> withServer = {"-log.processing.distributed.method",
                                               "listed_servers",
                                               "-log.processing.distributed.servers.0.hostname",
                                               GetOwnAddress(),
                                               "-log.processing.distributed.servers.0.port",
                                               ReadFile("IPC/ManualParsingServerPort")};

  std::map<std::string, std::string> logs = {
      {"apache_custom", ReadTestFile(KORVANE_SOURCE "/samples/apache_combined.log")}};
  for (const auto& file : std::filesystem::directory_iterator(KORVANE_SOURCE "/samples"))
    logs[file.path().stem()] = ReadTestFile(file.path());
  for (const auto& [name, text] : logs) {
    WriteFile(name + ".log", text + text + text);
    std::vector<std::string> making = {"-a", "new_profile", "-name", name, "-log", logAnalysisInfo + name + ".log"};
    if (name == "apache_custom")
      making.insert(making.end(), {"-log_format_string", R"(%h %l %u %t "%r" %>s %b "%{Referer}i" "%{User-agent}i")"});
    Output(making);
    const auto printed =
        ReadRows(Run({"-p", name, "-a", "process_logs", "-log.processing.output.field_delimiter", "\t"}).output);
    for (const auto& options : {std::vector<std::string>(), withServer}) {
      std::vector<std::string> build = {"-p", name, "-a", "build_database"};
      build.insert(build.end(), options.begin(), options.end());
      EXPECT_EQ(Run(build).status, 0) << name;
      const auto stored = ReadRows(Output({"-p", name, "-a", "dump_main_table"}));
      ASSERT_EQ(stored.size(), printed.size()) << name;
      for (size_t row = 0; row < stored.size(); row++) {
        for (const auto& [field, value] : printed[row]) {
          // Only who has viewed a page is a visitor.
          const bool isNoVisitor = field == "visitors" && stored[row].at(field).empty();
          EXPECT_PRED2(IsStoredAs, isNoVisitor ? stored[row].at("page_views") : value,
                       isNoVisitor ? "0" : stored[row].at(field))
              << name << ", row " << row << ", " << field;
        }
      }
    }
  }
  kill(server, SIGTERM);
  WaitForProcess(server);
}

// Only the last line of each log is a page that somebody read.
TEST_F(NewProfileTest, WhatProgramsAskForIsNoPageView) {
  const std::string client = "10.0.0.1 - - [05/Mar/2024:04:05:06 +0000] ";
  const std::string answer = " HTTP/1.1\" 200 512 \"https://www.google.com/\" ";
  const std::string browser = "\"Mozilla/5.0 (X11; Linux x86_64; rv:121.0) Gecko/20100101 Firefox/121.0\"\n";
  const struct {
    const char* name;
    std::string log;
    const char* columns = "";
  } logs[] = {
      {"combined", client + "\"HEAD /a" + answer + browser + client + "\"GET /robots.txt" + answer + browser + client +
                       "\"GET /log_analysis_screen_info.gif?width=1280&height=1024&depth=24" + answer + browser +
                       client + "\"GET /a" + answer + "\"Link checker (https://checker.example.com)\"\n" + client +
                       "\"GET /a" + answer + browser},
      {"w3c",
       "#Fields: date time c-ip cs-method cs-uri-stem cs-uri-query\n2024-03-05 10:11:12 10.0.0.1 HEAD /a -\n"
       "2024-03-05 10:11:12 10.0.0.1 GET /log_analysis_screen_info.gif width=1280&height=1024&depth=24\n"
       "2024-03-05 10:11:12 10.0.0.1 GET /robots.txt -\n2024-03-05 10:11:12 10.0.0.1 GET /a -\n"},
      {"w3c_without_method", "#Fields: date time c-ip cs-uri\n2024-03-05 10:11:12 10.0.0.1 /a\n"},
      {"squid",
       "1709611506.123 0 10.0.0.1 TCP_DENIED/407 512 GET http://a/ - HIER_NONE/- text/html\n"
       "1709611506.123 3 10.0.0.1 TCP_REFRESH_UNMODIFIED/200 512 GET http://a/ anna HIER_DIRECT/192.0.2.1 text/html\n"},
      {"custom", "10.0.0.1 [05/Mar/2024:04:05:06 +0000] /robots.txt\n10.0.0.1 [05/Mar/2024:04:05:06 +0000] /a\n",
       "%h %t %U"},
  };
  for (const auto& [name, log, columns] : logs) {
    WriteFile(name, log);
    Output({"-a", "new_profile", "-name", name, "-log", logAnalysisInfo + name, "-log_format_string", columns});
    Output({"-p", name, "-a", "build_database"});
    EXPECT_THAT(Output({"-p", name, "-a", "print_values"}), HasSubstr("page_views: 1\n")) << name;
  }
  EXPECT_THAT(Output({"-p", "squid", "-a", "print_values"}), HasSubstr("cache_hits: 1\n"));
  // The printed entries know the search engine as the database does.
  EXPECT_THAT(Output({"-p", "combined", "-a", "process_logs"}), HasSubstr("https://www.google.com/{default},Google,"));
}

// The rule is one for all formats, whatever their fields are called.
TEST_F(NewProfileTest, APageViewIsAPageThatSomebodySaw) {
  const struct {
    const char* request;
    const char* response;
    const char* pageViews;
  } requests[] = {
      {"GET /a.html", "200", "1"},
      {"GET /again", "304", "1"},
      {"GET /list.pdf", "200", "1"},
      {"GET /talk.mp3", "200", "1"},
      {"GET /pub/all.zip", "226", "1"},  // by FTP
      {"GET /film.mp4", "206", "0"},
      {"GET /film.mp4", "304", "0"},
      {"GET /saved", "204", "0"},
      {"GET /moved", "301", "0"},
      {"GET /socket", "101", "0"},
      {"GET /manifest.json", "200", "0"},
      {"GET /site.webmanifest?v=2", "200", "0"},
      {"GET /_next/image?url=%2Fa.jpg&w=640", "200", "0"},
      {"GET /app.mjs", "200", "0"},
      {"GET /letters.otf", "200", "0"},
      {"GET /film/part7.ts", "200", "0"},
      {"POST /order", "200", "1"},
      // Nobody sees what programs ask and answer each other.
      {"OPTIONS *", "200", "0"},
      {"PROPFIND /docs/", "200", "0"},
      {"GET /given-up", "000", "0"},
      {"DataChannelClosed -", "226", "0"},
      {"GET /index.php/wp-json/wp/v2/posts/5", "200", "0"},
      {"GET /index.php?rest_route=%2Fwp%2Fv2%2Fposts%2F5", "200", "0"},
      {"GET /?p=5&_wp-find-template=true", "200", "0"},
      {"POST /wp-admin/admin-ajax.php", "200", "0"},
      {"GET /wp-admin/load-styles.php?c=1", "200", "0"},
      {"GET /wp-admin/post-new.php", "200", "1"},
      {"GET /wiki/load.php?lang=en&modules=site", "200", "0"},
      {"GET /doku/lib/exe/css.php?t=dokuwiki", "200", "0"},
      {"GET /docs?_rsc=1ab2c", "200", "0"},
      {"POST /socket.io/?EIO=4&transport=polling", "200", "0"},
  };
  std::map<std::string, std::string> logs = {
      {"w3c", "#Fields: date time c-ip cs-method cs-uri-stem cs-uri-query sc-status\n"}};
  for (const auto& [request, response, pageViews] : requests) {
    logs["common"] +=
        std::string("10.0.0.1 - - [05/Mar/2024:04:05:06 +0000] \"") + request + " HTTP/1.1\" " + response + " 512\n";
    const std::string_view asked = request, page = asked.substr(0, asked.find('?'));
    const std::string query(page == asked ? "-" : asked.substr(page.size() + 1));
    logs["w3c"] += "2024-03-05 04:05:06 10.0.0.1 " + std::string(page) + " " + query + " " + response + "\n";
    logs["haproxy"] += std::string(
                           "Mar  5 04:05:06 lb haproxy[7]: 10.0.0.1:5000 [05/Mar/2024:04:05:06.123] web "
                           "app/app1 0/0/1/2/3 ") +
                       response + " 512 - - ---- 1/1/0/0/0 0/0 \"" + request + " HTTP/1.1\"\n";
  }
  for (const auto& [name, log] : logs) {
    WriteFile(name, log);
    Output({"-a", "new_profile", "-name", name, "-log", logAnalysisInfo + name});
    Output({"-p", name, "-a", "build_database"});
    const auto rows = ReadRows(Output({"-p", name, "-a", "dump_main_table"}));
    ASSERT_EQ(rows.size(), std::size(requests)) << name;
    for (size_t i = 0; i < rows.size(); i++)
      EXPECT_EQ(rows[i].at("page_views"), requests[i].pageViews) << name << ": " << requests[i].request;
  }
}

// One WebSocket of an hour would be the average of a day.
TEST_F(NewProfileTest, ConnectionsThatStayOpenTakeNoTime) {
  const std::string balanced = "10.0.0.1:4 [05/Mar/2024:04:05:06.123] web app/s1 0/0/0/5/";
  const std::string iis = "10.0.0.1, -, 3/5/2024, 4:05:06, W3SVC1, A, 10.0.0.5, ";
  const std::pair<const char*, std::string> logs[] = {
      {"haproxy", balanced + "20 200 512 - - ---- 1/1/0/0/0 0/0 \"GET /a HTTP/1.1\"\n" + balanced +
                      "3600000 101 512 - - ---- 1/1/0/0/0 0/0 \"GET /socket HTTP/1.1\"\n" + balanced +
                      "3600000 200 512 - - ---- 1/1/0/0/0 0/0 \"CONNECT www.example.com:443 HTTP/1.1\"\n"},
      {"squid",
       "1709611506.123     20 10.0.0.1 TCP_MISS/200 512 GET http://a/ - HIER_DIRECT/192.0.2.1 text/html\n"
       "1709611506.123 3600000 10.0.0.1 TCP_MISS/101 512 GET http://a/socket - HIER_DIRECT/192.0.2.1 -\n"
       "1709611506.123 3600000 10.0.0.1 TCP_TUNNEL/200 512 CONNECT a:443 - HIER_DIRECT/192.0.2.1 -\n"},
      {"iis", iis + "20, 3, 4, 200, 0, GET, /a, -,\n" + iis + "3600000, 3, 4, 101, 0, GET, /socket, -,\n"},
      {"w3c",
       "#Fields: date time c-ip cs-method cs-uri-stem sc-status time-taken\n"
       "2024-03-05 04:05:06 10.0.0.1 GET /a 200 20\n2024-03-05 04:05:06 10.0.0.1 GET /socket 101 3600000\n"
       "2024-03-05 04:05:06 10.0.0.1 CONNECT a:443 200 3600000\n"},
  };
  for (const auto& [name, log] : logs) {
    WriteFile(name, log);
    Output({"-a", "new_profile", "-name", name, "-log", logAnalysisInfo + name});
    Output({"-p", name, "-a", "build_database"});
    EXPECT_THAT(Output({"-p", name, "-a", "print_values"}), HasSubstr("time_taken: 0s.020\n")) << name;
  }
}

// The reports of such a log are those of other web logs, whichever codes tell their values.
TEST_F(NewProfileTest, AFormatStringSaysWhatTheColumnsAre) {
  const struct {
    const char* name;
    const char* format;
    const char* string;
    const char* line;
    const char* entry;
  } cases[] = {
      {"apache", "", "%v %h %t %>s %b \"%r\" %D \"%{User-Agent}i\"",
       "shop.example.org 203.0.113.7 [05/Mar/2024:04:05:06 +0000] 200 512 \"GET /a.html HTTP/1.1\" 4711 \"Lynx/2.9\"",
       "server_hostname,hostname,country,domain_description,date_time,day_of_week,hour_of_day,server_response,page,"
       "file_type,"
       "worm,"
       "web_browser,operating_system,spider,hits,page_views,visitors,size,time_taken\n"
       "shop.example.org,203.0.113.7,(unknown country),(IP address),05/Mar/2024 04:05:06,3,4,200,/a.html,HTML,(not a "
       "worm),"
       "Lynx/2.9,(unknown operating system),(empty),1,1,203.0.113.7,512,4711\n"},
      // As it stands in the configuration, for a server behind a proxy
      {"behind", "apache_custom", "LogFormat \"%{X-Forwarded-For}i %a %t \\\"%U\\\" %O\" mine",
       "203.0.113.7 10.0.0.1 [05/Mar/2024:04:05:06 +0000] \"/a.html\" 512",
       "hostname,country,source_ip,date_time,day_of_week,hour_of_day,page,file_type,worm,domain_description,hits,page_"
       "views,"
       "visitors,size\n203.0.113.7,(unknown country),10.0.0.1,05/Mar/2024 04:05:06,3,4,/a.html,HTML,(not a worm),(IP "
       "address),1,1,"
       "203.0.113.7,512\n"},
      // With the address of the proxy beside that of the visitor, and with another proxy behind him
      {"listed", "", "%{X-Forwarded-For}i %h %l %u %t \\\"%!414r\\\" %>s %b %k %L",
       "203.0.113.7, 10.0.0.2 172.31.5.9 - - [05/Mar/2024:04:05:06 +0000] \"GET /a HTTP/1.1\" 200 512 0 x",
       "1,1,203.0.113.7,512\n"},
      {"seconds", "", "%{X-Forwarded-For}i %{%Y-%m-%dT%H:%M:%S}t.%{usec_frac}t \"%U\" %R",
       "203.0.113.7, 10.0.0.2 2024-03-05T04:05:06.123456 \"/a\" -", "1,1,203.0.113.7"},
      {"short", "", "%h %t %b", "203.0.113.7 [05/Mar/2024:04:05:06 +0000] 512", ",1,1,203.0.113.7,512\n"},
      {"proxy", "tarnfield_custom", "%g %h %i %b", "1709611506.123 10.0.0.1 http://www.example.com/a.html 512", "page"},
  };
  for (const auto& c : cases) {
    WriteFile("custom.log", std::string(c.line) + "\n");
    Output({"-a", "new_profile", "-name", c.name, "-log", logAnalysisInfo + "custom.log", "-format", c.format,
            "-log_format_string", c.string});
    EXPECT_THAT(Output({"-p", c.name, "-a", "process_logs"}), HasSubstr(c.entry));
  }
}

// Who has written a format of his own learns why another one was taken, and who wants to know of logins, how to.
TEST_F(NewProfileTest, SaysWhichFormatsTheLogHasBesides) {
  const std::string start = "Oct 26 22:04:17 srv ";
  WriteFile("all.log", start + "cron[7]: x\n" + start + "sudo: y\n" + start + "su: z\n" + start + "sshd[8]: v\n");
  EXPECT_THAT(Output({"-a", "new_profile", "-name", "all", "-log", logAnalysisInfo + "all.log"}),
              AllOf(HasSubstr("logs of the format syslog."), HasSubstr("-format openssh")));

  WriteFile("own.log", "2026-12-31 10:00:01 5\n");
  WriteFile("log_formats/mine.cfg",
            "mine = { log = { format = { autodetect_regular_expression = \"^2026\" } fields = {\n"
            "date_time = { type = \"date_time\" index = \"1\" } x = { type = \"float\" index = \"3\" } } } }\n");
  const RunResult run = Run({"-a", "new_profile", "-name", "own", "-log", logAnalysisInfo + "own.log"});
  EXPECT_THAT(run.output, HasSubstr("logs of the format dated_lines."));
  EXPECT_THAT(run.errors, AllOf(HasSubstr("mine.cfg"), HasSubstr("'float' is not a type of log field")));
}

// Whatever its number is called.
TEST_F(NewProfileTest, AFormatOfOnesOwnHasSessions) {
  WriteFile("log_formats/reader.cfg", R"_(reader = {
  log = {
    format = { parsing_regular_expression = "^([^ ]+ [^ ]+) ([^ ]+) (.*)" autodetect_regular_expression = "^2026.* /" }
    fields = { date_time = { type = "date_time" } device = { type = "host" } chapter = { type = "page" } }
    filters = { count = { value = "openings = 1;" } }
  }
  database = {
    fields = { date_time = { } device = { } chapter = { } }
    numerical_fields = {
      openings = { requires_log_field = "false" entries_field = "true" sessions_event_field = "true" }
    }
  }
})_");
  WriteFile("reader.log", "2026-12-31 10:00:00 10.0.0.1 /a\n2026-12-31 10:00:10 10.0.0.1 /b\n");
  Output({"-a", "new_profile", "-name", "reader", "-log", logAnalysisInfo + "reader.log"});
  Output({"-p", "reader", "-a", "build_database"});
  EXPECT_THAT(Output({"-p", "reader", "-a", "export_csv_table", "-rn", "entry_pages"}), HasSubstr("\n/a,1,1\n"));
}

// What nginx calls its log_format stands in other words.
TEST_F(NewProfileTest, TheLogFormatOfNginxIsExplained) {
  WriteFile("custom.log", "203.0.113.7 512\n");
  const RunResult run = Run({"-a", "new_profile", "-name", "nginx", "-log", logAnalysisInfo + "custom.log",
                             "-log_format_string", "log_format main '$remote_addr $body_bytes_sent';"});
  EXPECT_EQ(run.status, 255);
  EXPECT_THAT(run.errors, HasSubstr("%h for $remote_addr"));
}

// The W3C format has seconds for the time that a request took, and IIS writes milliseconds.
TEST_F(NewProfileTest, TheTimeOfRequestsHasOneUnit) {
  for (const auto& [name, time] : {std::pair("cloud", "0.25"), std::pair("iis", "250")}) {
    WriteFile(
        "w3c.log",
        std::string("#Fields: date time c-ip cs-uri-stem time-taken\n2024-03-05 10:11:12 10.0.0.1 /a ") + time + "\n");
    Output({"-a", "new_profile", "-name", name, "-log", logAnalysisInfo + "w3c.log"});
    EXPECT_THAT(Output({"-p", name, "-a", "process_logs"}), HasSubstr(",10.0.0.1,250\n"));
  }
}

// Columns may be called as the database calls its own, and as people ask in surveys.
TEST_F(NewProfileTest, ColumnsOfTablesMayHaveAnyName) {
  const std::string question = std::string(300, 'q') + "?";
  WriteFile("odd.csv", "date,loadorder,bottomleveldate," + question + "," + question +
                           "!\n2024-03-05,first,second,third,fourth\n");
  Output({"-a", "new_profile", "-name", "odd", "-log", logAnalysisInfo + "odd.csv", "-format", "csv"});
  Output({"-p", "odd", "-a", "build_database"});
  EXPECT_THAT(Output({"-p", "odd", "-a", "process_logs"}), HasSubstr(",first,second,third,fourth,"));
  const std::string table = Output({"-p", "odd", "-a", "export_csv_table", "-rn", "log_entries"});
  for (const char* text : {"first", "second", "third", "fourth"}) EXPECT_THAT(table, HasSubstr(text));
}

// A server that was just set up has written nothing yet.
TEST_F(NewProfileTest, TheLogMayBeEmptyUntilItsFirstEntryComes) {
  const std::string log = logAnalysisInfo + "new.log";
  WriteFile("new.log", "");
  Output({"-a", "new_profile", "-name", "new", "-log", log, "-format", "apache_common"});
  Output({"-p", "new", "-a", "update_database"});
  Output({"-p", "new", "-a", "build_database"});
  Output({"-p", "new", "-a", "update_database"});
  WriteFile("new.log", "10.0.0.1 - - [05/Mar/2024:04:05:06 +0000] \"GET /a.html HTTP/1.1\" 200 512\n");
  Output({"-p", "new", "-a", "update_database"});
  EXPECT_THAT(Output({"-p", "new", "-a", "print_items", "-fn", "page"}), HasSubstr("/a.html"));
  for (const char* action : {"print_items", "print_subitems"})
    EXPECT_THAT(Run({"-p", "new", "-a", action, "-fn", "hits"}).errors, HasSubstr("no items of a field 'hits'"));
  std::filesystem::remove(log);
  EXPECT_EQ(Run({"-p", "new", "-a", "build_database"}).status, 255);
}

// Whatever wrote them; a log may mix both.
TEST_F(NewProfileTest, TextsThatAreNoUTF8AreReadAsWindowsWritesThem) {
  WriteFile("mixed.log", "2024-03-05 10:11:12 M\xFCnchen \x80\n2024-03-05 10:11:13 K\xC3\xB6ln\n");
  Output({"-a", "new_profile", "-name", "mixed", "-log", logAnalysisInfo + "mixed.log"});
  Output({"-p", "mixed", "-a", "build_database"});
  EXPECT_THAT(Output({"-p", "mixed", "-a", "print_items", "-fn", "message"}),
              AllOf(HasSubstr("München €"), HasSubstr("Köln")));
}

TEST_F(NewProfileTest, NamesOfLogFilesAreData) {
  std::string name = "{=write_file('planted','x')=} $lang_messages.BANNER_MESSAGE.txt";
  WriteFile("logs/" + name, "nothing that a format knows: {=write_file('planted','x')=}\n");
  RunResult run = Run({"-a", "new_profile", "-name", "odd", "-log", logAnalysisInfo + "logs/*.txt"});
  EXPECT_EQ(run.status, 255);
  EXPECT_THAT(run.errors, HasSubstr("No log format recognises '" + logAnalysisInfo + "logs/" + name + "'"));
  EXPECT_FALSE(Exists("planted") || Exists("profiles/odd.cfg"));
}

// What differs from mail to mail is left out, so that equal reasons are one row.
TEST_F(NewProfileTest, MailSaysWhyItWasNotDelivered) {
  std::string log;
  std::vector<std::string> expected;
  for (auto [answer, reason] : {
           std::pair{"deferred (connect to mx.example.net[192.0.2.1]:25: Connection refused)", "Connection refused"},
           std::pair{"bounced (host mx.example.net[192.0.2.1] said: 550-5.1.1 <a@example.net>: No such user (in reply "
                     "to RCPT TO command))",
                     "No such user"},
           std::pair{"deferred (lost connection with mx.example.net[192.0.2.1] while sending RCPT TO)",
                     "lost connection while sending RCPT TO"},
           std::pair{"bounced (unknown user: \"anna\")", "unknown user"},
           std::pair{"sent (250 2.0.0 Ok)", "(empty)"},
           std::pair{"deliverable (250 2.1.5 Ok)", ""},
       }) {
    log +=
        "Feb  9 11:08:11 mail postfix/smtp[3116]: 4TWk6D2BZGz9sTM: to=<a@example.net>, relay=mx, delay=3, "
        "delays=0/0/3/0, dsn=4.4.1, status=" +
        std::string(answer) + "\n";
    if (*reason) expected.push_back(reason);
  }
  for (auto [answer, reason] : {
           std::pair{"554 5.7.1 Service unavailable; Client host [192.0.2.2] blocked using bl.example; see bl.example",
                     "blocked using bl.example"},
           std::pair{"450 4.7.1 <pc7>: Helo command rejected: Host not found", "Helo command rejected: Host not found"},
       }) {
    log += "Feb  9 11:08:12 mail postfix/smtpd[3120]: NOQUEUE: reject: RCPT from unknown[192.0.2.2]: " +
           std::string(answer) + "; from=<b@example.info> to=<a@example.org> proto=ESMTP helo=<pc7>\n";
    expected.push_back(reason);
  }
  WriteFile("mail.log", log);
  Output({"-a", "new_profile", "-name", "mail", "-log", logAnalysisInfo + "mail.log"});
  const std::string entries = Output({"-p", "mail", "-a", "process_logs"});
  for (const std::string& reason : expected) EXPECT_THAT(entries, HasSubstr("," + reason + ","));
  EXPECT_EQ(std::ranges::count(entries, '\n'), expected.size() + 1) << "a line for each, below their names";
}

TEST_F(NewProfileTest, MailKnowsAddressesWithCommas) {
  WriteFile(
      "mail.log",
      "Jun 14 15:16:05 srv postfix/qmgr[15]: 4XYZ12abc: from=<a+1,2@example.com>, size=4711, nrcpt=1 (queue active)\n"
      "Jun 14 15:16:06 srv postfix/smtp[16]: 4XYZ12abc: to=<b,3@example.net>, relay=mx, delay=1.7, delays=0/0/1/0, "
      "dsn=2.0.0, status=sent (250 ok)\n"
      "Jun 14 15:16:07 srv sendmail[13]: x5EFG1ab: from=root, size=1200, class=0, nrcpts=2, relay=root@localhost\n"
      "Jun 14 15:16:08 srv sendmail[14]: x5EFG1ab: to=anna@example.org,ben@example.org, delay=00:00:01, "
      "relay=mx, dsn=2.0.0, stat=Sent (ok)\n"
      "Jun 14 15:16:09 srv sendmail[15]: ruleset=check_relay, arg1=[203.0.113.9], arg2=203.0.113.9, "
      "relay=[203.0.113.9], reject=421 4.3.2 Connection rate limit exceeded.\n");
  Output({"-a", "new_profile", "-name", "mail", "-log", logAnalysisInfo + "mail.log"});
  EXPECT_THAT(Output({"-p", "mail", "-a", "process_logs"}),
              AllOf(HasSubstr("\"a+1,2@example.com\",\"b,3@example.net\","), HasSubstr(",root,anna@example.org,"),
                    HasSubstr("rejected,Connection rate limit exceeded.,(empty),(empty),[203.0.113.9],")));
}

// Several lines of a log may tell of the same mail, or of the same bytes.
TEST_F(NewProfileTest, WhatWasSentCountsOnce) {
  const struct {
    const char* log;
    const char* report;
    const char* total;
  } cases[] = {
      // A connection that lasts, a short one, and a tunnel
      {R"(date=2024-05-14 time=10:02:00 logid=20 vd="root" type=traffic srcip=10.0.0.9 sentbyte=100 sentdelta=100
date=2024-05-14 time=10:04:00 logid=20 vd="root" type=traffic srcip=10.0.0.9 sentbyte=180 sentdelta=80
date=2024-05-14 time=10:05:00 logid=13 vd="root" type=traffic srcip=10.0.0.9 sentbyte=7
date=2024-05-14 time=10:10:00 logid=0101037141 type=event remip=10.0.0.9 sentbyte=9000
)",
       "source_ip", "10.0.0.9,4,1,187,"},
      // When the filter says that it has given the mail back, that has gone to the address behind an alias already. The
      // server there puts it off, and then claims to have given it back, too.
      {R"(Feb  9 11:02:13 mx postfix/smtpd[1]: A1: client=mail.example.com[203.0.113.25]
Feb  9 11:02:14 mx postfix/smtpd[3]: B1: client=localhost[127.0.0.1], orig_queue_id=A1, orig_client=mail[203.0.113.25]
Feb  9 11:02:14 mx postfix/qmgr[2]: C1: from=<ben@example.com>, size=700, nrcpt=1 (queue active)
Feb  9 11:02:14 mx postfix/local[5]: B1: to=<root@a>, relay=local, delay=0, dsn=2.0.0, status=sent (forwarded as C1)
Feb  9 11:02:14 mx postfix/qmgr[2]: B1: removed
Feb  9 11:02:14 mx postfix/smtp[4]: A1: to=<root@a>, relay=x[127.0.0.1]:24, delay=1, dsn=2.0.0, status=sent (queued as B1)
Feb  9 11:02:14 mx postfix/smtp[4]: A1: to=<team@a>, relay=x[127.0.0.1]:24, delay=1, dsn=2.0.0, status=sent (queued as B1)
Feb  9 11:02:15 mx postfix/smtp[6]: C1: to=<b@b>, relay=mx2[192.0.2.3]:25, delay=1, dsn=4.2.0, status=deferred (x)
Feb  9 11:12:15 mx postfix/smtp[6]: C1: to=<b@b>, relay=mx2[192.0.2.3]:25, delay=601, dsn=2.0.0, status=sent (queued as B1)
)",
       "client", "mail[203.0.113.25],2,2,1,1,700,601\n"},
      {R"(Feb  9 11:13:00 mx sm-mta[7]: x5EFG1ab: from=<cara@a>, size=50, class=0, nrcpts=4, relay=localhost [127.0.0.1]
Feb  9 11:13:00 mx sm-mta[7]: x5EFG1ab: to=<d@b>, delay=00:00:00, mailer=esmtp, dsn=4.4.3, stat=queued
Feb  9 11:13:01 mx sm-mta[8]: x5EFG1ab: to=<d@b>,<e@b>,<f@b>, ctladdr=<cara@a> (1/1), delay=00:00:00, dsn=2.0.0, stat=Sent
Feb  9 11:13:01 mx sm-mta[8]: x5EFG1ab: to=<g@b>, delay=00:00:00, dsn=5.1.1, reply=550 5.1.1 <g@b>: No, stat=User unknown
)",
       "recipient", "@b,4,4,1,4,150,0\n"},
      {R"(Sun Jan 03 10:28:20 2027 0 10.0.0.9 3000000 /up.bin b _ i r anna ftp 0 * c
Sun Jan 03 10:28:20 2027 0 10.0.0.9 3000000 /up.bin b _ d r anna ftp 0 * c
)",
       "authenticated_user", "anna,2,1,3000000,0\n"},
  };
  for (const auto& c : cases) {
    WriteFile("some.log", c.log);
    Output({"-a", "new_profile", "-name", c.report, "-log", logAnalysisInfo + "some.log"});
    EXPECT_EQ(Run({"-p", c.report, "-a", "build_database"}).status, 0);
    EXPECT_THAT(Output({"-p", c.report, "-a", "export_csv_table", "-rn", c.report}), HasSubstr(c.total));
  }
}

// Instead of writing a message again, syslog says how often it came, also in the next part of a log.
TEST_F(NewProfileTest, RepeatedMessagesCount) {
  const struct {
    const char* name;
    std::vector<std::string> updates;
    const char* report;
    const char* total;
  } cases[] = {
      {"openssh",
       {"Dec 10 07:13:43 srv sshd[7]: Failed password for root from 10.0.0.9 port 42 ssh2\n",
        "Dec 10 07:13:56 srv last message repeated 2 times\n",
        "Dec 10 07:13:57 srv last message repeated 3 times\nDec 10 07:13:58 srv CRON[8]: started\n",
        "Dec 10 07:13:59 srv last message repeated 9 times\n"},
       "authenticated_user",
       "6"},
      {"iptables",
       {"Dec 10 07:13:43 srv kernel: [1.2] [UFW BLOCK] IN=eth0 OUT= SRC=10.0.0.9 DST=10.0.0.1 LEN=40 TTL=1 PROTO=2\n",
        "Dec 10 07:13:44 srv kernel: message repeated 28 times: [ [UFW BLOCK] IN=eth0 OUT= SRC=10.0.0.9 DST=10.0.0.1 "
        "LEN=40 TTL=1 PROTO=2]\n"},
       "rule",
       "[UFW BLOCK],29,1,1160\n"},
      {"syslog",
       {"Dec 10 07:13:43 srv backup[7]: Disk full [sda]\n",
        "Dec 10 07:13:44 srv backup[7]: message repeated 2 times: [ Disk full [sda]]\n"},
       "message",
       "Disk full [sda],3\n"},
      {"syslog_rfc5424",
       {"<13>1 2026-12-10T07:13:43Z srv backup 7 - -  Disk full [sda]\n",
        "<13>1 2026-12-10T07:13:44Z srv backup 7 - -  message repeated 2 times: [ Disk full [sda]]\n"},
       "message",
       "\nDisk full [sda],3\n"},
  };
  for (const auto& c : cases) {
    std::string log;
    for (const std::string& lines : c.updates) {
      WriteFile("some.log", log += lines);
      if (log == lines) Output({"-a", "new_profile", "-name", c.name, "-log", logAnalysisInfo + "some.log"});
      EXPECT_EQ(Run({"-p", c.name, "-a", log == lines ? "build_database" : "update_database"}).status, 0);
    }
    EXPECT_THAT(Output({"-p", c.name, "-a", "export_csv_table", "-rn", c.report}), HasSubstr(c.total));
  }
}

// Who names one file may not know that it is only a part.
TEST_F(NewProfileTest, NamesTheOtherPartsOfALog) {
  const std::string log = ReadTestFile(KORVANE_SOURCE "/samples/apache_combined.log");
  for (const char* file : {"site.log.1", "site.log", "2024-01/site.log"}) WriteFile(file, log);
  for (const auto& [path, advice] : {std::pair("site.log", "/site.log*'\n"),
                                     {"2024-01/site.log", "/????-??/site.log*'\n"},
                                     {"2024-01", "build_database\n"},
                                     {"site.log*", "build_database\n"}}) {
    EXPECT_THAT(Output({"-a", "new_profile", "-name", "site", "-log", logAnalysisInfo + path}),
                testing::EndsWith(advice));
    std::filesystem::remove(logAnalysisInfo + "profiles/site.cfg");
  }
}

TEST_F(NewProfileTest, ABrokenFormatIsPassedOver) {
  WriteFile("log_formats/apache_error.cfg", "apache_error = {\n  log = { x \"y } }\n");
  const RunResult result = Run({"-a", "new_profile", "-name", "x", "-log", KORVANE_SOURCE "/samples/squid.log"});
  EXPECT_EQ(result.status, 0);
  EXPECT_THAT(result.errors, HasSubstr("log_formats/apache_error.cfg"));
}

TEST_F(NewProfileTest, LeavesTheDatabaseOfAnotherOneAlone) {
  WriteFile("logs/access.log", "192.0.2.1 - - [05/Mar/2024:04:05:06 +0000] \"GET / HTTP/1.1\" 200 9 \"-\" \"x\"\n");
  const std::vector<std::string> makeProfile = {"-a",   "new_profile", "-name",
                                                "site", "-log",        logAnalysisInfo + "logs/access.log"};
  Output(makeProfile);
  Output({"-p", "site", "-a", "build_database"});
  // Somebody deletes its file, and makes a profile for another site.
  std::filesystem::remove(logAnalysisInfo + "profiles/site.cfg");
  EXPECT_THAT(Run(makeProfile).errors, HasSubstr("It is now in '" + logAnalysisInfo + "Databases/site_old_1'."));
  EXPECT_TRUE(std::filesystem::exists(logAnalysisInfo + "Databases/site_old_1/main/info.cfg"));
  EXPECT_THAT(Run({"-p", "site", "-a", "print_values"}).errors, HasSubstr("no complete database yet"));

  // With the profile goes its database, wherever that is.
  const std::string folder = logAnalysisInfo + "elsewhere";
  WriteFile("profiles/site.cfga", "site = { database.options.server.database_directory = \"" + folder + "\" }");
  Output({"-p", "site", "-a", "build_database"});
  EXPECT_TRUE(std::filesystem::exists(folder + "/main/info.cfg"));
  Evaluate("delete_node('profiles.site')");
  EXPECT_FALSE(std::filesystem::exists(folder));
}
