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
// database.options.server of a profile. "volatile.error_message" says why not.
static Value VerifyDatabaseServerConnection(Call& call) {
  RunContext& ctx = call.ctx;
  ConfigNode* options = call.Node(0);
  RequireChangeAllowed(ctx);
  try {
    const Profile* profile = FindCurrentProfile(ctx);
    SQLServer server = GetSQLServer(profile ? profile->GetName() : "", options);
    server.timeout = std::min(server.timeout, 10u);  // somebody waits for the page
    const auto connection = SQLConnection::Connect(server, SQLConnection::CreateDatabase);
    // Before there is a profile, its database has no name: then it is enough that the server lets us in.
    if (!server.database.empty()) TryLoading(*connection);
    return true;
  } catch (const Error& error) {
    SetNodeString(ctx.processState.volatileNode, "error_message", GetErrorText(ctx, error));
    return false;
  }
}

static const BuiltinFamily sqlBuiltins{{"verify_database_server_connection", VerifyDatabaseServerConnection}};
