// A TCP client whose events have descriptions, and which transport security can come to stand in. Until the library has
// some, its data travel as they are.
#pragma once

#include "netlib/sockets/tcp/tcp_client.h"

namespace tarn {

class SslClient : public TcpClient {
 public:
  // Connects or disconnects; a code is why the connection ends.
  virtual int Connect(bool connect, int code = 0);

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

  int OnConnected(int code) override;
  int OnDisconnected(int code) override;
  int OnDataIn(ByteView data, bool ends_line) override { return FireDataIn(data, ends_line); }
  int OnError(int code, const char* text) override { return FireError(code, text); }
  int OnReadyToSend() override { return FireReadyToSend(); }
  int OnConnectionStatus(const char* text, int code) override;

 private:
  std::string Describe(int code);
};

}  // namespace tarn
