#pragma once

#include <string>
#include <string_view>

// Fixed substitutions that text goes through before it enters a page, a URL, a command line or a script.

// Any text for a page, also between double quotes: markup, "$" and "{=" appear as they stand and do nothing.
std::string EscapeForPage(std::string_view text);
// The same for names, which may be long: words of more than 20 letters may be broken behind "/" and before [.=_@%&.
std::string EscapeNameForPage(std::string_view name);
// A page of the program for the terminal: without the markup of lines and of printed text.
std::string HtmlToPlainText(std::string_view text);
// Characters of UTF-8.
size_t CountLetters(std::string_view text);

// Every byte as %XX.
std::string UrlEncode(std::string_view text);
// A value for the address of a page: the same for all bytes but letters, digits and -._~/:
std::string EncodeForAddress(std::string_view text);
// An address as browsers show it: "/caf\u00e9" for "/caf%C3%A9". Escapes that are no letter, such as "%20" and "%2F",
// and those of invisible signs stay.
std::string DecodeLetters(std::string_view address);

// For a text in a template, which shows it as it was: a backslash before "$", "{" and "}". One
// that has neither of the first two stays.
std::string EscapeBracesAndDollar(std::string_view text);
// \n, \r and \t become control characters; any other character after a backslash stands for itself. One at the end
// goes.
std::string UnescapeBackslashes(std::string_view text);
// One backslash for every two.
std::string CollapseDoubleBackslashes(std::string_view text);

// Letters lowered, digits kept, "_" for all else: names of profiles and fields.
std::string MakeLowercaseIdentifier(std::string_view text);
// "_" and the last 249 characters, with "_" for all but letters and digits.
std::string MakeUnderscoreIdentifier(std::string_view text);
// Letters lowered, digits kept, two hexadecimal digits for all else.
std::string EncodeAsLowercaseToken(std::string_view text);

// An argument for the text form of a command line of this program, whose option reader decodes it again.
std::string QuoteCommandLineArgument(std::string_view argument);
