#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "script/interp/value.h"
#include "script/parser/parser.h"

// Running script text. There are two kinds: statements ("x = 1; print(x);") and template text
// ("Hello $name, {= print(x) =}"), in which references and embedded statements are replaced by
// their values until none is left. "\$" and "\{=" stand for themselves.

// Runs the text of a node as statements and returns their joined value. The text is parsed on the
// first run and again after the node has changed, so this is also the way to run something for
// every log line.
Value GetCompiledCode(RunContext& ctx, ConfigNode* node, FieldNames fieldNames = FieldNames::None);
Value GetCompiledCode(RunContext& ctx, std::string_view statements);
// The same for the node at a path from the root.
Value CompileNodeByPath(RunContext& ctx, std::string_view path);

// Messages, labels, option values: the finished text. Built-ins that act (files, processes,
// network, databases, saving) don't run in such a text; a part that calls one is shown as it stands.
std::string ExpandText(RunContext& ctx, std::string_view text);

// Pages, and other template text whose author may do everything: a text of the installation or of
// the person who started the program, never one that came from outside. What its references insert
// is expanded under the rule of ExpandText.
std::string ExpandTemplate(RunContext& ctx, ConfigNode* node);
std::string ExpandTemplate(RunContext& ctx, std::string_view text);
