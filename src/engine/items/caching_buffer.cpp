/*
 * Keeps a mapped file and, in memory, a tail of bytes that follow its end. Extend puts new bytes
 * into the tail until it would pass 1 MiB; then Flush appends it to the file. Places in the tail
 * count from file.Size(), so the tail is emptied before the file changes its length.
 */
#include "engine/items/caching_buffer.h"

#include <algorithm>

#include "base/errors.h"
#include "base/files.h"

namespace {

constexpr size_t largestTail = 1 << 20;

std::string CreatedIfMissing(const std::string& path, bool readOnly) {
  // Append mode leaves alone what another process may have written since the check.
  if (readOnly && !FileExists(path)) ScopedFile(path, "ab").Close();
  return path;
}

}  // namespace

CachingBuffer::CachingBuffer(const std::string& path, bool readOnly)
    : pathname(path),
      readOnly(readOnly),
      file(CreatedIfMissing(path, readOnly), readOnly ? MappedFile::ReadOnly : MappedFile::ReadWrite) {}

std::string_view CachingBuffer::Flush() {
  const std::string_view written(tail.data(), tailBytes);
  if (!written.empty()) file.Append(written);
  // The memory keeps its bytes, so the returned view holds until the tail is written again.
  tailBytes = 0;
  return written;
}

bool CachingBuffer::TryRead(uint64_t position, char* buffer, size_t length) const {
  size_t inFile = position < file.Size() ? std::min<uint64_t>(length, file.Size() - position) : 0;
  if (inFile > 0 && !file.TryRead(position, buffer, inFile)) return false;
  if (inFile == length) return true;
  // With 100 bytes in the file and 20 in the tail, reading 15 from 90 takes 10 from the file and 5
  // from the tail, at start 0.
  size_t start = position + inFile - file.Size();
  if (start + length - inFile > tailBytes) return false;
  memcpy(buffer + inFile, tail.data() + start, length - inFile);
  return true;
}

void CachingBuffer::Truncate(uint64_t size) {
  tailBytes = size > file.Size() ? std::min<uint64_t>(size - file.Size(), tailBytes) : 0;
  if (size < file.Size()) file.Resize(size);
}

const char* CachingBuffer::GetLastBytes(uint64_t position, size_t length) {
  uint64_t end = position + length;
  if (end > GetFileSize())
    throw PlainError("Attempt to read beyond end of " + pathname + " (fileSize=" + std::to_string(GetFileSize()) +
                     "); attempted to read from " + std::to_string(position) + " to " + std::to_string(end));
  if (position >= file.Size()) return tail.data() + (position - file.Size());
  Flush();  // what lies on both sides of the end is one piece in the file
  return file.Data() + position;
}

char* CachingBuffer::Extend(uint64_t position, size_t length) {
  uint64_t end = position + length;
  if (end - file.Size() > largestTail) {
    Flush();
    // The gap before the position becomes part of the file, so the tail begins with the new piece,
    // however long that is.
    if (position > file.Size()) file.Resize(position);
  }
  if (position < file.Size()) {
    Flush();
    if (end > file.Size()) file.Resize(end);
    return file.Data() + position;
  }
  size_t start = position - file.Size();
  if (start + length > tail.size())
    tail.resize(std::max(start + length, std::min(tail.size() * 2 + 1024, largestTail)));
  // Bytes from before a Flush or Truncate may still be here, and a gap must read as 0.
  std::fill(tail.begin() + tailBytes, tail.begin() + start + length, 0);
  tailBytes = start + length;
  return tail.data() + start;
}

void CachingBuffer::RaiseReadOnly() {
  throw PlainError("Internal: attempted to write to " + pathname + ", which is read-only");
}
