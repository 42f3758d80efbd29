/*
 * Sends mails through SendSMTPMessage() to a mail server that runs for the test, and compares the
 * errors with what arrived. The ports of that server behave differently, in encryption, in ways to
 * sign in and in what they offer, so a test chooses a situation by its port. Send() fills in the
 * address and takes the user, password and pauses from members, which keep their values from one
 * call to the next within a test. What arrived is read back with Python expressions on the parsed
 * mail, counted from 1. While a WaitingMails object collects for a job, failures show up in its
 * Finish() and not in Send().
 */
#include <gmock/gmock.h>

#include <algorithm>
#include <csignal>

#include "base/threads.h"
#include "config/node_access.h"
#include "logs/remote/servers.h"
#include "reports/mail/mail_message.h"
#include "reports/mail/mail_sending.h"
#include "reports/mail/waiting_mails.h"
#include "script/interp/evaluate.h"
#include "support/error_of.h"
#include "support/installed_context.h"
#include "support/mail_server.h"

using testing::AllOf;
using testing::HasSubstr;
using testing::StartsWith;

class SmtpClientTest : public testing::Test, protected InstalledContext {
 protected:
  // Writing to a connection that the other side has closed raises SIGPIPE, which would end the
  // whole test program. Ignored, it leaves an ordinary error of the write.
  SmtpClientTest() { signal(SIGPIPE, SIG_IGN); }

  // Sends a mail to the server's port. Returns the error, or "no error".
  std::string Send(int port, const std::string& recipients = "b@example.com",
                   const std::string& message = "Subject: Hits\n\nMany") {
    how.host = GetOwnAddress();
    how.port = static_cast<uint16_t>(port);
    // On this port TLS starts with the first byte. The others begin in the clear.
    how.hasTLSFromStart = port == 2465;
    return ErrorOf(ctx, [&] { SendSMTPMessage(ctx, how, "Reports <a@example.com>", recipients, message, pauses); });
  }

  // Must stay above the server, which takes certificate and key from it: members are initialized
  // in the order of their declaration.
  const TestCertificate tls{installation};
  const TestMailServer server{tls.certificate, tls.key};
  MailServer how;
  // Waits between the tries of one mail, so two pauses allow three tries. Empty means a single
  // try.
  std::vector<std::chrono::seconds> pauses;
};

TEST_F(SmtpClientTest, DeliversAnyTextUnchanged) {
  // Each part is something that mail transport could change: a lone dot ends a message in SMTP,
  // other dots at the start of a line are doubled on the way, lines may have at most 998
  // characters, and a single carriage return, blanks at the end of a line and "From " at its start
  // are easily altered.
  const std::string text = "Süd\n.\n..two dots\n.hidden \n" + std::string(3000, 'x') + "\na\rb = c\t\n\nFrom here\n";
  for (const int port : {2525, 2527}) {
    EXPECT_EQ(
        Send(port, "\"Zürich, Sales\" <b@example.com>; c@example.com ,",
             "Subject: Hits in Süd, " + std::string(80, 'y') + "ü\nTo: \"Zürich, Sales\" <b@example.com>\n\n" + text),
        "no error");
  }
  ASSERT_EQ(server.CountMails(), 2);
  EXPECT_EQ(server.Read(1, "mail['x-from'] + ' to ' + mail['x-to']"), "a@example.com to b@example.com c@example.com");
  // An encoded word in a header has at most 75 characters, so this subject needs several, which
  // must join again without a gap.
  EXPECT_EQ(server.Read(1, "mail['subject']"), "Hits in Süd, " + std::string(80, 'y') + "ü");
  EXPECT_EQ(server.Read(1, "mail['to'].addresses[0].display_name + '|' + mail['from']"),
            "Zürich, Sales|Reports <a@example.com>");
  // The message given to Send() has neither of these headers, nor a From. They have to be added
  // while sending.
  EXPECT_EQ(server.Read(1, "mail['date'].datetime.year > 2000 and '@example.com>' in mail['message-id']"), "True");
  EXPECT_EQ(server.Read(1, "mail.get_payload(decode=True).decode()"), text);
}

TEST_F(SmtpClientTest, SignsInOnlyWhereThePasswordIsSafe) {
  how.username = "me";
  // Encoded in base64, 60 characters become 80, more than the 76 after which MIME breaks its
  // lines. A break here would cut the sign-in command in two.
  how.password = std::string(60, 'p');
  std::string logins;
  for (const int port : {2587, 2465, 2527, 2526}) {  // the last one in the clear, but on the same machine
    EXPECT_EQ(Send(port), "no error") << port;
    logins += (port == 2526 ? "PLAIN me " : "LOGIN me ") + how.password + "\n";
  }
  EXPECT_EQ(server.ReadLogins(), logins);
  EXPECT_EQ(server.CountMails(), 4);

  setenv("SSL_CERT_FILE", "/dev/null", 1);  // nobody vouches for the server any more
  EXPECT_THAT(Send(2587), HasSubstr("self-signed certificate"));
  // The same logins as before: the connection ended before the password went out.
  EXPECT_EQ(server.ReadLogins(), logins);
  how.security = "unchecked";
  EXPECT_EQ(Send(2587), "no error");
}

TEST_F(SmtpClientTest, SaysWhyAMailIsRefused) {
  EXPECT_THAT(Send(2525, "nobody@example.com"),
              HasSubstr("refused nobody@example.com (550 5.1.1 nobody has this name)"));
  // With its only recipient refused, the mail must not be sent at all.
  EXPECT_EQ(server.CountMails(), 0);
  // One refusal does not stop the mail for the others, but it is still an error, which first says
  // who got the mail.
  EXPECT_THAT(Send(2525, "nobody@example.com, b@example.com"), StartsWith("The mail went to b@example.com."));
  EXPECT_EQ(server.CountMails(), 1);
  how.username = "me";
  how.password = "wrong one";
  EXPECT_THAT(Send(2587), HasSubstr("does not let the user 'me' in: 535 5.7.8 not *****"));
  EXPECT_THAT(Send(2528), HasSubstr("It offers: AUTH NTLM"));
}

TEST_F(SmtpClientTest, TriesAgainForThoseWhoMustWait) {
  pauses = {std::chrono::seconds(0), std::chrono::seconds(0)};
  // Three tries suffice for later2 and not for later9. In SMTP a 450 is temporary and a 550 final.
  // The second mail goes to later2 alone, so c does not get it again.
  EXPECT_THAT(Send(2525, "later2@example.com, nobody@example.com, later9@example.com, c@example.com"),
              StartsWith("The mail went to c@example.com, later2@example.com. For the others, the mail server " +
                         server.GetPlace() +
                         " refused nobody@example.com (550 5.1.1 nobody has this name), later9@example.com (450 4.2.0 "
                         "greylisted)"));
  EXPECT_EQ(server.Read(1, "mail['x-to']") + "|" + server.Read(2, "mail['x-to']"), "c@example.com|later2@example.com");
}

TEST_F(SmtpClientTest, WaitsOnlyOnceForAServerThatIsAway) {
  pauses = {std::chrono::seconds(0), std::chrono::seconds(0)};
  // Each pause writes one line to stderr, so the lines tell how often the client waited.
  const auto countPauses = [&](int port) {
    testing::internal::CaptureStderr();
    EXPECT_NE(Send(port), "no error");
    const std::string output = testing::internal::GetCapturedStderr();
    return std::ranges::count(output, '\n');
  };
  EXPECT_EQ(countPauses(1), 2);
  // The file holds the time since when this server is away, in its name the address with the port.
  // One that has been away this long gets no more pauses, while port 2 has no such file and is
  // waited for again.
  installation.Write("IPC/MailServerAway-" + GetOwnAddress() + ":1", "0");  // since 1970
  EXPECT_EQ(countPauses(1), 0);
  EXPECT_EQ(countPauses(2), 2);
}

TEST_F(SmtpClientTest, AJobGoesOnWhileItsMailsWait) {
  EnableThreads();
  static constexpr std::chrono::seconds pausesOfJob[] = {std::chrono::seconds(1), std::chrono::seconds(1)};
  pauses = {std::chrono::hours(1)};  // for which nobody waits
  WaitingMails mails(ctx, pausesOfJob);
  // The mail reaches c at once, and only later1 is left waiting. Send() reports success because
  // the rest is now up to the job.
  EXPECT_EQ(Send(2525, "later1@example.com, c@example.com"), "no error");
  EXPECT_EQ(Send(2525, "later9@example.com, nobody@example.com"), "no error");
  EXPECT_EQ(Send(2525, "later1@rude"), "no error");
  EXPECT_EQ(Send(1), "no error");
  testing::internal::CaptureStderr();
  EXPECT_EQ(Send(1), "no error");
  EXPECT_THAT(testing::internal::GetCapturedStderr(), HasSubstr("There is no connection to the mail server"));
  EXPECT_EQ(Send(2525), "no error") << "the server that is away has nothing to do with it";
  EXPECT_EQ(server.CountMails(), 2);

  std::vector<std::string> reasons;
  // Finish() sees the waiting mails through and gives one step for each mail that failed. The two
  // refusals of the second mail share a step, and both mails to port 1 have their own.
  for (const FailedStep& step : mails.Finish()) reasons.push_back(step.reason);
  const std::string away = GetOwnAddress() + ":1";
  EXPECT_THAT(reasons, testing::UnorderedElementsAre(
                           AllOf(HasSubstr("refused nobody@example.com (550"), HasSubstr("later9@example.com (450")),
                           StartsWith("The mail may have arrived"), HasSubstr(away), HasSubstr(away)));
  EXPECT_EQ(mails.CountLateMails(), 1u);
  EXPECT_EQ(server.CountMails(), 4) << "nobody gets a mail twice";
  EXPECT_EQ(server.Read(3, "mail['x-to']") + server.Read(4, "mail['x-to']"), "later1@example.comlater1@rude");
  EXPECT_TRUE(std::filesystem::is_empty(installation + "WaitingMails"));
  EXPECT_THAT(installation.Read("TaskLog"),
              AllOf(HasSubstr("RESULT\tsend_late_mail"), HasSubstr("later9@example.com")));

  pauses = {};
  EXPECT_NE(Send(1), "no error") << "there is no job any more";
}

TEST_F(SmtpClientTest, LetsNobodyAddCommands) {
  // An address is put into the line RCPT TO:<...>. A line break or a '>' in it would end the
  // address there and turn the rest into a command or parameter. The last text contains no address
  // at all.
  for (const char* address :
       {"b@example.com>\r\nRCPT TO:<c@example.com", "<b@example.com\nDATA>", "b@x> SIZE=1", " , "}) {
    EXPECT_THAT(Send(2525, address), HasSubstr("is no mail address")) << address;
  }
}

TEST_F(SmtpClientTest, ServesScripts) {
  const std::string place = "'" + server.GetPlace() + "'";
  GetCompiledCode(ctx, "send_email('a@example.com', 'b@example.com', 'Subject: From a script\n\nText', " + place + ")");
  // An empty text means success, and "missing" would show that the node was not set. A refusal by
  // the server is only noted there, while an invalid sender raises an error.
  EXPECT_EQ(OptionText(state.volatileNode, "send_email_error_message", "missing"), "");
  GetCompiledCode(ctx, "send_email('a@example.com', 'nobody@example.com', 'Text', " + place + ")");
  EXPECT_THAT(GetNodeString(state.volatileNode, "send_email_error_message"), HasSubstr("nobody has this name"));
  EXPECT_THAT(ErrorOf(ctx, [&] { GetCompiledCode(ctx, "send_email('', '', '', '')"); }),
              StartsWith("Invalid sender in send_email(): ''"));
  ASSERT_EQ(server.CountMails(), 1);
  EXPECT_EQ(server.Read(1, "mail['subject'] + '|' + mail.get_content()"), "From a script|Text\n");
}
