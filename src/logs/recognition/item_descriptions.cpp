/*
 * Collects the texts for missing values from the language nodes below the root of the
 * configuration. GetItemDescriptions reads them on its first call for a context and keeps them in
 * the RecognitionState, so later calls cost no search by path. Changes to the nodes after that do
 * not show in the same context.
 */
#include "logs/recognition/item_descriptions.h"

#include "config/config_node.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "logs/recognition/recognition_state.h"

static ItemDescriptions ReadItemDescriptions(RunContext& ctx) {
  auto item = [&](const char* name) {
    return sstring(GetNodeString(ctx.processState.root, std::string("lang_stats.item_descriptions.") + name));
  };
  auto geoip = [&](const char* name) {
    return sstring(GetNodeString(ctx.processState.root, std::string("lang_stats.geoip.") + name));
  };

  ItemDescriptions texts;
  texts.noReferrer = item("no_referrer");
  texts.notAnUrl = item("not_an_url");
  texts.noSearchEngine = item("no_search_engine");
  texts.noSearchPhrase = item("no_search_phrase");
  texts.noFileType = item("no_file_type");
  texts.noSpider = item("no_spider");
  texts.spider = item("spider");
  texts.noWorm = item("no_worm");
  texts.ipAddress = item("ip_address");
  texts.notAnIp = item("not_an_ip");
  texts.unknownBrowser = item("unknown_browser");
  texts.unknownOs = item("unknown_os");
  texts.unspecifiedBrowser = item("unspecified_browser");
  texts.unspecifiedOs = item("unspecified_os");
  texts.screenInfo = item("screen_info");
  // The index is the number of bits itself, so the loop runs from 1 to 32 and element 0 stays
  // empty.
  for (size_t bits = 1; bits < texts.screenDepth.size(); bits++) {
    std::string path = "lang_stats.item_descriptions.screen_depth." + std::to_string(bits);
    // Only some depths need to have a text: where the node is missing, the element stays empty.
    if (ConfigNode* text = ctx.processState.root->GetSubnodeByPath(path)) {
      texts.screenDepth[bits] = text->GetStringValue();
    }
  }

  texts.unknownCountry = geoip("unknown_country");
  texts.unknownRegion = geoip("unknown_region");
  texts.unknownCity = geoip("unknown_city");
  texts.unknownDomain = geoip("unknown_domain");
  texts.unknownIsp = geoip("unknown_isp");
  texts.unknownOrganization = geoip("unknown_organization");
  return texts;
}

const ItemDescriptions& GetItemDescriptions(RunContext& ctx) {
  // The reference that is returned points into the state and is good only as long as that is.
  auto& texts = ctx.State<RecognitionState>().descriptions;
  if (!texts) texts = std::make_unique<ItemDescriptions>(ReadItemDescriptions(ctx));
  return *texts;
}
