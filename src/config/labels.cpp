/*
 * Turns stored nodes and items into the texts and colours that people see. The functions keep no
 * state: each reads its node or string and returns a new value. Month names and the label of the
 * default page are looked up under "lang_stats" at each call, and a missing entry leaves the
 * stored month or an English phrase.
 */
#include "config/labels.h"

#include <string>

#include "base/errors.h"
#include "config/config_node.h"
#include "config/node_access.h"
#include "config/process_state.h"

std::string GetNodeLabel(ConfigNode* node) {
  for (const char* name : {"_label", "label"}) {
    ConfigNode* label = node->FindSubnode(name);
    if (!label || label->GetText().empty()) continue;
    try {
      return GetShownText(label);
    } catch (const Error&) {
      return std::string(label->GetText());
    }
  }
  return node->GetName();
}

std::string DescribeDateRangeText(RunContext& ctx, std::string_view date) {
  constexpr size_t dateLength = 11;
  constexpr size_t dateTimeLength = 20;
  if (date.empty()) return "entire log period";
  if (date.size() == dateLength) return DescribeDateRangeText(ctx, std::string(date) + " __:__:__");
  if (date.size() < dateTimeLength) return std::string(date);
  if (date[3] == '_') return std::string(date.substr(7, 4));

  std::string month(date.substr(3, 3));
  if (ConfigNode* name = ctx.processState.root->GetSubnodeByPath("lang_stats.months_short." + month))
    month = name->GetText();
  std::string label(date.substr(0, 3));
  label.append(month).append(date.substr(6));
  // The month name of the language may not have three letters, so the later positions count from
  // its end. In "05/Mar/2024 14:__:__" monthEnd is 6, the hour stands at 12 and the minutes at 15;
  // the '_' at 15 cuts the label to 14 characters, "05/Mar/2024 14".
  size_t monthEnd = 3 + month.size();
  if (label[0] == '_') return label.substr(3, month.size() + 5);
  // Hours, minutes and seconds; each stands behind one divider.
  for (size_t part : {monthEnd + 6, monthEnd + 9, monthEnd + 12}) {
    if (part < label.size() && label[part] == '_') return label.substr(0, part - 1);
  }
  return label;
}

std::string LabelDefaultPageUrl(RunContext& ctx, std::string_view url) {
  // npos is the largest value, so the smaller result is the mark that was found, plain or escaped.
  size_t page = std::min(url.find("/{default}"), url.find("/\\{default\\}"));
  if (page != url.npos) {
    ConfigNode* label = ctx.processState.root->GetSubnodeByPath("lang_stats.miscellaneous.default_page");
    return std::string(url.substr(0, page + 1)) + " " + (label ? label->GetStringValue() : "(default page)");
  }
  for (const std::string_view noQuery : {"?{default}", "?\\{default\\}"}) {
    if (url.ends_with(noQuery)) return std::string(url.substr(0, url.size() - noQuery.size() + 1));
  }
  return std::string(url.substr(0, url.find("?sessionColumn(")));
}

std::string LabelIpNumberItem(std::string_view item) {
  if (item.empty()) return "entire network";
  return item == ".ipnumberonly" ? "IP numbers" : std::string(item);
}

bool IsNamedNetworkItem(std::string_view item) {
  return !item.empty() && !item.starts_with('.') && item != "IPNumbers";
}

Color GetNodeColor(ConfigNode* node) {
  const auto part = [](int64_t value) { return static_cast<uint8_t>(value); };
  if (node->HasSubnode("red")) {
    return {part(GetNodeInt(node, "red")), part(GetNodeInt(node, "green")), part(GetNodeInt(node, "blue"))};
  }
  const long digits = strtol(node->GetStringValue(), nullptr, 16);
  // Each cast keeps the low eight bits: "ff8000" shifted by 8 is ff80, of which 80 remains, so the
  // parts are 255, 128 and 0.
  return {part(digits >> 16), part(digits >> 8), part(digits)};
}

std::string ShadeColorAsHex(Color color, double fraction) {
  const auto shade = [fraction](uint8_t part) -> int {
    if (fraction <= 0) return part;
    // A part of 200 becomes 100 at 0.25, stays 200 at 0.5, becomes 227 at 0.75 (227.5, cut) and
    // 255 at 1.
    const double shaded = fraction <= 0.5 ? fraction * 2 * part : part + (2 * fraction - 1) * (255 - part);
    return static_cast<uint8_t>(shaded);
  };
  char text[8];
  snprintf(text, sizeof text, "#%02x%02x%02x", shade(color.red), shade(color.green), shade(color.blue));
  return text;
}
