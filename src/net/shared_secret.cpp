#include "net/shared_secret.h"

#include "config/encrypted_values.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "config/run_context.h"

std::string GetSharedSecret(RunContext& ctx) {
  const std::string_view password = OptionText(ctx.processState.preferences, "parsing_servers.password");
  return password.empty() ? SignText("parsing servers") : DecryptIfEncrypted(password);
}
