#pragma once

#include <initializer_list>
#include <string>
#include <string_view>
#include <utility>

#include "config/config_node.h"

class PISocket;

// How a feeder, which has the log and the database, and a parsing server talk. Lines end with CR LF.
//
//   server   200 Korvane Parsing Server protocol v1.0 CHALLENGE
//   feeder   LOG N INFO                  see below
//   server   200 Ok; waiting for log data PROOF
//   feeder   (N bytes: lines of the log)
//   server   PARSED BYTES LINES ACCEPTED REJECTED
//   feeder   200 Ready for parsed data
//   server   (BYTES bytes: see parsed_data.h)
//   feeder   200 Parsed data received
//   server   200 Parse cycle complete    the feeder goes on with the next LOG
//   feeder   GOODBYE                     or QUIT, which ends the server, too
//   server   200 Goodbye
//
// In place of "LOG N INFO" there may be "LOG AT PATH": the server reads a file of its own, and goes on with PARSED. A
// line "ERROR MESSAGE" in front of PARSED tells that something went wrong.
//
// INFO is a group "info" as in .cfg files, with "\n" for its line ends: the "pathname" of the log file, the
// "latest_time" that its lines can have, in seconds since 1970, and in the first one of a connection
//   key, challenge   the feeder's proof that it knows the password, and its own challenge for the server's proof
//   parsing          how to parse: the profile as DescribeParsing gives it. Without, the server uses its own profile.
//   language         of the texts that entries get
//   version          what GetParsingVersion gives for the feeder
// A feeder that sends "parsing" also gets items in their escaped form, and behind REJECTED how many lines were headers,
// of another format, without a date, rejected by filters, and unknown (see LineCounts).

constexpr std::string_view greeting = "200 Korvane Parsing Server protocol v1.0";
constexpr std::string_view readyForLog = "200 Ok; waiting for log data";

std::string WriteInfo(std::initializer_list<std::pair<std::string_view, std::string_view>> values);
// All values are data. The caller owns the node.
ConfigNode* ReadInfo(RunContext& ctx, std::string_view text);

// Stands for all that decides about an entry besides the profile: the program, and its lists of spiders and the like.
std::string GetParsingVersion(RunContext& ctx);

// Each side proves that it knows the secret by what it makes of both challenges.
struct Proofs {
  Proofs(const std::string& secret, const std::string& serverChallenge, const std::string& feederChallenge);
  std::string ofFeeder, ofServer;
};
std::string MakeChallenge();

// Small lines go out at once: the other side waits for them.
void SendWithoutDelay(int descriptor);
void SendLine(PISocket& socket, std::string_view line);
// The next line. Raises when none comes.
std::string ReceiveLine(PISocket& socket);
// Raises when the line is the complaint of a server: what it says, without further lines.
void RaiseComplaint(const std::string& line);
// An answer, which must begin with "200".
std::string ReceiveOk(PISocket& socket);
// Raises when not all came.
void ReceiveBytes(PISocket& socket, char* bytes, size_t size);
