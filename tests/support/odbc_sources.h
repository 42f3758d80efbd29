#pragma once

#include <cstdlib>
#include <initializer_list>
#include <string>

#include "support/mariadb_server.h"

#ifdef __SANITIZE_ADDRESS__
// The driver of MariaDB keeps some names until the process ends.
extern "C" [[gnu::used]] inline const char* __lsan_default_suppressions() {
  return "leak:libmaodbc";
}
#endif

// The data sources that ODBC knows as long as the object lives. All of them are the MariaDB server of the tests.
class OdbcSources {
 public:
  struct Source {
    std::string name;
    std::string furtherLines = "";  // of odbc.ini
  };
  explicit OdbcSources(std::initializer_list<Source> sources) {
    std::string text;
    for (const Source& source : sources) {
      text += "[" + source.name + "]\nDriver=MariaDB Unicode\nSERVER=" + GetOwnAddress() + "\nPORT=3399\n" +
              source.furtherLines;
    }
    directory.Write("odbc.ini", text);
    setenv("ODBCINI", (directory + "odbc.ini").c_str(), 1);
  }
  ~OdbcSources() { unsetenv("ODBCINI"); }

 private:
  const ScratchDirectory directory;
};
