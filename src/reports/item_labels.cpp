/*
 * Turns the stored items of a database field into the text people read and search for. The
 * constructor settles how the field's items are treated, and the const methods only read that.
 * GetSearchText makes the basic text; GetLabel takes the level's path off it and names a default
 * page; Show then gives it the form for pages and mails.
 */
#include "reports/item_labels.h"

#include <algorithm>

#include "config/config_node.h"
#include "config/database_fields.h"
#include "config/display_format.h"
#include "config/log_fields.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "config/web_text.h"
#include "logs/recognition/item_descriptions.h"

namespace {

constexpr std::string_view noValue = "(empty)";
// GetSearchText cuts both page markers by the size of this one, so they have to stay equally long.
constexpr std::string_view defaultPage = "/{default}";
constexpr std::string_view noQuery = "?{default}";  // of an address that ends with "?"

std::string ReadDisplayType(const DatabaseFieldDef& field, const LogFieldDef& logField) {
  std::string type(OptionText(field.GetNode(), "display_format_type"));
  return !type.empty() ? type : logField.GetType() == LogFieldType::DateTime ? "date_time" : "";
}

bool IsResponseCode(std::string_view text) {
  return text.size() == 3 && std::ranges::all_of(text, IsDigit);
}

std::string Shorten(std::string label) {
  constexpr size_t longest = 400;
  if (label.size() <= longest) return label;
  // Counts bytes: for a two-byte character at 399 and 400 the cut moves back to 399, and the whole
  // character goes.
  size_t end = longest;
  while (end > 0 && (label[end] & 0xC0) == 0x80) end--;  // not within a character of UTF-8
  return label.substr(0, end) + "\u2026";
}

}  // namespace

// isPage reads displayType, so displayType has to stay declared before it in the class; that
// order, not this list's, decides the initialization.
ItemLabels::ItemLabels(const DatabaseFieldDef& field, const LogFieldDef& logField)
    : ctx(field.GetNode()->GetContext()),
      displayType(ReadDisplayType(field, logField)),
      isPage(logField.GetType() == LogFieldType::Page || logField.GetType() == LogFieldType::Url ||
             displayType == "page"),
      isResponse(logField.GetType() == LogFieldType::Response ||
                 std::string_view(logField.GetName()) == "server_response"),
      hasPaths(logField.IsLeftToRight() && logField.GetType() != LogFieldType::DateTime),
      hiddenDividers(logField.GetType() == LogFieldType::Hierarchical && logField.IsLeftToRight()
                         ? logField.GetHierarchyDividers()
                         : "") {
  ConfigNode* texts = ctx.processState.root->GetSubnodeByPath("lang_stats.item_descriptions");
  // A field without a text of its own keeps "(empty)", by which IsNoValue knows that "-" is an
  // ordinary item here.
  emptyLabel = OptionText(texts, std::string("no_") + logField.GetName(), noValue);
  remarkBesideLevel = OptionText(texts, std::string("beside_level_of_") + logField.GetName());
}

std::string ItemLabels::GetLabel(std::string_view item, std::string_view inside) const {
  std::string buffer;
  std::string_view text = GetSearchText(item, buffer);
  const bool isDefaultPage = isPage && item.ends_with(defaultPage);
  const bool isInside = hasPaths && !inside.empty() && text.starts_with(inside);
  // An item equal to its level keeps its text, or nothing would be left to show. A default page
  // may lose it all, since its remark follows.
  if (isInside && (isDefaultPage || text != inside)) text.remove_prefix(inside.size());
  std::string label(text);
  if (!isDefaultPage) return label;
  ConfigNode* name = ctx.processState.root->GetSubnodeByPath("lang_stats.miscellaneous.default_page");
  return label + (label.empty() ? "" : " ") + std::string(name ? name->GetText() : "(default page)");
}

std::string ItemLabels::GetShownLabel(std::string_view item, std::string_view inside) const {
  return Show(GetLabel(item, inside));
}

std::string ItemLabels::GetShownSingleLabel(std::string_view item) const {
  std::string buffer;
  return Show(std::string(GetSearchText(item, buffer)));
}

bool ItemLabels::MayBeShownOtherwise(std::string_view searchText) {
  // Knows only the text, not the field, so a yes may be needless; it costs HasName one more check.
  return searchText.starts_with('(') || searchText.find('%') != searchText.npos || IsResponseCode(searchText);
}

std::string ItemLabels::Show(std::string label) const {
  if (isResponse && IsResponseCode(label)) {
    ConfigNode* meaning = ctx.processState.root->GetSubnodeByPath("lang_stats.server_responses." + label);
    return meaning ? label + " " + std::string(meaning->GetText()) : label;
  }
  const ItemDescriptions& texts = GetItemDescriptions(ctx);
  const sstring* unknown[] = {&texts.unknownOs,          &texts.unknownCountry, &texts.unknownRegion,
                              &texts.unknownCity,        &texts.unknownDomain,  &texts.unknownIsp,
                              &texts.unknownOrganization};
  const bool isUnknown = std::ranges::any_of(unknown, [&](const sstring* text) { return *text == label; });
  return isUnknown ? texts.unknownBrowser.c_str() : Shorten(DecodeLetters(label));
}

bool ItemLabels::IsNoValue(std::string_view item) const {
  return item == noValue || (item == "-" && emptyLabel != noValue);
}

// The result may point into emptyLabel, so this object has to outlive it, too.
std::string_view ItemLabels::GetSearchText(std::string_view item, std::string& buffer) const {
  if (IsNoValue(item)) return emptyLabel;
  if (isPage) {
    const bool hasNothing = item.ends_with(defaultPage) || item.ends_with(noQuery);
    // "/docs/{default}" has 15 characters, and 15 - 10 + 1 keeps the 6 of "/docs/".
    return hasNothing ? item.substr(0, item.size() - defaultPage.size() + 1) : item;
  }
  auto isHiddenDivider = [&](char c) { return hiddenDividers.find(c) != std::string::npos; };
  // "Chrome/" becomes "Chrome", while "/" alone begins with the divider, too, and stays.
  if (!item.empty() && isHiddenDivider(item.back()) && !isHiddenDivider(item.front()))
    return item.substr(0, item.size() - 1);
  if (displayType.empty()) return item;
  buffer = FormatByDisplayType(ctx, std::string(item).c_str(), displayType.c_str()).c_str();
  return buffer;
}
