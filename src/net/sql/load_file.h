#pragma once

#include <string>
#include <string_view>

#include "net/sql/sql_server.h"

// Rows in a file that the server reads itself, in the directory that both know. The file goes with the object.
class LoadFile {
 public:
  LoadFile(const SQLServer& server, std::string_view text);
  ~LoadFile();
  LoadFile(const LoadFile&) = delete;
  LoadFile& operator=(const LoadFile&) = delete;

  // Where the server finds it, as it stands in a statement.
  std::string GetQuotedPath() const;

 private:
  const SQLServer& server;
  const std::string name, path;
};

// "sql_load_data_12_seq3": no other in the program has this name.
std::string MakeLoadFileName();
