// A TCP client whose events have descriptions, and whose connections can be protected by TLS.
//
//   client.SetSslLineMode(true);                      // from the connect on; or, on a connection that stands:
//   client.StartSslNegotiation();                     // FireConnected tells how either has ended
//
// Whether the other side is accepted says its certificate, and then FireServerAuthentication.
#pragma once

#include "netlib/sockets/tcp/tcp_client.h"

namespace tarn {

class SslClient : public TcpClient {
 public:
  int Config(ConfigSetting& setting, const char** result) override;

  // Connects or disconnects; a code is why the connection ends. Disconnecting answers SocketError::kWouldBlock while
  // protected data wait, unless Linger is off.
  virtual int Connect(bool connect, int code = 0);
  int Close() override;

  // Whether the next connection begins with TLS. One that stands stays as it is.
  int SetSslLineMode(bool on);
  int StartSslNegotiation();
  int StopSsl();             // and goes on in plain text
  int DrainPendingOutput();  // waits until all protected data are sent; kWaitInterrupted

  // For the next of several exchanges on one object: a minute's timeout, and data as they come.
  int ResetConnectionState();

 protected:
  // The events, for the class that has an application. The description is "OK" or what went wrong.
  virtual int FireConnected(int /*code*/, const char* /*description*/) { return 0; }
  virtual int FireDisconnected(int /*code*/, const char* /*description*/) { return 0; }
  virtual int FireDataIn(ByteView /*data*/, bool /*ends_line*/) { return 0; }
  virtual int FireError(int /*code*/, const char* /*text*/) { return 0; }
  virtual int FireReadyToSend() { return 0; }
  virtual int FireConnectionStatus(const char* /*text*/, int /*code*/, const char* /*description*/) {
    return 0;
  }
  virtual int FireSslStatus(const char* /*text*/) { return 0; }
  // `accept` is what the checks came to.
  virtual int FireServerAuthentication(const PeerCertificate& /*server*/, bool* /*accept*/) { return 0; }

  int OnSocketConnected(int code) override;
  int OnSocketDisconnected(int code) override;
  int OnConnected(int code) override;
  int OnDisconnected(int code) override;
  int OnDataIn(ByteView data, bool ends_line) override { return FireDataIn(data, ends_line); }
  int OnError(int code, const char* text) override { return FireError(code, text); }
  int OnReadyToSend() override { return FireReadyToSend(); }
  int OnConnectionStatus(const char* text, int code) override;

  TransportOptions GetTransportOptions() override;
  void OnTlsHandshakeDone() override;
  void OnTlsStatus(const char* text) override { FireSslStatus(text); }
  void OnTlsError(int code, const char* text) override { FireError(code, text); }
  void OnTlsPeerCertificate(const PeerCertificate& server, bool* accept) override {
    FireServerAuthentication(server, accept);
  }
  void OnTlsFailed(int code, const char* text) override;

  int start_mode_ = TlsStart::kNone;
  bool parses_server_certificate_ = false;  // ParseSSLServerCert

 private:
  std::string Describe(int code);
  int EndHandshake(int code, const std::string& reason);

  bool connects_with_tls_ = false;  // what was asked for before the connection, which its end brings back
  bool gives_up_ = false;           // the application ends a connection that isn't up yet
  std::string failure_text_;        // of TLS, which ends a connection that was up
};

}  // namespace tarn
