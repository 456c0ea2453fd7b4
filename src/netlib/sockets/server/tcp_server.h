// A listening server for many connections on one thread.
//
//   class Echo : public TcpServer {
//     int FireDataIn(int id, ByteView data, bool) override { return SendToConnection(id, data); }
//   };
//   echo.SetLocalPort(7);
//   if (int error = echo.SetListening(true)) return error;
//   while (running) echo.DoEvents();                            // all events happen inside
//
// Each connection has a ConnectionId, 1 or more, which a later one gets again, and a ConnectionUid, which none does.
// An event may end its connection, others, or the listening. One thread at a time.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

#include "netlib/sockets/errors.h"
#include "netlib/sockets/server/server_connection.h"
#include "netlib/sockets/socket.h"
#include "netlib/sockets/transport_settings.h"
#include "platform/sockets/socket_set.h"

namespace tarn {

class TcpServer : public Socket {
 public:
  TcpServer();
  ~TcpServer() override;

  int Config(ConfigSetting& setting, const char** result) override;

  // The address and port to listen at. They stay while the server listens.
  int SetLocalHost(const char* text) override;
  int SetLocalPort(int port);
  int GetLocalPort() const;          // the port in use, also when 0 was set
  int SetMaxConnections(int count);  // until the server first listens
  int MaxConnections() const { return static_cast<int>(connections_.size()); }

  virtual int SetListening(bool on);  // connections stay when it ends
  bool IsListening() const { return IsOpen(); }
  virtual int Shutdown();  // ends the listening and every connection

  // One round: waits for at most WaitSlice, which is over as soon as anything arrives, and handles what there is.
  int DoEvents();
  int FlushConnections();  // its first step: the sockets' events
  int SendPendingAll();    // its second: files that are being sent

  bool WaitEvents(int milliseconds) override;

  int ConnectionCount() const { return connection_count_; }

  // Every operation on a connection: kInvalidConnectionId, or the result that means nothing, for an id that isn't one.
  int CheckConnectionId(int id);
  TcpServerConnection* FindConnection(int id);          // null; leaves the last error as it is
  int ConnectionIdOfSocket(SocketHandle socket) const;  // 0 for one that isn't a connection's
  bool GetConnectionState(int id);
  bool IsConnected(int id);
  SocketHandle GetConnectionSocket(int id);
  uint32_t GetConnectionUid(int id);
  std::string GetConnectionRemoteAddress(int id);
  int GetConnectionRemotePort(int id);
  int GetConnectionTimeout(int id);
  int GetConnectionIdleTimeout(int id);
  int SetConnectionIdleTimeout(int id, int value);
  int GetConnectionEol(int id, std::string* eol);
  int SetConnectionEol(int id, std::string_view eol);
  int SetConnectionAcceptData(int id, bool on);
  int SetConnectionConnected(int id, bool on);
  int Disconnect(int id);
  std::string GetConnectionCipherSuites(int id);
  int SetConnectionCipherSuites(int id, std::string_view names);  // before the client's hello

  // Transport security: the server's own certificate, and who provides it (SecurityProvider).
  void SetCertificate(CertificateChoice choice) { certificate_ = std::move(choice); }
  int SetSslProvider(int choice) { return security_settings_.ChooseProvider(*this, choice); }
  platform::CryptoHandle GetCertificateContext();

  virtual int SendToConnection(int id,
                               ByteView data);  // waits for a slow peer when the connection has a timeout
  int SendOnce(int id, ByteView data);          // SocketError::kWouldBlock when not all was taken
  int SendAll(int id, ByteView data);
  int Send(int id, ByteView data);  // kSendingFile while a file is on its way
  int BytesSent(int id);

 protected:
  // The object for a new connection; null refuses it.
  virtual std::unique_ptr<TcpServerConnection> CreateConnection();
  virtual void OnConnectionRemoved(int /*id*/) {}
  virtual bool MasksSensitiveData() const { return masks_sensitive_data_; }

  // The events, for the class that has an application. What they return goes back to who raised them.
  virtual int FireConnected(int /*id*/, int /*code*/, const char* /*text*/) { return 0; }
  virtual int FireConnectionRequest(const char* /*address*/, int /*port*/, bool* /*accept*/) { return 0; }
  virtual int FireDataIn(int /*id*/, ByteView /*data*/, bool /*ends_line*/) { return 0; }
  virtual int FireDisconnected(int /*id*/, int /*code*/, const char* /*text*/) { return 0; }
  virtual int FireError(int /*id, 0 for the server*/, int /*code*/, const char* /*text*/) { return 0; }
  virtual int FireReadyToSend(int /*id*/) { return 0; }
  // `accept` is what the checks came to.
  virtual int FireClientCertificate(int /*id*/, const PeerCertificate& /*client*/, bool* /*accept*/) {
    return 0;
  }
  virtual int FireSecurityStatus(int /*id*/, const char* /*text*/) { return 0; }
  // True when the request was changed.
  virtual bool FireSecureConnectionRequest(int /*id*/, SecureConnectionRequest& /*request*/) { return false; }

  int OnSocketMessage(uint32_t message, SocketHandle socket, uint32_t event_word) override;
  int PollSockets(int milliseconds) override;
  void OnWatchChanged() override;
  void OnSocketReady(SocketHandle socket, unsigned ready) override;

  // No setting changes these: whether connections are protected, and by a class derived from this one.
  bool uses_tls_ = false;
  int start_mode_ = TlsStart::kNone;
  bool authenticates_clients_ = false;

  std::string allowed_clients_ = "*";
  std::string denied_clients_;
  int local_port_ = 0;
  int max_line_length_ = 2048;
  bool no_delay_ = false;  // of the connections

 private:
  friend class ServerSettings;
  friend class TcpServerConnection;

  struct KeepAlive {
    bool on = false;
    int time = 0;
    int interval = 0;
    int probes = 0;
  };

  TransportOptions GetTransportOptions();
  TransportSettings& GetTransportSettings();
  void StartTls(TcpServerConnection& connection);
  int DrainPendingOutput(TcpServerConnection& connection);
  int OnHandshakeEnded(TcpServerConnection& connection);
  int Listen(bool on);
  int StartListening();
  void AcceptWaiting();
  int AcceptOne();
  void PauseAccepting();
  void Greet(TcpServerConnection& connection, int id, SocketHandle accepted);
  bool IsAllowed(const std::string& address) const;
  void SetUpConnection(TcpServerConnection& connection);
  void ReportSetUp(int error, const char* text);
  int OnConnectionReady(TcpServerConnection& connection);
  int OnConnectionDisconnected(TcpServerConnection& connection, int code, const char* text);
  bool ReleaseConnection(int id);  // false while it is in use: a later sweep destroys it
  void Sweep();
  void CheckDeadlines();
  void HandleConnection(uint64_t tag, unsigned ready);
  void UpdateWatch(TcpServerConnection& connection);
  TcpServerConnection* FindOrFail(int id);  // with the last error's text
  int TakeResult(TcpServerConnection& connection, int result);
  int SetKeepAliveValue(int* kept, int value);
  std::string ConnectionList() const;
  template <typename Number>
  std::string TextOfConnection(const ConfigSetting& setting, Number value);

  std::vector<std::unique_ptr<TcpServerConnection>> connections_;  // by ConnectionId - 1
  int highest_id_ = 0;                                             // no slot above it is taken
  std::unordered_map<SocketHandle, int> ids_by_socket_;
  int waiting_removals_ = 0;
  int connection_count_ = 0;
  uint32_t last_uid_ = 0xFFFFFF;
  platform::SocketSet socket_set_;
  std::vector<uint64_t> owed_reads_;  // tags of connections that go on reading without new data
  uint64_t last_deadline_check_ = 0;
  bool has_deadlines_ = false;     // a connection was once given one
  uint64_t accepts_again_at_ = 0;  // after a lack of descriptors; 0: it accepts
  bool sends_files_ = false;
  bool in_pending_pass_ = false;

  int backlog_ = 0x7FFFFFFF;
  bool listened_ = false;  // once, which fixes the number of connections
  bool bind_exclusively_ = true;
  KeepAlive keep_alive_;
  bool linger_ = true;
  int max_receive_time_ = 50;
  int default_idle_timeout_ = 0;
  int default_connection_timeout_ = 0;
  int64_t max_transfer_rate_ = 0;
  unsigned preferred_dh_group_bits_ = 1024;
  bool masks_sensitive_data_ = true;
  std::unique_ptr<TransportSettings> transport_settings_;
  CertificateChoice certificate_;
  std::unique_ptr<ServerSecurity> security_;
};

}  // namespace tarn
