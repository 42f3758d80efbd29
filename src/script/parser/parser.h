#pragma once

#include <memory>
#include <string_view>

#include "script/parser/parse_tree.h"

// The language in brief. Every statement has a value, and the values of a list are joined to one text.
//
//   int i = 0, n;  string s = "text";  node r = 'volatile.rows';   also bool, float, table, data
//   s = s . 'more';  s .= '!';  n += 2;  i++;                      dotted names are paths in the node tree
//   if (n > 1 and s ne '') then 'this' else ('that'; s);           "then" is not optional, "else" is
//   while (i < 3) (i++);   for (i = 0; i < 3; i++) (i);
//   foreach r 'volatile.rows' (node_name(r) . @r);                 next, last and return leave early
//   subroutine(greet(string name, node n), ('Hello ' . name));  greet('you', r);
//   include 'lib.html';                                            the statements of that node, once for each text
//
// A condition of "if" holds for true, "true" and numbers but 0. A loop ends only at false: "while (i)" never does.
// @x is the value of the node that x designates, x{'a'} and x[0] are subnodes, x?{'a'} asks for one,
// ?'a.b' asks for a path, $x is the variable that x names and $1 a group of the last regular expression.
// x{name} is also where names from logs and requests belong: put together to a path, they could lead anywhere.
// == < + compare and calculate numbers, eq ne lt le gt ge texts. "." and "+" bind alike, from the left: 'a' . 1 + 2
// adds 2 to 'a1'. "#" starts a comment, "#* *#" holds one.

// What a bare name in statements may also stand for: in log filters, a field of the log.
enum class FieldNames : bool { None, Log };

// Reads script statements separated by ";". `source` is the node whose text they are, or null: errors
// name it, and names are looked up near it. Raises with an excerpt of the text when it makes no sense, and, for
// visitors who may change nothing, when `source` is no node of the installation.
std::shared_ptr<const ParseTree> ParseInfixStatements(RunContext& ctx, std::string_view text,
                                                      ConfigNode* source = nullptr,
                                                      FieldNames fieldNames = FieldNames::None);
// Reads statements embedded in a text, from `cursor` (behind "{=") on, and moves it behind "=}".
std::shared_ptr<const ParseTree> ParseEmbeddedStatements(RunContext& ctx, std::string_view text, size_t& cursor,
                                                         ConfigNode* source);
