/*
 * Sends blocks of log lines to a parsing server over one connection and turns the answers into
 * entries. The constructor connects, and Introduce exchanges proofs in a cycle without log bytes
 * that also carries the profile. Parse then names a whole file to the server or, where that does
 * not work out, sends the text. Either way ReceiveParsedData fetches the result and keeps the two
 * sides in step. The file of the last block and the reader's items carry over from block to block,
 * so the blocks of a connection depend on their order.
 */
#include "loading/parsing_servers/remote_parser.h"

#include <algorithm>
#include <charconv>
#include <utility>

#include "base/digests.h"
#include "base/errors.h"
#include "config/cfg_reader.h"
#include "config/cfg_writer.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "config/profile.h"
#include "loading/parsing_servers/protocol.h"
#include "net/shared_secret.h"

namespace {

constexpr unsigned longestConnecting = 10;   // seconds: the server may be at work for another feeder
constexpr size_t mostParsedBytes = 1 << 30;  // nothing that a block of log lines gives is as long

int Connect(const ParsingPlace& server, const Patience& patience) {
  std::string reason;
  const int descriptor = ConnectDescriptor(server.host, server.port, false, reason, patience);
  if (descriptor < 0) throw PlainError(reason);
  SendWithoutDelay(descriptor);
  return descriptor;
}

std::vector<uint64_t> ReadNumbers(std::string_view text) {
  std::vector<uint64_t> numbers;
  const char* at = text.data();
  const char* end = at + text.size();
  for (uint64_t number = 0;;) {
    // from_chars skips no blanks, so exactly one character is stepped over behind each number: "12
    // 5 x" gives 12 and 5. The end of the text, two blanks in a row or a number too large for 64
    // bits end the list.
    const std::from_chars_result result = std::from_chars(at, end, number);
    if (result.ec != std::errc()) return numbers;
    numbers.push_back(number);
    at = std::min(result.ptr + 1, end);
  }
}

}  // namespace

std::string DescribeParsing(Profile& profile) {
  OwnedNode sent(NewNode(profile.GetContext(), nullptr, sentProfileName));
  for (const char* path : {"log", "database.fields"}) {
    ConfigNode* group = profile.GetNode()->GetSubnodeByPath(path, IfMissing::Raise);
    // Merged into a tree of its own, so that deleting the sources below leaves the profile as it
    // is.
    MergeNode(sent->GetSubnodeByPath(path, IfMissing::Create), group);
  }
  if (ConfigNode* sources = sent->GetSubnodeByPath("log.source")) sources->GetParent()->DeleteSubnode(sources);
  return ToConfigText(sent.get());
}

// The silence is at least 1 second: a negative option would become a huge number when cast to
// unsigned.
FeederSettings::FeederSettings(Profile& profile)
    : fields(GetSentFields(profile)),
      parsing(DescribeParsing(profile)),
      languageName(profile.GetContext().processState.currentLanguage->GetName()),
      secret(GetSharedSecret(profile.GetContext())),
      version(GetParsingVersion(profile.GetContext())),
      secondsOfSilence(
          static_cast<unsigned>(std::max(GetOptionInt(profile.GetContext(), "miscellaneous.ipc_timeout", 60), 1))) {}

RemoteParser::RemoteParser(const ParsingPlace& server, const FeederSettings& settings, std::function<void()> whenIdle)
    : socket(Connect(server, {std::min(settings.secondsOfSilence, longestConnecting), whenIdle})),
      reader(settings.fields, ItemForm::Escaped) {
  // With the default of 60 the server gets 10 seconds for each answer until it has proved itself,
  // and 60 afterwards. With an option of 5 it is 5 all the time.
  socket.timeoutSeconds = std::min(settings.secondsOfSilence, longestConnecting);
  socket.whenIdle = std::move(whenIdle);
  socket.ExpectPace();
  Introduce(settings);
  socket.pace = nullptr;  // it has proved who it is
  socket.timeoutSeconds = settings.secondsOfSilence;
}

// whenIdle may throw, which a destructor must not let out, so it is taken away before anything is
// sent.
RemoteParser::~RemoteParser() {
  if (isAtWork) return;  // it would take the words for lines of the log
  // The answer is of no interest.
  socket.whenIdle = nullptr;
  socket.timeoutSeconds = 1;
  SendLine(socket, "GOODBYE");
}

// Sends no lines yet: first the server has to prove who it is.
void RemoteParser::Introduce(const FeederSettings& settings) {
  const std::string welcome = ReceiveOk(socket);
  if (!welcome.starts_with(greeting)) throw PlainError("it answered '" + welcome + "'");
  const std::string serverChallenge(TrimLeadingWhitespace(std::string_view(welcome).substr(greeting.size())));
  const std::string challenge = MakeChallenge();
  const Proofs proofs(settings.secret, serverChallenge, challenge);
  // "LOG 0" announces no bytes, but it is a full cycle for the server, which answers with PARSED
  // as for any block.
  SendLine(socket, "LOG 0 " + WriteInfo({{"key", proofs.ofFeeder},
                                         {"challenge", challenge},
                                         {"version", settings.version},
                                         {"language", settings.languageName},
                                         {"parsing", settings.parsing}}));
  if (!ReceiveOk(socket).ends_with(proofs.ofServer))
    throw PlainError("it does not know the password parsing_servers.password");
  EntryBlock nothing;
  // The result has to be fetched although it is not used; otherwise the next command would get
  // this one's answers.
  ReceiveParsedData(nothing);
}

bool RemoteParser::ParseWholeFile(LogBlock& block) {
  const std::string_view text(block.text.data(), block.size);
  // A last line without a line end counts, too: "a\nb" gives 1 + 1 = 2 lines, and "a\nb\n" gives 2
  // + 0.
  const auto lines = static_cast<uint64_t>(std::ranges::count(text, '\n')) + !text.ends_with('\n');
  SendLine(socket, "LOG AT " + block.file->pathname);
  EntryBlock entries;
  const LineCounts counts = ReceiveParsedData(entries, lines);
  // Another count means that the server has another file under this name, or could not read it.
  // Parse then sends the text.
  if (counts.lines != lines) return false;
  block.entries = {std::move(entries)};
  block.counts = counts;
  return true;
}

void RemoteParser::Parse(LogBlock& block) {
  // Stays true when an exception leaves this method, and so keeps the destructor from sending
  // GOODBYE in the middle of a block.
  isAtWork = true;
  if (!block.isWholeFile || !ParseWholeFile(block)) ParseText(block);
  isAtWork = false;
}

// The server remembers what the headers say.
void RemoteParser::ParseText(LogBlock& block) {
  // Headers go in front of the first block of a file. Files are compared by pointer, so the blocks
  // of one file must share their ParsedFile.
  const std::string headers = file == block.file ? "" : block.file->headers;
  file = block.file;
  SendLine(socket, "LOG " + std::to_string(headers.size() + block.size) + " " +
                       WriteInfo({{"pathname", file->pathname}, {"latest_time", std::to_string(file->latestTime)}}));
  ReceiveOk(socket);
  socket.WriteBytes(headers);
  socket.WriteBytes({block.text.data(), block.size});

  EntryBlock entries;
  LineCounts counts = ReceiveParsedData(entries);
  const auto sentHeaders = static_cast<uint64_t>(std::ranges::count(headers, '\n'));
  // The server counts the headers sent along as lines of the log. With 3 of them in front of 1000
  // lines it reports 1003, and the block gets 1000.
  counts.lines -= sentHeaders;
  counts.headers -= sentHeaders;
  block.entries = {std::move(entries)};
  block.counts = counts;
}

LineCounts RemoteParser::ReceiveParsedData(EntryBlock& entries, std::optional<uint64_t> linesOfFile) {
  std::string line = ReceiveLine(socket);
  // PARSED follows nevertheless and has to be read. For text that was sent, an ERROR line raises
  // below instead.
  if (linesOfFile && line.starts_with("ERROR ")) line = ReceiveLine(socket);  // it cannot read the file
  RaiseComplaint(line);
  // Skips "PARSED ", which has 7 characters; a shorter line gives an empty text, where substr
  // would throw. The nine numbers are the bytes, lines, accepted and rejected, and five counts
  // that say more about the lines.
  const std::vector<uint64_t> numbers = ReadNumbers(std::string_view(line).substr(std::min<size_t>(7, line.size())));
  if (!line.starts_with("PARSED ") || numbers.size() != 9 || numbers[0] > mostParsedBytes)
    throw PlainError("it answered '" + line + "'");

  SendLine(socket, "200 Ready for parsed data");
  // Memory only for what really comes.
  constexpr size_t step = 4 << 20;
  data.clear();
  // Grows by at most 4 MiB beyond what has arrived: 10 MiB are fetched as 4, 4 and 2.
  while (data.size() < numbers[0]) {
    const size_t received = data.size();
    data.resize(std::min<size_t>(numbers[0], received + step));
    ReceiveBytes(socket, data.data() + received, data.size() - received);
  }
  // When the lines do not match, the bytes have been received all the same, to stay in step, but
  // the reader does not see them.
  if (!linesOfFile || numbers[1] == *linesOfFile) entries = reader.Read({data.data(), data.size()});
  SendLine(socket, "200 Parsed data received");
  ReceiveOk(socket);
  return {.lines = numbers[1],
          .accepted = numbers[2],
          .headers = numbers[4],
          .rejectedByFormat = numbers[5],
          .rejectedByDate = numbers[6],
          .rejectedByFilter = numbers[7],
          .unknown = numbers[8]};
}
