#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/descriptor.h"

// One end of a connection between two processes of the program. A message is a list of texts; an open file can travel
// with it. With a descriptor that does not block, nothing here waits.
class MessageChannel {
 public:
  explicit MessageChannel(int descriptor) : descriptor(descriptor) {}  // takes it over

  void Send(const std::vector<std::string_view>& parts, Descriptor file = Descriptor());
  // Goes on sending what did not fit before. True while there is more.
  bool Flush();

  // Reads what has arrived. False when the other process has closed its end.
  bool Receive();
  // The next message among that.
  std::optional<std::vector<std::string>> Take();
  // Waits for a message; none when the other process has gone.
  std::optional<std::vector<std::string>> Wait();
  // The file that came with the last message.
  Descriptor TakeFile() { return std::move(inputFile); }

  int Number() const { return descriptor.Get(); }

 private:
  Descriptor descriptor;
  std::string output;
  Descriptor outputFile;
  std::string input;
  Descriptor inputFile;
};
