/*
 * Carries out the commands of one feeder until it leaves, is lost or ends the server. The first
 * LOG goes through Introduce, which checks the feeder's proof and settles which profile is used;
 * QUIT and LOG AT need that to have happened. ParseLines keeps one Run for the connection, so that
 * parser, writer and current file carry over between blocks, while ParseFile sets up everything
 * for its one file. Both finish in SendParsedData. An error while parsing is sent as an ERROR line
 * and the conversation goes on; other errors leave Serve as exceptions.
 */
#include "loading/parsing_servers/served_feeder.h"

#include <unistd.h>

#include <algorithm>

#include "base/debug_output.h"
#include "base/digests.h"
#include "base/errors.h"
#include "config/messages.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "config/profile.h"
#include "loading/distributed_parsing.h"
#include "loading/log_reading.h"
#include "loading/parsing_servers/protocol.h"
#include "loading/parsing_servers/remote_parser.h"
#include "loading/read_number.h"
#include "net/shared_secret.h"
#include "net/sockets.h"

namespace {

constexpr unsigned secondsOfSilence = 60;
constexpr unsigned secondsBetweenBlocks = 24 * 60 * 60;  // the log may come slowly; a machine that is gone is noticed
constexpr uint64_t mostBytes = 256 << 20;

// A context that has nothing but the profile of the settings.
struct ProfileContext {
  explicit ProfileContext(const ParserSettings& settings) : ctx(state) {
    state.SetUpRoot(ctx);
    profile = &LoadProfile(ctx, settings);
    // What comes from a feeder may compute fields, and do nothing else here.
    if (settings.textKind == CfgKind::Option && !AreLinesIndependent(*profile))
      throw Error("$lang_messages.ERROR_PARSING_SERVER_PROFILE");
  }

  // Has to stay in front of ctx, which is built from it: members are built in the order of their
  // declaration.
  ProcessState state;
  RunContext ctx;
  Profile* profile;
};

// The profile that the server was started with says which files it may read.
void CheckIsOwnLog(RunContext& ctx, const std::string& pathname) {
  // Without a current profile no file passes. Otherwise the path must be, letter for letter, among
  // the files that an enabled local source finds now.
  if (Profile* profile = FindCurrentProfile(ctx)) {
    ConfigNode* sources = profile->GetNode()->GetSubnodeByPath("log.source", IfMissing::Raise);
    for (ConfigNode* entry : sources->Subnodes()) {
      if (OptionText(entry, "type") != "local" || OptionBool(entry, "disabled", false)) continue;
      auto source = CreateLogSource(entry, ReadMode::Once);
      source->ScanForMatches();
      if (std::ranges::count(source->GetFileList(), pathname) > 0) return;
    }
  }
  throw Error("$lang_messages.ERROR_PARSING_SERVER_FILE", {pathname});
}

}  // namespace

struct ServedFeeder::Run {
  Run(const ParserSettings& settings, ItemForm form)
      : context(settings), parser(*context.profile), writer(GetSentFields(*context.profile), form) {}

  // Comes first because parser and writer are built from its profile.
  ProfileContext context;
  LocalParser parser;
  ParsedDataWriter writer;
  std::shared_ptr<const ParsedFile> file;  // whose lines came last
};

ServedFeeder::ServedFeeder(RunContext& ctx, PISocket& socket, std::string serverChallenge)
    : ctx(ctx), socket(socket), serverChallenge(std::move(serverChallenge)) {}

// Defined here, where Run is a complete type, as destroying it requires.
ServedFeeder::~ServedFeeder() = default;

bool ServedFeeder::Serve() {
  for (;;) {
    socket.timeoutSeconds = secondsBetweenBlocks;
    const std::string command = socket.ReadLine();
    socket.timeoutSeconds = secondsOfSilence;
    // The proof is set once a feeder has shown that it knows the password. A QUIT before that
    // falls through to the complaint about an unexpected command.
    const bool mayEndServer = !proof.empty();
    if (command == "QUIT" && mayEndServer) {
      SendLine(socket, "200 Ok; quitting [" + std::to_string(getpid()) + "]");
      return true;
    }
    if (command == "GOODBYE") SendLine(socket, "200 Goodbye");
    // Checked before the command is judged, since a lost connection gives no command that could be
    // complained about. False lets the server go on with the next feeder.
    if (command == "GOODBYE" || !socket.IsOpen() || socket.timedOut) return false;
    if (!command.starts_with("LOG ")) throw PlainError("Expected 'LOG {N}'; got '" + command + "'");
    if (command.starts_with("LOG AT ")) {
      ParseFile(command.substr(7));
    } else {
      ParseLines(command);
    }
  }
}

void ServedFeeder::Introduce(ConfigNode* info) {
  const std::string challenge(OptionText(info, "challenge"));
  const Proofs proofs(GetSharedSecret(ctx), serverChallenge, challenge);
  if (!EqualInConstantTime(OptionText(info, "key"), proofs.ofFeeder))
    throw Error("$lang_messages.ERROR_PARSING_SERVER_PASSWORD");
  // Set after the key has matched, because elsewhere an empty proof means that the feeder is not
  // introduced yet.
  proof = proofs.ofServer;

  version = OptionText(info, "version");
  const std::string_view parsing = OptionText(info, "parsing");
  if (parsing.empty()) {
    settings = DescribeRun(GetCurrentProfile(ctx));
  } else {
    // CfgKind::Option makes ProfileContext insist on a profile whose lines are independent of each
    // other. The server's own profile, in the branch above, is described by DescribeRun.
    settings = {.profileName = sentProfileName,
                .profileText = std::string(parsing),
                .languageName = MakeSafeNodeName(OptionText(info, "language")),
                .textKind = CfgKind::Option};
  }
}

void ServedFeeder::StartRun() {
  run = std::make_unique<Run>(settings, GetItemForm());
  // Compared in the context of the run, which therefore has to exist already. A feeder that sends
  // no version is not checked.
  if (!version.empty() && version != GetParsingVersion(run->context.ctx))
    throw Error("$lang_messages.ERROR_PARSING_SERVER_VERSION");
}

void ServedFeeder::ParseLines(std::string_view command) {
  command.remove_prefix(4);
  const uint64_t size = ReadNumber<uint64_t>(command);
  if (size > mostBytes) throw PlainError("These are too many bytes at once: " + std::to_string(size));
  // The rest from the first blank on is the info. "LOG 0" has none: find returns npos, which min
  // turns into the size, and the text is empty.
  OwnedNode info(ReadInfo(ctx, command.substr(std::min(command.find(' '), command.size()))));
  // The introduction comes before any memory is taken for the lines, and the feeder waits for this
  // answer before it sends them.
  const bool isIntroduction = proof.empty();
  if (isIntroduction) Introduce(info.get());
  SendLine(socket, std::string(readyForLog) + (isIntroduction ? " " + proof : ""));

  LogBlock block;
  block.text.resize(size);
  block.size = size;
  ReceiveBytes(socket, block.text.data(), size);
  // Done after the bytes have arrived, when the feeder is waiting for a line: a complaint about
  // profile or version reaches it in place of PARSED.
  if (!run) StartRun();
  const std::string_view pathname = OptionText(info.get(), "pathname");
  std::string_view time = OptionText(info.get(), "latest_time");
  const int64_t latestTime = time.empty() ? 0 : ReadNumber<int64_t>(time);
  // The object is kept while path and latest time stay the same, since the feeder does not repeat
  // the headers with later blocks of a file.
  if (!run->file || run->file->pathname != pathname || run->file->latestTime != latestTime)
    run->file = std::make_shared<ParsedFile>(ParsedFile{std::string(pathname), latestTime});
  block.file = run->file;

  std::string problem;
  try {
    run->parser.Parse(block);
  } catch (const Error& error) {
    // The cycle goes on after an error: behind the ERROR line the feeder still gets a PARSED line,
    // for what the block holds by then.
    problem = GetErrorText(ctx, error);
    run->parser.TakeResults(block);
  }
  SendParsedData(block, run->writer, problem);
}

// It is a run of its own, and the file takes the place of the profile's sources.
void ServedFeeder::ParseFile(const std::string& pathname) {
  if (proof.empty()) throw Error("$lang_messages.ERROR_PARSING_SERVER_PASSWORD");
  // Not the context of the run, because the sources of this profile are replaced below.
  ProfileContext own(settings);
  ParsedDataWriter writer(GetSentFields(*own.profile), GetItemForm());
  EntryPacker packer;
  LogBlock block;
  std::string problem;
  // A file that may not or cannot be read becomes an ERROR line instead of ending the connection,
  // so the feeder can send the text itself.
  try {
    CheckIsOwnLog(ctx, pathname);
    ConfigNode* sources = own.profile->GetNode()->GetSubnodeByPath("log.source", IfMissing::Create);
    sources->DeleteAllSubnodes();
    SetNodeString(sources, "0.type", "local");
    SetNodeString(sources, "0.pathname", pathname);
    // The path is meant as a plain name: as an expression, the dot in "/logs/a.log" would match
    // any character.
    SetNodeBool(sources, "0.pattern_is_regular_expression", false);
    block.counts = ReadAllLogSources(*own.profile, packer);
  } catch (const Error& error) {
    problem = GetErrorText(ctx, error);
  }
  block.entries = packer.TakeBlocks();
  SendParsedData(block, writer, problem);
}

void ServedFeeder::SendParsedData(const LogBlock& block, ParsedDataWriter& writer, const std::string& problem) {
  for (const EntryBlock& entries : block.entries) writer.Add(entries);
  // Finished before anything is sent, as the PARSED line begins with its size.
  const std::string data = writer.Finish();
  if (!problem.empty()) {
    OutputStream() << "#### ERROR IN PARSING SERVER PARSING: " << problem << std::endl;
    // The message must stay one line; RaiseComplaint cuts it at the first "\n" written this way.
    SendLine(socket, "ERROR " + ReplaceAll(problem, "\n", "\\n"));
  }
  const LineCounts& counts = block.counts;
  std::string line = "PARSED " + std::to_string(data.size());
  auto add = [&](uint64_t number) { line += " " + std::to_string(number); };
  add(counts.lines);
  add(counts.accepted);
  add(counts.CountUnreadable() + counts.rejectedByFilter);
  // These five and the four numbers above make the nine that RemoteParser insists on.
  if (IsOfOwnKind()) {
    for (uint64_t count :
         {counts.headers, counts.rejectedByFormat, counts.rejectedByDate, counts.rejectedByFilter, counts.unknown})
      add(count);
  }
  SendLine(socket, line);
  // The bytes wait until the feeder has agreed to take them, and the cycle closes after it has
  // confirmed them. Any other answer raises and ends the conversation.
  ReceiveOk(socket);
  socket.WriteBytes(data);
  ReceiveOk(socket);
  SendLine(socket, "200 Parse cycle complete");
}
