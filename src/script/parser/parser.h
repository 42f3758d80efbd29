#pragma once

#include <memory>
#include <string_view>

#include "script/parser/parse_tree.h"

// What a bare name in statements may also stand for. With database fields the text is a report filter:
// a condition, without statements.
enum class FieldNames : uint8_t { None, Log, Database };

// Reads script statements separated by ";". `source` is the node whose text they are, or null: errors
// name it, and names are looked up near it. Raises with an excerpt of the text when it makes no sense.
std::shared_ptr<const ParseTree> ParseInfixStatements(RunContext& ctx, std::string_view text,
                                                      ConfigNode* source = nullptr,
                                                      FieldNames fieldNames = FieldNames::None);
// Reads statements embedded in a text, from `cursor` (behind "{=") on, and moves it behind "=}".
std::shared_ptr<const ParseTree> ParseEmbeddedStatements(RunContext& ctx, std::string_view text, size_t& cursor,
                                                         ConfigNode* source);
