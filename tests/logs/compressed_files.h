/*
 * Writes gzip, bzip2 and zip files for tests through the compression libraries, from texts held in
 * memory.
 */
#pragma once

#include <bzlib.h>
#include <zip.h>
#include <zlib.h>

#include <fstream>
#include <string>
#include <utility>
#include <vector>

// Each part becomes a stream of its own in the file.
inline void WriteGzip(const std::string& path, const std::vector<std::string>& parts) {
  for (const std::string& part : parts) {
    // Mode "ab" appends, so an existing file at the path grows, whereas WriteBzip2 starts it anew.
    gzFile file = gzopen(path.c_str(), "ab");
    gzwrite(file, part.data(), static_cast<unsigned>(part.size()));
    gzclose(file);
  }
}

inline void WriteBzip2(const std::string& path, const std::vector<std::string>& parts) {
  std::ofstream file(path);
  for (const std::string& part : parts) {
    // The room bzip2 asks for in the worst case is 1 % more than the input and 600 bytes, so 600
    // bytes for an empty part. The call then sets size to the length really used.
    auto size = static_cast<unsigned>(part.size() + part.size() / 100 + 600);
    std::string stream(size, '\0');
    BZ2_bzBuffToBuffCompress(stream.data(), &size, const_cast<char*>(part.data()), static_cast<unsigned>(part.size()),
                             9, 0, 0);
    file.write(stream.data(), size);
  }
}

// Names and contents; a name that ends in "/" is a directory.
inline void WriteZip(const std::string& path, const std::vector<std::pair<std::string, std::string>>& members,
                     const tm_zip& date = {}) {
  zipFile file = zipOpen(path.c_str(), APPEND_STATUS_CREATE);
  zip_fileinfo info{};
  // One date serves all members.
  info.tmz_date = date;
  for (const auto& [name, text] : members) {
    zipOpenNewFileInZip(file, name.c_str(), &info, nullptr, 0, nullptr, 0, nullptr, Z_DEFLATED, 6);
    zipWriteInFileInZip(file, text.data(), static_cast<unsigned>(text.size()));
    zipCloseFileInZip(file);
  }
  zipClose(file, nullptr);
}
