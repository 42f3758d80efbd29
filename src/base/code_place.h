#pragma once

// Where in the sources something was called: a last parameter "CodePlace where = CodePlace::Here()". It is not
// std::source_location, which clang cannot read in the library of g++ 12.
struct CodePlace {
  static constexpr CodePlace Here(const char* file = __builtin_FILE(), unsigned line = __builtin_LINE()) {
    return {file, line};
  }

  const char* file;
  unsigned line;
};
