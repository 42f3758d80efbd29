#pragma once

#include <cstdint>
#include <string_view>

#include "base/descriptor.h"
#include "base/files.h"

// A file that is written to be sent as one answer. It has no name: its room on the disk is free as soon as no process
// has it open any more, however that process has ended. It takes at most half of what is free: also when many are made
// at a time, some is left for the rest of the machine.
class AnswerFile {
 public:
  AnswerFile();

  void Write(std::string_view bytes);
  // To be read from its beginning. Nothing can be written afterwards.
  Descriptor Finish();

 private:
  Descriptor file;
  ScopedFile stream;
  uint64_t length = 0;
  uint64_t nextLook = 0;  // at the disk, when the file has this length
};
