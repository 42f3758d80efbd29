#include <algorithm>

#include "base/errors.h"
#include "config/messages.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "config/profile.h"
#include "config/rights.h"
#include "net/sql/sql_table_loader.h"
#include "script/interp/builtin.h"

// verify_database_server_connection(options): whether a build could use the server that such options name, like
// database.options.server of the current profile. "volatile.error_message" says why not.
static Value VerifyDatabaseServerConnection(Call& call) {
  RunContext& ctx = call.ctx;
  ConfigNode* options = call.Node(0);
  RequireChangeAllowed(ctx);
  try {
    SQLServer server = GetSQLServer(ctx, GetCurrentProfile(ctx).GetName(), options);
    server.timeout = std::min(server.timeout, 10u);  // somebody waits for the page
    TryLoading(ctx, *SQLConnection::Connect(ctx, server, SQLConnection::CreateDatabase));
    return true;
  } catch (const Error& error) {
    SetNodeString(ctx, ctx.processState.volatileNode, "error_message", GetErrorText(ctx, error));
    return false;
  }
}

static const BuiltinFamily family{
    {"verify_database_server_connection", VerifyDatabaseServerConnection, Reach::Outside}};
