#pragma once

#include "base/sstring.h"

class ConfigNode;
class RunContext;

// The language of the run: that of the user who has logged in, else of the profile, else of the preferences. With it
// goes $ENTRY_NAME: what an entry of the profile's log is called ("hit", "mail").
// "-language" on the command line beats them all. Call again when one of them changes.
void SelectCurrentLanguage(RunContext& ctx);
// Makes a profile (null: none) the current one of the run, which speaks its language from then on.
void SetCurrentProfile(RunContext& ctx, ConfigNode* profile);

// Sets the values that scripts and messages find under names such as VERSION and PRODUCT. The host and the browser are
// those of the web request that the run answers.
void SetBuiltinScriptGlobals(RunContext& ctx, const sstring& requestHost = "", const sstring& userAgent = "");

// A text of the current language module, which scripts read as $NAME.
void SetScriptGlobal(RunContext& ctx, std::string_view name, std::string_view value, TextKind kind = TextKind::Data);
sstring GetNodeValueOrName(RunContext& ctx, const sstring& name);
// The name of a field for people, or the field's own name when the language has none.
std::string GetFieldDisplayName(RunContext& ctx, std::string_view field);
