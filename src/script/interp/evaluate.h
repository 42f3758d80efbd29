#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "script/interp/value.h"
#include "script/parser/parser.h"

// Running script text. There are two kinds: statements ("x = 1; print(x);") and template text
// ("Hello $name, {= print(x) =}"), in which references and embedded statements are replaced by
// their values until none is left. A backslash before "$", "{" and "}" goes, and they
// stand for themselves.

// Runs the text of a node as statements and returns their joined value. The text is parsed on the
// first run and again after the node has changed, so this is also the way to run something for
// every log line.
Value GetCompiledCode(ConfigNode* node, FieldNames fieldNames = FieldNames::None);
Value GetCompiledCode(RunContext& ctx, std::string_view statements);
// The same for the node at a path from the root.
Value CompileNodeByPath(RunContext& ctx, std::string_view path);

// The text of a template as it is shown: a message, an option value. It may do everything, so it must come from the
// program itself. For the text of a node, which may be data, there is GetShownText.
std::string ExpandText(RunContext& ctx, std::string_view text);
