// The road to a KDC over TCP: each message has its length in front (RFC 4120, 7.2.2). The connection stays for the next
// request, and KDCs that close theirs after each answer are connected to again.
//
//   if (int error = channel.SendFramed(request, {address, port, timeout})) return error;
//   while (!answered)
//     if (int error = channel.Wait()) return error;           // OnReply has been called meanwhile
#pragma once

#include <functional>
#include <string>

#include "netlib/sockets/tcp/transfer_client.h"

namespace tarn {

class KerberosTcpChannel : public TransferClient {
 public:
  using ReplyHandler = std::function<void(ByteView)>;
  // `goes_on` is asked while it waits; false ends that.
  KerberosTcpChannel(ReplyHandler on_reply, std::function<bool()> goes_on);

  struct Kdc {
    std::string address;
    int port;
    int timeout;  // for an answer, in seconds; 0: as long as it takes
  };
  [[nodiscard]] int SendFramed(ByteView message, const Kdc& kdc);
  // Lets one round of events happen. An error ends the request.
  [[nodiscard]] int Wait();
  bool WaitEvents(int milliseconds) override;
  void EndRequest();  // also the connection, when an answer may still come and would pass for the next one's

 protected:
  int OnDataIn(ByteView data, bool ends_line) override;

 private:
  int ConnectToKdc();
  int SendRequest();

  ReplyHandler on_reply_;
  std::function<bool()> goes_on_;
  Kdc kdc_;
  String request_;
  String received_;
  bool is_repeated_ = false;
  bool is_answered_ = true;
  int failure_ = 0;
};

}  // namespace tarn
