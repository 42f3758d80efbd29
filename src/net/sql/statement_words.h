#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "config/sql_names.h"

// A piece of a statement for a database server.
struct StatementWord {
  enum Kind { End, Word, QuotedName, Text, TextOrName, Sign };  // MySQL can be told what stands in double quotes

  Kind kind = End;
  std::string text;  // in small letters, without quotes
};

// Splits a statement as this kind of server does, without the comments. The last word is of kind End.
std::vector<StatementWord> SplitStatement(SQLServerType server, std::string_view statement);

// Whether it is a single statement that begins like those that read. Others could end the transaction that they run in.
bool IsQuestion(SQLServerType server, std::string_view statement);
