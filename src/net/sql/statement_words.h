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
  // It stands in a comment such as "/*!50000 ... */", which some versions of MySQL run and others leave out.
  bool mayBeComment = false;
};

// Splits a statement as this kind of server does, without the comments. The last word is of kind End. Raises when the
// version of the server decides what belongs to a comment.
std::vector<StatementWord> SplitStatement(SQLServerType server, std::string_view statement);
