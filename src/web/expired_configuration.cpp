// The page for a link to settings that were kept for a while only: it leads back to what is still there.

#include <string>

#include "config/web_text.h"
#include "foundation/errors.h"
#include "foundation/hooks.h"
#include "script/interp/evaluate.h"
#include "web/page_output.h"

// The form opened here is closed in the other constant, so the fields put between them are sent
// with whichever button is pressed.
static constexpr const char* beginning =
    R"(<!DOCTYPE HTML PUBLIC "-//W3C//DTD HTML 4.0 Transitional//EN">
<html>
<head><title>$TEMP_CONFIG_EXPIRED_TITLE</title></head>
<body>
<form method="post" action="?">
$TEMP_CONFIG_EXPIRED_TEXT<p>
)";

static constexpr const char* end =
    R"(<input type="submit" name="cgionly_adminmenu" value="$BACK_TO_ADMIN_MENU_BUTTON">
</form>
</body>
</html>
)";

static void ShowExpiredConfiguration(RunContext& ctx, const sstring& path) {
  std::string page = beginning;
  if (path.ends_with("interview")) {
    page += "$TEMP_CONFIG_EXPIRED_ADMIN<p>\n";
  } else {
    // Only the part after the last slash goes into the page, without the folders. It stands in a
    // quoted attribute, hence the escaping.
    const sstring name = path.substr(path.rfind('/') + 1);
    page += "$TEMP_CONFIG_EXPIRED_CONFIG<p>\n<input type=\"hidden\" name=\"rfcf\" value=\"";
    page += EscapeForPage(name);
    page += "\">\n<input type=\"submit\" name=\"cgionly_viewstats\" value=\"$VIEW_STATISTICS_FOR_BUTTON\">\n";
  }
  WriteOutput(ctx, ExpandText(ctx, page + end));
  RaiseText(ctx, noErrorExit);
}

// The variable exists for its initializer, which sets the hook during static initialization;
// callers reach the function through the hook alone.
static const bool hookRegistered = [] {
  hooks.showExpiredConfiguration = ShowExpiredConfiguration;
  return true;
}();
