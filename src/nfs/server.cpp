/*
 * Joins the TCP server to one NfsService that all its connections share. Network events go on to
 * the application, and settings not known here go on to TcpServer. DoEvents does the network's
 * work and, about once a second, lets clients expire and ends connections that stayed for locks
 * they no longer have. FireDisconnected is where a connection gets to stay; Shutdown ends those
 * that did, with or without locks.
 */
#include "nfs/server.h"

#include <cstdlib>

#include "netlib/base/errors.h"
#include "nfs/connection.h"
#include "platform/clock/times.h"
#include "platform/files/machine.h"

namespace tarn {

using nfs::NfsConnection;
using nfs::NfsService;

NfsServer::NfsServer(NfsEvents& events) : service_(std::make_shared<NfsService>(events)) {
  constexpr int kNfsPort = 2049;
  allowed_clients_ = "127.0.0.1";
  local_port_ = kNfsPort;
  out_buffer_size_ = 0x40000;
  max_line_length_ = 1049600;
  no_delay_ = true;  // else a second short reply waits for the client's delayed acknowledgement of the first
  SetWaitSlice(1);
  // The callback holds a bare pointer to this server, so it may be called only while the server
  // exists.
  service_->end_connection = [this](int32_t id) { Disconnect(id); };
}

int NfsServer::SetListening(bool on) {
  // Both are read before the base class listens, as that can change them. With port 0 the system
  // picks a port, so files named after it wouldn't be found again, and none are used.
  const bool begins = on && !IsListening(), is_known_by_port = local_port_ != 0;
  if (begins) service_->Start(LogLevel() >= NfsService::kTraceLevel);
  const int error = TcpServer::SetListening(on);
  if (error != 0 || !begins || !is_known_by_port) return error;
  const std::string address = local_host_.empty() ? "" : "-" + local_host_;  // others may have the same port
  // Port 2049 without a local host gives names that end in /nfs-locks-2049 and /nfs-folders-2049.
  const std::string state = platform::Machine::Current().MakeStateFolder() + "/nfs-",
                    server = std::to_string(local_port_) + address;
  service_->lock_holders.Start(state + "locks-" + server);
  service_->files.KeepMoves(state + "folders-" + server);
  return 0;
}

int NfsServer::DoEvents() {
  constexpr uint64_t kPeriod = 1000;
  const std::lock_guard lock(doing_events_);
  TcpServer::DoEvents();
  const uint64_t now = platform::GetTickCount64();
  // After a round at 5000 the next is due at 6000, so a call at 5999 returns here. A long pause is
  // followed by one round, not by all that were missed.
  if (now < next_expiry_) return 0;
  next_expiry_ = now + kPeriod;
  service_->ExpireClients();
  EndConnections(false);
  return 0;
}

int NfsServer::Shutdown() {
  service_->lock_holders.Stop();
  EndConnections(true);
  return TcpServer::Shutdown();
}

void NfsServer::EndConnections(bool all) {
  for (int id = 1; id <= MaxConnections(); ++id) {
    auto* connection = static_cast<NfsConnection*>(FindConnection(id));
    if (connection != nullptr && connection->Stays() && (all || !connection->HasLocks()))
      connection->TellEnd();
  }
}

// Settings

namespace {

uint64_t NumberOf(const ConfigSetting& setting) {
  // Only the prefix makes a number hexadecimal: "0x10" is 16, but "010" is 10. Text that doesn't
  // begin with a number gives 0.
  const bool is_hex = setting.value.View().substr(0, 2) == "0x" || setting.value.View().substr(0, 2) == "0X";
  return std::strtoull(setting.value.Data(), nullptr, is_hex ? 16 : 10);
}

}  // namespace

int NfsServer::Config(ConfigSetting& setting, const char** result) {
  nfs::NfsSettings& settings = service_->settings;
  if (setting.Is("ClientAuthUID")) {
    if (setting.is_query) return SetConfigResult(result, settings.client_auth_uid.c_str());
    settings.client_auth_uid = setting.value.View();
    return 0;
  }
  auto* number = setting.Is("SpaceAvail")  ? &settings.space_available
                 : setting.Is("SpaceUsed") ? &settings.space_used
                 : setting.Is("FsIdMajor") ? &settings.fs_id_major
                 : setting.Is("FsIdMinor") ? &settings.fs_id_minor
                                           : nullptr;
  if (number == nullptr) return TcpServer::Config(setting, result);
  if (setting.is_query) return SetConfigResult(result, std::to_string(*number).c_str());
  *number = NumberOf(setting);
  service_->files.SetFileSystemId(settings.fs_id_major, settings.fs_id_minor);
  return 0;
}

// Connections

std::unique_ptr<TcpServerConnection> NfsServer::CreateConnection() {
  return std::make_unique<NfsConnection>(*this, service_, LogLevel() >= NfsService::kTraceLevel);
}

// The context lies inside the connection, so the pointer is good only as long as that is. The cast
// relies on CreateConnection making nothing but NfsConnection.
const nfs::Nfs4CompoundContext* NfsServer::FindContext(int32_t connection_id) {
  auto* connection = static_cast<NfsConnection*>(FindConnection(connection_id));
  return connection ? &connection->Context() : nullptr;
}

int NfsServer::AddDirEntry(int32_t connection_id, const nfs::DirEntry& entry, int32_t* result) {
  constexpr int64_t kFirstCookie = 3;
  constexpr int kInvalidCookie = 500;
  // NFS 4.0 keeps cookies 0 to 2 for itself, so 2 is refused here and 3 is the first that passes.
  if (entry.cookie < kFirstCookie)
    return SetError(kInvalidCookie, ("Invalid cookie value: " + std::to_string(entry.cookie)).c_str());
  auto* connection = static_cast<NfsConnection*>(FindConnection(connection_id));
  if (connection == nullptr) return CheckConnectionId(connection_id);
  return connection->Context().AddDirEntry(entry, result) ? 0 : int{Error::kRefused};
}

// Events

int NfsServer::FireConnected(int id, int code, const char* text) {
  Events().FireConnected(id, code, text);
  return 0;
}

int NfsServer::FireConnectionRequest(const char* address, int port, bool* accept) {
  Events().FireConnectionRequest(address, port, accept);
  return 0;
}

int NfsServer::FireDisconnected(int id, int code, const char* text) {
  auto* connection = static_cast<NfsConnection*>(FindConnection(id));
  // Once listening has stopped, no connection stays. For one that does stay, LeaveClient is not
  // called here and the application isn't told of the loss.
  if (IsListening() && connection != nullptr && connection->StayForLocks(code, text)) return 0;
  if (connection != nullptr) connection->LeaveClient();
  Events().FireDisconnected(id, code, text);
  return 0;
}

int NfsServer::FireError(int id, int code, const char* text) {
  Events().FireError(id, code, text);
  return 0;
}

}  // namespace tarn
