#include "config/labels.h"

#include <cstdio>
#include <cstdlib>
#include <string>

#include "config/node_access.h"
#include "config/process_state.h"
#include "foundation/hooks.h"
#include "foundation/temp_strings.h"

const char* GetNodeLabel(RunContext& ctx, ConfigNode* node) {
  for (const char* name : {"_label", "label"}) {
    ConfigNode* label = node->FindSubnode(ctx, name);
    if (!label) continue;
    const char* text = label->GetStringValue(ctx);
    return hooks.expandText ? CopyToTempString(ctx, hooks.expandText(ctx, text)) : text;
  }
  return node->GetName();
}

sstring DescribeDateRangeText(RunContext& ctx, const sstring& date) {
  constexpr int64_t dateLength = 11;
  constexpr int64_t dateTimeLength = 20;
  if (date.empty()) return "entire log period";
  if (date.length() == dateLength) return DescribeDateRangeText(ctx, date + " __:__:__");
  if (date.length() < dateTimeLength) return date;
  if (date[3] == '_') return date.substr(7, 4);

  const std::string text = UnescapeQuotes(date);
  std::string month(text.substr(3, 3).c_str());
  if (ConfigNode* name = ctx.processState.root->GetSubnodeByPath(ctx, "lang_stats.months_short." + month))
    month = name->GetText(ctx);
  std::string label = text.substr(0, 3).c_str() + month + text.substr(6).c_str();
  size_t monthEnd = 3 + month.size();
  if (label[0] == '_') return label.substr(3, month.size() + 5);
  // Hours, minutes and seconds; each stands behind one divider.
  for (size_t part : {monthEnd + 6, monthEnd + 9, monthEnd + 12}) {
    if (part < label.size() && label[part] == '_') return label.substr(0, part - 1);
  }
  return label;
}

sstring LabelDefaultPageUrl(RunContext& ctx, const sstring& url) {
  int64_t page = url.find("/{default}");
  if (page < 0) page = url.find("/\\{default\\}");
  if (page >= 0) {
    ConfigNode* label = ctx.processState.root->GetSubnodeByPath(ctx, "lang_stats.miscellaneous.default_page");
    return url.substr(0, page + 1) + " " + (label ? label->GetStringValue(ctx) : "(default page)");
  }
  int64_t columns = url.find("?sessionColumn(");
  return columns < 0 ? url : url.substr(0, columns);
}

sstring LabelIpNumberItem(const sstring& item) {
  if (item.empty()) return "entire network";
  return item == ".ipnumberonly" ? "IP numbers" : item;
}

bool IsNamedNetworkItem(const sstring& item) {
  return !item.empty() && !item.starts_with('.') && !(item == "IPNumbers");
}

Color GetNodeColor(RunContext& ctx, ConfigNode* node) {
  auto part = [](int64_t value) { return static_cast<uint8_t>(value); };
  if (node->HasSubnode(ctx, "red"))
    return {part(GetNodeInt(ctx, node, "red")), part(GetNodeInt(ctx, node, "green")),
            part(GetNodeInt(ctx, node, "blue"))};
  long digits = strtol(node->GetStringValue(ctx), nullptr, 16);
  return {part(digits >> 16), part(digits >> 8), part(digits)};
}

sstring ShadeColorAsHex(Color color, double fraction) {
  auto shade = [fraction](uint8_t part) -> int {
    if (fraction <= 0) return part;
    double shaded = fraction <= 0.5 ? fraction * 2 * part : part + (2 * fraction - 1) * (255 - part);
    return static_cast<uint8_t>(shaded);
  };
  char text[8];
  snprintf(text, sizeof text, "#%02x%02x%02x", shade(color.red), shade(color.green), shade(color.blue));
  return text;
}
