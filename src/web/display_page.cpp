#include "web/display_page.h"

#include <cstdio>
#include <string>

#include "base/errors.h"
#include "config/config_node.h"
#include "config/messages.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "config/rights.h"
#include "config/web_text.h"
#include "tasks/error_report.h"
#include "web/view_address.h"
#include "web/web_state.h"

namespace {

// Only what lies below "templates" is a page: anything else may hold secrets or text from outside.
std::string EvaluatePage(RunContext& ctx, std::string_view name) {
  constexpr std::string_view group = "templates.";
  if (name.starts_with(group)) name.remove_prefix(group.size());
  const bool isName = name.find_first_not_of("abcdefghijklmnopqrstuvwxyz0123456789_") == name.npos;
  ConfigNode* page = isName ? ctx.processState.templates->GetSubnodeByPath(name) : nullptr;
  if (!page) {
    SetNodeInt(ctx.processState.volatileNode, "status", 404);
    throw Error("$lang_messages.ERROR_UNKNOWN_PAGE", {name});
  }
  return GetShownText(page);
}

// The web site that has the files of pages, " https://static.example.com", when it is another one.
std::string GetStaticSite(RunContext& ctx) {
  const std::string prefix = GetOption(ctx, "server.static_url_prefix", "");
  const size_t scheme = prefix.find("://");
  const size_t end = prefix.find_first_of("/;, ", scheme == prefix.npos ? 0 : scheme + 3);
  return scheme == prefix.npos ? "" : " " + CleanHeaderValue(prefix.substr(0, end));
}

// Whatever text from outside a page may show: it runs no script, and no other site shows the page as its own.
std::string DescribePolicy(RunContext& ctx) {
  const std::string own = "'self'" + GetStaticSite(ctx);
  return "Content-Security-Policy: default-src " + own + "; img-src " + own + " data:; style-src " + own +
         " 'unsafe-inline'; base-uri 'none'; frame-ancestors 'self'\r\n";
}

std::string DescribeContent(RunContext& ctx, std::string_view type, int keepSeconds) {
  if (type.empty()) type = "text/html";
  const bool hasCharset = type.starts_with("text/") && type.find(';') == type.npos;
  const std::string caching = keepSeconds > 0 ? "private, max-age=" + std::to_string(keepSeconds) : "no-store";
  ConfigNode* language = ctx.processState.currentLanguage->GetSubnodeByPath("CONTENT_LANGUAGE");
  return "Content-Type: " + CleanHeaderValue(type) + (hasCharset ? "; charset=UTF-8\r\n" : "\r\n") +
         (language ? "Content-Language: " + CleanHeaderValue(language->GetText()) + "\r\n" : "") +
         "X-Content-Type-Options: nosniff\r\nCache-Control: " + caching + "\r\n" +
         (type == "text/html" ? DescribePolicy(ctx) : "");
}

// Completes the answer with what the page has set for it.
void TakeSettings(RunContext& ctx, WebState& web) {
  PageAnswer& answer = web.answer;
  ConfigNode* settings = ctx.processState.volatileNode;
  answer.status = OptionInt(settings, "status", 200);
  answer.headers += DescribeContent(ctx, OptionText(settings, "content_type"), OptionInt(settings, "keep_seconds", 0));
  if (const std::string_view address = OptionText(settings, "redirect"); !address.empty()) {
    answer.status = 303;
    answer.headers += "Location: " + CleanHeaderValue(address) + "\r\n";
    answer.body.clear();
  }
  if (!web.picture.empty()) answer.body = std::move(web.picture);
  if (answer.file.IsOpen()) answer.body.clear();
  if (const std::string_view name = OptionText(settings, "download_name"); !name.empty()) {
    answer.headers += NameDownload(name);
  }
}

// The source of pages, which errors in them quote, is for administrators.
std::string GetTextForVisitor(RunContext& ctx, const Error& error) {
  const std::string text = GetErrorText(ctx, error);
  return IsAllowed(ctx, Right::Administer) ? text + FindOwnScript(ctx, error, text) : text.substr(0, text.find("\n\n"));
}

}  // namespace

void DisplayAlert(RunContext& ctx, const Error& error) {
  WebState& web = ctx.State<WebState>();
  PageAnswer& answer = web.answer;
  ConfigNode* settings = ctx.processState.volatileNode;
  const int status = OptionInt(settings, "status", 200);
  const bool isVisitorsMistake = status / 100 == 4;
  if (!isVisitorsMistake) ReportError(ctx, error);
  const std::string text = GetTextForVisitor(ctx, error);
  if (!ctx.processState.preferences) {  // there is no tree, and so no page
    static_cast<HttpAnswer&>(answer) = MakePlainPage(500, "Error", EscapeForPage(text));
    return;
  }
  SetMessageParameter(ctx, "error_message", text);
  for (const char* name : {"redirect", "content_type", "keep_seconds", "download_name"}) {
    SetNodeString(settings, name, "");
  }
  answer.file.Close();
  web.picture.clear();
  if (status < 400) SetNodeInt(settings, "status", 500);
  try {
    answer.body = EvaluatePage(ctx, "alert");
    TakeSettings(ctx, web);
  } catch (const Error&) {  // the menu of the profile may need what is damaged
    static_cast<HttpAnswer&>(answer) =
        MakePlainPage(500, "Error", EscapeForPage(text) + " <a href=\"?\">To the profiles</a>");
  }
}

void DisplayCgiPage(RunContext& ctx, std::string_view name) {
  WebState& web = ctx.State<WebState>();
  try {
    web.answer.body = EvaluatePage(ctx, name);
  } catch (const EndOfRun&) {
    if (!web.request) throw;
  } catch (const Error& error) {
    if (!web.request) throw;
    return DisplayAlert(ctx, error);
  }
  TakeSettings(ctx, web);
  if (!web.request) printf("%s\n", web.answer.body.c_str());
}
