/*
 * Answers a query that another server sends for the log entries of one profile, or refuses it with
 * a line of plain text. AnswerPeerQuery checks the proof in the request first; only then is the
 * query string taken apart, the profile looked up and the statement run. The rows go to a file
 * while they are printed, and the headers are made afterwards from what the run returned.
 */
#include "web/peer_query.h"

#include <ctime>

#include "base/errors.h"
#include "base/memory_share.h"
#include "config/config_node.h"
#include "config/language.h"
#include "config/messages.h"
#include "config/process_state.h"
#include "config/profile.h"
#include "database/printed_rows.h"
#include "net/peer_proofs.h"
#include "net/shared_secret.h"
#include "web/answer_file.h"

namespace {

HttpAnswer Refuse(int status, std::string_view text) {
  return {.status = status,
          .headers = "Content-Type: text/plain; charset=UTF-8\r\nCache-Control: no-store\r\n",
          .body = std::string(text) + "\n"};
}

struct Question {
  std::string profile;
  std::string statement;
};

// The first "&q=" divides the two, so a later one stays in the statement: "p=site&q=a%20b" has it
// at 6 and gives "site" and "a b".
Question ReadQuestion(std::string_view query) {
  const size_t end = query.find("&q=");
  if (!query.starts_with("p=") || end == query.npos) throw PlainError("Ask as in /ksqlquery?p=PROFILE&q=SELECT");
  return {std::string(query.substr(2, end - 2)), ReplaceAll(query.substr(end + 3), "%20", " ")};
}

HttpAnswer AnswerPeer(RunContext& ctx, const PageRequest& request, const std::string& secret) {
  const Question question = ReadQuestion(request.http.Query());
  ProcessState& state = ctx.processState;
  state.profile = IsProfileName(question.profile) ? state.profiles->FindSubnode(question.profile) : nullptr;
  if (!state.profile) throw Error("$lang_messages.ERROR_NO_SUCH_PROFILE");
  SelectCurrentLanguage(ctx);

  AnswerFile lines;
  // The length leaves out the CR LF after the line: "abc" becomes "3", CR LF, "abc", CR LF. An
  // error halfway through still ends as a refusal, since no answer exists before the query is
  // done.
  const std::string numbering = PrintQuery(GetProfile(state.profile), question.statement, [&](std::string_view line) {
    lines.Write(std::to_string(line.size()) + "\r\n");
    lines.Write(line);
    lines.Write("\r\n");
  });
  HttpAnswer answer{.file = lines.Finish()};
  answer.headers = "Content-Type: text/plain; charset=UTF-8\r\nCache-Control: no-store\r\nKorvane-Rows: " + numbering +
                   "\r\nKorvane-Proof: " + MakeAnswerProof(secret, request.http.Header("korvane-proof"), numbering) +
                   "\r\n";
  return answer;
}

}  // namespace

bool IsPeerQuery(const HttpRequest& request) {
  return request.method == "GET" && request.Path() == "/ksqlquery";
}

HttpAnswer AnswerPeerQuery(RunContext& ctx, const PageRequest& request) {
  // The server hands the request out again with this set when the first attempt took too long, so
  // the query must not be run again here.
  if (!request.pageInstead.empty()) return Refuse(503, "The query took too long.");
  ctx.processState.SetUpRoot(ctx);
  ctx.processState.servesVisitor = true;
  try {
    const std::string secret = GetSharedSecret(ctx);
    switch (CheckRequestProof(secret, request.http.target, request.http.Header("korvane-proof"), time(nullptr))) {
      case ProofState::Wrong:
        return Refuse(403, GetMessageText(ctx, "$lang_messages.ERROR_PARSING_SERVER_PASSWORD"));
      case ProofState::Late:
        return Refuse(403, GetMessageText(ctx, "$lang_messages.ERROR_CLOCKS_DIFFER"));
      case ProofState::Right:
        LiftMemoryLimit();
        return AnswerPeer(ctx, request, secret);
    }
  } catch (const Error& error) {
    return Refuse(400, GetErrorText(ctx, error));
  }
  return {};
}
