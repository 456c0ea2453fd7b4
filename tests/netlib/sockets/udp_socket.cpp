#include "netlib/sockets/udp/udp_socket.h"

#include <doctest/doctest.h>

#include "netlib/sockets/errors.h"
#include "netlib/sockets/peer.h"
#include "netlib/sockets/udp/raw_udp.h"
#include "platform/modules/modules.h"
#include "platform/sockets/datagrams.h"

using namespace tarn;
using platform::SocketError;
using test::Peer;
using test::RunUntil;

namespace {

struct TestUdp : UdpSocket {
  int Start() {
    REQUIRE(SetLocalHost(use_ipv6_ ? "::1" : "127.0.0.1") == 0);
    REQUIRE(SetActive(true) == 0);
    return GetLocalPort();
  }
  std::string Set(const std::string& text) {
    const char* result = "";
    int error = ConfigText(text.c_str(), &result);
    return error ? "error " + std::to_string(error) : result;
  }
  int SendTo(int port, const char* text, const char* host = "127.0.0.1") {
    REQUIRE(SetRemoteHost(host) == 0);
    REQUIRE(SetRemotePort(port) == 0);
    return Send(BytesOf(text));
  }

  int OnDataIn(ByteView data, const char* sender, int port) override {
    received += std::string(data.begin(), data.end()) + "|";
    from = sender + (" " + std::to_string(port));
    if (on_data) on_data();
    return 0;
  }
  int OnError(int code, const char* text) override {
    errors += std::to_string(code) + " " + text + "\n";
    return 0;
  }

  std::string received, from, errors;
  std::function<void()> on_data;
};

}  // namespace

TEST_CASE("datagrams arrive one by one, with their senders") {
  for (const char* way : {"UseIPv6=False", "UseIPv6=True", "UseWindowsMessages=True", "UseIOCP=True"}) {
    CAPTURE(std::string(way));
    TestUdp sender, receiver;
    receiver.Set(way), sender.Set(way);
    receiver.Set("CaptureIPPacketInfo=True");
    int port = receiver.Start(), sender_port = sender.Start();
    std::string host = sender.GetLocalAddress();
    for (const char* text : {"one", "", "two", "three"}) CHECK(sender.SendTo(port, text, host.c_str()) == 0);
    RunUntil(receiver, [&] { return receiver.received.ends_with("three|"); });
    CHECK(receiver.received == "one|two|three|");
    CHECK(receiver.from == host + " " + std::to_string(sender_port));
    CHECK(receiver.Set("DestinationAddress") == host);
  }
}

TEST_CASE("a datagram's sender can be any address of the machine") {
  TestUdp receiver, sender;
  int port = receiver.Start();
  REQUIRE(sender.SetActive(true) == 0);
  sender.Set("SourceIPAddress=127.0.0.9");
  REQUIRE(sender.SendTo(port, "x") == 0);
  RunUntil(receiver, [&] { return !receiver.from.empty(); });
  CHECK(receiver.from.starts_with("127.0.0.9 "));

  platform::HiddenModule no_capture("wpcap.dll");
  sender.Set("SourceIPAddress=198.51.100.1");  // which only a raw frame could have
  CHECK(sender.SendTo(port, "x") == SocketResult::kNoPacketCapture);
  CHECK(sender.LastErrorText() == std::string("Failed to load library 'wpcap.dll'."));
  CHECK(sender.Set("SourceMACAddress") == "1");
}

TEST_CASE("datagrams that can't be received are told of") {
  TestUdp receiver, sender;
  receiver.Set("MaxPacketSize=4");
  int port = receiver.Start();
  sender.Start();
  REQUIRE(sender.SendTo(port, "12345") == 0);
  REQUIRE(sender.SendTo(port, "1234") == 0);
  RunUntil(receiver, [&] { return receiver.received == "1234|"; });
  CHECK(receiver.errors == "10040 Winsock error in recv()\n");

  receiver.SetActive(false);
  REQUIRE(sender.SetActive(false) == 0);
  sender.Set("UseConnection=True");
  REQUIRE(sender.SetActive(true) == 0);
  REQUIRE(sender.Send(BytesOf("anybody?")) == 0);
  RunUntil(sender, [&] { return !sender.errors.empty(); });
  CHECK(sender.errors == "10054 Destination unreachable (service unavailable?).\n");
}

TEST_CASE("what has arrived is delivered before a socket closes, also inside its own event") {
  TestUdp receiver, sender;
  int port = receiver.Start();
  sender.Start();
  for (const char* text : {"1", "2", "3"}) REQUIRE(sender.SendTo(port, text) == 0);
  SUBCASE("inside") {
    receiver.on_data = [&] {
      if (receiver.received == "1|") CHECK(receiver.SetActive(false) == 0);
      CHECK(receiver.IsActive());
    };
    RunUntil(receiver, [&] { return !receiver.IsActive(); });
  }
  SUBCASE("outside") {
    CHECK(receiver.SetActive(false) == 0);
  }
  CHECK(receiver.received == "1|2|3|");
}

TEST_CASE("what a socket refuses") {
  TestUdp udp;
  udp.Set("MaxPacketSize=100000");
  CHECK(udp.Set("MaxPacketSize") == "65536");
  CHECK(udp.Send(BytesOf("x")) == SocketResult::kNotActive);
  udp.Set("UseConnection=True");
  CHECK(udp.SetActive(true) == SocketResult::kRemotePortInvalid);
  udp.Set("UseConnection=False");
  udp.Start();
  CHECK(udp.Send(BytesOf("x")) == SocketResult::kRemotePortInvalid);
  CHECK(udp.SendTo(7, "x", "") == SocketError::kAddressNotAvailable);  // else it is this machine
  CHECK(udp.SetActive(true) == SocketResult::kAlreadyOpen);
  CHECK(udp.SetLocalPort(1) == SocketResult::kLocalPortInUse);
  CHECK(udp.Set("LocalHost=127.0.0.1") == "error 107");
  CHECK(udp.Set("MaxPacketSize=1") == "error 112");
  CHECK(udp.Set("UseConnection=True") == "error 117");
}

TEST_CASE("a connected socket's datagrams are marked") {
  TestUdp udp;
  udp.Set("UseConnection=True"), udp.Set("QOSTrafficType=Voice"), udp.Set("QOSDSCPValue=46");
  REQUIRE(udp.SetRemoteHost("127.0.0.1") == 0);
  REQUIRE(udp.SetRemotePort(7) == 0);
  REQUIRE(udp.SetActive(true) == 0);
  int priority = 0;
  REQUIRE(platform::GetDatagramOption(udp.Handle(), platform::DatagramOption::kPriority, &priority) == 0);
  CHECK(priority == 5);
  CHECK(udp.GetQosFlags() == 46 << 2);
  CHECK(udp.SetActive(false) == 0);

  platform::HiddenEntryPoint missing("qwave.dll", "QOSSetFlow");
  CHECK(udp.SetActive(true) == SocketResult::kNoQosFlow);
  CHECK_FALSE(udp.IsActive());
}

TEST_CASE("a raw frame's checksums") {
  RawUdpDatagram datagram;
  REQUIRE(platform::ParseIPv4("192.0.2.1", &datagram.source));
  REQUIRE(platform::ParseIPv4("192.0.2.2", &datagram.destination));
  datagram.source_port = 4000;
  datagram.destination_port = 53;
  datagram.data = BytesOf("abc");
  std::vector<uint8_t> frame = BuildUdpFrame(datagram, {1, 2, 3, 4, 5, 6}, {7, 8, 9, 10, 11, 12});
  // The packet behind the hardware addresses, which tcpdump -vv finds to be right.
  const std::vector<uint8_t> packet = {0x45, 0x00, 0x00, 0x1F, 0x6A, 0xA9, 0x00, 0x00, 0x80, 0x11, 0x4C,
                                       0x21, 0xC0, 0x00, 0x02, 0x01, 0xC0, 0x00, 0x02, 0x02, 0x0F, 0xA0,
                                       0x00, 0x35, 0x00, 0x0B, 0xA7, 0x9C, 0x61, 0x62, 0x63};
  CHECK(std::vector<uint8_t>(frame.begin() + 14, frame.end()) == packet);
}
