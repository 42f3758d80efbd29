#include "app/main_core.h"

#include <algorithm>
#include <iostream>

#include "app/start_running.h"
#include "config/language.h"
#include "foundation/debug_output.h"
#include "foundation/directories.h"
#include "foundation/errors.h"
#include "foundation/installation.h"
#include "foundation/secrets.h"
#include "script/interp/evaluate.h"
#include "web/web_state.h"

namespace {

bool IsHelpWord(const sstring& word) {
  static constexpr std::string_view helpWords[] = {"--help", "-help", "--usage", "-usage", "-?", "/?"};
  return std::ranges::find(helpWords, word.view()) != std::end(helpWords);
}

}  // namespace

void mainCore(RunContext& ctx, const ProcessArguments& arguments) {
  CreateDirectoryPath(ctx, GetLogAnalysisInfoDirectory() + "IPC");
  LogToMessagesFile(("CL options:" + DescribeArguments(arguments.words)).view());

  const bool hasOneArgument = arguments.words.size() == 2;
  if (hasOneArgument && IsHelpWord(arguments.words[1])) {
    std::cout << EvaluateToTempString(ctx, "$lang_messages.COMMAND_LINE_HELP");
  } else if (!arguments.requestFile.empty() || ctx.State<WebState>().cgiRequest) {
    RaiseText(ctx, "This version does not answer web requests yet.");
  } else {
    StartRunning(ctx, arguments);
  }
}
