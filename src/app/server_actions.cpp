/*
 * Registers two actions: one hands over to RunWebServer, the other sets up a ParsingServer, prints
 * the address it listens on and then runs it.
 */
#include <string>

#include "app/actions.h"
#include "base/debug_output.h"
#include "base/standard_output.h"
#include "config/messages.h"
#include "config/run_context.h"
#include "loading/parsing_servers/parsing_server.h"
#include "web/run_web_server.h"

static void StartParsingServerAction(RunContext& ctx) {
  ParsingServer server(ctx);
  const SocketAddress address = server.GetAddress();
  OutputStream() << GetMessageText(ctx, "$lang_messages.MSG_PARSING_SERVER_LISTENS",
                                   {address.host, std::to_string(address.port)})
                 << std::endl;
  // Run takes over this thread, so whoever waits for the address must have it before that.
  FlushStandardOutput();
  server.Run();
}

static const ActionFamily serverActions({
    {"web_server", "", RunWebServer},
    {"start_parsing_server", "sps", StartParsingServerAction},
});
