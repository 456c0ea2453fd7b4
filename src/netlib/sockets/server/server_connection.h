// One accepted connection of a TcpServer. Everything that happens to it becomes an event of the server, with its id; a
// server that wants the data for itself makes connections of a class that overrides OnDataIn.
//
// A connection may be ended inside any of its own events. Its object then stays until they have returned, and goes with
// the server's next sweep.
#pragma once

#include "netlib/base/files/local_file.h"
#include "netlib/sockets/tcp/tcp_client.h"

namespace tarn {

class TcpServer;

class TcpServerConnection : public TcpClient {
 public:
  explicit TcpServerConnection(TcpServer& server);
  ~TcpServerConnection() override;

  TcpServer& Server() { return server_; }
  int ConnectionId() const { return id_; }         // 1 is the first slot's
  uint32_t ConnectionUid() const { return uid_; }  // never the same for two connections

  int ConnectSocket(bool connect) override;  // false: ends it, and raises Disconnected at once
  int OnSocketMessage(uint32_t message, SocketHandle socket, uint32_t event_word) override;

  // Sends what is left of an open file, piece by piece, as the other side takes it. No other data may be sent meanwhile.
  void SendFile(LocalFile file);
  bool IsSendingFile() const { return file_.IsOpen(); }
  int SendFilePiece();
  int SendFileLoop();  // until the other side takes no more for now

  int OnConnected(int) override { return 0; }
  int OnDisconnected(int code) override;
  int OnDataIn(ByteView data, bool ends_line) override;
  int OnRecordIn(ByteView record, bool ends_line) override;
  int OnError(int code, const char* text) override;
  int OnReadyToSend() override;
  int OnConnectionStatus(const char*, int) override { return 0; }
  TransportOptions GetTransportOptions() override;
  void OnTlsHandshakeDone() override;
  void OnTlsStatus(const char* text) override;
  void OnTlsError(int code, const char* text) override;
  void OnTlsPeerCertificate(const PeerCertificate& client, bool* accept) override;
  bool OnTlsConnectionRequest(SecureConnectionRequest& request) override;
  void OnTlsFailed(int code, const char* text) override;
  platform::CryptoHandle GetCertificateContext() override;

 protected:
  // Keeps the object while its own code or the server's handling of it runs.
  class InUse {
   public:
    explicit InUse(TcpServerConnection& connection) : connection_(connection) { ++connection_.users_; }
    ~InUse() { --connection_.users_; }
    InUse(const InUse&) = delete;
    InUse& operator=(const InUse&) = delete;

   private:
    TcpServerConnection& connection_;
  };

  void OnWatchChanged() override;
  void OnSocketReady(SocketHandle socket, unsigned ready) override;

 private:
  friend class TcpServer;

  bool DefersDisconnect() const override { return false; }
  std::unique_ptr<TransportSecurity> MakeSecurity() override;
  int DeliverRecords(ByteView data);
  int Attach(int id, uint32_t uid, SocketHandle socket);
  int EndFile(int code, const char* text);

  TcpServer& server_;
  int id_ = 0;
  uint32_t uid_ = 0;
  int users_ = 0;
  bool is_counted_ = false;  // in the server's ConnectionCount
  bool waits_for_removal_ = false;
  bool in_owed_reads_ = false;  // the server knows that it goes on reading
  unsigned watched_ = 0;        // what the server's socket set asks for it
  std::string partial_record_;

  uint64_t handshake_deadline_ = 0;  // 0: none
  int handshake_code_ = -1;          // of a handshake that doesn't end well
  std::string handshake_error_;      // and why, when that is known

  LocalFile file_;
  int64_t file_sent_ = 0;
  std::string piece_;
  int piece_sent_ = 0;
};

}  // namespace tarn
