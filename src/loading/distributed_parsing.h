#pragma once

#include <cstdint>
#include <string>
#include <vector>

class Profile;

// Where blocks of log lines are parsed.
struct ParsingPlace {
  std::string host;  // of a parsing server; empty for a thread of this process
  uint16_t port = 0;

  bool IsServer() const { return !host.empty(); }
};

// The places that the options of the profile name. None when its lines must be read one after the other, or when it
// would not be faster.
std::vector<ParsingPlace> ChooseDistributedParsing(Profile& profile);

// Whether each line says by itself what becomes of it, but for header lines. Then no script of the profile does
// anything but to compute fields of its line.
bool AreLinesIndependent(Profile& profile);
