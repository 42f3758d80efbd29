/*
 * Gives scripts the recognisers and a network lookup as builtins. Each function takes its texts
 * from the call and hands them to the C++ function behind it. Where answers go into string nodes,
 * these are made when missing and otherwise overwritten, so a script has to fetch them before its
 * next call.
 */
#include <string>

#include "base/errors.h"
#include "config/config_node.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "config/profile.h"
#include "logs/entries/log_options.h"
#include "logs/recognition/geoip.h"
#include "logs/recognition/search_engines.h"
#include "logs/recognition/user_agent.h"
#include "script/interp/builtin.h"

// The recognisers of log parsing for scripts. Where there are several answers they stand below "volatile".

static void SetAnswer(RunContext& ctx, const char* name, std::string_view value) {
  ctx.processState.volatileNode->GetSubnodeByPath(name, IfMissing::Create)->SetStringValue(value);
}

static Value GetUserAgentInfo(Call& call) {
  const UserAgent& agent = ParseUserAgent(call.ctx, call.Text(0));
  SetAnswer(call.ctx, "browser_type", agent.browserType);
  SetAnswer(call.ctx, "browser_version", agent.browserVersion);
  SetAnswer(call.ctx, "operating_system", agent.operatingSystem);
  SetAnswer(call.ctx, "spider", agent.spider);
  SetAnswer(call.ctx, "web_browser", agent.webBrowser);
  return {};
}

static Value GetSearchEngineInfo(Call& call) {
  Search search = ExtractSearchPhrase(call.ctx, call.Text(0));
  // The two nodes keep what an earlier call left in them, so a script must test the result before
  // it reads them.
  if (search.engine.empty()) return false;
  SetAnswer(call.ctx, "search_engine", search.engine);
  // In a phrase that is still encoded, "+" must become a blank before the decoding, or a real plus
  // would be lost: "c%2B%2B+book" gives "c++ book".
  SetAnswer(call.ctx, "search_phrase", UrlDecode(ReplaceAll(search.phrase, "+", " ")));
  return true;
}

static Value QueryGeoip(Call& call) {
  std::string address(call.Text(0));
  std::string parameter(call.Text(1));
  if (parameter != "range") throw PlainError("Unknown parameter to query_geoip: '" + parameter + "'");
  Profile* profile = FindCurrentProfile(call.ctx);
  // Without a current profile there is no option to forbid the lookup, so it counts as wanted.
  bool isWanted = !profile || profile->Prepared<LogOptions>().processing.lookUpLocationWithGeoip;
  return LookUpNetworkRange(call.ctx, address.c_str(), isWanted);
}

static const BuiltinFamily recognitionBuiltins{
    {"get_user_agent_info", GetUserAgentInfo},
    {"get_search_engine_info", GetSearchEngineInfo},
    {"query_geoip", QueryGeoip},
};
