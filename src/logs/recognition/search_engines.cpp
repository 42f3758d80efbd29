#include "logs/recognition/search_engines.h"

#include <cstring>

#include "base/charsets.h"
#include "base/errors.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "logs/recognition/recognition_state.h"

static std::unique_ptr<SearchEngineList> ReadSearchEngines(RunContext& ctx) {
  auto list = std::make_unique<SearchEngineList>();
  for (ConfigNode* node :
       ctx.processState.root->GetSubnodeByPath(ctx, "search_engines", IfMissing::Raise)->Subnodes(ctx)) {
    SearchEngine engine;
    engine.name = GetNodeString(ctx, node, "name");
    engine.substring = GetNodeString(ctx, node, "substring");
    const char* pattern = GetNodeString(ctx, node, "regexp");
    engine.expression = Regexp(pattern);
    if (!engine.expression.IsValid()) {
      throw Error("$lang_messages.ERROR_COMPILING_SEARCH_ENGINE_REGEXP", {engine.name, pattern});
    }
    if (ConfigNode* charset = node->FindSubnode(ctx, "search_phrase_charset")) {
      engine.phraseCharset = charset->GetStringValue(ctx);
    }
    list->substrings.Add(engine.substring);
    list->engines.push_back(std::move(engine));
  }
  return list;
}

Search ExtractSearchPhrase(RunContext& ctx, std::string_view url) {
  if (url.find('?') == url.npos) return {};
  auto& list = ctx.State<RecognitionState>().searchEngines;
  if (!list) list = ReadSearchEngines(ctx);

  int first = list->substrings.Find(url);
  for (size_t i = first; first >= 0 && i < list->engines.size(); i++) {
    const SearchEngine& engine = list->engines[i];
    if (url.find(engine.substring) == url.npos || !engine.expression.Search(url, list->match)) continue;
    if (engine.name.empty()) return {};

    std::string phrase(list->match[1]);
    if (!engine.phraseCharset.empty()) {
      phrase = UrlDecode(phrase);
      std::string converted = ConvertCharset(phrase, engine.phraseCharset, "UTF-8");
      if (!converted.empty()) phrase = std::move(converted);
    }
    return {engine.name, std::move(phrase)};
  }
  return {};
}

std::string NormalizeSearchPhrase(std::string_view phrase) {
  std::string words;
  char before = ' ';
  for (char c : UrlDecode(phrase)) {
    if (c == '"' || c == '\'') continue;
    if (c == '+') c = ' ';
    if (c == ' ' && before == ' ') continue;
    if (c >= 'A' && c <= 'Z') c += 'a' - 'A';
    words += before = c;
  }
  if (words.ends_with(' ')) words.pop_back();
  return words;
}
