#include "reports/smtp_client.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <csignal>

#include "config/node_access.h"
#include "foundation/base64.h"
#include "logsource/remote/servers.h"
#include "reports/mail_message.h"
#include "script/interp/evaluate.h"
#include "support/error_of.h"
#include "support/installed_context.h"
#include "support/mail_server.h"

using testing::Contains;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

class SmtpClientTest : public testing::Test, protected InstalledContext {
 protected:
  SmtpClientTest() { signal(SIGPIPE, SIG_IGN); }

  // Sends a mail to the server, which then stops. Returns the error, or "no error".
  std::string Send(LoopbackMailServer& server, MailServer how = {}, const std::string& recipients = "b@example.com",
                   const std::string& message = "Subject: Hits\n\nMany") {
    how.host = "127.0.0.1";
    how.port = server.GetPort();
    const std::string error =
        ErrorOf([&] { SendSMTPMessage(ctx, how, "Reports <a@example.com>", recipients, message); });
    server.Stop();
    return error;
  }

  std::string ReadMail(const std::string& mail, const std::string& expression) {
    return ::ReadMail(installation.Path(), mail, expression);
  }
};

TEST_F(SmtpClientTest, DeliversAnyTextUnchanged) {
  const std::string text = "Süd\n.\n..two dots\n.hidden \n" + std::string(3000, 'x') + "\na\rb = c\t\n\nFrom here\n";
  LoopbackMailServer server({.hangsUp = true});
  EXPECT_EQ(
      Send(server, {}, "\"Zürich, Sales\" <b@example.com>; c@example.com ,",
           "Subject: Hits in Süd, " + std::string(80, 'y') + "ü\nTo: \"Zürich, Sales\" <b@example.com>\n\n" + text),
      "no error");
  EXPECT_THAT(server.commands,
              testing::ElementsAre(StartsWith("EHLO "), "MAIL FROM:<a@example.com>", "RCPT TO:<b@example.com>",
                                   "RCPT TO:<c@example.com>", "DATA", "QUIT"));
  ASSERT_EQ(server.mails.size(), 1U);
  const std::string& mail = server.mails[0];
  EXPECT_EQ(ReadMail(mail, "mail['subject']"), "Hits in Süd, " + std::string(80, 'y') + "ü");
  EXPECT_EQ(ReadMail(mail, "mail['to'].addresses[0].display_name + '|' + mail['from']"),
            "Zürich, Sales|Reports <a@example.com>");
  EXPECT_EQ(ReadMail(mail, "mail['date'].datetime.year > 2000 and '@' in mail['message-id']"), "True");
  EXPECT_EQ(ReadMail(mail, "mail.get_payload(decode=True).decode()"), text);
}

TEST_F(SmtpClientTest, SignsInOnlyWhereThePasswordIsSafe) {
  const TestCertificate tls(installation, "127.0.0.1");
  const std::string password = std::string(60, 'p');
  const std::string plain = "AUTH PLAIN " + EncodeBase64(std::string("\0me\0", 4) + password);
  struct Case {
    LoopbackMailServer::Behaviour behaviour;
    std::string command;
  };
  const Case cases[] = {
      {{.login = "PLAIN LOGIN", .certificate = tls.certificate, .key = tls.key}, "bWU= " + EncodeBase64(password)},
      {{.certificate = tls.certificate, .key = tls.key, .hasTLSFromStart = true}, "bWU= " + EncodeBase64(password)},
      {{.login = "PLAIN"}, plain},  // in the clear, but on the same machine
  };
  for (const Case& c : cases) {
    LoopbackMailServer server(c.behaviour);
    EXPECT_EQ(Send(server, {.hasTLSFromStart = c.behaviour.hasTLSFromStart, .username = "me", .password = password}),
              "no error");
    EXPECT_THAT(server.commands, Contains(c.command));
    EXPECT_EQ(server.mails.size(), 1U);
  }

  setenv("SSL_CERT_FILE", "/dev/null", 1);  // nobody vouches for the server any more
  const LoopbackMailServer::Behaviour stranger{.login = "LOGIN", .certificate = tls.certificate, .key = tls.key};
  LoopbackMailServer refused(stranger), accepted(stranger);
  EXPECT_THAT(Send(refused, {.username = "me", .password = password}), HasSubstr("self-signed certificate"));
  EXPECT_THAT(refused.commands, Not(Contains("AUTH LOGIN")));
  EXPECT_EQ(Send(accepted, {.username = "me", .password = password, .security = "unchecked"}), "no error");
}

TEST_F(SmtpClientTest, SaysWhyAMailIsRefused) {
  LoopbackMailServer first({.refused = "x@"}), second({.refused = "x@"}), third({.login = "LOGIN"}),
      fourth({.login = "NTLM"});
  EXPECT_THAT(Send(first, {}, "x@example.com"), HasSubstr("refused x@example.com (550 5.1.1 nobody has this name)"));
  EXPECT_TRUE(first.mails.empty());
  EXPECT_THAT(Send(second, {}, "x@example.com, b@example.com"), StartsWith("The mail went to b@example.com."));
  EXPECT_EQ(second.mails.size(), 1U);
  const std::string error = Send(third, {.username = "me", .password = "wrong one"});
  EXPECT_THAT(error, HasSubstr("does not let the user 'me' in: 535 5.7.8 not *****"));
  EXPECT_THAT(Send(fourth, {.username = "me", .password = "p"}), HasSubstr("It offers: AUTH NTLM"));
}

TEST_F(SmtpClientTest, TriesAgainForThoseWhoMustWait) {
  const std::chrono::seconds pauses[] = {std::chrono::seconds(0), std::chrono::seconds(0)};
  for (const int postponements : {2, 9}) {
    LoopbackMailServer server({.refused = "x@", .postponements = postponements});
    const MailServer how{.host = "127.0.0.1", .port = server.GetPort()};
    const std::string error = ErrorOf([&] {
      SendSMTPMessage(ctx, how, "a@example.com", "b@example.com, x@example.com, c@example.com", "Text", pauses);
    });
    server.Stop();
    if (postponements == 2) {
      EXPECT_THAT(error, StartsWith("The mail went to b@example.com, c@example.com."));
      EXPECT_EQ(server.mails.size(), 1U);
    } else {
      EXPECT_THAT(error, HasSubstr("b@example.com (450 4.2.0 greylisted), c@example.com (450 4.2.0 greylisted)"));
    }
    EXPECT_EQ(std::ranges::count(server.commands, "RCPT TO:<x@example.com>"), 1) << "no is no";
  }
}

TEST_F(SmtpClientTest, LetsNobodyAddCommands) {
  for (const char* address :
       {"b@example.com>\r\nRCPT TO:<c@example.com", "<b@example.com\nDATA>", "b@x> SIZE=1", " , "}) {
    LoopbackMailServer server({});
    EXPECT_THAT(Send(server, {}, address), HasSubstr("is no mail address")) << address;
    EXPECT_TRUE(server.commands.empty());
  }
}

TEST_F(SmtpClientTest, ServesScripts) {
  LoopbackMailServer server({.refused = "x@"});
  const std::string place = "'127.0.0.1:" + std::to_string(server.GetPort()) + "'";
  GetCompiledCode(ctx, "send_email('a@example.com', 'b@example.com', 'Subject: From a script\n\nText', " + place + ")");
  EXPECT_EQ(state.volatileNode->FindSubnode(ctx, "send_email_error_message"), nullptr);
  GetCompiledCode(ctx, "send_email('a@example.com', 'x@example.com', 'Text', " + place + ")");
  EXPECT_THAT(GetNodeString(ctx, state.volatileNode, "send_email_error_message"), HasSubstr("nobody has this name"));
  EXPECT_THAT(ErrorOf([&] { GetCompiledCode(ctx, "send_email('', '', '', '')"); }),
              StartsWith("Invalid sender in send_email(): ''"));
  server.Stop();
  ASSERT_EQ(server.mails.size(), 1U);
  EXPECT_EQ(ReadMail(server.mails[0], "mail['subject'] + '|' + mail.get_content()"), "From a script|Text\n");
}
