// Connections for scripts: a plain TCP client.

#include <memory>

#include "base/errors.h"
#include "config/config_node.h"
#include "logs/sources/log_source_state.h"
#include "script/interp/builtin.h"

namespace {

// Lets scripts open connections and exchange bytes over them. Connect puts the socket into a
// handle table in the run's LogSourceState and returns the entry's number as text; the other calls
// take that number as their first argument. Reading and writing work directly on the bytes of the
// script's data variable, which is first brought to the length asked for, and CheckConnection then
// turns a timeout or a partial write into an error.
HandleTable<ScriptConnection>& Connections(RunContext& ctx) {
  return ctx.State<LogSourceState>().connections;
}

const ScriptConnection& FindConnection(Call& call) {
  const ScriptConnection* found = Connections(call.ctx).Find(call.Int(0));
  if (!found) {
    throw PlainError(std::string(call.Name()) + "() got '" + std::string(call.Text(0)) +
                     "', which is no open connection: it was ended, or made by another process");
  }
  return *found;
}

// The bytes of the variable that the call names, in as many as it asks for.
std::string& ResizeData(Call& call) {
  const std::shared_ptr<DataBuffer> data = call.Argument(1).Data();
  const int32_t length = call.Int(2);
  if (!data) throw PlainError(std::string(call.Name()) + "() needs a variable of the type data");
  if (length < 0) throw PlainError(std::string(call.Name()) + "() got the length " + std::to_string(length));
  // A longer length fills up with zero bytes, a shorter one cuts off the end, so the script's own
  // variable changes even before any data is transferred.
  data->bytes.resize(length);
  return data->bytes;  // the variable keeps it
}

// A timeout counts as a lost connection even where isWhole is true.
void CheckConnection(const ScriptConnection& connection, bool isWhole) {
  if (isWhole && !connection.socket->timedOut) return;
  throw Error("$lang_messages.ERROR_CONNECTION_LOST", {connection.server, connection.socket->DescribeEnd()});
}

Value Connect(Call& call) {
  const std::string host(call.Text(0));
  const auto port = static_cast<uint16_t>(call.Int(1));
  auto socket = ConnectUnixSocket(host, port);
  // The text of host and port is stored beside the socket because CheckConnection names the server
  // with it.
  return std::to_string(Connections(call.ctx).Add({host + ":" + std::to_string(port), std::move(socket)}));
}

Value Disconnect(Call& call) {
  Connections(call.ctx).Remove(call.Int(0));
  return {};
}

// Waits for data. None at all means that the server has closed the connection.
Value ReadFromSocket(Call& call) {
  const ScriptConnection& connection = FindConnection(call);
  std::string& data = ResizeData(call);
  // The read gets room for the full length, then the variable is cut to what came: 30 bytes of 100
  // leave it with 30.
  data.resize(connection.socket->Read(data.data(), data.size()));
  // Fewer bytes than asked for are normal here, so only a timeout raises the error.
  CheckConnection(connection, true);
  return {};
}

// Sends exactly the length asked for: with 5 bytes in the variable and a length of 3, it is cut to
// 3 before the write and stays so.
Value WriteToSocket(Call& call) {
  const ScriptConnection& connection = FindConnection(call);
  CheckConnection(connection, connection.socket->WriteBytes(ResizeData(call)));
  return {};
}

const BuiltinFamily socketsBuiltins{
    {"connect", Connect},
    {"disconnect", Disconnect},
    {"read_from_socket", ReadFromSocket},
    {"write_to_socket", WriteToSocket},
};

}  // namespace
