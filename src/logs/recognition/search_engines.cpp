/*
 * Cuts the search phrase out of a URL and brings phrases into one form for storage. The engines
 * are read from the configuration on the first search and kept in the state of the context. A
 * matcher then finds the first engine whose substring occurs, and from there on the regular
 * expressions decide.
 */
#include "logs/recognition/search_engines.h"

#include "base/charsets.h"
#include "base/errors.h"
#include "config/config_node.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "logs/recognition/recognition_state.h"

// Each engine goes into both containers in the same step, so a number from the matcher is also an
// index into the engines. A bad expression raises before the list is stored, and the next search
// reads it again.
static std::unique_ptr<SearchEngineList> ReadSearchEngines(RunContext& ctx) {
  auto list = std::make_unique<SearchEngineList>();
  for (ConfigNode* node : ctx.processState.root->GetSubnodeByPath("search_engines", IfMissing::Raise)->Subnodes()) {
    SearchEngine engine;
    engine.name = GetNodeString(node, "name");
    engine.substring = GetNodeString(node, "substring");
    const char* pattern = GetNodeString(node, "regexp");
    engine.expression = Regexp(pattern);
    if (!engine.expression.IsValid()) {
      throw Error("$lang_messages.ERROR_COMPILING_SEARCH_ENGINE_REGEXP", {engine.name, pattern});
    }
    if (ConfigNode* charset = node->FindSubnode("search_phrase_charset")) {
      engine.phraseCharset = charset->GetStringValue();
    }
    list->substrings.Add(engine.substring);
    list->engines.push_back(std::move(engine));
  }
  return list;
}

Search ExtractSearchPhrase(RunContext& ctx, std::string_view url) {
  auto& list = ctx.State<RecognitionState>().searchEngines;
  if (!list) list = ReadSearchEngines(ctx);

  int first = list->substrings.Find(url);
  // With substrings of engines 3 and 5 in the URL, 3 is tried first, 4 is passed over, and 5 gets
  // its turn if the expression of 3 fails.
  for (size_t i = first; first >= 0 && i < list->engines.size(); i++) {
    const SearchEngine& engine = list->engines[i];
    if (url.find(engine.substring) == url.npos || !engine.expression.Search(url, list->match)) continue;
    // An entry without a name ends the search without a result, even if a later engine would
    // match.
    if (engine.name.empty()) return {};

    std::string phrase(list->match[1]);
    if (!engine.phraseCharset.empty()) {
      // The character set applies to the raw bytes, so the escapes must be resolved first.
      phrase = UrlDecode(phrase);
      std::string converted = ConvertCharset(phrase, engine.phraseCharset, "UTF-8");
      if (!converted.empty()) phrase = std::move(converted);
    }
    return {engine.name, std::move(phrase)};
  }
  return {};
}

std::string NormalizeSearchPhrase(std::string_view phrase) {
  std::string words, buffer;
  // Starting with a blank drops the leading ones: "+Red++'Shoes'+" becomes "red shoes".
  char before = ' ';
  const std::string text = UrlDecode(phrase);
  for (char c : ToUTF8(text, buffer)) {
    if (c == '"' || c == '\'') continue;
    if (c == '+') c = ' ';
    if (c == ' ' && before == ' ') continue;
    if (c >= 'A' && c <= 'Z') c += 'a' - 'A';
    words += before = c;
  }
  if (words.ends_with(' ')) words.pop_back();
  return words;
}
