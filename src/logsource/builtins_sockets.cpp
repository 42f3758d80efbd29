// Connections for scripts: a plain TCP client.

#include <memory>

#include "foundation/errors.h"
#include "logsource/log_source_state.h"
#include "script/interp/builtin.h"

namespace {

// Gives scripts four calls for talking to a server over a socket. Connect hands the new socket to
// a handle table in the run's state and returns its number as text, by which the other calls find
// it through FindConnection. The data variable named in the call serves as the buffer: ResizeData
// sets its length, the socket reads into it or writes from it, and CheckConnection raises an error
// if that timed out or stayed incomplete.
HandleTable<std::unique_ptr<PISocket>>& Connections(RunContext& ctx) {
  return ctx.State<LogSourceState>().connections;
}

// The table keeps owning the socket, so the reference must not be used once the entry is removed.
PISocket& FindConnection(Call& call) {
  const std::unique_ptr<PISocket>* found = Connections(call.ctx).Find(call.Int(0));
  if (!found) {
    // This must not return, because found is null here and is dereferenced below.
    RaiseText(call.ctx, std::string(call.Name()) + "() got '" + std::string(call.Text(0)) +
                            "', which is no open connection: it was ended, or made by another process");
  }
  return **found;
}

// The bytes of the variable that the call names, in as many as it asks for.
std::string& ResizeData(Call& call) {
  const std::shared_ptr<DataBuffer> data = call.Argument(1).Data();
  const int32_t length = call.Int(2);
  if (!data) RaiseText(call.ctx, std::string(call.Name()) + "() needs a variable of the type data");
  if (length < 0) RaiseText(call.ctx, std::string(call.Name()) + "() got the length " + std::to_string(length));
  // Added bytes are zero, and what lies beyond a shorter length is lost from the script's
  // variable.
  data->bytes.resize(length);
  return data->bytes;  // the variable keeps it
}

void CheckConnection(RunContext& ctx, const PISocket& socket, bool isWhole) {
  if (isWhole && !socket.timedOut) return;
  // The table holds only the socket, so the server's address for the message is taken from the
  // descriptor, and only when there is an error to report.
  const SocketAddress server = GetRemoteEnd(socket.Descriptor());
  RaiseMessage(ctx, "$lang_messages.ERROR_CONNECTION_LOST",
               {server.host + ":" + std::to_string(server.port), socket.DescribeEnd()});
}

Value Connect(Call& call) {
  const std::string host(call.Text(0));
  const auto port = static_cast<uint16_t>(call.Int(1));
  return std::to_string(Connections(call.ctx).Add(ConnectUnixSocket(call.ctx, host, port)));
}

Value Disconnect(Call& call) {
  Connections(call.ctx).Remove(call.Int(0));
  return {};
}

// Waits for data. None at all means that the server has closed the connection.
Value ReadFromSocket(Call& call) {
  PISocket& socket = FindConnection(call);
  std::string& data = ResizeData(call);
  // Cut to the bytes that really came: if 10 arrive of 50, the script sees a variable of 10.
  data.resize(socket.Read(call.ctx, data.data(), data.size()));
  // A short read is no error, hence the true; a timeout still is.
  CheckConnection(call.ctx, socket, true);
  return {};
}

Value WriteToSocket(Call& call) {
  PISocket& socket = FindConnection(call);
  // ResizeData runs first, so the length argument and not the variable's former size decides how
  // much is sent.
  CheckConnection(call.ctx, socket, socket.WriteBytes(call.ctx, ResizeData(call)));
  return {};
}

const BuiltinFamily family{
    {"connect", Connect, Reach::Outside},
    {"disconnect", Disconnect, Reach::Outside},
    {"read_from_socket", ReadFromSocket, Reach::Outside},
    {"write_to_socket", WriteToSocket, Reach::Outside},
};

}  // namespace
