/*
 * Takes a user agent apart into browser, version, operating system and spider. ParseUserAgent
 * answers from the cache of the context, or else restores the blanks and passes the text to
 * Analyse. That runs an AgentReader over it, tries a few more names for what stayed empty, and
 * puts in the configured texts for the rest. The reader hands out views into the text, the tables
 * and itself, so both text and reader must last until the result is built.
 */
#include "logs/recognition/user_agent.h"

#include <algorithm>
#include <string_view>

#include "logs/recognition/item_descriptions.h"
#include "logs/recognition/recognition_state.h"
#include "logs/recognition/spiders.h"

namespace {

using std::string_view;

// The first text is what the agent says, the second what is reported for it. Both view literals,
// so a match can be kept without a copy.
struct Name {
  string_view text;
  string_view shown;
};

// Compared with whole tokens, so "Windows NT" does not catch "Windows NT 10.0". A version that is
// not listed is reported as it stands, because ReadSystem takes other tokens with "Win" too.
constexpr Name windowsVersions[] = {
    {"Windows 95", "Windows 95"},
    {"Win95", "Windows 95"},
    {"Windows 98", "Windows 98"},
    {"Win98", "Windows 98"},
    {"Win 9x 4.90", "Windows ME"},
    {"Windows NT 5.0", "Windows 2000"},
    {"Windows NT 5.1", "Windows XP"},
    {"Windows NT 5.2", "Windows 2003"},
    {"Windows NT 6.0", "Windows Vista"},
    {"Windows NT 6.1", "Windows 7"},
    {"Windows NT 6.2", "Windows 8"},
    {"Windows NT 6.3", "Windows 8.1"},
    {"Windows NT 10.0", "Windows 10/11"},  // browsers report both alike
    {"Media Center PC", "Media Center PC"},
    {"Windows NT", "Windows NT"},
    {"WinNT", "Windows NT"},
};

// Whole tokens again. "Intel Mac OS X 10_15_7" carries a version and is found by its beginning in
// the table below.
constexpr Name macintoshes[] = {
    {"PPC Mac OS X", "Mac OS X"},       {"Macintosh", "Macintosh"},     {"PPC", "Power Macintosh"},
    {"Mac_PowerPC", "Power Macintosh"}, {"Mac_PPC", "Power Macintosh"}, {"Power Macintosh", "Power Macintosh"},
    {"68K", "Macintosh/68K"},           {"Mac_68000", "Macintosh/68K"}, {"Mac_68K", "Macintosh/68K"},
};

// These may be followed by a version.
constexpr Name otherSystems[] = {
    {"SunOS", "SunOS"},     {"OSF", "Digital UNIX"}, {"AIX", "AIX"},         {"Linux", "Linux"},
    {"FreeBSD", "FreeBSD"}, {"OpenBSD", "OpenBSD"},  {"NetBSD", "NetBSD"},   {"IRIX", "IRIX"},
    {"BeOS", "BeOS"},       {"AmigaOS", "AmigaOS"},  {"OS/2", "OS/2"},       {"HP-UX", "HP/UX"},
    {"RISC OS", "RISC OS"}, {"OpenVMS", "OpenVMS"},  {"Unix", "Other Unix"}, {"Intel Mac OS X", "Mac OS X"},
    {"CrOS", "Chrome OS"},
};

// Programs that call themselves Chrome or Safari as well, then these two.
constexpr Name webKitBrowsers[] = {
    {"FBAV/", "Facebook"},
    {"FBAN/FBIOS", "Facebook"},
    {"MetaIAB Facebook", "Facebook"},
    {"Instagram ", "Instagram"},
    {"Barcelona ", "Threads"},
    {"musical_ly_", "TikTok"},
    {"trill_", "TikTok"},
    {"[LinkedInApp]/", "LinkedIn"},
    {"Twitter for iPhone/", "X"},
    {"[Pinterest/", "Pinterest"},
    {"Snapchat/", "Snapchat"},
    {"MicroMessenger/", "WeChat"},
    {"GSA/", "Google app"},
    {"Edg/", "Edge"},
    {"EdgA/", "Edge"},
    {"EdgiOS/", "Edge"},
    {"Edge/", "Edge"},
    {"OPR/", "Opera"},
    {"OPT/", "Opera"},
    {"OPX/", "Opera"},
    {"SamsungBrowser/", "Samsung Internet"},
    {"DuckDuckGo/", "DuckDuckGo"},
    {"Ddg/", "DuckDuckGo"},
    {"YaBrowser/", "Yandex Browser"},
    {"YaSearchBrowser/", "Yandex Browser"},
    {"Vivaldi/", "Vivaldi"},
    {"Brave", "Brave"},
    {"UCBrowser/", "UC Browser"},
    {"MiuiBrowser/", "Mi Browser"},
    {"HuaweiBrowser/", "Huawei Browser"},
    {"QQBrowser/", "QQ Browser"},
    {"Whale/", "Whale"},
    {"Silk/", "Amazon Silk"},
    {"Falkon/", "Falkon"},
    {"Epiphany/", "GNOME Web"},
    {"CriOS/", "Chrome"},
    {"FxiOS/", "Firefox"},
    {"Chrome/", "Chrome"},
};

// Tried in this order wherever they stand in the text, so special names come before "Firefox/":
// "Firefox/52.0 SeaMonkey/2.49" is SeaMonkey 2.49.
constexpr Name geckoBrowsers[] = {
    {"Netscape6/", "Netscape Navigator"},
    {"SeaMonkey/", "SeaMonkey"},
    {"Thunderbird/", "Thunderbird"},
    {"Firefox/", "Firefox"},
    {"Netscape/", "Netscape Navigator"},
    {"Phoenix/", "Phoenix"},
    {"Chimera/", "Chimera"},
};

// Parts of texts that name no program.
constexpr Name engines[] = {{"Mozilla/", ""}, {"AppleWebKit/", ""}, {"Gecko/", ""},
                            {"Mobile/", ""},  {"Version/", ""},     {"Safari/", ""}};

const Name* FindExact(const auto& names, string_view text) {
  auto found = std::find_if(std::begin(names), std::end(names), [&](const Name& n) { return n.text == text; });
  return found == std::end(names) ? nullptr : found;
}

// The entry has to begin the text, not the other way round: "Linux x86_64" finds "Linux". The
// first fitting entry wins.
const Name* FindPrefixOf(const auto& names, string_view text) {
  auto found =
      std::find_if(std::begin(names), std::end(names), [&](const Name& n) { return text.starts_with(n.text); });
  return found == std::end(names) ? nullptr : found;
}

// Without the end character this is the whole text, since substr cuts a length of npos down.
string_view UpTo(string_view text, char end) {
  return text.substr(0, text.find(end));
}
// Gives an empty view for a start behind the end, where substr would throw. The fixed offsets
// further down rely on this.
string_view From(string_view text, size_t start) {
  return start < text.size() ? text.substr(start) : string_view();
}
// The brackets end a version too: behind "[Pinterest/" the text "iOS]" gives "iOS".
string_view VersionAt(string_view text, size_t start) {
  string_view rest = From(text, start);
  return rest.substr(0, rest.find_first_of(" ;])"));
}

// "Product/version (comment; comment) more products": the parts are read in this order, and what a
// later one says counts more. A value that no part gives stays empty.
class AgentReader {
 public:
  explicit AgentReader(string_view agent) : agent(agent) {}

  void Read() {
    if (!ReadProduct()) return;
    if (Contains(agent, "(")) ReadComment();
    // A browser named in the comment is final; the products behind it are not looked at then.
    if (browser.empty()) ReadProductsBehindComment();
    // The version is compared as text: "5.0" passes, "4.0" does not.
    if (browser.empty() && isMozilla && version >= "5") ReadOtherName();
  }

  // The system may point into versionedSystem, so a copy of the reader would still refer to the
  // first one.
  string_view browser, version, system;
  bool isMozilla = false;    // the product is "Mozilla", which nearly every browser claims to be
  bool hasRevision = false;  // "rv:" in the comment

 private:
  // False when the text has no product; then it is not looked into any further.
  bool ReadProduct() {
    size_t end = agent.find('/');
    // For npos this wraps round to 0, but then the loop sets it anew or the function returns.
    size_t versionStart = end + 1;
    if (end == agent.npos) {
      // These products write their version behind a blank, or behind nothing.
      for (string_view name : {"Cold Fusion ", "Java", "SiteSweeper ", "Scanner ", "Wget"}) {
        if (!agent.starts_with(name)) continue;
        // "Java1.8" ends its name at 4 and starts the version there; "Wget 1.20" also ends at 4,
        // but the version starts at 5, behind the blank.
        end = name.ends_with(' ') ? name.size() - 1 : name.size();
        versionStart = From(agent, end).starts_with(' ') ? end + 1 : end;
      }
      if (end == agent.npos) return false;
    }
    browser = agent.substr(0, end);
    // The name is cleared so that the later steps, which ask for an empty browser, look for the
    // real one.
    if (browser == "Mozilla") {
      browser = {};
      isMozilla = true;
    }
    string_view rest = From(agent, versionStart);
    // The cast matters: isalnum is undefined for a negative char, which bytes above 127 can be.
    auto isVersion = [](char c) { return isalnum(static_cast<unsigned char>(c)) || c == '.'; };
    version = rest.substr(0, std::find_if_not(rest.begin(), rest.end(), isVersion) - rest.begin());
    return true;
  }

  void ReadComment() {
    size_t start = agent.find('(') + 1;
    // Without a closing bracket the comment runs to the end of the text.
    commentEnd = std::min(agent.find(')', start), agent.size());
    while (start < commentEnd) {
      size_t end = std::min(agent.find(';', start), commentEnd);
      ReadToken(agent.substr(start, end - start));
      // Skips the semicolon and the blank behind it: "X11; Linux x86_64" gives the tokens "X11"
      // and "Linux x86_64".
      start = end + 2;
    }
  }

  void ReadToken(string_view token) {
    if (token.starts_with("MSIE ")) {
      // Opera used to pose as Internet Explorer. The browser stays empty here, so that
      // ReadProductsBehindComment can find "Opera" behind the comment.
      if (!Contains(agent, "Opera")) SetBrowser("Internet Explorer", token.substr(5));
    } else if (token.starts_with("AOL ")) {
      SetBrowser("America Online", token.substr(4));
    } else if (token.starts_with("Konqueror/")) {
      SetBrowser("Konqueror", token.substr(10));
    } else if (token.starts_with("rv:")) {
      version = token.substr(3);
      hasRevision = true;
    } else if (token.starts_with("Trident/")) {
      // The version is left alone, as the number behind "Trident/" is that of the engine. It comes
      // from a neighbouring token, such as "rv:11.0".
      browser = "Internet Explorer";  // from 11 on it no longer says "MSIE"
    } else if (token != "compatible") {
      ReadSystem(token);
    }
  }

  // Each token that is recognised replaces the system found before, so in "Linux; Android 13" the
  // second one stays. Unknown tokens, such as a language, change nothing.
  void ReadSystem(string_view token) {
    if (const Name* windows = FindExact(windowsVersions, token)) {
      system = windows->shown;
    } else if (token == "Win64") {
      if (system.empty()) system = token;  // the processor, beside the version of Windows
    } else if (token.starts_with("Win")) {
      system = token;
    } else if (const Name* macintosh = FindExact(macintoshes, token)) {
      system = macintosh->shown;
    } else if (token.starts_with("AOL")) {
      browser = "America Online";
    } else if (token.starts_with("CPU iPhone OS ")) {
      // The offset is the length of the prefix, so what is passed on begins with the version, as
      // in "17_0 like Mac OS X".
      SetVersionedSystem("iPhone/", token.substr(14));
    } else if (token.starts_with("CPU OS ")) {
      SetVersionedSystem("iPad/", token.substr(7));
    } else if (token.starts_with("Series60/")) {
      ReadSeries60(token);
    } else if (token.starts_with("SymbianOS") || token.starts_with("Android")) {
      // Kept with its version; DivideSystem later separates the two.
      system = token;
    } else if (const Name* other = FindPrefixOf(otherSystems, token)) {
      // Here the version is dropped: "CrOS x86_64 14541.0.0" becomes "Chrome OS".
      system = other->shown;
    }
  }

  void SetBrowser(string_view name, string_view itsVersion) {
    browser = name;
    version = itsVersion;
  }

  void SetVersionedSystem(string_view name, string_view text) {
    // Name and version do not stand side by side in the agent, so the joined text needs storage
    // that lasts as long as the view in system.
    versionedSystem = std::string(name) + std::string(text.substr(0, text.find_first_not_of(" 0123456789_")));
    system = versionedSystem;
  }

  // "Series60/3.1 NokiaN95/11.0.026 Profile..."
  void ReadSeries60(string_view token) {
    // The search starts behind "Series60/". The example gives the browser "NokiaN95" with version
    // "11.0.026"; without the blank or the slash nothing is set.
    size_t blank = token.find(' ', 9);
    if (blank == token.npos) return;
    size_t slash = token.find('/', blank);
    if (slash == token.npos) return;
    SetBrowser(token.substr(blank + 1, slash - blank - 1), UpTo(token.substr(slash + 1), ' '));
  }

  void ReadProductsBehindComment() {
    // This begins with the closing bracket, so offset 2 is the first product. In ") Opera 8.50
    // [en]" the version starts at 8 and ends at the next blank.
    string_view rest = From(agent, commentEnd);
    if (From(rest, 2).starts_with("Opera ")) {
      browser = "Opera";
      string_view operaVersion = rest.substr(8);
      if (Contains(operaVersion, " ")) version = UpTo(operaVersion, ' ');
      return;
    }
    size_t gecko = rest.find("Gecko");
    if (gecko == rest.npos) return;
    // Gecko browsers write "Gecko/20100101", the WebKit ones "(KHTML, like Gecko)", so the slash
    // tells the two families apart.
    if (From(rest, gecko + 5).starts_with('/')) {
      ReadGeckoBrowser(From(rest, gecko + 7));
    } else {
      ReadWebKitBrowser(rest);
    }
  }

  void ReadGeckoBrowser(string_view rest) {
    for (const Name& name : geckoBrowsers) {
      size_t found = rest.find(name.text);
      if (found != rest.npos) return SetBrowser(name.shown, UpTo(rest.substr(found + name.text.size()), ' '));
    }
    // Galeon stands in front of the comment, right behind "Mozilla/5.0 ", which is 12 characters
    // long; its version follows 7 further on.
    if (From(agent, 12).starts_with("Galeon/")) {
      browser = "Galeon";
      string_view galeonVersion = From(agent, 19);
      if (Contains(galeonVersion, " ")) version = UpTo(galeonVersion, ' ');
    } else {
      browser = hasRevision ? "Mozilla" : "Gecko";
    }
  }

  void ReadWebKitBrowser(string_view rest) {
    for (const Name& name : webKitBrowsers) {
      size_t found = rest.find(name.text);
      if (found != rest.npos) return SetBrowser(name.shown, VersionAt(rest, found + name.text.size()));
    }
    size_t safari = rest.find("Safari/");
    if (safari == rest.npos) return;
    // Since version 3 the number behind "Safari/" is that of the engine.
    size_t own = rest.find("Version/");
    // "Version/17.1 Safari/605.1.15" gives 17.1, while an old "Safari/125.8" alone gives 125.8.
    SetBrowser("Safari", UpTo(rest.substr(own == rest.npos ? safari + 7 : own + 8), ' '));
  }

  // "Mozilla/5.0 (compatible; Name; https://...)" or "Mozilla/5.0 (Linux) name/3.12 (...)": today every program claims
  // to be this one. Where no name is found, the engine tells at least something.
  void ReadOtherName() {
    constexpr string_view compatible = "(compatible; ";
    // The number so far belongs to "Mozilla" or the revision and says nothing about this program.
    // If no name turns up, the empty version also keeps Analyse from calling it Netscape
    // Navigator.
    version = {};
    size_t comment = agent.find(compatible);
    // The cut at ";" or ")" leaves the whole product here: "(compatible; Name/1.2; ...)" gives
    // "Name/1.2", which SetProduct divides.
    if (comment != agent.npos) return SetProduct(VersionAt(agent, comment + compatible.size()));

    // Goes on word by word, one more for the blank. In ") name/3.12" the bracket has no slash and
    // is passed over, then "name/3.12" is taken.
    for (string_view rest = From(agent, commentEnd); !rest.empty(); rest = From(rest, UpTo(rest, ' ').size() + 1)) {
      string_view word = UpTo(rest, ' ');
      if (Contains(word, "/") && !FindPrefixOf(engines, word)) return SetProduct(word);
    }
    size_t webKit = agent.find("AppleWebKit/");
    if (webKit != agent.npos) SetBrowser("WebKit", VersionAt(agent, webKit + 12));
  }

  void SetProduct(string_view product) {
    string_view name = UpTo(product, '/');
    // Without a slash the name is the whole product, and the version becomes empty.
    SetBrowser(name, From(product, name.size() + 1));
  }

  string_view agent;
  // Stays 0 without a comment, so the products are then sought in the whole text.
  size_t commentEnd = 0;
  std::string versionedSystem;
};

// A "/" stands only in front of the version.
std::string DivideSystem(string_view system) {
  std::string text(system);
  size_t version = 0;
  for (string_view name : {"Android", "iPhone", "iPad", "SymbianOS"}) {
    const string_view rest = From(system, name.size());
    // A bare "Android" has no version to divide off. The test for an empty rest is needed, since
    // an empty text is contained in any other.
    if (system.starts_with(name) && !rest.empty() && Contains(" /-", rest.substr(0, 1))) version = name.size();
  }
  // The order matters, as this would also replace the slash that the next line sets. "Android 13"
  // becomes "Android/13", "OS/2" becomes "OS-2".
  std::replace(text.begin(), text.end(), '/', '-');
  if (version) text[version] = '/';
  return text;
}

UserAgent Analyse(RunContext& ctx, string_view agent) {
  const ItemDescriptions& texts = GetItemDescriptions(ctx);
  // Logs write "-" for a field without a value. Such agents get the texts for unspecified, others
  // that nothing was found for those for unknown.
  bool isUnspecified = agent.empty() || agent == "-";
  AgentReader reader(agent);
  reader.Read();

  // Old Netscape browsers gave no name besides "Mozilla": "Mozilla/4.7 [en] (X11; ...)" ends up
  // here with version 4.7.
  if (reader.browser.empty() && reader.isMozilla && !reader.version.empty())
    reader.browser = reader.hasRevision ? "Mozilla" : "Netscape Navigator";
  if (reader.browser.empty()) {
    for (string_view name : {"Microsoft URL Control", "CheckUrl"}) {
      // The first name found stays, because the browser is no longer empty for the second.
      if (reader.browser.empty() && Contains(agent, name)) reader.browser = name;
    }
  }
  if (reader.system.empty()) {
    size_t browserMark = agent.find(" Browser/");
    if (Contains(agent, "WebTV")) {
      reader.system = "WebTV";
    } else if (browserMark != agent.npos) {
      // The offset is the length of " Browser/". The word behind it is taken as the system, but
      // only when a blank ends it.
      string_view name = agent.substr(browserMark + 9);
      const bool isVersion = !name.empty() && IsDigit(name[0]);  // of a program whose own name ends so
      if (!isVersion && Contains(name, " ")) reader.system = UpTo(name, ' ');
    }
  }

  auto orElse = [](string_view value, const sstring& text) { return value.empty() ? text : sstring(value); };
  UserAgent result;
  result.browserType = orElse(reader.browser, isUnspecified ? texts.unspecifiedBrowser : texts.unknownBrowser);
  result.browserVersion = orElse(reader.version, texts.unknownBrowser);
  result.operatingSystem = orElse(reader.system, isUnspecified ? texts.unspecifiedOs : texts.unknownOs);
  result.systemWithLevels = DivideSystem(result.operatingSystem);
  // Looks at the whole text, whatever the reader made of it, so a robot that poses as a browser is
  // still found.
  const char* spider = DetectSpider(ctx, agent);
  result.isSpider = spider != nullptr;
  result.spider = spider ? sstring(spider) : texts.noSpider;
  // Spiders share one text here, while other agents get name and version, as in "Firefox/115.0".
  result.webBrowser = spider ? texts.spider : result.browserType + "/" + result.browserVersion;
  return result;
}

}  // namespace

// The reference points into the cache and may be gone after the next agent is parsed, so callers
// must copy what they want to keep.
const UserAgent& ParseUserAgent(RunContext& ctx, std::string_view agent) {
  TextCache<UserAgent>& known = ctx.State<RecognitionState>().userAgents;
  if (const UserAgent* found = known.Find(agent)) return *found;

  // Some servers write every blank as "+" or "%20", so that their columns stay apart.
  std::string plain(agent);
  // Only a text without blanks is changed, for beside real blanks a "+" means itself.
  if (!Contains(agent, " ")) std::replace(plain.begin(), plain.end(), '+', ' ');
  // An escaped blank before a bracket marks the other spelling; without one the text is not
  // decoded.
  if (!Contains(agent, " ") && Contains(agent, "%20(")) plain = UrlDecode(plain);
  // The key is the text as it came, so a repeated line is found without restoring the blanks
  // again.
  return known.Insert(agent, Analyse(ctx, plain));
}
