// One TCP connection. A class derived from it says what happens with its events; they come while it waits.
//
//   class Greeter : public TcpClient {
//     int OnConnected(int code) override { return code ? code : SendAll(BytesOf("hello\r\n")); }
//     int OnDataIn(ByteView line, bool ends_line) override { … }
//   };
//   greeter.SetRemoteHost("localhost"), greeter.SetRemotePort(7);
//   if (int error = greeter.ConnectSocket(true)) …
//   while (greeter.IsOpen() && greeter.WaitEvents(greeter.WaitSlice())) {}
//
// An event may do anything with its own connection, also end it, but not destroy the object. One thread at a time.
#pragma once

#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "netlib/auth/token_source.h"
#include "netlib/sockets/errors.h"
#include "netlib/sockets/socket.h"
#include "netlib/sockets/tcp/hooks.h"
#include "netlib/sockets/tcp/line_buffer.h"
#include "netlib/sockets/tcp/traffic_record.h"
#include "netlib/sockets/tcp/tunnel.h"
#include "netlib/sockets/transport_settings.h"

namespace tarn {

struct LoginSettings;

class TcpClient : public Socket {
 public:
  TcpClient();
  ~TcpClient() override;

  int Config(ConfigSetting& setting, const char** result) override;
  bool WaitEvents(int milliseconds) override;
  int OnSocketMessage(uint32_t message, SocketHandle socket, uint32_t event_word) override;
  const char* GetLocalAddress() override;  // while connected the address in use

  int SetLocalHost(const char* host) override;
  int SetRemoteHost(const char* host);  // looks it up
  const char* GetRemoteHost() const { return remote_host_.c_str(); }
  int SetRemotePort(int port);
  std::string GetRemoteAddress() const;
  int GetRemotePort() const;  // of the other end, 0 without one
  int SetLocalPort(int port);
  int GetLocalPort() const;

  // Starts connecting: the result comes with OnConnected. Or disconnects.
  virtual int ConnectSocket(bool connect);
  virtual int Close();  // without an event
  // And, where it is to be protected, with its first handshake behind it.
  bool IsConnected() const {
    return connected_ && tunnel_.IsPassed() && (!uses_tls_ || (IsSecured() && security_->IsEstablished()));
  }

  // Sends what the system takes now: SocketError::kWouldBlock when that isn't all. BytesSent tells how much, and
  // OnReadyToSend when the rest can follow.
  int Send(ByteView data, bool from_application = true);
  virtual int SendRaw(ByteView data) { return Send(data, false); }
  int BytesSent() const { return bytes_sent_; }
  int SendAll(ByteView data);  // waits until everything is sent; kWaitInterrupted

  // Received data is held back, in the network, while it is off.
  int SetAcceptData(bool on);
  bool AcceptsData() const { return accept_data_; }

  int SetEol(std::string_view eol);
  std::string_view Eol() const { return line_buffer_.Eol(); }
  virtual int SetMaxLineLength(int length);
  virtual int GetMaxLineLength() const { return line_buffer_.Capacity(); }

  int GetIdleTimeout() const;  // in the unit of the timeout
  int SetIdleTimeout(int value);

  int SetKeepAlive(bool on);
  int SetLinger(bool on);
  int SetTcpNoDelay(bool on);
  int SetShareLocalPort(bool on);
  int SetInBufferSize(unsigned size);
  int SetOutBufferSize(unsigned size);
  int SetFirewallType(int type);
  FirewallTunnel& Tunnel() { return tunnel_; }

  // Transport security: what to show the other side, and who provides it (SecurityProvider).
  void SetCertificate(CertificateChoice choice) { certificate_ = std::move(choice); }
  int SetSslProvider(int choice) { return security_settings_.ChooseProvider(*this, choice); }
  // A server's certificate that is trusted whatever is wrong with it; by its subject alone, out of the user's store.
  int AcceptCertificate(const CertificateChoice& choice);
  int SelectCertificate(std::string_view subject);
  void CopyTlsSession(TcpClient& other);  // to be taken up by the next connection
  // How the connection is protected; null when none has been yet.
  const TransportSecurity* GetTlsState() const { return security_.get(); }
  virtual platform::CryptoHandle GetCertificateContext();

  // The events. What they return goes back to who raised them.
  virtual int OnSocketConnected(int code) { return OnConnected(code); }
  virtual int OnSocketDisconnected(int code) { return OnDisconnected(code); }
  virtual int OnConnected(int code) = 0;  // 0 or why there is no connection
  virtual int OnDisconnected(int code) = 0;
  virtual int OnDataIn(ByteView data, bool ends_line) = 0;  // false for a part of a line
  virtual int OnError(int code, const char* text) = 0;
  virtual int OnReadyToSend() = 0;
  virtual int OnConnectionStatus(const char* text, int code) = 0;
  virtual int OnFirewallData(ByteView /*data*/, bool /*ends_line*/) { return 0; }
  virtual int OnRecordIn(ByteView /*record*/, bool /*ends_line*/) { return 0; }
  virtual void Log(int /*level*/, const char* /*text*/, const char* /*type*/) {}

  // What transport security does and has to say; it alone calls these.
  virtual TransportOptions GetTransportOptions();
  int SendRecords(ByteView records, size_t* taken);
  void OnTlsPlaintext(ByteView data);
  virtual void OnTlsHandshakeDone() { was_established_ = true; }
  virtual void OnTlsReadyToSend() { OnReadyToSend(); }
  virtual void OnTlsStatus(const char* /*text*/) {}
  virtual void OnTlsError(int /*code*/, const char* /*text*/) {}
  virtual void OnTlsPeerCertificate(const PeerCertificate& /*peer*/, bool* /*accept*/) {}
  virtual bool OnTlsConnectionRequest(SecureConnectionRequest& /*request*/) {
    return false;
  }                                                      // true: changed
  virtual void OnTlsFailed(int code, const char* text);  // closes the connection at once

 protected:
  // What Receive does: read after an event, read a last time before a disconnect, or only deliver what is there.
  enum class ReceiveMode { kNormal, kLast, kBuffered };
  virtual int Receive(ReceiveMode mode);

  int Disconnect(uint32_t event_word);
  // Inside an event of reading a disconnect waits until the event has returned. A server's connections don't wait.
  virtual bool DefersDisconnect() const { return true; }
  // Whether the socket is read at present, which a handshake needs also while the application wants no data.
  bool TakesData() const {
    constexpr size_t kMostHeld = 1 << 20;  // data may come meanwhile, and wait
    return !has_received_end_ &&
           (DeliversData() || (IsSecured() && security_->IsNegotiating() && plaintext_.size() < kMostHeld));
  }
  bool TakesReadEvents() const override { return TakesData() && !in_receive_; }
  bool IsIdleTooLong() const;
  void TakeOver(SocketHandle accepted);  // of a listener

  // How this client convinces a proxy or server that wants NTLM or Negotiate.
  virtual std::unique_ptr<TokenSource> MakeTokens();
  virtual LoginSettings GetLoginSettings() const;
  TokenSource* Tokens();  // made when first asked for, never null

  FirewallTunnel tunnel_{*this};
  LineBuffer line_buffer_;
  TrafficRecord record_{*this};

  // Protects the connection that stands. Until that has succeeded nothing of the application's is sent.
  int StartTls();
  virtual std::unique_ptr<TransportSecurity> MakeSecurity() { return MakeTransportSecurity(*this); }
  TransportSecurity& Security();  // made when first asked for
  TransportSettings& GetTransportSettings();
  bool IsSecured() const { return is_secured_; }  // all that is received goes through Security
  // These answer whether everything has left that could.
  bool FlushRecords();
  bool SendCloseNotify();
  int DrainRecords();  // waits until everything has; kWaitInterrupted

  bool uses_tls_ = false;  // the application's data are sent protected, or not at all
  bool is_secured_ = false;
  bool was_established_ = false;  // the connection's first handshake has succeeded
  std::unique_ptr<TransportSecurity>
      security_;  // null until a connection needs it; its session outlives that
  std::unique_ptr<TransportSettings> transport_settings_;
  CertificateChoice certificate_;
  std::string accepted_certificate_;
  bool accepts_by_default_ = false;
  bool shuts_down_tls_gracefully_ = false;  // GracefullyShutDownSSL

  std::vector<ByteView> secrets_;  // parts of what is being sent that no record shows
  bool connected_ = false;
  bool connecting_ = false;
  bool accept_data_ = true;
  bool linger_ = true;
  int max_receive_time_ = 50;  // milliseconds in which one socket may keep the thread
  int record_length_ = 0;      // of records of one size; 0: data come as they are
  int keep_alive_time_ = 0;    // milliseconds
  int keep_alive_interval_ = 0;
  int keep_alive_probes_ = 0;
  int64_t max_transfer_rate_ = 0;  // bytes per second; 0: no limit
  std::string proxy_exceptions_;

 private:
  friend class FirewallTunnel;
  friend class TrafficRecord;

  struct Target {
    std::string host;
    HostAddress address;
    int port = 0;
    bool is_ipv6 = false;
  };
  bool WillRaceFind(const char* host) const;
  Target ChooseTarget();
  int Attempt(const Target& target);
  int OpenFor(const Target& target);
  int ConnectRacing(Target target);
  void ChooseFamily(const std::string& host);
  int AttemptWith(bool ipv6, Target* target);
  bool WaitUntilConnected();

  void DropUnread();
  int OnConnectEnded(int error);
  int OnReadable();
  bool DeliversData() const { return accept_data_ || tunnel_.IsNegotiating(); }
  bool StopsReceiving(ReceiveMode mode) const;
  int ReceiveOnce(ReceiveMode mode, bool* more);
  int ReceiveRecords(ReceiveMode mode, bool* more);
  int OnReceivedEnd(ReceiveMode mode);
  bool NextPiece(ByteView* piece, bool* ends_line);
  bool HoldsData() const { return !line_buffer_.IsEmpty() || !plaintext_.empty(); }
  bool IsEndedByTls() const;
  bool HasLastRecords();  // after the other side's end
  int SendBytes(ByteView data);
  void RecordSent(ByteView data);
  int SendProtected(ByteView data);
  int OnWritable();
  int OnReceiveError(int error);
  void ArmAfterReceiving();
  int Dispatch(ByteView data, bool ends_line);
  void DeliverAll();
  int SetKeepAliveValue(int* kept, int value);
  int SetAuthScheme(int scheme);

  std::unique_ptr<TokenSource> tokens_;
  std::string remote_host_;
  HostAddress remote_address_;
  int remote_port_ = 0;
  int local_port_ = 0;
  int bytes_sent_ = 0;

  std::string plaintext_;  // that came in records, until there is room for it in the line buffer
  size_t plaintext_start_ = 0;
  int record_error_ = 0;  // why records can't be sent, which says nothing about what can be received

  bool is_draining_ = false;
  bool has_received_end_ = false;  // and records still have to leave
  bool in_receive_ = false;        // the read event's own loop runs
  bool close_pending_ = false;     // until that loop ends
  uint32_t close_word_ = 0;

  int linger_time_ = 0;  // seconds
  bool keep_alive_ = false;
  bool no_delay_ = false;
  bool share_local_port_ = false;
  bool bind_ipv6_address_ = true;

  // Which family a name with addresses of both is tried with, as found out at the last connect.
  struct Race {
    std::string local;
    std::string remote;
    bool is_known = false;
    bool ipv6_first = false;
    bool has_second_try = false;  // a failure then is nobody's business
  };
  Race race_;
};

}  // namespace tarn
