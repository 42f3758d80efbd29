#include "web/peer_query.h"

#include <fcntl.h>

#include <cstdio>
#include <cstdlib>

#include "base/directories.h"
#include "base/errors.h"
#include "base/files.h"
#include "base/memory_share.h"
#include "base/system_facts.h"
#include "config/config_node.h"
#include "config/installation.h"
#include "config/language.h"
#include "config/messages.h"
#include "config/process_state.h"
#include "config/profile.h"
#include "database/printed_rows.h"
#include "net/peer_proofs.h"
#include "net/shared_secret.h"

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

Question ReadQuestion(std::string_view query) {
  const size_t end = query.find("&q=");
  if (!query.starts_with("p=") || end == query.npos) throw PlainError("Ask as in /ksqlquery?p=PROFILE&q=SELECT");
  return {std::string(query.substr(2, end - 2)), ReplaceAll(query.substr(end + 3), "%20", " ")};
}

// A file without a name, which goes with the last one who has it open.
Descriptor MakeTemporaryFile() {
  std::string path = GetLogAnalysisInfoDirectory() + "TemporaryFiles/peer_query.XXXXXX";
  CreateParentDirectories(path);
  Descriptor file(mkostemp(path.data(), O_CLOEXEC));
  if (!file.IsOpen()) throw Error("$lang_messages.ERROR_WRITE_FILE", {path, SystemErrorText(errno)});
  unlink(path.c_str());
  return file;
}

HttpAnswer AnswerPeer(RunContext& ctx, const PageRequest& request, const std::string& secret) {
  const Question question = ReadQuestion(request.http.Query());
  ProcessState& state = ctx.processState;
  state.profile = IsProfileName(question.profile) ? state.profiles->FindSubnode(question.profile) : nullptr;
  if (!state.profile) throw Error("$lang_messages.ERROR_NO_SUCH_PROFILE");
  SelectCurrentLanguage(ctx);

  HttpAnswer answer{.file = MakeTemporaryFile()};
  ScopedFile lines(fdopen(fcntl(answer.file.Get(), F_DUPFD_CLOEXEC, 0), "w"));
  const std::string numbering = PrintQuery(GetProfile(state.profile), question.statement, [&](std::string_view line) {
    fprintf(lines, "%zu\r\n", line.size());
    WriteBytes(lines, line.data(), line.size());
    WriteBytes(lines, "\r\n", 2);
  });
  lines.Close();
  lseek(answer.file.Get(), 0, SEEK_SET);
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
