// The web server, with real connections.

#include <signal.h>
#include <unistd.h>

#include "program/program_test.h"
#include "program/running_server.h"

using testing::HasSubstr;
using testing::Not;

namespace {

class WebServerTest : public ProgramTest {
 protected:
  // Does what a new user does, and signs in.
  void SetUpInstallation(Browser& browser) {
    const HttpResponse response = browser.Post(
        "/", "code=" + ReadFile("SetupCode") + "&username=admin&password1=secret&password2=secret", false);
    ASSERT_EQ(response.status, 303) << response.body;
    ASSERT_EQ(browser.Get("/").status, 200);
  }
};

TEST_F(WebServerTest, OnlyWhoKnowsTheCodeBecomesAdministrator) {
  RunningServer server(logAnalysisInfo);
  const std::string code = ReadFile("SetupCode");
  EXPECT_THAT(server.Output(), HasSubstr(code));
  Browser stranger(server.port);
  for (const char* target : {"/", "/?dp=users", "/?dp=report&p=site", "/?dp=setup"}) {
    EXPECT_THAT(stranger.Get(target).body, HasSubstr("name=\"code\"")) << target;
  }
  const std::string rest = "&username=me&password1=x&password2=x";
  EXPECT_THAT(stranger.Post("/", "code=AAAA-AAAA-AAAA" + rest, false).body, HasSubstr("not the code"));
  EXPECT_FALSE(Exists("users.cfg"));

  Browser owner(server.port);
  SetUpInstallation(owner);
  EXPECT_THAT(owner.Get("/?dp=users").body, HasSubstr("<b>admin</b>"));
  EXPECT_THAT(stranger.Post("/?dp=setup", "code=" + code + rest, false).body, HasSubstr("cgionly_authusername"));
  EXPECT_THAT(ReadFile("users.cfg"), Not(HasSubstr("secret")));
}

// A viewer of the profile "shop", and one of none.
class RolesTest : public WebServerTest {
 protected:
  RolesTest() {
    AddProfile("shop");
    AddProfile("mail");
    SetUpInstallation(administrator);
    AddUser("office", "role_2&profile=mail&profile=shop");
    AddUser("guest", "role_2");
  }
  void AddUser(const std::string& name, const std::string& role) {
    administrator.Post("/?dp=users&user=", "username=" + name + "&password1=pw&password2=pw&role=" + role);
  }
  // How many users there are: what a forbidden request must not change.
  size_t CountUsers() {
    const std::string users = ReadFile("users.cfg");
    size_t count = 0;
    for (size_t at = 0; (at = users.find("username = ", at)) != users.npos; at++) count++;
    return count;
  }

  RunningServer server{logAnalysisInfo};
  Browser administrator{server.port};
};

TEST_F(RolesTest, ShowWhatTheyMaySee) {
  ASSERT_EQ(CountUsers(), 3u);
  Browser office(server.port), guest(server.port), stranger(server.port);
  office.SignIn("office", "pw");
  guest.SignIn("guest", "pw");
  struct Case {
    const char* target;
    int administrator, office, guest, stranger;
  };
  const Case cases[] = {
      {"/", 200, 200, 200, 200},
      {"/?dp=index&p=shop", 200, 200, 404, 403},
      {"/?dp=index&p=none", 404, 404, 404, 403},
      {"/?dp=index&p=../users", 404, 404, 404, 403},
      {"/?dp=users", 200, 403, 403, 403},
      {"/?dp=password", 200, 200, 200, 403},
      {"/?dp=none", 404, 403, 403, 403},
      {"/?dp=users.admin.password_hash", 404, 403, 403, 403},
      {"/?a=build_database&p=shop", 200, 200, 404, 403},
      {"/?preferences.security.trusted_hosts=127.&dp=users", 200, 403, 403, 403},
      {"/?-preferences.security.trusted_hosts+127.+-dp+users", 200, 403, 403, 403},
  };
  for (const Case& c : cases) {
    EXPECT_EQ(administrator.Get(c.target).status, c.administrator) << c.target;
    EXPECT_EQ(office.Get(c.target).status, c.office) << c.target;
    EXPECT_EQ(guest.Get(c.target).status, c.guest) << c.target;
    EXPECT_EQ(stranger.Get(c.target).status, c.stranger) << c.target;
  }
}

TEST_F(RolesTest, FormsOfOthersChangeNothing) {
  const std::string newUser = "username=evil&password1=x&password2=x&role=role_1";
  EXPECT_EQ(administrator.Post("/?dp=users&user=", newUser, false).status, 403) << "sent by another site";
  Browser office(server.port), stranger(server.port);
  office.SignIn("office", "pw");
  EXPECT_EQ(office.Post("/?dp=users&user=", newUser).status, 403);
  stranger.key = administrator.key;
  EXPECT_EQ(stranger.Post("/?dp=users&user=", newUser).status, 403);
  EXPECT_EQ(administrator.Get("/?dp=users&user=&" + newUser).status, 200);
  EXPECT_EQ(administrator.Post("/?dp=users", "remove=admin").status, 200) << "he is the only one";
  EXPECT_EQ(CountUsers(), 3u);
  EXPECT_EQ(administrator.Post("/?dp=users", "remove=guest").status, 303);
  EXPECT_EQ(CountUsers(), 2u);
}

TEST_F(RolesTest, SessionsEndWithThePassword) {
  Browser office(server.port), elsewhere(server.port);
  office.SignIn("office", "pw");
  elsewhere.SignIn("office", "pw");
  EXPECT_THAT(office.Post("/?dp=password", "password=wrong&password1=new&password2=new").body, HasSubstr("wrong"));
  EXPECT_EQ(office.Post("/?dp=password", "password=pw&password1=new&password2=new").status, 303);
  EXPECT_EQ(office.Get("/?dp=password").status, 200);
  EXPECT_EQ(elsewhere.Get("/?dp=password").status, 403);

  // The id of a session is the name of a file.
  const std::string name = office.cookies.begin()->first;
  const std::string id = office.cookies[name];
  for (const std::string& other : {"../auth_sessions/" + id, id.substr(1), std::string(32, 'a'), std::string("*")}) {
    elsewhere.cookies[name] = other;
    EXPECT_EQ(elsewhere.Get("/?dp=password").status, 403) << other;
  }
  EXPECT_EQ(office.Post("/?dp=sign_out", "").status, 303);
  office.cookies[name] = id;
  EXPECT_EQ(office.Get("/?dp=password").status, 403);
}

// Whoever was signed out while he filled in a form signs in and loses nothing.
TEST_F(RolesTest, AFormSurvivesTheSignIn) {
  const std::string key = administrator.key;
  administrator.cookies.clear();
  const std::string form = "username=late&role=role_2&profile=shop&profile=mail&x=%22%26";
  EXPECT_THAT(administrator.Post("/?dp=users&user=guest", form).body,
              AllOf(HasSubstr("name=\"profile\" value=\"shop\""), HasSubstr("name=\"profile\" value=\"mail\""),
                    HasSubstr("name=\"x\" value=\"&quot;&amp;\"")));
  const std::string signIn = "&cgionly_authusername=admin&cgionly_authpassword=secret";
  EXPECT_EQ(administrator.Post("/?dp=users&user=guest", form + signIn).status, 303);
  EXPECT_THAT(ReadFile("users.cfg"), HasSubstr("\"late\""));

  // Passwords are not repeated in a page.
  administrator.cookies.clear();
  const std::string shown = administrator.Post("/?dp=users&user=late", "username=x&password1=pw2&password2=pw2").body;
  EXPECT_THAT(shown, AllOf(Not(HasSubstr("pw2")), HasSubstr("cgionly_incomplete")));
  EXPECT_THAT(administrator.Post("/?dp=users&user=late", "cgionly_incomplete=true" + signIn, false).body,
              HasSubstr("Nothing was saved"));
}

TEST_F(RolesTest, GuessingIsSlowedDown) {
  Browser guesser(server.port);
  const std::string guess = "cgionly_authusername=admin&cgionly_authpassword=";
  for (int i = 0; i < 5; i++) EXPECT_THAT(guesser.Post("/", guess + "x", false).body, HasSubstr("is wrong"));
  EXPECT_THAT(guesser.Post("/", guess + "secret", false).body, HasSubstr("Try again in"));
  // A proxy on this machine says who its clients are.
  guesser.headers = "X-Forwarded-For: 10.0.0.1, 10.0.0.2\r\n";
  EXPECT_EQ(guesser.Post("/", guess + "secret", false).status, 303);
}

TEST_F(WebServerTest, TrustsHostsOnlyWithoutAProxy) {
  WriteFile("preferences.cfga", "preferences = { security = { trusted_hosts = \"10. 127.0.0.1\" } }");
  WriteFile("system.cfg", "system = { setup_done = true }");
  RunningServer server(logAnalysisInfo);
  Browser browser(server.port);
  EXPECT_EQ(browser.Get("/?dp=users").status, 200);
  browser.headers = "X-Forwarded-For: 127.0.0.1\r\n";
  EXPECT_EQ(browser.Get("/?dp=users").status, 403);
}

}  // namespace
