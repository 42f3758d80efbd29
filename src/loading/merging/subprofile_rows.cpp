/*
 * Reads the main table of a subprofile in ranges of rows, from a local database or over HTTP.
 * ReadPiece queues requests, takes the oldest and hands its lines to MergedEntries, so rows arrive
 * in ascending order. A remote request goes through Start and Send; Receive then waits for the
 * answer, checks its proof and cuts the body into lines. LookForServer, where it is used, has to
 * run before the first Read, which raises the error it kept.
 */
#include "loading/merging/subprofile_rows.h"

#include <algorithm>
#include <charconv>
#include <chrono>

#include "base/digests.h"
#include "base/errors.h"
#include "base/system_facts.h"
#include "base/terminal_text.h"
#include "config/messages.h"
#include "config/process_state.h"
#include "config/profile.h"
#include "loading/parsing_servers/protocol.h"
#include "net/peer_proofs.h"
#include "net/shared_secret.h"
#include "tasks/safe_points.h"

namespace {

constexpr uint64_t mostRowsAtOnce = 100'000;
constexpr uint64_t largeAnswer = 32 << 20;
constexpr uint64_t longestRow = 16 << 20;
constexpr size_t mostRequests = 3;
constexpr unsigned secondsToConnect = 10;
constexpr unsigned secondsToAnswer = 150;  // the server itself gives up earlier
// A server that has much to do says so.
constexpr auto longestWait = std::chrono::minutes(10);
constexpr auto pauseBetweenAttempts = std::chrono::seconds(5);

// The whole text has to be a number. Anything else gives UINT64_MAX, which Receive refuses as the
// length of a row.
uint64_t ReadLength(std::string_view text) {
  uint64_t number = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
  return error == std::errc() && end == text.data() + text.size() ? number : UINT64_MAX;
}

[[noreturn]] void RaiseLost(const std::string& reason) {
  throw Error("$lang_messages.ERROR_SUBPROFILE_UNREACHABLE", {reason});
}

// Rows count from 0 but loadorder from 1, hence the bounds: rows 0 to 99,999 are those with
// loadorder > 0 and <= 100000.
std::string GetStatement(uint64_t first, uint64_t end) {
  return "select * from main_table where loadorder > " + std::to_string(first) +
         " and loadorder <= " + std::to_string(end);
}

}  // namespace

// The last known row is asked for again: it tells whether the others are still there.
SubprofileRows::SubprofileRows(RunContext& ctx, const Subprofile& subprofile, const SubprofileMark& known)
    : ctx(ctx),
      subprofile(subprofile),
      known(known),
      nextRow(std::max<uint64_t>(known.rows, 1) - 1),
      rowsAtOnce(mostRowsAtOnce) {
  if (!subprofile.IsHere()) secret = GetSharedSecret(ctx);
}

// --- Requests

void SubprofileRows::Ask() {
  const uint64_t first = std::exchange(nextRow, nextRow + rowsAtOnce);
  Start(underWay.emplace_back(Request{first, nextRow, GetStatement(first, nextRow)}));
}

void SubprofileRows::Start(Request& request) {
  if (subprofile.IsHere()) return;  // it is answered when its turn comes
  request.target = "/ksqlquery?p=" + subprofile.profile + "&q=" + ReplaceAll(request.statement, " ", "%20");
  Send(request);
}

// Opens a new connection each time; WaitForAnswer also calls this to repeat a request. The proof
// is then made anew for the present time, and CheckAnswer measures the answer against this latest
// one.
void SubprofileRows::Send(Request& request) {
  constexpr std::string_view tls = "https://";
  const bool usesTls = subprofile.hostname.starts_with(tls);
  const std::string host = subprofile.hostname.substr(usesTls ? tls.size() : 0);
  std::string reason;
  const auto whenIdle = [] { StopIfCancelled(); };
  const int descriptor = ConnectDescriptor(host, subprofile.port, false, reason, {secondsToConnect, whenIdle});
  if (descriptor < 0) RaiseLost(reason);
  request.socket = std::make_unique<PISocket>(descriptor);
  request.socket->timeoutSeconds = secondsToAnswer;
  request.socket->whenIdle = whenIdle;
  request.socket->ExpectPace();
  if (usesTls) reason = request.socket->StartTLS(host);
  if (!reason.empty()) RaiseLost(reason);
  request.proof = MakeRequestProof(secret, request.target, time(nullptr));
  const bool isSent = request.socket->WriteString("GET " + request.target + " HTTP/1.0\r\nHost: " + host +
                                                  "\r\nKorvane-Proof: " + request.proof + "\r\n\r\n");
  if (!isSent) RaiseLost(request.socket->DescribeEnd());
}

// --- Answers

SubprofileRows::AnswerHead SubprofileRows::ReadHead(PISocket& socket) {
  constexpr size_t mostLines = 100;
  const std::string statusLine = socket.ReadLine();
  if (statusLine.empty()) RaiseLost(socket.DescribeEnd());
  // "HTTP/1.0 200 OK" has its first space at 8, so the status is "200 OK". Without a space, npos +
  // 1 wraps to 0 and the whole line stays.
  const size_t protocol = statusLine.starts_with("HTTP/") ? statusLine.find(' ') + 1 : 0;
  AnswerHead answer{.status = statusLine.substr(protocol)};
  for (size_t i = 0; i < mostLines; i++) {
    const std::string line = socket.ReadLine();
    if (line.empty()) return answer;
    const std::string header = ToLowerASCII(line.substr(0, line.find(':')));
    // In a line without a colon the name is the whole line; min keeps substr from starting beyond
    // the end, which would throw.
    const std::string value(
        TrimLeadingWhitespace(std::string_view(line).substr(std::min(header.size() + 1, line.size()))));
    if (header == "content-type") answer.type = value;
    if (header == "content-length") answer.length = ReadLength(value);
    if (header == "korvane-rows") answer.numbering = value;
    if (header == "korvane-proof") answer.proof = value;
  }
  return {};
}

SubprofileRows::AnswerHead SubprofileRows::WaitForAnswer(Request& request) {
  using Clock = std::chrono::steady_clock;
  const auto begin = Clock::now();
  for (;;) {
    AnswerHead answer = ReadHead(*request.socket);
    // Only a 503 is waited out. After longestWait it is returned like other answers, and
    // CheckAnswer raises an error.
    if (!answer.status.starts_with("503") || Clock::now() - begin > longestWait) return answer;
    for (const auto pause = Clock::now(); Clock::now() - pause < pauseBetweenAttempts;) {
      StopIfCancelled();
      SleepMilliseconds(100);
    }
    Send(request);
  }
}

void SubprofileRows::CheckAnswer(const Request& request, const AnswerHead& answer) {
  const bool isOk = answer.status.starts_with("200");
  if (!isOk && answer.type.starts_with("text/plain")) throw PlainError(MakePlainLine(request.socket->ReadLine()));
  if (answer.status.starts_with('5')) RaiseLost(MakePlainLine(answer.status));
  if (!isOk || answer.numbering.empty()) throw Error("$lang_messages.ERROR_SUBPROFILE_VERSION");
  if (!EqualInConstantTime(answer.proof, MakeAnswerProof(secret, request.proof, answer.numbering)))
    throw Error("$lang_messages.ERROR_PARSING_SERVER_PASSWORD");
}

// The length of the answer tells whether all of it has come.
std::string SubprofileRows::Receive(Request& request, const LineSink& take) {
  constexpr std::string_view lineEnd = "\r\n";
  const AnswerHead answer = WaitForAnswer(request);
  CheckAnswer(request, answer);
  PISocket& socket = *request.socket;
  std::string line;
  for (uint64_t received = 0; received < answer.length;) {
    const std::string lengthLine = socket.ReadLine();
    const uint64_t length = ReadLength(lengthLine);
    if (lengthLine.empty()) RaiseLost(socket.DescribeEnd());
    // Has to come before resize: UINT64_MAX plus 2 would wrap round to 1.
    if (length > longestRow) throw Error("$lang_messages.ERROR_SUBPROFILE_VERSION");
    line.resize(length + lineEnd.size());
    if (socket.ReadBytes(line.data(), line.size()) != line.size()) RaiseLost(socket.DescribeEnd());
    take(std::string_view(line).substr(0, length));
    // Counts the framing as well: a row of 120 bytes takes 3 + 2 for its length line and 120 + 2
    // for itself, 127 in all.
    received += lengthLine.size() + lineEnd.size() + line.size();
  }
  // Later requests become smaller, say 50,000 rows and then 25,000; those under way keep their
  // size. With 0, a request would cover no rows and ReadPiece would never find the last piece.
  if (answer.length > largeAnswer) rowsAtOnce = std::max<uint64_t>(rowsAtOnce / 2, 1);
  return answer.numbering;
}

std::string SubprofileRows::Answer(Request& request, const LineSink& take) {
  if (!subprofile.IsHere()) return Receive(request, take);
  return PrintQuery(FindSubprofile(ctx, subprofile), request.statement, take);
}

void SubprofileRows::LookForServer() {
  if (subprofile.IsHere()) return;
  try {
    Request request{.statement = GetStatement(0, 1)};
    Start(request);
    Receive(request, [](std::string_view) {});
  } catch (const Error&) {
    silence = std::current_exception();
  }
}

SubprofileRows::Piece SubprofileRows::ReadPiece(MergedEntries& entries) {
  if (silence) std::rethrow_exception(silence);
  // The first call sends one request, as nobody knows yet whether more will follow. After a full
  // piece three are under way: one is taken, two remain, and the next call adds one.
  do {
    Ask();
  } while (!subprofile.IsHere() && underWay.size() < (hasMany ? mostRequests : 1));
  Request request = std::move(underWay.front());
  underWay.pop_front();

  // Includes the known row, as the size of the request does: one for 499 to 100,499 is full with
  // 100,000 rows, of which 99,999 are new.
  uint64_t rows = 0;
  bool hasHeader = false;
  std::string lastLine;
  // Stays false when a request that covers the last known row brings no row at all. With 500 known
  // rows, nextRow starts at 499: the first line is row 499, loadorder 500, and is compared instead
  // of packed; row 500 is the first new one.
  Piece piece{.hasKnownRows = request.first >= known.rows};
  piece.numbering = Answer(request, [&](std::string_view line) {
    if (!std::exchange(hasHeader, true)) return entries.TakeHeader(ctx, line);
    lastLine = line;
    const uint64_t row = request.first + rows++;
    if (row < known.rows) {
      piece.hasKnownRows = known.lastRow.empty() || ComputeMD5HexOfString(line) == known.lastRow;
      return;
    }
    entries.TakeRow(line);
    // Row 500 must carry loadorder 501. The next update starts from the count of rows, so after a
    // gap it would ask for the wrong ones.
    if (entries.GetLastRow() != row + 1) throw PlainError("Log entries are missing or came twice.");
  });
  if (!hasHeader) throw Error("$lang_messages.ERROR_SUBPROFILE_VERSION");
  if (rows > 0) piece.lastRow = ComputeMD5HexOfString(lastLine);
  // Answers that are under way tell of a later moment. What was added meanwhile comes with the next update.
  piece.isLast = rows < request.end - request.first;
  hasMany = !piece.isLast;
  return piece;
}

uint64_t SubprofileRows::CountRows() {
  Request request{.statement = "select max(loadorder) from main_table"};
  std::string number;
  try {
    Start(request);
    // The header comes first, and the value then overwrites it. As loadorder has no gaps, the
    // highest one is also the number of rows.
    Answer(request, [&](std::string_view line) { number = line; });
  } catch (const Error& error) {
    throw Error("$lang_messages.ERROR_SUBPROFILE", {subprofile.GetName(), GetErrorText(ctx, error)});
  }
  return strtoull(number.c_str(), nullptr, 10);  // 0 when it has none
}

SubprofileRows::Piece SubprofileRows::Read(MergedEntries& entries) {
  try {
    return ReadPiece(entries);
  } catch (const Error& error) {
    throw Error("$lang_messages.ERROR_SUBPROFILE", {subprofile.GetName(), GetErrorText(ctx, error)});
  }
}
