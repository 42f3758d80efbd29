/*
 * Keeps text in a temporary file for as long as a LoadFile lives. One file name is joined to two
 * directories: where this program writes and deletes the file, and where the server sees it.
 */
#include "net/sql/load_file.h"

#include <unistd.h>

#include <atomic>

#include "base/files.h"

std::string MakeLoadFileName() {
  // The process number keeps running programs apart, the atomic counter the threads within one.
  static std::atomic<int> numFiles = 0;
  return "sql_load_data_" + std::to_string(getpid()) + "_seq" + std::to_string(numFiles++);
}

static std::string WithSlash(const std::string& directory) {
  return directory.ends_with('/') || directory.ends_with('\\') ? directory : directory + "/";
}

// The path is built from the name, so the name must stay declared before it.
LoadFile::LoadFile(const SQLServer& server, std::string_view text)
    : server(server), name(MakeLoadFileName() + ".tsv"), path(WithSlash(server.loadDirectory) + name) {
  WriteTemporaryFile(text, path);
}

LoadFile::~LoadFile() {
  unlink(path.c_str());
}

std::string LoadFile::GetQuotedPath() const {
  return QuoteText(server.type, WithSlash(server.loadDirectoryOnServer) + name);
}
