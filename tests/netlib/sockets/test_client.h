// A client that writes down what happens to it.
#pragma once

#include <functional>
#include <string>

#include "netlib/sockets/tcp/tcp_client.h"

namespace tarn::test {

struct TestClient : TcpClient {
  int ConnectTo(int port, const char* host = "127.0.0.1") {
    if (int error = SetRemoteHost(host)) return error;
    if (int error = SetRemotePort(port)) return error;
    return ConnectSocket(true);
  }
  std::string Set(const char* text) {
    const char* result = "";
    int error = ConfigText(text, &result);
    return error ? "error " + std::to_string(error) : result;
  }

  int OnConnected(int code) override {
    log += "connected " + std::to_string(code) + "\n";
    if (on_connected) on_connected();
    return 0;
  }
  int OnDisconnected(int code) override {
    log += "disconnected " + std::to_string(code) + "\n";
    return 0;
  }
  int OnDataIn(ByteView data, bool ends_line) override {
    received += std::string(data.begin(), data.end()) + (ends_line ? "|" : "~");
    if (on_data) on_data();
    return 0;
  }
  int OnError(int code, const char* text) override {
    log += "error " + std::to_string(code) + " " + text + "\n";
    return 0;
  }
  int OnReadyToSend() override { return 0; }
  int OnConnectionStatus(const char* text, int code) override {
    log += std::string(text) + " " + std::to_string(code) + "\n";
    return 0;
  }
  void Log(int, const char* text, const char*) override { notes += std::string(text) + "\n"; }

  std::string log, received, notes;
  std::function<void()> on_connected, on_data;
};

}  // namespace tarn::test
