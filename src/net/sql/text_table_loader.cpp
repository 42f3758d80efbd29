/*
 * Joins values to lines of text and sends them once 4 MB have come together. Each value ends in
 * EndValue, which counts the columns and closes the row behind the last one, so values have to
 * come in the order of the columns. Finish sends what is left, and without it the last rows stay
 * behind.
 */
#include "net/sql/text_table_loader.h"

#include "base/charsets.h"

// The server begins to work when it has a block, and has to keep what it does for one until the block is complete.
constexpr size_t sizeOfBlock = 4 << 20;

TextTableLoader::TextTableLoader(SQLConnection& connection, std::string_view table, std::vector<SQLColumn> itsColumns,
                                 const Format& format)
    : connection(connection), table(connection.GetTableName(table)), columns(std::move(itsColumns)), format(format) {}

void TextTableLoader::EndValue() {
  if (++column < columns.size()) {
    lines += '\t';
    return;
  }
  lines += format.lineEnd;
  column = 0;
  numRows++;
  // Only here, behind a whole row, so no row is cut in two.
  if (lines.size() >= sizeOfBlock) SendRows();
}

void TextTableLoader::SendRows() {
  Send(lines, numRows);
  lines.clear();
  numRows = 0;
}

void TextTableLoader::Finish() {
  if (numRows > 0) SendRows();
}

void TextTableLoader::AddValue(std::string_view text) {
  lines += text;
  EndValue();
}

void TextTableLoader::AddNull() {
  if (format.hasBackslashes) lines += "\\N";
  EndValue();
}

void TextTableLoader::AddText(std::string_view text) {
  if (text.empty()) lines += format.emptyText;
  // The length counts characters, not bytes.
  for (int length = 0; length < columns[column].length && !text.empty(); length++) {
    std::string_view character = TakeCharacter(text);
    if (static_cast<unsigned char>(character[0]) < ' ' || character[0] == '\\') {
      AddControlCharacter(character[0]);
    } else {
      lines += character;
    }
  }
  EndValue();
}

void TextTableLoader::AddControlCharacter(char c) {
  if (!format.hasBackslashes) {
    // A tab or a line end in the text would otherwise be taken for the end of the value.
    lines += c == '\\' ? c : ' ';
  } else if (c == '\t' || c == '\n' || c == '\0' || c == '\\') {
    lines += '\\';
    lines += c == '\t' ? 't' : c == '\n' ? 'n' : c == '\0' ? '0' : c;
  } else {
    lines += c;
  }
}
