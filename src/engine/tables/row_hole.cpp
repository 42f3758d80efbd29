#include <fcntl.h>

#include <cerrno>

#include "base/descriptor.h"
#include "base/errors.h"
#include "base/system_facts.h"
#include "engine/tables/local_file_table.h"

// Both work on the file itself, whether or not the table was opened for writing: a writer may be adding rows meanwhile.

bool LocalFileTable::LeaveOutRows(rownum_t end) const {
  const Descriptor file(open((directory + "/data.tbl").c_str(), O_RDWR | O_CLOEXEC));
  return fallocate(file.Get(), FALLOC_FL_PUNCH_HOLE | FALLOC_FL_KEEP_SIZE, 0, static_cast<off_t>(end * rowSize)) == 0;
}

void LocalFileTable::PutRowsBack(rownum_t first, std::string_view rows) const {
  const std::string path = directory + "/data.tbl";
  const Descriptor file(open(path.c_str(), O_RDWR | O_CLOEXEC));
  auto position = static_cast<off_t>(first * rowSize);
  while (!rows.empty()) {
    const ssize_t written = pwrite(file.Get(), rows.data(), rows.size(), position);
    if (written < 0 && errno == EINTR) continue;
    if (written <= 0) throw Error("$lang_messages.ERROR_WRITING_MAPPED_FILE", {path, SystemErrorText(errno)});
    rows.remove_prefix(written);
    position += written;
  }
}
