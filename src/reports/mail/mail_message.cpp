/*
 * Builds mails in two stages and takes address lists apart. ComposeMail joins subject, addresses,
 * text, HTML and pictures into one text with "\n" as line end. CompleteMail later splits the
 * header off such a text, or off one that a script wrote, adds the header lines it lacks and
 * encodes it with "\r\n". The two agree by the Content-Type: the parts of a multipart text are
 * encoded already, so CompleteMail changes only its line ends.
 */
#include "reports/mail/mail_message.h"

#include <algorithm>
#include <ctime>
#include <utility>

#include "base/base64.h"
#include "base/digests.h"
#include "base/directories.h"
#include "base/hexadecimal.h"
#include "base/sstring.h"
#include "base/terminal_text.h"

namespace {

constexpr size_t longestLine = 76;          // of an encoded text
constexpr size_t longestHeaderLine = 900;   // servers refuse lines of 1,000 bytes
// 42 bytes make 56 letters of Base64. With the 12 characters around them a word has 68, below the
// 75 that RFC 2047 allows.
constexpr size_t longestEncodedPiece = 42;  // bytes that fit into one encoded word

struct Header {
  std::string name;
  std::string value;
};

bool IsPrintable(unsigned char c) {
  return c >= ' ' && c < 127;
}

// Text as "=?UTF-8?B?...?=", in pieces that do not cut a character.
std::string EncodeWords(std::string_view text) {
  std::string words;
  while (!text.empty()) {
    // If the next piece would begin with a continuation byte (10xxxxxx), the cut moves back: a
    // letter in bytes 41 and 42, counted from 0, makes this piece 41 bytes long. It moves by four
    // bytes at most, so that text which is not UTF-8 still gets shorter with each round.
    size_t size = std::min(text.size(), longestEncodedPiece);
    while (size < text.size() && size > longestEncodedPiece - 4 && (text[size] & 0xC0) == 0x80) size--;
    words += (words.empty() ? "=?UTF-8?B?" : "\r\n =?UTF-8?B?") + EncodeBase64(text.substr(0, size)) + "?=";
    text.remove_prefix(size);
  }
  return words;
}

// A text with "=?" is encoded even if it is plain, as a reader could take it for an encoded word.
// A text of 900 bytes or more is encoded because the encoded words bring the line breaks that it
// lacks.
std::string EncodeText(std::string_view text) {
  const bool isPlain = std::ranges::all_of(text, IsPrintable) && !Contains(text, "=?");
  return isPlain && text.size() < longestHeaderLine ? std::string(text) : EncodeWords(text);
}

// Only the name before an address may be encoded.
std::string EncodeAddresses(std::string_view list) {
  std::string encoded;
  for (const std::string& address : SplitAddresses(list)) {
    // Each address begins a folded line, so that a long list does not become one long line.
    if (!encoded.empty()) encoded += ",\r\n ";
    const std::string_view bare = GetBareAddress(address);
    std::string_view name = TrimTrailingWhitespace(std::string_view(address).substr(0, address.rfind('<')));
    // Without a "<" the name is the whole entry, since rfind returns npos. The second test keeps
    // such an address from becoming an encoded word, which no server could read as an address.
    if (std::ranges::all_of(name, IsPrintable) || bare == address) {
      encoded += address;
      continue;
    }
    // The quotes are syntax and not part of the name; within an encoded word they would be shown.
    if (name.size() > 1 && name.starts_with('"') && name.ends_with('"')) name = name.substr(1, name.size() - 2);
    encoded += EncodeWords(name) + " <" + std::string(bare) + ">";
  }
  return encoded;
}

// RFC 2045, 6.7. Line ends stay line ends.
std::string EncodeQuotedPrintable(std::string_view text) {
  std::string encoded;
  // This is a position in `encoded`, not in `text`, because the limit counts encoded characters: a
  // "=" takes three, as "=3D".
  size_t lineStart = 0;
  for (size_t i = 0; i < text.size(); i++) {
    const char c = text[i];
    if (c == '\n') {
      encoded += "\r\n";
      lineStart = encoded.size();
      continue;
    }
    const bool endsLine = i + 1 == text.size() || text[i + 1] == '\n';
    const bool startsLine = encoded.size() == lineStart;
    // Some servers drop blanks at the end of a line, and a dot at its beginning.
    const bool stays = c == ' ' || c == '\t' ? !endsLine : IsPrintable(c) && c != '=' && !(c == '.' && startsLine);
    std::string code(1, c);
    if (!stays) code = "=" + ToUpperASCII(ToHexadecimal(code));
    // A line holds up to 75 characters, and the "=" that joins it to the next makes 76. The code
    // is measured as a whole, so "=3D" is not torn apart.
    if (encoded.size() - lineStart + code.size() >= longestLine) {
      encoded += "=\r\n";
      lineStart = encoded.size();
    }
    encoded += code;
  }
  return encoded;
}

// A blank rules a name out, so that a text beginning with "Dear all: ..." is not taken for a
// header.
bool IsHeaderName(std::string_view name) {
  return !name.empty() && std::ranges::all_of(name, [](char c) { return IsPrintable(c) && c != ' '; });
}

// Takes the header lines off the text. Without an empty line behind them it has none.
std::vector<Header> TakeHeaders(std::string& text) {
  // With an empty line at the very beginning the header is empty, and only one line end is taken
  // off below instead of two.
  const size_t end = text.starts_with('\n') ? 0 : text.find("\n\n");
  if (end == text.npos) return {};
  std::vector<Header> headers;
  // This is a view into `text`, so the header can be erased only after the loop.
  std::string_view lines = std::string_view(text).substr(0, end);
  while (!lines.empty()) {
    const std::string_view line = lines.substr(0, lines.find('\n'));
    lines.remove_prefix(std::min(line.size() + 1, lines.size()));
    const size_t colon = line.find(':');
    if (!headers.empty() && (line.starts_with(' ') || line.starts_with('\t'))) {
      headers.back().value += " " + std::string(TrimLeadingWhitespace(line));
    } else if (colon != line.npos && IsHeaderName(line.substr(0, colon))) {
      headers.push_back(
          {std::string(line.substr(0, colon)), std::string(TrimLeadingWhitespace(line.substr(colon + 1)))});
    } else {
      // Nothing has been erased so far, so the whole text remains as the body.
      return {};  // a text with paragraphs
    }
  }
  text.erase(0, end == 0 ? 1 : end + 2);
  return headers;
}

std::string GetDate() {
  const time_t now = std::time(nullptr);
  tm local{};
  localtime_r(&now, &local);
  char text[64];
  return {text, std::strftime(text, sizeof text, "%a, %d %b %Y %H:%M:%S %z", &local)};
}

// Line ends become blanks: the subject "a\nBcc: b" stays one line, "a Bcc: b".
std::string MakeHeader(std::string_view name, std::string value) {
  std::ranges::replace_if(
      value, [](char c) { return c == '\r' || c == '\n'; }, ' ');
  return std::string(name) + ": " + value + "\n";
}

// What a reader of the mail calls it when he saves it. Others than plain letters would have to be encoded.
std::string MakePictureName(std::string_view path) {
  std::string name(GetLastPathComponent(path));
  std::ranges::replace_if(
      name, [](char c) { return !IsPrintable(c) || c == '"' || c == '\\'; }, '_');
  return name;
}

// In lines, as mails want it.
std::string EncodePicture(std::string_view bytes) {
  std::string encoded;
  // 54 bytes make a line of 72 letters. The number must be a multiple of three, or "=" would fill
  // up each line in the middle of the picture.
  constexpr size_t bytesOfLine = 54;
  for (size_t at = 0; at < bytes.size(); at += bytesOfLine) {
    encoded += EncodeBase64(bytes.substr(at, bytesOfLine)) + "\n";
  }
  return encoded;
}

// Encoded texts cannot hold these: "=" is encoded.
constexpr std::string_view relatedParts = "==LogAnalysis-Boundary-Related";
// The alternative parts lie within a related one, so the two boundaries must differ, and neither
// may begin with the other.
constexpr std::string_view alternativeParts = "==LogAnalysis-Boundary-Alternative";

// The empty line ends the header in which this stands: that of the mail for the related parts,
// that of a part for the alternative ones.
std::string StartParts(std::string_view type, std::string_view boundary) {
  return "Content-Type: multipart/" + std::string(type) + "; boundary=\"" + std::string(boundary) + "\"\n\n";
}
std::string MakePart(std::string_view boundary, const std::string& content) {
  return "--" + std::string(boundary) + "\n" + content + "\n";
}
std::string EndParts(std::string_view boundary) {
  return "--" + std::string(boundary) + "--\n";
}
std::string MakeTextPart(std::string_view type, std::string_view text) {
  return MakePart(alternativeParts, "Content-Type: text/" + std::string(type) +
                                        "; charset=UTF-8\nContent-Transfer-Encoding: quoted-printable\n\n" +
                                        ReplaceAll(EncodeQuotedPrintable(text), "\r\n", "\n"));
}

}  // namespace

std::string ComposeMail(const MailContent& content) {
  std::string mail = MakeHeader("Subject", content.subject) + MakeHeader("From", content.sender) +
                     MakeHeader("To", content.recipients);
  const std::string text = TerminalText().Show(content.text);  // some read mails there
  // Without HTML no Content-Type is written, so CompleteMail declares the text as plain and
  // encodes it. Pictures are dropped here, as nothing could refer to them.
  if (content.html.empty()) return mail + "\n" + text;
  mail += StartParts("related", relatedParts) +
          MakePart(relatedParts, StartParts("alternative", alternativeParts) + MakeTextPart("plain", text) +
                                     MakeTextPart("html", content.html) + EndParts(alternativeParts));
  for (const MailPicture& picture : content.pictures) {
    const std::string name = "name=\"" + MakePictureName(picture.name) + "\"";
    // The digest must equal the one behind "cid:" from GetFileRefURL, so it is made from the whole
    // path, while the reader sees only its last part. `name` serves twice: behind "file" it reads
    // "filename=".
    mail += MakePart(relatedParts, "Content-Type: " + picture.type + "; " + name + "\nContent-Id: <" +
                                       ComputeMD5HexOfString(picture.name) +
                                       ">\nContent-Transfer-Encoding: base64\nContent-Disposition: inline; file" +
                                       name + "\n\n" + EncodePicture(picture.bytes));
  }
  return mail + EndParts(relatedParts);
}

// Goes over the list once. Between quotes a comma does not separate, so `"Zürich, Sales"` stays
// whole, and empty entries, as in "a,,b", are left out.
std::vector<std::string> SplitAddresses(std::string_view list) {
  std::vector<std::string> addresses;
  std::string address;
  bool isQuoted = false;
  auto take = [&] {
    address = TrimTrailingWhitespace(TrimLeadingWhitespace(address));
    if (!address.empty()) addresses.push_back(std::move(address));
    address.clear();
  };
  for (const char c : list) {
    if (c == '"') isQuoted = !isQuoted;
    if (!isQuoted && (c == ',' || c == ';')) {
      take();
    } else {
      address += c;
    }
  }
  take();
  return addresses;
}

// The result is a view into the argument, which must outlive it. Without "<...>" at the end it is
// the whole argument.
std::string_view GetBareAddress(std::string_view address) {
  const size_t start = address.rfind('<');
  if (start == address.npos || !address.ends_with('>')) return address;
  return address.substr(start + 1, address.size() - start - 2);
}

std::string CompleteMail(std::string_view message, std::string_view sender) {
  std::string text = ReplaceAll(message, "\r\n", "\n");
  std::vector<Header> headers = TakeHeaders(text);
  auto find = [&](std::string_view name) {
    return std::ranges::find_if(headers, [&](const Header& header) { return EqualsIgnoreCase(header.name, name); });
  };
  // Names are compared without regard to case, so a "from:" of the script counts and no second one
  // is added.
  auto addMissing = [&](const char* name, const std::string& value) {
    if (find(name) == headers.end()) headers.push_back({name, value});
  };
  addMissing("From", std::string(sender));
  addMissing("Date", GetDate());
  // Filters of spam distrust the address of a machine there.
  const std::string_view address = GetBareAddress(sender);
  // Without an "@", rfind returns npos, npos + 1 is 0, and the whole address serves as the domain.
  const std::string domain(address.substr(address.rfind('@') + 1));
  addMissing("Message-ID", "<" + ToHexadecimal(MakeRandomBytes(16)) + "@" + domain + ">");
  addMissing("MIME-Version", "1.0");
  addMissing("Auto-Submitted", "auto-generated");
  addMissing("Content-Type", "text/plain; charset=UTF-8");
  // The Content-Type exists by now, as the line before has added it where it was missing, so the
  // result of find can be used unchecked.
  const bool isEncoded = find("Content-Transfer-Encoding") != headers.end() ||
                         ToLowerASCII(find("Content-Type")->value).starts_with("multipart/");
  if (!isEncoded) headers.push_back({"Content-Transfer-Encoding", "quoted-printable"});

  std::string mail;
  for (const auto& [name, value] : headers) {
    const bool hasAddresses = HasWord("from to cc reply-to sender", ToLowerASCII(name));
    // Content lines go out as they stand: an encoded word in place of a boundary would no longer
    // match the body.
    const bool isText = !ToLowerASCII(name).starts_with("content-");
    mail += name + ": " + (hasAddresses ? EncodeAddresses(value) : isText ? EncodeText(value) : value) + "\r\n";
  }
  return mail + "\r\n" + (isEncoded ? ReplaceAll(text, "\n", "\r\n") : EncodeQuotedPrintable(text));
}
