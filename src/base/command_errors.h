#pragma once

#include <string>

#include "base/descriptor.h"

// The errors that a command writes go on to those of this process as they come. The last line stays.
class CommandErrors {
 public:
  CommandErrors();
  // Where the command has to write them.
  int GetDescriptor() const;
  // To be called some times a second. False when nobody can write any more.
  bool PassOn();
  // The command has ended. What it has left running may go on writing: nobody waits for that, and nothing keeps it.
  void Finish();
  // As people read it; empty when there was none.
  std::string GetLastLine() const;

 private:
  Descriptor output, input;  // of a pipe: a command may open /dev/stderr anew
  std::string end;
};
