#pragma once

#include "net/sql/sql_table_loader.h"

// Makes lines of the rows, with tabs between the values, and hands them on in blocks.
class TextTableLoader : public SQLTableLoader {
 public:
  void AddText(std::string_view text) override;
  void AddNull() override;
  void Finish() override;

 protected:
  // How the server reads the lines.
  struct Format {
    // "\t", "\n", "\0", "\\" and "\N" stand for a tab, a line end, a NUL, a backslash and a null. Otherwise a null is
    // an empty value, and control characters of texts become blanks.
    bool hasBackslashes;
    std::string_view lineEnd;
    std::string_view emptyText;
  };

  TextTableLoader(SQLConnection& connection, std::string_view table, std::vector<SQLColumn> columns,
                  const Format& format);
  // Raises unless the server takes that many rows.
  virtual void Send(std::string_view lines, uint64_t numRows) = 0;

  SQLConnection& connection;
  const std::string table;  // as it stands in statements
  const std::vector<SQLColumn> columns;

 private:
  void AddValue(std::string_view text) override;
  void EndValue();
  void SendRows();
  void AddControlCharacter(char c);

  const Format format;
  std::string lines;  // that are not sent yet
  uint64_t numRows = 0;
  size_t column = 0;  // of the next value
};
