// What every networking class stands on: one socket, its settings and deadlines, and the wait in which its events
// happen. Nothing runs by itself: events are delivered to OnSocketMessage, on the thread that calls WaitEvents.
//
//   while (!done)
//     if (!client.WaitEvents(client.WaitSlice())) break;         // "Timeout." or "Interrupted." is the last error
//
// The wait polls, unless a setting chooses another way: with UseWindowsMessages it handles the messages of its thread, and
// with them the events of every object that was connected there; with UseIOCP other threads read ahead meanwhile. One thread
// at a time may use an object; only Interrupt may come from another.
#pragma once

#include <atomic>
#include <memory>
#include <string>

#include "netlib/base/component/component_base.h"
#include "netlib/sockets/iocp_pool.h"
#include "netlib/sockets/transport_settings.h"
#include "platform/sockets/socket_window.h"
#include "platform/sockets/sockets.h"

namespace tarn {

using platform::kNoSocket;
using platform::SocketHandle;

// Whose event it is.
struct SocketMessage {
  enum : uint32_t { kConnection = 1125, kUdp = 1126, kListener = 1128 };
};

struct SocketEvent {
  enum : uint32_t { kRead = 1, kWrite = 2, kAccept = 8, kConnect = 16, kClose = 32 };
};

// An event as it is delivered: its code in the low half, a network error in the high one.
constexpr uint32_t EventWord(uint32_t event, int error = 0) {
  return event | static_cast<uint32_t>(error) << 16;
}
constexpr uint32_t EventOf(uint32_t word) {
  return word & 0xFFFF;
}
constexpr int ErrorOfEvent(uint32_t word) {
  return static_cast<int>(word >> 16);
}

class Socket : public ComponentBase, private platform::Window {
 public:
  enum class IpVersion { kFour, kSix, kTrySixFirst, kRace };

  Socket() = default;
  ~Socket() override;

  int Config(ConfigSetting& setting, const char** result) override;

  // Lets events happen for at most so long, and ends as soon as one has. False when the caller has to stop waiting:
  // the time set for the operation is over, or Interrupt was called.
  virtual bool WaitEvents(int milliseconds);
  // Ends the running operation at its next wait or send. Only the beginning of another forgets it.
  void Interrupt() { interrupt_requested_ = true; }
  int WaitSlice() const { return wait_slice_; }  // how long the waiting loops wait at once
  void SetWaitSlice(int milliseconds) { wait_slice_ = milliseconds; }

  // Handles one event; the classes below add their own messages.
  virtual int OnSocketMessage(uint32_t message, SocketHandle socket, uint32_t event_word);

  int SetUseWindowsMessages(bool on);  // kCannotChangeNow while a socket is open
  bool UsesWindowsMessages() const { return uses_messages_; }
  int SetIocpMode(bool on);

  // In seconds, or in milliseconds with the setting TimeoutInMilliseconds; 0 is no limit.
  int GetTimeout() const;
  int SetTimeout(int value, bool clear_deadline = true);

  virtual int SetLocalHost(const char* text);
  const char* GetLocalHostAddress();  // the same, a name as its address
  const char* GetLocalHostSetting() const { return local_host_.c_str(); }
  virtual const char* GetLocalAddress();  // the set address, else the machine's name
  int GetLocalPort() const;               // of the open socket, 0 without one

  SocketHandle Handle() const { return socket_; }
  bool IsOpen() const { return socket_ != kNoSocket; }

 protected:
  // Which events are delivered from now on, under which message. Those of connecting and writing come once each;
  // who wants another asks again.
  int AsyncSelect(uint32_t message, uint32_t events);
  void AskAgainFor(uint32_t events);

  // Delivers another read event soon, though nothing new may arrive: for data that was held back.
  void ContinueReading();

  // Whether a read event would be used at present. One that isn't taken is not waited for either.
  virtual bool TakesReadEvents() const { return true; }
  // What is watched has changed.
  virtual void OnWatchChanged();
  // Unless the object polls, a message or the pool says that one of its sockets is ready. Then it has to be watched again.
  virtual void OnSocketReady(SocketHandle socket, unsigned ready);
  bool Polls() const { return !uses_messages_ && pool_ == nullptr; }
  void WatchSocket(SocketHandle socket, unsigned wanted, uint32_t message, bool owes_read);
  platform::SocketWindow& MessageWindow();  // of the thread that first asks for it
  int ReceiveBytes(void* buffer, int size, int* received);
  int AcceptSocket(SocketHandle* accepted);

  // One question to the system, and the events that follow from it. kRefused when the question itself fails.
  virtual int PollSockets(int milliseconds);
  unsigned WantedReadiness() const;
  void DeliverReadiness(unsigned ready);
  bool OwesRead() const { return owes_read_; }
  bool DeliverOwedRead();

  void CloseSocket();
  // The end of the running operation, and of the time in which something has to be transferred.
  void ArmTimeout();
  void ArmIdleTimeout();

  bool TakeInterrupt();                 // whether there was one, which then is the last error's text
  int MillisecondsOf(int value) const;  // of a time in the unit of the timeout, as far as they fit

  // Remembered for the next socket, too. 0 leaves the system's own size.
  int SetBufferSize(platform::SocketOption option, unsigned size, unsigned* kept);

  int FormatNetworkError(int code);  // becomes the last error's text; returns the code
  const char* KeepAddressText(const platform::SocketAddress& address);  // for GetLocalAddress

  struct HostAddress {
    platform::IPv4Address ipv4 = platform::kAnyIPv4;
    platform::IPv6Address ipv6{};
  };
  // In the family in use, which IpVersion::kTrySixFirst chooses with it. An empty name has no address.
  int Resolve(const char* host, HostAddress* address);
  // An address of the family in use.
  platform::SocketAddress Endpoint(const HostAddress& address, int port) const;

  struct Registration {
    uint32_t message = 0;
    uint32_t events = 0;
  };

  std::shared_ptr<IocpPool> pool_;  // with UseIOCP; a server's connections have its own
  SocketHandle socket_ = kNoSocket;
  Registration registration_;
  int last_receive_error_ = 0;  // of the read event that is being handled
  bool use_ipv6_ = false;       // the family in use
  IpVersion ip_version_ = IpVersion::kFour;
  bool use_get_addr_info_ = true;
  bool absolute_timeout_ = false;
  bool timeout_in_milliseconds_ = false;
  int timeout_ = 0;        // milliseconds
  uint64_t deadline_ = 0;  // 0: none
  int idle_timeout_ = 0;   // milliseconds
  uint64_t idle_deadline_ = 0;
  std::atomic<bool> interrupt_requested_ = false;

  std::string local_host_;
  HostAddress local_address_;

  int qos_traffic_type_ = 0;
  int qos_dscp_value_ = 0;
  unsigned in_buffer_size_ = 0x100000;
  unsigned out_buffer_size_ = 0x40000;
  SecuritySettings security_settings_;
  std::string record_file_name_;
  bool records_to_text_ = false;
  std::string record_text_;

 private:
  intptr_t OnMessage(const platform::Message& message) override;
  bool HandleMessage(int milliseconds);
  bool HandleEvents(int milliseconds);
  bool StopWaiting(const char* text);
  bool Deliver(uint32_t event, int error = 0);
  bool TakeRegistered(uint32_t event);
  void DeliverReadable();
  int SetTimeoutUnit(bool milliseconds);
  static int SetIpVersion(Socket& socket, const ConfigSetting& setting);

  int wait_slice_ = 20;
  bool owes_read_ = false;
  bool uses_messages_ = false;
  std::unique_ptr<platform::SocketWindow> window_;
  unsigned closed_sockets_ = 0;  // tells whether an event's handler closed the socket
  bool ignore_external_events_ = false;
  bool ignore_other_window_events_ = false;
  std::string address_text_;  // the answer of GetLocalAddress
};

}  // namespace tarn
