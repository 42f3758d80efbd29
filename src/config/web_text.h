#pragma once

#include <string_view>

#include "foundation/sstring.h"

class ConfigNode;
class RunContext;

// Fixed substitutions that text goes through before it enters a page, a URL, a command line or a script.
// Functions that return a const char* return a temporary string, or their argument when nothing had to change.

// --- Pages
// Any text for a page, also between double quotes: markup, "$" and "{=" appear as they stand and do nothing.
const char* EscapeForPage(RunContext& ctx, const char* text);
const char* EscapeAngleBrackets(RunContext& ctx, const char* text);
sstring EscapeQuotesAsEntities(RunContext& ctx, const sstring& text);
sstring HtmlToPlainText(RunContext& ctx, const sstring& text);

// --- URLs
// Every byte as %XX.
const char* UrlEncodeToTempString(RunContext& ctx, const char* text);
// Blanks, line ends (CR LF), \", backslashes and "#"; "+" on request.
sstring UrlEncodeSpecialChars(RunContext& ctx, const sstring& text, bool encodePlus);
// The same with "+" and apostrophes.
sstring UrlEncodeSpecialCharsAndQuotes(RunContext& ctx, const sstring& text);
// Blanks, "+", "<" and ">"; a backslash becomes "XXX".
sstring UrlEncodeReservedChars(RunContext& ctx, const char* text);

// --- Script text: the result can be expanded, and gives the text as it was.
const char* EscapeDollars(RunContext& ctx, const char* text);  // "$" and "{="
// \n, \r and \t become control characters; any other character after a backslash stands for itself.
const char* UnescapeBackslashes(RunContext& ctx, const char* text);
ConfigNode* UnescapeNodeValue(RunContext& ctx, ConfigNode* node);  // a new string node
sstring CollapseDoubleBackslashes(RunContext& ctx, const sstring& text);

// --- Names
// Letters lowered, digits kept, "_" for all else: names of profiles and fields.
const char* MakeLowercaseIdentifier(RunContext& ctx, const char* text);
// Letters lowered, digits kept, two hexadecimal digits for all else.
sstring EncodeAsLowercaseToken(RunContext& ctx, const char* text);
// "_" and the last 249 characters, with "_" for all but letters and digits.
sstring MakeUnderscoreIdentifier(const sstring& text);
sstring MakeFileNameSafe(const sstring& text);

// An argument for the text form of a command line of this program, whose option reader decodes it again.
sstring QuoteCommandLineArgument(RunContext& ctx, const sstring& argument);
