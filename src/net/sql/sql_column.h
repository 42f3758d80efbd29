#pragma once

#include <string>

// A column of a table on a database server.
struct SQLColumn {
  enum Type { Int, Float, Time, Text };

  std::string name;  // without quotes
  Type type = Int;
  int length = 0;  // of an integer: bytes; of a text: the most characters that it can have
};
