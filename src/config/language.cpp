/*
 * Chooses the language and documentation modules of the run and fills in the names that scripts
 * and messages read. SelectCurrentLanguage does the choosing and stores the result in the
 * ProcessState; the functions further down read and write the module that it has put into
 * currentLanguage, so it has to run before them. SetCurrentProfile runs it again whenever the
 * profile changes. The built-in values go to the internal node instead, and do not depend on which
 * module is current when they are written there.
 */
#include "config/language.h"

#include <sys/utsname.h>

#include "base/directories.h"
#include "base/errors.h"
#include "base/system_facts.h"
#include "config/config_node.h"
#include "config/config_state.h"
#include "config/installation.h"
#include "config/node_access.h"
#include "config/process_state.h"

namespace {

// The first choice that is not empty wins, so an empty option counts as one that is not set. The
// preferences come last and their value is returned even when it is empty.
sstring ChooseLanguage(RunContext& ctx) {
  ProcessState& state = ctx.processState;
  for (std::string_view choice : {OptionText(state.commandLine, "language"), OptionText(state.userNode, "language"),
                                  OptionText(state.profile, "statistics.miscellaneous.language")}) {
    if (!choice.empty()) return std::string(choice);
  }
  return std::string(OptionText(state.preferences, "miscellaneous.language"));
}

// The module of exactly this name: it may come from a URL.
ConfigNode* FindModule(ConfigNode* modules, const sstring& name) {
  return modules ? modules->FindSubnode(name) : nullptr;
}

void SetEntryName(RunContext& ctx) {
  const std::string_view name = OptionText(ctx.processState.profile, "statistics.miscellaneous.entry_name", "hit");
  const bool isDefault = name == "hit" || name == "default";
  // "hit" and "default" both become a reference, so that the entry name follows the text
  // DEFAULT_ENTRY_NAME; another name, such as "mail", is stored as given.
  ctx.processState.internal->GetSubnodeByPath("ENTRY_NAME", IfMissing::Create)
      ->SetStringValue(isDefault ? "$DEFAULT_ENTRY_NAME" : name, TextKind::Template);
}

// Gives every log field of the profile the names under which texts refer to it, where the language has none. They come
// from logs: what stands in them is shown as it is.
void SetUpFieldLabels(ProcessState& state) {
  ConfigNode* fields = state.profile ? state.profile->GetSubnodeByPath("log.fields") : nullptr;
  if (!fields || !state.currentLanguage) return;
  const auto label = [&state](const std::string& name, std::string_view text) {
    // Only a missing text is added, so a name that the language module brings along stays. The
    // additions remain in the module when another profile becomes current.
    if (!state.currentLanguage->FindSubnode(name)) AddSubnode(state.currentLanguage, name, text);
  };
  for (ConfigNode* field : fields->Subnodes()) {
    const std::string name = field->GetName();
    label("FIELD_NAME_" + name, name);
    // A field "c_ip" gets the name "c_ip" and the description "C_ip". The minimum keeps substr
    // within an empty name, where starting at 1 would throw.
    label("FIELD_DESCRIPTION_" + name, ToUpperASCII(name.substr(0, 1)) + name.substr(std::min<size_t>(name.size(), 1)));
  }
}

const char* Architecture() {
  // Static, because the returned pointer leads into this structure and must outlive the call.
  static utsname system;
  return uname(&system) == 0 ? system.machine : "unknown";
}

}  // namespace

// The messages and the documentation fall back separately, as a language may have a module for
// only one of them. The labels come last because they are written into the module chosen here.
void SelectCurrentLanguage(RunContext& ctx) {
  ProcessState& state = ctx.processState;
  sstring name = ChooseLanguage(ctx);
  ctx.State<ConfigState>().dividers.reset();
  SetMessageParameter(ctx, "language", name);

  state.currentLanguage = FindModule(state.language, name);
  if (!state.currentLanguage) state.currentLanguage = state.fallbackLanguage;
  state.currentDocs = FindModule(state.docs, name);
  if (!state.currentDocs) {
    state.currentDocs = state.fallbackDocs;
    // From here on the name tells which documentation is in use. "language" keeps the name that
    // was asked for, while "current_language" becomes "english" when there is no documentation
    // under that name, even if the messages have a module for it.
    name = "english";
  }
  SetMessageParameter(ctx, "current_language", name);
  SetEntryName(ctx);
  SetUpFieldLabels(state);
}

void SetBuiltinScriptGlobals(RunContext& ctx, const sstring& requestHost, const sstring& userAgent) {
  ConfigNode* internal = ctx.processState.internal;
  // Creates the node or overwrites its value, so the globals can be set again for another request.
  auto set = [internal](const char* name, std::string_view value) {
    internal->GetSubnodeByPath(name, IfMissing::Create)->SetStringValue(value);
  };
  set("_VERSION", GetVersionString());
  set("VERSION", GetVersionString());
  set("_PLATFORM", "UNIX");
  set("ARCH", Architecture());
  set("PRODUCT", ctx.productName);
  set("default_product_name", ctx.productName);
  set("PRODUCT_EXECUTABLE", "korvane");
  set("PRODUCT_EXECUTABLE_DOCS", "korvane");
  set("PRODUCT_EXECUTABLE_DOCS_WIN32", "korvane");
  // What users have called the program file
  const sstring& program = GetExecutablePathname();
  for (const char* name : {"_PRODUCTEXE", "PRODUCTEXE"}) set(name, GetLastPathComponent(program));
  set("LOGANALYSISINFO_DIRECTORY", GetLogAnalysisInfoDirectory());
  set("directory_divider", "/");
  set("CGI_MODE", processSwitches.cgiMode ? "true" : "false");
  set("RUNNING_USERNAME", GetCurrentUserName());
  set("HTTP_HOST", requestHost);
  set("HTTP_USER_AGENT", userAgent);
  set("SQL_INT_NULL", "2147483647");
  for (const char* name : {"SUPPORT_EMAIL", "PRODUCT_URL", "PURCHASE_URL", "COPYRIGHT_HOLDER"}) {
    ConfigNode* text = ctx.processState.root->GetSubnodeByPath(std::string("lang_stats.") + name);
    set(name, text ? text->GetStringValue() : "");
  }
}

void SetCurrentProfile(RunContext& ctx, ConfigNode* profile) {
  // With the same profile nothing is selected again. After a change of its language option,
  // SelectCurrentLanguage has to be called directly.
  if (ctx.processState.profile == profile) return;
  ctx.processState.profile = profile;
  SelectCurrentLanguage(ctx);
}

// The text goes into the module that is current at this moment; after a switch to another module
// it is not found there. A current language must have been selected before.
void SetScriptGlobal(RunContext& ctx, std::string_view name, std::string_view value, TextKind kind) {
  ConfigNode* language = ctx.processState.currentLanguage;
  language->GetSubnodeByPath(name, IfMissing::Create)->SetStringValue(value, kind);
}

sstring GetNodeValueOrName(RunContext& ctx, const sstring& name) {
  ConfigNode* node = ctx.processState.currentLanguage->GetSubnodeByPath(name);
  return node ? sstring(node->GetStringValue()) : name;
}

// For the log fields of the profile SetUpFieldLabels has added these entries, so the fallback
// serves other fields.
std::string GetFieldDisplayName(RunContext& ctx, std::string_view field) {
  ConfigNode* node = ctx.processState.currentLanguage->GetSubnodeByPath("FIELD_NAME_" + std::string(field));
  return std::string(node ? node->GetText() : field);
}
