/*
 * Builds the errors that the program throws and turns foreign exceptions into them. An Error keeps
 * its key and values as data and, beside them, a plain description that grows with each With and
 * Append, so that what() has its text ready. WithErrorNote adds to an error on its way up, and
 * TranslateExceptions converts what is left at the outermost function.
 */
#include "base/errors.h"

#include <new>

#include "base/system_facts.h"

namespace {

// Source files are named from src/ on, wherever the program was compiled.
std::string_view SourceFileName(std::string_view path) {
  // The last "/src/" counts: "/home/src/x/src/base/a.cpp" becomes "src/base/a.cpp". A path without
  // it stays whole.
  size_t start = path.rfind("/src/");
  return start == path.npos ? path : path.substr(start + 1);
}

}  // namespace

Error::Error(std::string_view key, std::initializer_list<std::string_view> values, CodePlace where)
    : key(key),
      parameters(values.begin(), values.end()),
      sourceFile(SourceFileName(where.file)),
      line(where.line),
      scriptPosition(describeScriptPosition ? describeScriptPosition() : ""),
      description(key) {
  const char* divider = ": ";
  // The first value follows a colon, later ones a comma: key K with values a and b reads "K: a,
  // b".
  for (std::string_view value : values) description.append(std::exchange(divider, ", ")).append(value);
}

// Returns the same object, so that calls can be chained.
Error& Error::With(std::string_view name, std::string_view value) {
  namedParameters.emplace_back(name, value);
  description.append(", ").append(value);
  return *this;
}

void Error::Append(std::string_view text) {
  plainText += text;
  description += text;
}

std::string Error::GetTraceback() const {
  return "\n    " + sourceFile + ":" + std::to_string(line) + "\n" + scriptPosition;
}

Error PlainError(std::string_view text, CodePlace where) {
  // With an empty key and no values the description starts empty, and Append fills it together
  // with plainText.
  Error error("", {}, where);
  error.Append(text);
  return error;
}

Error InternalError(CodePlace where) {
  const std::string position = std::string(SourceFileName(where.file)) + ":" + std::to_string(where.line);
  return Error("$lang_messages.ERROR_INTERNAL_MISC", {position}, where);
}

// A statement can be as long as a block of rows.
static std::string GetStart(std::string_view statement) {
  constexpr size_t longest = 500;
  // 500 bytes stay whole; of 501 the first 500 are kept, followed by "...".
  return std::string(statement.substr(0, longest)) + (statement.size() > longest ? "..." : "");
}

SQLStatementError::SQLStatementError(std::string_view server, std::string_view reason, std::string_view statement,
                                     CodePlace where)
    : Error("$lang_messages.ERROR_SQL_STATEMENT", {server, reason, GetStart(statement)}, where) {}

void WithErrorNote(const std::function<std::string()>& note, const std::function<void()>& work) {
  try {
    work();
  } catch (Error& error) {
    // The note is made only on failure. The error is changed in place and thrown on as the same
    // object, so a ConnectionLost stays one.
    error.Append(note());
    throw;
  }
}

void TranslateExceptions(const std::function<void()>& work) {
  try {
    work();
  } catch (const Error&) {
    throw;
  } catch (const std::bad_alloc&) {
    // The shift turns bytes into mebibytes: 3145728 becomes 3.
    throw Error("$lang_messages.ERROR_OUT_OF_MEMORY2", {std::to_string(GetUsedMemoryBytes() >> 20)});
  } catch (const std::exception& error) {
    throw PlainError(std::string("Internal: ") + error.what());
  }
}

// The compiler must not take it apart: tests make a newer program by writing another version into the file of this one.
static const char* const volatile version = "8.1.1.5";

std::string GetVersionString() {
  return version;
}
