// The web server, with real connections.

#include <fcntl.h>
#include <signal.h>
#include <sys/file.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>
#include <future>
#include <memory>
#include <set>

#include "program/program_test.h"
#include "program/running_server.h"

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;
using namespace std::string_literals;

namespace {

// Drives a running server over real connections and judges it by status codes, headers, page texts
// and the files it leaves in the installation's folder. A test prepares that folder, starts a
// RunningServer on it, and sends requests through Browser, which carries cookies and form keys
// along, or through HttpConnection where the exact bytes matter. SetUpInstallation needs a server
// that already runs, since it reads SetupCode first. The fixtures for roles, builds and
// connections derive from this one. Files that decide how a server starts are written before it is
// constructed, and the others may change while it runs.
class WebServerTest : public ProgramTest {
 protected:
  // Does what a new user does, and signs in.
  void SetUpInstallation(Browser& browser) {
    // The redirect, 303, shows that the code was accepted, and the page that follows shows that
    // the browser is signed in. A failed assertion ends only this helper; the calling test goes
    // on.
    const HttpResponse response = browser.SetUp(ReadFile("SetupCode"));
    ASSERT_EQ(response.status, 303) << response.body;
    ASSERT_EQ(browser.Get("/").status, 200);
  }
};

TEST_F(WebServerTest, OnlyWhoKnowsTheCodeBecomesAdministrator) {
  RunningServer server(logAnalysisInfo);
  const std::string code = ReadFile("SetupCode");
  EXPECT_THAT(server.Output(), HasSubstr(code));
  Browser stranger(server.port);
  // Until somebody has given the code, each of these addresses shows the field for it, the pages
  // for users and reports included.
  for (const char* target : {"/", "/?dp=users", "/?dp=report&p=site", "/?dp=setup"}) {
    EXPECT_THAT(stranger.Get(target).body, HasSubstr("name=\"code\"")) << target;
  }
  // These fields complete the form, so that the wrong code is what the answer complains of. No
  // users.cfg may come into being from such a request.
  const std::string rest = "&username=me&password1=x&password2=x";
  EXPECT_THAT(stranger.Post("/", "code=AAAA-AAAA-AAAA" + rest, false).body, HasSubstr("not the code"));
  EXPECT_FALSE(Exists("users.cfg"));

  Browser owner(server.port);
  SetUpInstallation(owner);
  EXPECT_THAT(owner.Get("/?dp=users").body, HasSubstr("<b>admin</b>"));
  // Once there is an administrator, even the right code leads only to the form for signing in,
  // recognized by its field for the name.
  EXPECT_THAT(stranger.Post("/?dp=setup", "code=" + code + rest, false).body, HasSubstr("cgionly_authusername"));
  EXPECT_THAT(owner.Get("/").Header("Content-Security-Policy"), HasSubstr("default-src 'self'; "));
  AddProfile("shop");
  // The command line names the port of the running server, although it was not told which one that
  // is.
  EXPECT_THAT(Output({"-p", "shop", "-a", "vs"}), HasSubstr(std::to_string(server.port) + "/?dp=report&p=shop\n"));
  // The password of the administrator is "top-secret" in these tests, so no part of it may stand
  // in the file as it was typed.
  EXPECT_THAT(ReadFile("users.cfg"), Not(HasSubstr("secret")));
}

TEST_F(WebServerTest, EndsWhenAFileAsksForIt) {
  for (const char* file : {"IPC/Terminate", "IPC/DieServer"}) {
    // The first server has ended when the second file has its turn, so each file gets a server of
    // its own. The file is written only after the start and must be noticed by a server that runs.
    RunningServer server(logAnalysisInfo);
    WriteFile(file, "");
    EXPECT_EQ(server.End(0), 0) << file;
  }
}

// Both answers to a form whose button was clicked twice.
std::pair<HttpResponse, HttpResponse> PostTwice(const Browser& browser, const std::string& target,
                                                const std::string& fields) {
  // Each request works on its own copy of the browser, so the two threads share neither cookies
  // nor keys. The form key goes along only if the browser has one already, which is not so before
  // the first setup.
  const auto post = [&] { return Browser(browser).Post(target, fields, !browser.key.empty()); };
  // Without the async policy the call might be put off until get(), after the first answer has
  // come, and the two would never overlap.
  std::future<HttpResponse> other = std::async(std::launch::async, post);
  HttpResponse first = post();
  // "First" is the request of the calling thread, not necessarily the one that the server has
  // handled first. Tests must not rely on an order between them.
  return {first, other.get()};
}

TEST_F(WebServerTest, ADoubleClickMakesOneAdministrator) {
  RunningServer server(logAnalysisInfo);
  const std::string code = "code=" + ReadFile("SetupCode") + "&username=admin&password1=";
  Browser owner(server.port);
  // A plus sign is a space in a form, so "nine char" has 9 characters, one fewer than are asked
  // for. Nothing is used up by the refusal: the same code works in the next request.
  EXPECT_THAT(owner.Post("/", code + "nine+char&password2=nine+char", false).body, HasSubstr("at least 10 characters"));
  // Both requests carry the same value of "once". The second one gets the answer of the first,
  // down to the cookie of the session, instead of an error about a setup that is already done.
  const auto [first, second] = PostTwice(owner, "/", code + "top-secret&password2=top-secret&once=1");
  EXPECT_EQ(first.status, 303);
  EXPECT_EQ(first.Header("Set-Cookie"), second.Header("Set-Cookie"));
  EXPECT_THAT(first.Header("Set-Cookie"), Not(HasSubstr("Path"))) << "another folder may belong to another server";
  const std::string users = ReadFile("users.cfg");
  // The first and the last match are at the same place if there is one user in the file.
  EXPECT_EQ(users.find("username = "), users.rfind("username = "));
}

// A viewer of the profile "shop", and one of none.
class RolesTest : public WebServerTest {
 protected:
  // The server runs before the profiles exist, so each test that uses them also relies on its
  // finding new ones. The members below are ready when this body begins, whatever their place in
  // the class.
  RolesTest() {
    AddProfile("shop");
    AddProfile("mail");
    SetUpInstallation(administrator);
    AddUser("office", "role_2&profile=mail&profile=shop");
    AddUser("guest", "role_2");
  }
  // Both arguments go into the form as they are and must be encoded already. That lets `role`
  // carry more fields: "role_2&profile=mail&profile=shop" sends a role and two profiles. The
  // result is not checked here; a user that was refused shows up in CountUsers.
  void AddUser(const std::string& name, const std::string& role) {
    administrator.Post("/?dp=users&user=", "username=" + name + "&password1=pw&password2=pw&role=" + role);
  }
  // How many users there are: what a forbidden request must not change.
  size_t CountUsers() {
    const std::string users = ReadFile("users.cfg");
    size_t count = 0;
    // The step by one moves the search past the start of the match just found; otherwise it would
    // find the same one for ever. The loop ends when find returns npos, and an empty file gives 0.
    for (size_t at = 0; (at = users.find("username = ", at)) != users.npos; at++) count++;
    return count;
  }

  // The order of these two matters: the browser is given the port that the server has got, so the
  // server must be constructed first.
  RunningServer server{logAnalysisInfo};
  Browser administrator{server.port};
};

TEST_F(RolesTest, ShowWhatTheyMaySee) {
  // The three are admin, office and guest. Later tests count from this number.
  ASSERT_EQ(CountUsers(), 3u);
  Browser office(server.port), guest(server.port), stranger(server.port);
  office.SignIn("office", "pw");
  guest.SignIn("guest", "pw");
  struct Case {
    const char* target;
    int administrator, office, guest, stranger;
  };
  // To a viewer, a profile that is not his looks like one that does not exist: guest gets 404 for
  // "shop" as for "none", while a stranger gets 403 for both. Likewise only the administrator
  // learns that a page does not exist. The last two rows try to declare the visitor's own address
  // trusted within the request, in both ways of writing a query, and gain nothing by it.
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

// Whoever adds a page decides here, too, who may see it.
TEST_F(RolesTest, NoPageIsForgotten) {
  const std::set<std::string> forAll = {"authentication", "documentation"};
  const std::set<std::string> forViewers = {"alert",    "building", "graph",    "index",
                                            "password", "report",   "sign_out", "too_long"};
  Browser office(server.port), stranger(server.port);
  office.SignIn("office", "pw");
  // The name of a page is that of its template without the extension. A new template that is in
  // neither set is therefore expected to be for administrators only, and the test fails until the
  // server agrees or a set names it.
  for (const auto& entry : std::filesystem::directory_iterator(logAnalysisInfo + "templates")) {
    const std::string name = entry.path().stem().string();
    const HttpResponse response = stranger.Get("/?p=shop&dp=" + name);
    EXPECT_EQ(response.status, forAll.contains(name) ? 200 : 403) << name;
    // The text decides, not the status: office may get other errors from a page that he may see,
    // as these requests lack what some pages need. Only a refusal because of his role counts here.
    const bool isRefused = office.Get("/?p=shop&dp=" + name).body.find("for administrators") != std::string::npos;
    EXPECT_EQ(isRefused, !forAll.contains(name) && !forViewers.contains(name)) << name;
  }
}

// Its lists come from the places that define the names.
TEST_F(RolesTest, HelpListsOptionsAndActions) {
  Browser stranger(server.port);
  const std::string options = stranger.Get("/?dp=documentation&doc=options").body;
  // The names are broken after each dot with <wbr>, so a search for the plain name would find
  // nothing.
  for (const char* row :
       {"log.<wbr>processing.<wbr>date_offset</code></td><td data-label=\"Default\">0<",
        "<code>statistics.<wbr>miscellaneous.<wbr>session_timeout<", "<code>email.<wbr>recipients_of_viewers<"}) {
    EXPECT_NE(options.find(row), options.npos) << row;
  }
  const std::string actions = stranger.Get("/?dp=documentation&doc=command_line").body;
  EXPECT_NE(actions.find("<code>rebuild_database_indices<"), actions.npos);
}

// Neither does an address say two things, nor can a page forget to ask.
TEST_F(RolesTest, NoPageShowsAViewerAnotherProfile) {
  AddProfile("board");
  // The page is open to all users, so its own rule stops nobody. What is left to refuse office is
  // the check of the profile.
  WriteFile("pages.cfga", "pages = { careless = { visitors = \"users\" } }");
  // The template tries two ways to reach "board" whatever the address says: with doc=info it asks
  // for facts about the database, otherwise it makes that profile the active one. Office must get
  // 404 either way.
  WriteFile("templates/careless.cfv",
            "{= include 'lib.page'; if (asked('doc') eq 'info') then get_database_info('board', 'volatile.x', false)"
            " else set_active_profile('board'); volatile.content_type = 'text/plain' =}");
  Browser office(server.port);
  office.SignIn("office", "pw");
  // If an address names two profiles, the last one counts: shop and then board is refused, board
  // and then shop is allowed below. The second address says the same as the first in the form of a
  // command line.
  for (const char* target : {"/?dp=index&p=shop&p=board", "/?-dp+index+-p+shop+-p+board", "/?dp=careless&p=shop",
                             "/?dp=careless&doc=info"}) {
    EXPECT_EQ(office.Get(target).status, 404) << target;
    // A profile in the posted form does not replace the one in the address: "p=shop", which office
    // may see, does not open the page.
    EXPECT_EQ(office.Post(target, "p=shop").status, 404) << target;
    EXPECT_EQ(administrator.Get(target).status, 200) << target;
  }
  EXPECT_EQ(office.Get("/?dp=index&p=board&p=shop").status, 200);
}

// The program's own cookies are keys.
TEST_F(RolesTest, PagesOfOnesOwnSeeTheCookiesOfOthers) {
  WriteFile("pages.cfga", "pages = { mine = { visitors = \"all\" } }");
  // The page prints the value of the cookie "shop" and then how many cookies it sees. The expected
  // "a=$b1" is the value "a=$b" followed by the count 1, although the browser sends its session
  // cookie as well.
  WriteFile("templates/mine.cfv", "{= volatile.cookies.shop . num_subnodes('volatile.cookies') =}");
  administrator.cookies["shop"] = "a=$b";
  const HttpResponse page = administrator.Get("/?dp=mine");
  EXPECT_EQ(page.body, "a=$b1");
  EXPECT_EQ(page.Header("Content-Language"), "en");
}

// It names files and machines.
TEST_F(RolesTest, OnlyAdministratorsLearnWhyAnUpdateHasFailed) {
  // The outcome is written by hand, so that the page has a failure to show without any build. Its
  // text names a path, which office must not see; that the update failed he may know.
  WriteFile("Databases/shop/outcome.cfg", "outcome = { state = \"failed\" ended = 1 text = \"no /srv/shop.log\" }");
  Browser office(server.port);
  office.SignIn("office", "pw");
  EXPECT_THAT(office.Get("/").body, AllOf(HasSubstr("Last update failed"), Not(HasSubstr("/srv/"))));
  EXPECT_THAT(administrator.Get("/").body, HasSubstr("no /srv/shop.log"));
}

TEST_F(RolesTest, PagesTellOfLogsWithManyOddLines) {
  WriteFile("Databases/shop/outcome.cfg",
            "outcome = { state = \"done\" ended = 1 text = \"50 odd lines\" lacks_lines = true }");
  EXPECT_THAT(administrator.Get("/").body, HasSubstr("were left out <small>50 odd lines"));
  EXPECT_THAT(administrator.Get("/?dp=tasks").body, HasSubstr("<td class=\"bad\">50 odd lines"));
}

TEST_F(RolesTest, AJobThatSomebodyStartsIsSeenToRun) {
  // The job runs until the file "end" appears, so the test decides how long there is something to
  // see, and no fixed delay is needed.
  const std::string command = "until [ -e " + logAnalysisInfo + "end ]; do sleep 0.1; done";
  // There is no 31 February, so the schedule itself never starts this job. Only the form does.
  WriteFile("schedule.cfg",
            "schedule = { job = { month = 2 day = 31 hour = 0 minute = 0 actions = { 0 = { "
            "type = run_command command = \"" +
                command + "\" } } } }");
  administrator.Post("/?dp=tasks", "run=job");
  // A failure here does not leave the test, so the file that ends the job is written in any case.
  EXPECT_THAT(administrator.Get("/?dp=tasks").body, HasSubstr("is running"));
  WriteFile("end", "");
  EXPECT_TRUE(WaitFor([&] { return ReadFile("JobOutcomes/job.outcome.cfg").find("\"done\"") != std::string::npos; }));
}

TEST_F(RolesTest, FormsOfOthersChangeNothing) {
  const std::string newUser = "username=evil&password1=x&password2=x&role=role_1";
  // The last argument leaves out the form key. The cookie of the administrator alone is not enough
  // to change anything.
  EXPECT_EQ(administrator.Post("/?dp=users&user=", newUser, false).status, 403) << "sent by another site";
  Browser office(server.port), stranger(server.port);
  office.SignIn("office", "pw");
  EXPECT_EQ(office.Post("/?dp=users&user=", newUser).status, 403);
  // A key is worth nothing without the session that it was made for.
  stranger.key = administrator.key;
  EXPECT_EQ(stranger.Post("/?dp=users&user=", newUser).status, 403);
  const std::string key = administrator.key;
  // The same fields in an address only show the form. The count of users at the end proves that
  // nobody was added, neither here nor by the refused forms.
  EXPECT_EQ(administrator.Get("/?dp=users&user=&" + newUser).status, 200);
  // The text of `headers` is put into the request as it is, so each line must bring its own line
  // end.
  administrator.headers = "Accept-Encoding: gzip\r\n";
  EXPECT_EQ(administrator.Get("/").Header("Content-Encoding"), "gzip");
  administrator.headers.clear();
  EXPECT_NE(administrator.key, key) << "the length of compressed pages tells about texts that stay the same";
  // A part of the right key, here its first 40 characters, must not pass for the whole.
  stranger.key = administrator.key.substr(0, 40);
  EXPECT_EQ(stranger.Post("/?dp=users&user=", newUser).status, 403);
  // A change that was made is answered with 303, as below for guest. The status 200 means that the
  // page came back with the user still there.
  EXPECT_EQ(administrator.Post("/?dp=users", "remove=admin").status, 200) << "he is the only one";
  EXPECT_EQ(CountUsers(), 3u);
  EXPECT_EQ(administrator.Post("/?dp=users", "remove=guest").status, 303);
  EXPECT_EQ(CountUsers(), 2u);
}

// It would sign the browser in under a name of its own.
TEST_F(RolesTest, ForeignSitesSignNobodyIn) {
  Browser attacker(server.port), victim(server.port);
  attacker.Get("/");
  victim.Get("/");
  // The key of the form belongs to the browser that fetched it. Put into another browser, it does
  // not fit the cookies there, even though name and password are right.
  victim.signInKey = attacker.signInKey;
  const std::string form = "cgionly_authusername=guest&cgionly_authpassword=pw";
  EXPECT_THAT(victim.Post("/", form, false).body, HasSubstr("Sign in once more"));
  // The refusal has brought a new form with a key that fits, which the browser has picked up from
  // the answer. So the same person gets in at the second try.
  EXPECT_EQ(victim.Post("/", form, false).status, 303) << "with the form that he has got now";
}

// A browser that gets a file would go on showing the form for signing in.
TEST_F(RolesTest, WhoSignsInForADownloadIsLedToTheReport) {
  Browser visitor(server.port);
  // The address asks for a file through "as=csv". A wrong password shows the form again with the
  // name filled in; the right one leads to the same report with that last part of the address
  // removed.
  const std::string download = "/?dp=report&p=shop&r=page&as=csv", name = "cgionly_authusername=guest";
  visitor.Get(download);
  EXPECT_THAT(visitor.Post(download, name + "&cgionly_authpassword=no", false).body, HasSubstr("value=\"guest\""));
  EXPECT_THAT(visitor.Post(download, name + "&cgionly_authpassword=pw", false).Header("Location"),
              testing::EndsWith("&r=page"));
}

// Two administrators have the form of one user open.
TEST_F(RolesTest, UsersKeepWhatOthersHaveChanged) {
  // The fields that begin with "seen_" tell what the form showed when it was opened: role_2 with
  // mail and shop. The server can compare them with what is sent to find out what this
  // administrator has changed.
  const std::string form = "username=office&role=role_2&seen_role=role_2&seen_profile=mail&seen_profile=shop";
  administrator.Post("/?dp=users&user=office", form + "&profile=shop");
  // The first administrator has taken mail away. The second still sends shop and mail, as he saw
  // them, and adds "*". Only "*" is his change, so the result is shop and "*", while mail stays
  // removed and its box is not checked.
  EXPECT_THAT(
      administrator.Post("/?dp=users&user=office", form + "&profile=shop&profile=mail&profile=*").Header("Location"),
      HasSubstr("saved=both"));
  EXPECT_THAT(
      administrator.Get("/?dp=users&user=office").body,
      AllOf(HasSubstr("value=\"*\" checked"), HasSubstr("value=\"shop\" checked"), HasSubstr("value=\"mail\">")));
}

// Nor does his password open a later profile of the same name.
TEST_F(RolesTest, AProfileThatIsDeletedIsNobodysAnyMore) {
  // Deleting the profile also takes it from the users who had it. Otherwise office would see the
  // new "shop" at once, as the name is the same.
  EXPECT_EQ(administrator.Post("/?dp=settings&p=shop", "delete=true").status, 303);
  AddProfile("shop");
  Browser office(server.port);
  office.SignIn("office", "pw");
  EXPECT_EQ(office.Get("/?dp=index&p=shop").status, 404);
  // The other profile is untouched: only the deleted name is removed from the list of office.
  EXPECT_EQ(office.Get("/?dp=index&p=mail").status, 200);

  // Forms may be older than the deletion.
  const std::string profiles = "username=office&role=role_2&seen_role=role_2&profile=mail&profile=later";
  // A profile that does not exist cannot be given to anybody. Were the name stored now, office
  // would be let in as soon as somebody creates "later", which the next lines try.
  EXPECT_THAT(administrator.Post("/?dp=users&user=office", profiles).body, HasSubstr("There is no profile &#39;later"));
  AddProfile("later");
  EXPECT_EQ(office.Get("/?dp=index&p=later").status, 404);
  EXPECT_EQ(administrator.Post("/?dp=progress", "update=gone").status, 404);
  EXPECT_EQ(administrator.Post("/?dp=tasks", "run=gone").status, 404);
}

TEST_F(RolesTest, TheSourceOfPagesIsForAdministrators) {
  WriteFile("pages.cfga", "pages = { broken = { visitors = \"users\" } }");
  // The unknown word makes the page fail. The message names that word to everybody who may open
  // the page, but the line of source around it, with hidden_text, only to administrators.
  WriteFile("templates/broken.cfv", "{= string hidden_text = 'x'; no_such_word =}");
  Browser office(server.port);
  office.SignIn("office", "pw");
  EXPECT_THAT(administrator.Get("/?dp=broken").body, HasSubstr("hidden_text"));
  EXPECT_THAT(office.Get("/?dp=broken").body, AllOf(HasSubstr("no_such_word"), Not(HasSubstr("hidden_text"))));
}

TEST_F(RolesTest, ADoubleClickCountsOnce) {
  const std::string form = "password1=pw&password2=pw&role=role_2&username=";
  // With the same "once" both answers are 303, and the count goes from 3 to 4. The second request
  // must not complain that the name is taken by the first.
  const auto [first, second] = PostTwice(administrator, "/?dp=users&user=", form + "late&once=1");
  EXPECT_EQ(first.status, 303);
  EXPECT_EQ(second.status, 303);
  EXPECT_EQ(CountUsers(), 4u);
  // Without "once" these are two separate requests for one name, so their answers may differ and
  // are not checked. Only the count matters: it goes from 4 to 5, even if both arrive together.
  PostTwice(administrator, "/?dp=users&user=", form + "later");
  EXPECT_EQ(CountUsers(), 5u) << "one name, one user";
}

// Who may run commands needs a password that nobody guesses.
TEST_F(RolesTest, AdministratorsHaveLongPasswords) {
  const std::string form = "username=office&role=role_1";
  // The first case sends no new password. Office still has "pw", which is long enough for a viewer
  // but not for the new role. The second has 9 characters, one too few.
  for (const char* password : {"", "&password1=123456789&password2=123456789"}) {
    EXPECT_THAT(administrator.Post("/?dp=users&user=office", form + password).body, HasSubstr("at least 10"));
  }
  EXPECT_EQ(administrator.Post("/?dp=users&user=office", form + "&password1=1234567890&password2=1234567890").status,
            303);
  // The password that was set just before has 10 characters, so the role can be sent again without
  // one.
  EXPECT_EQ(administrator.Post("/?dp=users&user=office", form).status, 303) << "keeps his password";
}

TEST_F(RolesTest, SessionsEndWithThePassword) {
  Browser office(server.port), elsewhere(server.port);
  office.SignIn("office", "pw");
  // Two sessions of the same user. The change of the password is made in one, which goes on, and
  // has to end the other.
  elsewhere.SignIn("office", "pw");
  EXPECT_THAT(office.Post("/?dp=password", "password=wrong&password1=new&password2=new").body, HasSubstr("wrong"));
  EXPECT_EQ(office.Post("/?dp=password", "password=pw&password1=new&password2=new").status, 303);
  EXPECT_EQ(office.Get("/?dp=password").status, 200);
  EXPECT_EQ(elsewhere.Get("/?dp=password").status, 403);

  // The id of a session is the name of a file.
  const std::string name = office.cookies.begin()->first;
  const std::string id = office.cookies[name];
  // The session of office is valid at this time, so the first value would lead to an existing file
  // if it were simply joined to the folder. The others are an id without its first character, one
  // that looks right but belongs to nobody, and a pattern that would match any file.
  for (const std::string& other : {"../auth_sessions/" + id, id.substr(1), std::string(32, 'a'), std::string("*")}) {
    elsewhere.cookies[name] = other;
    EXPECT_EQ(elsewhere.Get("/?dp=password").status, 403) << other;
  }
  EXPECT_EQ(office.Post("/?dp=sign_out", "").status, 303);
  // The old id is put back after signing out. It must be useless because the server has ended the
  // session, not merely because the browser has dropped the cookie.
  office.cookies[name] = id;
  EXPECT_EQ(office.Get("/?dp=password").status, 403);
}

// A report that looks for newer entries must not keep somebody signed in who has left.
TEST_F(RolesTest, SessionsGoOnWithWhatSomebodyAsksFor) {
  const std::string session = logAnalysisInfo + "auth_sessions/" + administrator.cookies.begin()->second + ".cfg";
  // The time is set ten minutes ahead, so that it can be told from any time of writing. With the
  // header it must stay exactly the same.
  const auto soon = std::filesystem::file_time_type::clock::now() + std::chrono::minutes(10);
  std::filesystem::last_write_time(session, soon);
  administrator.headers = "X-Loads-Itself: true\r\n";
  EXPECT_EQ(administrator.Get("/?dp=index&p=shop").status, 200);
  EXPECT_EQ(std::filesystem::last_write_time(session), soon);
  administrator.headers = "";
  EXPECT_EQ(administrator.Get("/?dp=index&p=shop").status, 200);
  // Ten minutes ahead is still exceeded after an ordinary request. So the time of the file is not
  // when it was written, but lies further in the future and moves on with each such request.
  EXPECT_GT(std::filesystem::last_write_time(session), soon);
}

// Whoever was signed out while he filled in a form signs in and loses nothing.
TEST_F(RolesTest, AFormSurvivesTheSignIn) {
  const std::string key = administrator.key;
  administrator.cookies.clear();
  // The profile occurs twice and both values must come back, one field each. The last field
  // decodes to a quotation mark and an ampersand, which must be escaped again in the page that
  // carries the form along.
  const std::string form = "username=late&role=role_2&profile=shop&profile=mail&x=%22%26";
  EXPECT_THAT(administrator.Post("/?dp=users&user=guest", form).body,
              AllOf(HasSubstr("name=\"profile\" value=\"shop\""), HasSubstr("name=\"profile\" value=\"mail\""),
                    HasSubstr("name=\"x\" value=\"&quot;&amp;\"")));
  const std::string signIn = "&cgionly_authusername=admin&cgionly_authpassword=top-secret";
  // Signing in and saving happen in one request: the fields of the form come together with name
  // and password, and the user "late" is there afterwards.
  EXPECT_EQ(administrator.Post("/?dp=users&user=guest", form + signIn).status, 303);
  EXPECT_THAT(ReadFile("users.cfg"), HasSubstr("\"late\""));

  // Passwords are not repeated in a page.
  administrator.cookies.clear();
  // In place of the passwords the page contains the field cgionly_incomplete. When the form comes
  // back with it after signing in, the server must not save a user without the password that was
  // typed, and says so.
  const std::string shown = administrator.Post("/?dp=users&user=late", "username=x&password1=pw2&password2=pw2").body;
  EXPECT_THAT(shown, AllOf(Not(HasSubstr("pw2")), HasSubstr("cgionly_incomplete")));
  EXPECT_THAT(administrator.Post("/?dp=users&user=late", "cgionly_incomplete=true" + signIn, false).body,
              HasSubstr("Nothing was saved"));
}

// It costs little, and the server goes on; nobody has to look after it.
TEST_F(RolesTest, NoFormOfAStrangerTakesMuchMemory) {
  std::string attack;
  while (attack.size() < 4'000'000) attack += "a&a&a&a&";
  const std::string before = ReadFile("TaskLog");
  administrator.cookies.clear();
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
  // The browser has no session here, and each request must be refused outright. The loop is left
  // out in builds with these sanitizers.
  for (int i = 0; i < 20; i++) EXPECT_EQ(administrator.Post("/", attack, false).status, 413);
#endif
  // The same text as before means that the refusals have left no trace in this log.
  EXPECT_EQ(ReadFile("TaskLog"), before);

  // Neither is it in the way of what people type.
  const std::string typed = "username=late&role=role_2&x=" + std::string(3'900'000, 'x');
  EXPECT_GT(administrator.Post("/?dp=users&user=guest", typed).body.size(), typed.size());
  const std::string signIn = "&cgionly_authusername=admin&cgionly_authpassword=top-secret";
  EXPECT_EQ(administrator.Post("/?dp=users&user=guest", typed + signIn).status, 303);
  EXPECT_THAT(ReadFile("users.cfg"), HasSubstr("\"late\""));
}

TEST_F(RolesTest, AMistypedPasswordLeavesTheFormAsItWas) {
  // Office has mail and shop in the file, while this form names mail only. The page must show what
  // was sent: the new name, mail checked and shop not, so that nothing but the passwords has to be
  // entered again.
  const std::string form =
      administrator
          .Post("/?dp=users&user=office", "username=bureau&role=role_2&profile=mail&password1=one&password2=other")
          .body;
  EXPECT_THAT(form, AllOf(HasSubstr("are different"), HasSubstr("value=\"bureau\""),
                          HasSubstr("value=\"mail\" checked"), HasSubstr("value=\"shop\">")));
}

// The processes that make pages remember the list, but never longer than it is true.
TEST_F(RolesTest, SeeTheProfilesAsTheyAre) {
  const std::string good = ReadFile("profiles/mail.cfg");
  // One answer could come from a process that has not yet seen the old list or has just read the
  // new one. Eight in a row make it likely that a process with an outdated list would show itself.
  const auto list = [&] {
    std::string all;
    for (int i = 0; i < 8; i++) all += administrator.Get("/").body;  // from several processes
    return all;
  };
  EXPECT_THAT(list(), HasSubstr("<b>Default profile</b>"));
  // Half a file cannot be parsed. The page must say so for this profile and still show the other,
  // whose label is the default one.
  WriteFile("profiles/mail.cfg", good.substr(0, good.size() / 2));
  EXPECT_THAT(list(), AllOf(HasSubstr("cannot be read"), HasSubstr("<b>Default profile</b>")));
  std::string renamed = good;
  // The number 15 is the length of "Default profile". The new label contains "&amp;" as plain
  // text, so the page has to escape its ampersand once more and shows "&amp;amp;".
  renamed.replace(renamed.find("Default profile"), 15, "Mail &amp; more");
  WriteFile("profiles/mail.cfg", renamed);
  EXPECT_THAT(list(), AllOf(HasSubstr("<b>Mail &amp;amp; more</b>"), Not(HasSubstr("cannot be read"))));
  Browser guest(server.port);
  guest.SignIn("guest", "pw");
  // Processes that remember the list for the administrator must still leave out what guest may not
  // see.
  EXPECT_THAT(guest.Get("/").body, Not(HasSubstr("<b>Default profile</b>")));
}

// Two people have the same form open. Each changes only what he has changed.
TEST_F(RolesTest, SettingsOfTwoPeopleDoNotUndoEachOther) {
  WriteFile("pages.cfga", "pages = { options = { settings = \"label log.processing\" } }");
  // Opens two settings of the profile to a page of its own: label, and whatever lies under
  // log.processing. The template saves if the request has fields, says what was kept or replaced,
  // and then prints "[label|offset]" as it is now.
  WriteFile(
      "templates/options.cfv",
      "{= if (num_subnodes('volatile.request')) then (save_changes(); if (volatile.settings_kept) then 'kept'; "
      "volatile.settings_replaced);"
      "include 'lib.page'; form_key() . '[' . html(setting('label')) . '|' . setting('log.processing.date_offset')"
      " . ']' . seen_settings() =}");
  // Takes the value of the hidden field "seen" from a page, to send it back as a browser would.
  // The text that is searched for has 19 characters, so `start` is the first one of the value.
  // Spaces become plus signs, as in any form.
  const auto seen = [](const HttpResponse& form) {
    const size_t start = form.body.find("name=\"seen\" value=\"") + 19;
    std::string value = form.body.substr(start, form.body.find('"', start) - start);
    std::replace(value.begin(), value.end(), ' ', '+');
    return "&seen=" + value;
  };
  // Fetched before either change, so both people start from the same state. In field names "_DOT_"
  // stands for a dot.
  const std::string old = seen(administrator.Get("/?dp=options&p=shop"));
  // Decodes to "{=1+1=} $x", which looks like the code of a template. It must be shown as text,
  // with the brace and the dollar sign escaped, and not be calculated.
  const std::string label = "label=%7B%3D1%2B1%3D%7D+%24x";
  EXPECT_THAT(administrator.Post("/?dp=options&p=shop", label + "&log_DOT_processing_DOT_date_offset=0" + old).body,
              Not(HasSubstr("kept")));
  // This person changes only the offset, from 0 to 5, and sends the label as he has seen it. As it
  // equals the old state it is no change of his, so the label of the other is kept and the result
  // has both.
  EXPECT_THAT(
      administrator.Post("/?dp=options&p=shop", "label=Default+profile&log_DOT_processing_DOT_date_offset=5" + old)
          .body,
      AllOf(HasSubstr("kept"), HasSubstr("[&#123;=1+1=} &#36;x|5]")));
  EXPECT_THAT(administrator.Get("/?dp=options&p=shop").body, HasSubstr("[&#123;=1+1=} &#36;x|5]"));

  // Who replaces what somebody else has just entered learns whose it was.
  administrator.Post("/?dp=users&user=", "username=chief&password1=long-secret&password2=long-secret&role=role_1");
  Browser chief(server.port);
  chief.SignIn("chief", "long-secret");
  // Here the label differs both from the old state and from what admin has entered since. The new
  // one wins, and the answer names admin as the person whose entry was replaced.
  EXPECT_THAT(chief.Post("/?dp=options&p=shop", "label=mine" + old).body,
              AllOf(HasSubstr("admin"), HasSubstr("[mine|")));

  // A text that begins with a line feed in its file stays so as long as nobody changes it.
  AddProfile("poem", "label = \"\\nOne\"");
  const HttpResponse poem = administrator.Get("/?dp=options&p=poem");
  EXPECT_THAT(poem.body, HasSubstr("[One|"));
  administrator.Post("/?dp=options&p=poem", "label=One&log_DOT_processing_DOT_date_offset=5" + seen(poem));
  EXPECT_THAT(ReadFile("profiles/poem.cfg"), AllOf(HasSubstr("label = \"\\nOne\""), HasSubstr("date_offset = \"5\"")));

  // Nothing else can be set.
  administrator.Post("/?dp=options&p=shop",
                     "database_DOT_options_DOT_server_DOT_type=evil&_DOT__DOT_mail_DOT_label=evil");
  for (const char* profile : {"profiles/shop.cfg", "profiles/mail.cfg"}) {
    EXPECT_THAT(ReadFile(profile), Not(HasSubstr("evil")));
  }
}

TEST_F(RolesTest, ChangesOfAJobAreNotUndoneWithoutAWord) {
  WriteFile("schedule.cfg",
            "schedule = { job = { label = \"Old\" month = * day = * hour = 1 minute = 0 actions = { } } }");
  const std::string page = administrator.Get("/?dp=job&job=job").body;
  const auto seenOn = [](const std::string& form) {
    // Skips the 19 characters that were searched for and takes the 32 of the value. It works on
    // the page of the job and on the question that is asked after a conflict.
    return "&seen=" + form.substr(form.find("name=\"seen\" value=\"") + 19, 32);
  };
  const auto save = [&](const std::string& label, const std::string& seen) {
    return administrator.Post("/?dp=job&job=job",
                              "month=*&day=*&hour=2&minute=0&type_0=run_command&command_0=true&label=" + label + seen);
  };
  EXPECT_EQ(save("Anna", seenOn(page)).status, 303);
  // Bert still sends what he saw before Anna saved. The answer describes the job as it is now,
  // with her hour and command, and the file keeps her version.
  const std::string question = save("Bert", seenOn(page)).body;
  EXPECT_THAT(question, HasSubstr("Every day at 02:00. Run true. To put yours in its place, save once more."));
  EXPECT_THAT(ReadFile("schedule.cfg"), HasSubstr("Anna"));
  // The question carries the newer state. Sent back with it, the same form is a decision made with
  // knowledge of Anna's change, and it is saved.
  EXPECT_EQ(save("Bert", seenOn(question)).status, 303);
  EXPECT_THAT(ReadFile("schedule.cfg"), HasSubstr("Bert"));
  administrator.Post("/?dp=job&job=job", "remove=job");
  // Saving must not bring back a job that was removed in the meantime, whatever state the form has
  // seen.
  EXPECT_THAT(save("Carl", seenOn(question)).body, HasSubstr("removed this job"));
  EXPECT_THAT(ReadFile("schedule.cfg"), Not(HasSubstr("Carl")));
}

TEST_F(RolesTest, PasswordsOfDatabaseServersStaySecret) {
  const std::string server = "database_DOT_options_DOT_server_DOT_", settings = "/?dp=settings&p=shop";
  // Ends with the name of the password field, so that each request can add its own value or none.
  const std::string form = server + "type=mysql&" + server + "hostname=127.0.0.1:1&" + server + "password=";
  EXPECT_THAT(administrator.Post(settings, form + "hush").body,
              AllOf(HasSubstr("no connection to the database server 127.0.0.1:1: "), Not(HasSubstr("hush"))));
  // The settings are stored although the connection has failed, so there is a profile to look at.
  // The password is in it, but not as it was typed.
  const std::string profile = ReadFile("profiles/shop.cfg");
  EXPECT_THAT(profile,
              AllOf(HasSubstr("hostname = \"127.0.0.1:1\""), HasSubstr("password = \"KEA"), Not(HasSubstr("hush"))));
  administrator.Post(settings, form);
  // The page never shows the stored password, so its field is empty when somebody changes
  // something else. An empty field therefore means "as before", and the file must stay the same to
  // the last byte.
  EXPECT_EQ(ReadFile("profiles/shop.cfg"), profile) << "an empty field changes nothing";
  EXPECT_THAT(administrator.Get(settings).body, Not(HasSubstr("KEA")));
}

TEST_F(RolesTest, GuessingIsSlowedDown) {
  Browser guesser(server.port);
  const std::string guess = "cgionly_authusername=admin&cgionly_authpassword=";
  guesser.Get("/");
  std::string answer;
  // Each round makes five wrong guesses and then sends the right password. Once the server slows
  // him down, even that one is answered with "Try again in". More rounds are there for slow
  // machines; the inner counter is a variable of its own.
  for (int i = 0; i < 100 && answer.find("Try again in") == answer.npos; i++) {  // he is let in if this took seconds
    for (int i = 0; i < 5; i++) EXPECT_THAT(guesser.Post("/", guess + "x", false).body, HasSubstr("is wrong"));
    answer = guesser.Post("/", guess + "top-secret", false).body;
  }
  EXPECT_THAT(answer, HasSubstr("Try again in"));
  // Only the cookie of the session is removed. The others stay, and by them the browser is known
  // from its earlier sign-in, so the guesses of somebody else do not keep the administrator out.
  administrator.cookies.erase("kv_authsessionid_" + std::to_string(server.port));
  administrator.SignIn("admin", "top-secret");  // with the browser that he has signed in with before
  EXPECT_THAT(administrator.Get("/").body, HasSubstr("dp=users"));
  // A proxy on this machine says who its clients are.
  guesser.headers = "X-Forwarded-For: 10.0.0.1, 10.0.0.2\r\n";
  // The guesses are counted for the address they came from. With other addresses in the header,
  // the same browser gets in with the right password.
  EXPECT_EQ(guesser.Post("/", guess + "top-secret", false).status, 303);
}

// More than wait at once, with names that nobody has. `from` gives each one's address.
std::vector<std::unique_ptr<HttpConnection>> SendGuesses(uint16_t port, std::string (*from)(int)) {
  // Each connection takes a file descriptor, and the usual limit may be lower than the number
  // opened here. A process may raise its soft limit up to the hard one without special rights.
  rlimit files = {};
  getrlimit(RLIMIT_NOFILE, &files);
  files.rlim_cur = files.rlim_max;
  setrlimit(RLIMIT_NOFILE, &files);
  Browser form(port);
  form.Get("/");
  // Key and cookie come from the same form, so the requests are not turned away as foreign and get
  // as far as the check of the password.
  const std::string cookie = form.cookies.begin()->first + "=" + form.cookies.begin()->second;
  std::vector<std::unique_ptr<HttpConnection>> strangers;
  for (int i = 0; i < 1'200; i++) {
    const std::string fields =
        "cgionly_authpassword=x&cgionly_key=" + form.signInKey + "&cgionly_authusername=nobody" + std::to_string(i);
    strangers.push_back(std::make_unique<HttpConnection>(port));
    // The whole request is sent at once and no answer is read here. The long User-Agent makes
    // 1,200 requests carry 24 million bytes of it, which the log must not store in full.
    strangers.back()->Send("POST / HTTP/1.1\r\nHost: x\r\nX-Forwarded-For: " + from(i) +
                           "\r\nUser-Agent: " + std::string(20'000, 'x') + "\r\nCookie: " + cookie +
                           "\r\nContent-Length: " + std::to_string(fields.size()) + "\r\n\r\n" + fields);
  }
  // The caller has to keep the vector: its elements own the connections, and the answers are still
  // to be read from them.
  return strangers;
}

TEST_F(RolesTest, StrangersKeepNobodyWaiting) {
  const auto strangers = SendGuesses(server.port, [](int) { return "127.0.0.1"s; });
  Browser office(server.port);  // at another address
  office.headers = "X-Forwarded-For: 10.1.2.3\r\n";
  office.SignIn("office", "pw");
  for (int i = 0; i < 20; i++) {
    EXPECT_EQ(administrator.Get("/").status, 200);
    EXPECT_THAT(office.Get("/").body, HasSubstr("p=shop"));
  }
  size_t refused = 0;
  // Each comparison adds 1 or 0. At most 799 of the 1,200 may be refused, so at least 401 guesses
  // must have got another answer than 503.
  for (const auto& stranger : strangers) refused += stranger->Receive().status == 503;
  EXPECT_LT(refused, strangers.size() - 400);
  // The limit is 3,600,000 bytes, much less than the 24 million of the User-Agents alone. The log
  // can stay below it only if it shortens them.
  EXPECT_LT(ReadFile("WebServerAccessLog").size(), 1'200u * 3'000);
}

TEST_F(RolesTest, StrangersFromEverywhereKeepNoUserOut) {
  Browser traveller(server.port);
  traveller.SignIn("office", "pw");
  // The session is gone, but the browser keeps whatever else it got when it signed in. That must
  // be enough to let it in while all others wait, though its address is new.
  traveller.cookies.erase("kv_authsessionid_" + std::to_string(server.port));
  traveller.headers = "X-Forwarded-For: 172.16.0.1\r\n";  // nobody has signed in there before
  const auto strangers =
      SendGuesses(server.port, [](int i) { return "10.0." + std::to_string(i / 250) + "." + std::to_string(i % 250); });
  traveller.SignIn("office", "pw");
  EXPECT_THAT(traveller.Get("/").body, HasSubstr("p=shop"));
}

// A build that lasts until the test ends it: the log comes through a pipe.
class BuildFromPageTest : public WebServerTest {
 protected:
  BuildFromPageTest() {
    // Reading from a pipe waits until somebody writes to it. So the build hangs in "cat" until a
    // test writes a line to the pipe, and ends when the writer closes it.
    mkfifo((logAnalysisInfo + "pipe").c_str(), 0600);
    AddProfile("web",
               "log = { inherit = \"log_formats.apache_combined.log\" fields.hits.type = \"integer\" "
               "fields.page_views.type = \"integer\" source.0 = { "
               "type = \"command\" command = \"cat " +
                   logAnalysisInfo +
                   "pipe\" } } "
                   "database.fields = { page = { } hits = { type = \"int\" log_field = \"hits\" } }");
    // A minimal page for starting a build. A request with fields starts it and redirects to
    // "?task=" with the id of the task; any request without them shows the form key that the next
    // one needs.
    WriteFile("templates/build.cfv",
              "{= include 'lib.page'; if (num_subnodes('volatile.request')) then (build_database(asked('p'), ''); "
              "volatile.redirect = '?task=' . volatile.started_task_id); form_key() =}");
  }
  std::string Outcome() { return ReadFile("Databases/web/outcome.cfg"); }
  void WaitForOutcome(const std::string& state) {
    // The quotation mark after the state is left out, so this looks for how the state begins. The
    // outcome is added to the message because it tells why a build has failed.
    EXPECT_TRUE(WaitFor([&] { return Outcome().find("state = \"" + state) != std::string::npos; })) << Outcome();
  }
};

// Here because somebody else holds the database.
TEST_F(BuildFromPageTest, SaysThatItHasEndedAtOnce) {
  RunningServer server(logAnalysisInfo);
  Browser browser(server.port);
  SetUpInstallation(browser);
  // Fetches the page for its form key, without which the post below would be refused.
  browser.Get("/?dp=build&p=web");
  std::filesystem::create_directories(logAnalysisInfo + "Locks/web");
  // Takes the lock that a build needs. The descriptor is not passed on to programs that are
  // started, so the lock is free again once it is closed here.
  const int lock = open((logAnalysisInfo + "Locks/web/db_write_lock").c_str(), O_CREAT | O_RDWR | O_CLOEXEC, 0600);
  ASSERT_EQ(flock(lock, LOCK_EX), 0);
  EXPECT_EQ(browser.Post("/?dp=build&p=web", "x=1").status, 303);
  // Read without waiting: the failure must be on record by the time the answer to the form
  // arrives.
  EXPECT_THAT(Outcome(), AllOf(HasSubstr("state = \"failed"), HasSubstr("is already being written")));
  close(lock);
}

TEST_F(BuildFromPageTest, SurvivesADoubleClickAndTheEndOfTheServer) {
  // Declared outside the block because the server is destroyed at its end, while the build has to
  // be found afterwards.
  std::string task;
  {
    RunningServer server(logAnalysisInfo);
    Browser browser(server.port);
    SetUpInstallation(browser);
    browser.Get("/?dp=build&p=web");
    EXPECT_EQ(browser.Post("/?dp=build&p=web", "", false).status, 403);
    const HttpResponse first = browser.Post("/?dp=build&p=web", "once=1");
    ASSERT_EQ(first.status, 303) << first.body;
    task = first.Header("Location");
    EXPECT_EQ(browser.Post("/?dp=build&p=web", "once=1").Header("Location"), task);
    // The location is "?task=" and the id, so the text from position 6 is the id alone. The
    // outcome names it and who started the build while it still runs.
    EXPECT_THAT(Outcome(), AllOf(HasSubstr("task_id = \"" + task.substr(6)), HasSubstr("user = \"admin")));
    EXPECT_EQ(server.End(SIGTERM), 0);
  }
  // Signal 0 is not delivered; kill only reports whether the process exists. The id of the task is
  // the id of its process.
  EXPECT_EQ(kill(std::stoi(task.substr(6)), 0), 0) << "the build goes on";
  WriteFile("pipe", "::1 - - [01/Mar/2024:04:05:06 +0100] \"GET /a HTTP/1.1\" 200 17 \"-\" \"x\"\n");
  WaitForOutcome("done");
}

// What the task prints is no part of the answer, and the answer does not wait for its end.
TEST_F(BuildFromPageTest, GoesOnWhenAnotherServerHasItsAnswer) {
  WriteFile("preferences.cfga", "preferences = { security = { trusted_hosts = \"127.0.0.1\" } }");
  WriteFile("system.cfg", "system = { setup_done = true }");
  std::filesystem::create_symlink(program, directory + "korvane");
  // "cat" ends only when nobody holds the other end of its input any more. If the build kept the
  // output of the request open, the script would wait for it, while the log that ends the build is
  // written only after the answer.
  WriteFile("server", "#!/bin/sh\n" + directory + "korvane | cat\n");
  std::filesystem::permissions(logAnalysisInfo + "server", std::filesystem::perms::owner_all);
  program = logAnalysisInfo + "server";
  const auto ask = [&](const std::string& method, const std::string& query, const std::string& form) {
    // Runs the program as a web server would for one page: the request is in the environment and
    // the form in the standard input. The address is a trusted one, so nobody has to sign in.
    return Run({},
               {"GATEWAY_INTERFACE=CGI/1.1", "REQUEST_METHOD=" + method, "QUERY_STRING=" + query,
                "CONTENT_LENGTH=" + std::to_string(form.size()), "REMOTE_ADDR=127.0.0.1", "HTTP_HOST=localhost"},
               form)
        .output;
  };
  const std::string page = ask("GET", "dp=index&p=web", "");
  // The text that is searched for has 16 characters; the key runs from there to the next quotation
  // mark.
  const size_t key = page.find("name=\"k\" value=\"") + 16;
  const std::string answer = ask("POST", "dp=progress", "update=web&k=" + page.substr(key, page.find('"', key) - key));
  // Nothing may follow the blank line after the headers, so whatever the task prints has not got
  // into the answer.
  EXPECT_THAT(answer, AllOf(testing::StartsWith("Status: 303 "), HasSubstr("&task="), testing::EndsWith("\r\n\r\n")));
  WriteFile("pipe", "::1 - - [01/Mar/2024:04:05:06 +0100] \"GET /a HTTP/1.1\" 200 17 \"-\" \"x\"\n");
  WaitForOutcome("done");
}

// A web site that the trusted person visits may lead his browser here, under a name of its own.
TEST_F(WebServerTest, TrustsHostsOnlyUnderItsOwnNameAndWithoutAProxy) {
  // The list has two entries with a space between them: the beginning of an address, and a whole
  // one.
  WriteFile("preferences.cfga", "preferences = { security = { trusted_hosts = \"10. 127.0.0.1\" } }");
  WriteFile("system.cfg", "system = { setup_done = true }");
  RunningServer server(logAnalysisInfo);
  Browser browser(server.port);
  EXPECT_EQ(browser.Get("/?dp=users").status, 200);
  for (const char* header : {"X-Forwarded-For", "Forwarded", "Via", "X-Real-IP"}) {
    // The connection comes from a trusted address, and the header even names it. Any of these
    // headers shows that a proxy is in between, and then the address says nothing about the
    // visitor.
    browser.headers = std::string(header) + ": 127.0.0.1\r\n";
    EXPECT_EQ(browser.Get("/?dp=users").status, 403) << header;
  }
  // Local names count with any port and in any case of letters. A name that only begins like one,
  // such as "127.0.0.1.evil.example", does not, nor does an empty one.
  const std::pair<std::string, int> hosts[] = {
      {"127.0.0.1:8988", 200},     {"LOCALHOST", 200}, {"[::1]:8988", 200},
      {"evil.example:8988", 403},  {"", 403},          {"127.0.0.1.evil.example", 403},
      {"[::1].evil.example", 403},
  };
  for (const auto& [host, status] : hosts) {
    // The name of the host is what is tested, so the request is written by hand.
    HttpConnection connection(server.port);
    connection.Send("GET /?dp=users HTTP/1.1\r\nHost: " + host + "\r\n\r\n");
    EXPECT_EQ(connection.Receive().status, status) << host;
  }
}

// Names and passwords come as arguments, or as lines where no other user of the machine sees them. Some programs look
// for them in a file, where each line of a name would be looked for.
TEST_F(WebServerTest, AnotherProgramMayKnowThePasswords) {
  AddProfile("shop");
  WriteFile("system.cfg", "system = { setup_done = true }");
  // With "-" the script reads name and password as two lines, otherwise it takes them as
  // arguments. The second line makes anybody an administrator if one line of his name is "boss".
  // The last one lets in a single pair, whose password has characters that a shell would
  // interpret.
  WriteFile("check",
            "[ \"$1\" = - ] && { read -r name; read -r password; } || { name=$1; password=$2; }\n"
            "echo \"$name\" | grep -qx boss && echo '*ADMIN*'\n"
            "[ \"$name $password\" = 'J. Doe $(x) \"' ] && echo shop\n");
  // The same script in both ways: first with arguments, then with "-", where the name and the
  // password arrive as lines.
  for (const char* ending : {"", " -"}) {
    WriteFile("preferences.cfga", "preferences = { security = { authentication_command_line = \"sh " + logAnalysisInfo +
                                      "check" + ending + "\" } }");
    RunningServer server(logAnalysisInfo);
    Browser user(server.port);
    // The second name contains a line feed followed by "boss". If it reached the script like that,
    // grep would find a matching line and the visitor would become an administrator.
    for (const char* name : {"J.+Doe", "J.+Doe%0Aboss"}) {
      user.SignIn(name, "wrong");
      EXPECT_EQ(user.Get("/?dp=index&p=shop").status, 403) << name << ending;
    }
    // Decodes to the password that the script expects. It only matches if the dollar sign, the
    // space and the quotation mark arrive unchanged.
    user.SignIn("J.+Doe", "$(x)+%22");
    EXPECT_EQ(user.Get("/?dp=index&p=shop").status, 200) << ending;
    EXPECT_EQ(user.Get("/?dp=users").status, 403) << ending;
    EXPECT_THAT(user.Get("/").body, Not(HasSubstr("dp=password")));
    EXPECT_THAT(user.Post("/?dp=password", "password=$(x)+%22&password1=new&password2=new").body,
                AllOf(HasSubstr("Another program keeps the passwords"), Not(HasSubstr("<input type=\"password"))));
  }
}

// --- Connections

class ConnectionsTest : public WebServerTest {
 protected:
  const std::string get = "GET / HTTP/1.1\r\nHost: x\r\n\r\n";
  RunningServer server{logAnalysisInfo};
};

TEST_F(ConnectionsTest, CarryOneRequestAfterAnother) {
  HttpConnection connection(server.port);
  // Three requests are sent before any answer is read, with an empty line too many in front of the
  // second. The answers must come in the same order.
  connection.Send(get + "\r\nHEAD /style-8.1.1.css HTTP/1.1\r\nHost: x\r\n\r\n" + get);
  EXPECT_THAT(connection.Receive().body, HasSubstr("</html>"));
  // A HEAD request gets the length of the file but not the file itself. If its content were sent
  // all the same, the next answer could not be read.
  const HttpResponse head = connection.Receive(false);
  EXPECT_NE(head.Header("Content-Length"), "0");
  EXPECT_THAT(connection.Receive().body, HasSubstr("</html>"));
  // The client sends only the headers and waits. The server has to answer 100 before the 8 bytes
  // of "code=xyz" follow, and then gives the real answer on the same connection.
  connection.Send("POST /?dp=setup HTTP/1.1\r\nHost: x\r\nExpect: 100-continue\r\nContent-Length: 8\r\n\r\n");
  EXPECT_EQ(connection.Receive(false).status, 100);
  connection.Send("code=xyz");
  EXPECT_THAT(connection.Receive().body, HasSubstr("value=\"xyz\""));
  // With HTTP/1.0 and no wish to go on, the server closes the connection after its answer.
  connection.Send("GET /none.html HTTP/1.0\r\n\r\n");
  EXPECT_EQ(connection.Receive().status, 404);
  EXPECT_TRUE(connection.IsClosed());
}

// Of all visitors, not of the proxy in front of them.
TEST_F(ConnectionsTest, PageTagsHaveTheAddressOfTheVisitor) {
  Browser proxy(server.port);
  proxy.headers = "X-Forwarded-For: 10.1.2.3\r\n";
  EXPECT_EQ(proxy.Get("/kv_taginfo.gif?page=a").status, 200);
  EXPECT_THAT(ReadFile("TagServerLog"), HasSubstr("|client_ip_from_server=10.1.2.3|page=a"));
}

TEST_F(ConnectionsTest, ThatAreNotSoundHurtNobody) {
  const std::string post = "POST / HTTP/1.1\r\nHost: x\r\n";
  // Each request has one thing wrong with it and a connection of its own. The one with the zero
  // byte needs the suffix "s", as a plain literal would end there. The one with 40,000 bytes of
  // headers never finishes them, and the one that announces 999999999999 bytes sends far fewer, so
  // the server must answer both without waiting for the rest.
  const std::pair<std::string, int> requests[] = {
      {"nonsense\r\n\r\n", 400},
      {"GET / HTTP/1.1\r\n\r\n", 400},
      {"GET /\0 HTTP/1.1\r\nHost: x\r\n\r\n"s, 400},
      {"GET /?" + std::string(8'001, 'x') + " HTTP/1.1\r\nHost: x\r\n\r\n", 414},
      {"GET / HTTP/1.1\r\nHost: x\r\nX: " + std::string(40'000, 'x'), 431},
      {post + "Content-Length: 999999999999\r\n\r\n" + std::string(100'000, 'x'), 413},
      {post + "Transfer-Encoding: chunked\r\n\r\n5\r\nhello\r\n0\r\n\r\n", 501},
      {"DELETE / HTTP/1.1\r\nHost: x\r\n\r\n", 501},
      {"GET /?dp=%00%0d%0aX:y HTTP/1.1\r\nHost: x\r\n\r\n", 400},
      {"GET /../users.cfg HTTP/1.1\r\nHost: x\r\n\r\n", 404},
  };
  for (const auto& [request, status] : requests) {
    HttpConnection connection(server.port);
    connection.Send(request);
    EXPECT_EQ(connection.Receive().status, status) << request.substr(0, 80);
  }
  // After all of these the server still gives an ordinary visitor his page.
  EXPECT_EQ(Browser(server.port).Get("/").status, 200);
}

// Who opens many connections and says nothing keeps nobody out, and no page waits for who is slow.
TEST_F(ConnectionsTest, ThatOnlyWaitKeepNobodyOut) {
  std::vector<std::unique_ptr<HttpConnection>> waiting;
  for (int i = 0; i < 400; i++) {
    waiting.push_back(std::make_unique<HttpConnection>(server.port));
    // Connections with an odd number send half a request, the others nothing at all.
    if (i % 2) waiting.back()->Send("GET / HTTP/1.1\r\nHost:");
  }
  EXPECT_EQ(Browser(server.port).Get("/").status, 200);
  // The last connection has number 399, which is odd, so its request only lacks the end. It must
  // still be waiting there and get its page as soon as it is complete.
  waiting.back()->Send(" x\r\n\r\n");
  EXPECT_EQ(waiting.back()->Receive().status, 200);
}

TEST_F(ConnectionsTest, GetTheirPageWhateverHappensToOthers) {
  // The page writes down the id of its process and then never ends. Once the file has content, the
  // test knows both that the page runs and which process to kill.
  WriteFile("templates/hang.cfv",
            "{= write_file('" + logAnalysisInfo + "hangs', current_task_id()); int i; while (true) i = 1 =}");
  WriteFile("pages.cfga", "pages = { hang = { visitors = \"all\" } }");
  HttpConnection hanging(server.port);
  hanging.Send("GET /?dp=hang HTTP/1.1\r\nHost: x\r\n\r\n");
  EXPECT_TRUE(WaitFor([&] { return !ReadFile("hangs").empty(); }));
  EXPECT_EQ(Browser(server.port).Get("/").status, 200);

  // Counted while the hanging process is still there, so the same number later means that a new
  // one has taken its place.
  const std::vector<pid_t> before = server.Processes("page_worker");
  kill(std::stoi(ReadFile("hangs")), SIGKILL);
  // The visitor whose page has died gets an error instead of waiting for ever.
  EXPECT_EQ(hanging.Receive().status, 500);
  EXPECT_TRUE(WaitFor([&] { return server.Processes("page_worker").size() == before.size(); }));

  // A server that dies is started again, on another port of the system's choice here.
  kill(server.Processes("subordinate").at(0), SIGKILL);
  EXPECT_TRUE(WaitFor([&] { return server.Output().find("started again") != std::string::npos; }));
  EXPECT_EQ(server.End(SIGINT), 0);
  // The processes that make pages must not outlive the server, even after it had to be started
  // again.
  EXPECT_TRUE(WaitFor([&] { return server.Processes("page_worker").empty(); }));
}

TEST_F(WebServerTest, SpeaksHttps) {
  // As an administrator would.
  const auto makeCertificate = [&](const std::string& name) {
    const std::string command = "openssl req -x509 -newkey rsa:2048 -nodes -days 2 -subj /CN=" + name + " -keyout " +
                                logAnalysisInfo + "server.key -out " + logAnalysisInfo + "server.crt 2>/dev/null";
    ASSERT_EQ(system(command.c_str()), 0);
  };
  // The certificate has to be there before the server starts, because with HTTPS it does not start
  // without one.
  makeCertificate("localhost");
  RunningServer server(logAnalysisInfo, {"-preferences.server.https", "true"});
  EXPECT_THAT(server.Output(), HasSubstr("https://"));
  // Longer than what one read takes of a TLS record.
  const std::string code(12'000, 'x');
  // The length is that of the text plus 5 for "code=". HTTP/1.0 makes the server close the
  // connection after the answer, which lets the client below come to an end.
  WriteFile("request",
            "POST /?dp=setup HTTP/1.0\r\nContent-Length: " + std::to_string(code.size() + 5) + "\r\n\r\ncode=" + code);
  const std::string ask = "openssl s_client -quiet -connect 127.0.0.1:" + std::to_string(server.port) + " < " +
                          logAnalysisInfo + "request > " + logAnalysisInfo + "answer 2>/dev/null";
  EXPECT_EQ(system(ask.c_str()), 0);
  EXPECT_THAT(ReadFile("answer"), HasSubstr("value=\"" + code));
  // An ordinary HTTP request on the same port is led to the address with https.
  EXPECT_EQ(Browser(server.port).Get("/?dp=users").Header("Location"), "https://localhost/?dp=users");

  makeCertificate("renewed");
  const std::string look = "openssl s_client -connect 127.0.0.1:" + std::to_string(server.port) +
                           " < /dev/null 2>/dev/null | grep -q 'subject=.*renewed'";
  // The certificate was replaced while the server runs. Connections must show the new one without
  // a restart, which may take a moment.
  EXPECT_TRUE(WaitFor([&] { return system(look.c_str()) == 0; }));
}

TEST_F(WebServerTest, GivesUpPagesThatTakeTooLong) {
  WriteFile("preferences.cfga",
            "preferences = { miscellaneous = { ipc_timeout = 1 } security = { trusted_hosts = \"127.0.0.1\" } }");
  WriteFile("system.cfg", "system = { setup_done = true }");
  WriteFile("templates/hang.cfv", "{= int i; while (true) i = 1 =}");
  RunningServer server(logAnalysisInfo);
  // The endless page must be given up after the short timeout. The answer also offers the address
  // with a shorter period, d=last7, in place of the year.
  const HttpResponse response = Browser(server.port).Get("/?dp=hang&d=2026");
  EXPECT_EQ(response.status, 503);
  EXPECT_THAT(response.body, AllOf(HasSubstr("takes too long"), HasSubstr("d=last7")));
}

// A process that is stopped, like one that waits for a folder of a machine that is away, does not even end when it is
// asked to.
TEST_F(WebServerTest, HasNewProcessesForThoseThatHang) {
  // With a single process for pages, the next visitor can only be served if a new one is started
  // for the one that hangs.
  WriteFile("preferences.cfga",
            "preferences = { miscellaneous = { ipc_timeout = 1 } security = { trusted_hosts = \"127.0.0.1\" } "
            "server = { maximum_number_of_threads = 1 } }");
  WriteFile("system.cfg", "system = { setup_done = true }");
  // The shell stops its parent, which is the process that makes the page. A stopped process does
  // not act on a request to end until it is continued; only SIGKILL works at once.
  WriteFile("templates/hang.cfv",
            "{= volatile.stop = ''; volatile.stop.0 = '-c'; volatile.stop.1 = 'kill -STOP $PPID'; "
            "exec('/bin/sh', 'volatile.stop', true) =}");
  RunningServer server(logAnalysisInfo);
  // Noted before the page is asked for, while it is the only one. The test ends it itself below,
  // as it may still be stopped.
  const pid_t hanging = server.Processes("page_worker").at(0);
  EXPECT_THAT(Browser(server.port).Get("/?dp=hang").body, HasSubstr("takes too long"));
  EXPECT_EQ(Browser(server.port).Get("/").status, 200);
  kill(hanging, SIGKILL);
}

TEST_F(WebServerTest, WhatKeepsItFromStartingIsSaidInOneLine) {
  RunningServer first(logAnalysisInfo);
  const std::string port = std::to_string(first.port);
  struct Case {
    std::vector<std::string> options;
    const char* named;
  };
  // A port that the first server holds, a name that cannot be resolved, an address that this
  // machine does not have, and HTTPS without a certificate. The message must name the setting,
  // address, port or file concerned.
  const Case cases[] = {
      {{"-wsp", port}, port.c_str()},
      {{"-preferences.server.server_hostname", "no-such-host.invalid"}, "server.server_hostname"},
      {{"-preferences.server.server_hostname", "192.0.2.77"}, "192.0.2.77"},
      {{"-preferences.server.https", "true"}, "server.crt"},
  };
  for (const Case& c : cases) {
    // Port 0 lets the system choose, so the other cases do not fail because of the port. The
    // options of a case come after it, and in the first case its own -wsp takes effect.
    std::vector<std::string> arguments = {"-ws", "t", "-wsp", "0"};
    arguments.insert(arguments.end(), c.options.begin(), c.options.end());
    const RunResult result = Run(arguments);
    EXPECT_EQ(result.status, 255) << c.named;
    EXPECT_THAT(result.errors, HasSubstr(c.named));
    EXPECT_EQ(std::count(result.errors.begin(), result.errors.end(), '\n'), 1) << result.errors;
  }
}

TEST_F(WebServerTest, AnotherServerMayRunItForEachPage) {
  // Web servers hand over the words of a query without "=", and no options of ours: the data lies beside the program.
  const std::string beside = directory + "korvane";
  // The link points to the old path of the program, which exchange returns while it makes
  // `program` the link. From here on Run starts the program through it.
  std::filesystem::create_symlink(std::exchange(program, beside), beside);
  std::string knownVersion = "none";
  // The announced length is 8, which covers "code=xyz" but not the rest of the input. The page
  // must show "xyz" only. The version is captured by reference, so a later change of it goes into
  // the next request.
  const auto answer = [&](const std::string& query, const std::vector<std::string>& words = {}) {
    const RunResult result =
        Run(words,
            {"GATEWAY_INTERFACE=CGI/1.1", "REQUEST_METHOD=POST", "QUERY_STRING=" + query, "CONTENT_LENGTH=8",
             "REMOTE_ADDR=127.0.0.1", "HTTP_HOST=x", "HTTP_IF_NONE_MATCH=" + knownVersion},
            "code=xyz and more");
    EXPECT_EQ(result.status, 0) << result.errors;
    return result.output;
  };
  const std::string page = answer("dp=setup");
  EXPECT_THAT(page, testing::StartsWith("Status: 200 OK\r\n"));
  EXPECT_THAT(page, AllOf(HasSubstr("\r\n\r\n<!DOCTYPE html>"), HasSubstr("value=\"xyz\"")));

  // It has one address, which its pages also ask for their files.
  EXPECT_THAT(page, HasSubstr("href=\"?getdirect+style-8.1.1.css\""));
  EXPECT_THAT(answer("getdirect+style-8.1.1.css"),
              AllOf(HasSubstr("Status: 200 OK"), HasSubstr("text/css"), HasSubstr("body {")));
  // A slash in front and spaces at the end do not prevent the file from being found, and the
  // answer gives its plain name for saving.
  EXPECT_THAT(answer("getdirect+/style-8.1.1.css  "),
              AllOf(HasSubstr("Status: 200 OK"), HasSubstr("filename*=UTF-8''style-8.1.1.css")));
  EXPECT_THAT(answer("getdirect+../users.cfg"), testing::StartsWith("Status: 404 "));
  const std::string style = answer("getdirect+style-8.1.1.css"), tag = "ETag: ";
  // Takes the 34 characters after "ETag: " and sends them back as the version that the browser
  // has. The answer is then 304 with headers only.
  knownVersion = style.substr(style.find(tag) + tag.size(), 34);
  EXPECT_THAT(answer("getdirect+style-8.1.1.css"),
              AllOf(testing::StartsWith("Status: 304 "), testing::EndsWith("\r\n\r\n")));

  // No word of a visitor is a command.
  AddAction("attack", "write_file('" + directory + "attacked', 'x')");
  // Ways in which the words of a query could be taken for options or for the names of the
  // program's own processes. Each must be ignored and give the page that the query asks for.
  const std::vector<std::string> attacks[] = {{"noncgi", "-a", "attack"},
                                              {"background", "-a", "attack"},
                                              {"-a", "attack"},
                                              {"-scheduler"},
                                              {"page_worker"},
                                              {"--help"}};
  for (const std::vector<std::string>& words : attacks) {
    EXPECT_THAT(answer("dp=setup", words), testing::StartsWith("Status: 200 OK\r\n")) << words[0];
  }
  EXPECT_FALSE(std::filesystem::exists(directory + "attacked"));
  // Without a request there are commands, whoever is named as a user of another server.
  EXPECT_EQ(Run({"-a", "attack"}, {"REMOTE_USER=x"}).status, 0);
  EXPECT_TRUE(std::filesystem::exists(directory + "attacked"));
}

}  // namespace
