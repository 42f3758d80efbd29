#pragma once

#include <string>
#include <string_view>
#include <vector>

// What a mail looks like on its way: see RFC 5322, 2045 and 2047.

// The addresses of a list such as `"Zürich, Sales" <sales@example.com>, ops@example.com`, as they stand in it. A comma
// or a semicolon separates them.
std::vector<std::string> SplitAddresses(std::string_view list);
// The part of such an address for which a mail server asks: sales@example.com.
std::string_view GetBareAddress(std::string_view address);

// A picture in a mail. Its HTML refers to it by "cid:" and the MD5 digest of the name.
struct MailPicture {
  std::string name;
  std::string type;  // "image/png"
  std::string bytes;
};

struct MailContent {
  std::string subject;
  std::string sender;
  std::string recipients;
  std::string text;  // what those see who cannot or will not see the HTML
  std::string html;  // none: the text is all there is
  std::vector<MailPicture> pictures;
};
// As one text for CompleteMail. Line ends in the subject or in an address cannot add anything to the header.
std::string ComposeMail(const MailContent& content);

// Makes a mail that every server takes from what scripts write: header lines, an empty line and the text, or the text
// alone. Names and subjects may have accents, lines any length. Only a text whose header names its encoding stays as
// it is. `sender` stands in the mail where it has none of its own.
std::string CompleteMail(std::string_view message, std::string_view sender);
