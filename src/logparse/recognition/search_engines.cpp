/*
 * Recognises search engines in URLs and extracts the phrase that was searched for. The list of
 * engines is read from the configuration on first use and kept in RecognitionState;
 * NormalizeSearchPhrase brings different spellings of a phrase into one form.
 */
#include "logparse/recognition/search_engines.h"

#include <cstring>

#include "config/node_access.h"
#include "config/process_state.h"
#include "foundation/charsets.h"
#include "foundation/errors.h"
#include "logparse/recognition/recognition_state.h"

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
      RaiseMessage(ctx, "$lang_messages.ERROR_COMPILING_SEARCH_ENGINE_REGEXP", {engine.name, pattern});
    }
    if (ConfigNode* charset = node->FindSubnode(ctx, "search_phrase_charset")) {
      engine.phraseCharset = charset->GetStringValue(ctx);
    }
    // Both lists grow together, so an index from substrings.Find is also the index of the engine.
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
  // Starts at the first candidate, as the substring may occur although the expression fails; then
  // later engines get their turn.
  for (size_t i = first; first >= 0 && i < list->engines.size(); i++) {
    const SearchEngine& engine = list->engines[i];
    if (url.find(engine.substring) == url.npos || !engine.expression.Search(url, list->match)) continue;
    // An engine without a name ends the search: its URLs yield nothing, even if a later engine
    // would match.
    if (engine.name.empty()) return {};

    // Without a charset the phrase is returned as it stands in the URL, not decoded.
    if (engine.phraseCharset.empty()) return {engine.name.c_str(), CopyToTempString(ctx, list->match[1])};
    const std::string phrase = UrlDecode(list->match[1]);
    sstring converted = ConvertCharset(ctx, phrase.c_str(), engine.phraseCharset, "UTF-8");
    // When the conversion yields nothing, the decoded bytes are used unconverted.
    return {engine.name.c_str(), CopyToTempString(ctx, converted.empty() ? phrase.c_str() : std::string_view(converted))};
  }
  return {};
}

const char* NormalizeSearchPhrase(RunContext& ctx, std::string_view phrase) {
  char* text = TempString(ctx, phrase.size());
  strcpy(text, UrlDecode(phrase).c_str());

  char* end = text;
  // Compacts in place: end never overtakes from, as each character writes one at most. Decoded
  // text "Red  Shoes" in quotes becomes red shoes.
  for (const char* from = text; *from; from++) {
    char c = *from;
    if (c == '"' || c == '\'') continue;
    if (c == ' ' && from > text && from[-1] == ' ') continue;
    if (c >= 'A' && c <= 'Z') c += 'a' - 'A';
    *end++ = c == '+' ? ' ' : c;
  }
  while (end > text && end[-1] == ' ') end--;
  *end = '\0';
  // Leading blanks are skipped by moving the pointer, so the result may begin inside the buffer.
  return text + strspn(text, " ");
}
