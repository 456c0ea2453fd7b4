/*
 * Tests look-ups of names, addresses and services, the list of network adapters, and the text made
 * from a resolver's cache. Look-ups report through OnRequestComplete, which TestInfo records, and
 * RunUntil keeps the object going until the expected number has arrived. The adapters are compared
 * with the output of the ip command and then, for cases a machine may not offer, described from
 * made-up data.
 */
#include <doctest/doctest.h>

#include <cstdio>
#include <memory>
#include <set>

#include "netlib/sockets/errors.h"
#include "netlib/sockets/lookup/net_info.h"
#include "netlib/sockets/peer.h"
#include "platform/modules/modules.h"

using namespace tarn;
using platform::AdapterAddress;
using platform::AddressFamily;
using platform::SocketAddress;
using test::RunUntil;

namespace {

// Keeps each result as a line of text and counts them, so a test can wait for the count and then
// check that nothing else was reported.
struct TestInfo : NetInfo {
  int OnRequestComplete(uint64_t, int code, const char* description) override {
    log += std::to_string(code) + " " + description + "\n";
    ++completed;
    return 0;
  }
  std::string log;
  int completed = 0;
};

std::string OutputOf(const char* command) {
  // The pipe is closed with pclose when the pointer goes, as popen requires, and not with fclose.
  std::unique_ptr<FILE, int (*)(FILE*)> output(popen(command, "r"), pclose);
  std::string text;
  // An int is needed for c: in a char the byte 0xFF could not be told from EOF.
  for (int c; (c = fgetc(output.get())) != EOF;) text += static_cast<char>(c);
  return text;
}

SocketAddress IPv6(const char* text) {
  SocketAddress address{.family = AddressFamily::kIPv6};
  REQUIRE(platform::LookUpIPv6(text, &address.ipv6) == 0);
  return address;
}

SocketAddress IPv4(const char* text) {
  SocketAddress address;
  REQUIRE(platform::ParseIPv4(text, &address.ipv4));
  return address;
}

}  // namespace

TEST_CASE("look-ups are answered at once or while somebody waits") {
  // Both modes must give the same answers and the same log, whether the result is there at once or
  // comes later.
  for (bool blocking : {true, false}) {
    CAPTURE(blocking);
    TestInfo info;
    info.SetBlockingResolve(blocking);
    REQUIRE(info.ResolveName("localhost") == 0);
    RunUntil(info, [&] { return info.completed == 1; });
    CHECK(info.Answer().address == "127.0.0.1");
    REQUIRE(info.ResolveAddress("127.0.0.1") == 0);
    RunUntil(info, [&] { return info.completed == 2; });
    CHECK(info.Answer().name == "localhost");
    CHECK(info.log == "0 OK\n0 OK\n");
    // Text that is no address is refused by the return value itself, so no completion has to be
    // awaited.
    CHECK(info.ResolveAddress("nonsense") == SocketResult::kNoSuchHost);
  }
  TestInfo info;
  REQUIRE(info.ResolveService("domain", "udp") == 0);
  RunUntil(info, [&] { return info.completed == 1; });
  CHECK(info.Answer().service_port == 53);
  REQUIRE(info.ResolveServicePort(53) == 0);
  RunUntil(info, [&] { return info.completed == 2; });
  CHECK(info.Answer().service_name == "domain");
}

TEST_CASE("no more than 96 look-ups wait, and an object may go while they run") {
  {
    TestInfo info;
    // Fills the queue without handling a completion in between. The 97th request is refused, and
    // one completed look-up makes room for another.
    for (int i = 0; i < 96; ++i) REQUIRE(info.ResolveName("localhost") == 0);
    CHECK(info.ResolveName("localhost") == SocketResult::kTooManyRequests);
    RunUntil(info, [&] { return info.completed == 1; });
    CHECK(info.ResolveName("localhost") == 0);
  }
  // The first object went with its look-ups still outstanding. The single line in the log shows
  // that none of their answers reached this one.
  TestInfo other;
  REQUIRE(other.ResolveName("localhost") == 0);
  RunUntil(other, [&] { return other.completed == 1; });
  CHECK(other.log == "0 OK\n");
}

TEST_CASE("the adapters are those that ip addr shows") {
  TestInfo info;
  std::string shown = OutputOf("ip -o addr show");
  std::set<std::string> names;
  for (int i = 0; i < info.AdapterCount(); ++i) {
    REQUIRE(info.SelectAdapter(i) == 0);
    const AdapterFields& adapter = info.Adapter();
    names.insert(adapter.name);
    // With -o the command prints one line for each address, starting with index and name. An
    // adapter without addresses has no such line, so the row is looked for only if there is an
    // IPv4 address.
    std::string row = std::to_string(adapter.index) + ": " + adapter.name + " ";
    for (const std::string& address : {adapter.ipv4_address, adapter.ipv6_address}) {
      CAPTURE(address);
      if (!address.empty()) CHECK(shown.find(" " + address + "/") != shown.npos);
    }
    if (!adapter.ipv4_address.empty()) CHECK(shown.find(row) != shown.npos);
    if (adapter.name == "lo") CHECK(adapter.type == "LOOPBACK");
    if (adapter.name == "lo") CHECK(adapter.ipv4_mask == "255.0.0.0");
  }
  CHECK(names.contains("lo"));
  CHECK(info.SelectAdapter(info.AdapterCount()) == SocketResult::kBadAdapterIndex);

  // From here to the end of the test the system function can't be found. Refresh still succeeds
  // but leaves an empty list, so even index 0 is out of range.
  platform::HiddenEntryPoint missing("iphlpapi.dll", "GetAdaptersAddresses");
  REQUIRE(info.Refresh() == 0);
  CHECK(info.SelectAdapter(0) == SocketResult::kBadAdapterIndex);
}

TEST_CASE("an adapter's addresses, states and lease") {
  using State = AdapterAddress::State;
  platform::NetworkAdapter adapter;
  adapter.name = "eth9";
  adapter.status = 1;
  adapter.type = 6;
  adapter.hardware_address = {1, 2, 0xAB};
  adapter.uses_dhcp = true;
  // The prefix length of 24 becomes the mask 255.255.255.0. Neither address has a lease time yet,
  // so the lease fields stay empty although the adapter uses DHCP.
  adapter.addresses = {{.address = IPv4("192.0.2.7"), .prefix_length = 24, .state = State::kPreferred},
                       {.address = IPv6("fe80::1%3"), .prefix_length = 64, .state = State::kTentative}};
  AdapterFields fields = DescribeAdapter(adapter, 1000);
  CHECK(fields.status == "Up");
  CHECK(fields.type == "ETHERNET");
  CHECK(fields.hardware_address == "01-02-ab");
  CHECK(fields.ipv4_mask == "255.255.255.0");
  CHECK(fields.ipv6_address == "fe80::1");  // for want of another
  CHECK(fields.ipv6_dad_state == "Tentative");
  CHECK(fields.lease_expires.empty());

  // Even a deprecated global address is preferred to the link-local one.
  adapter.addresses.push_back({.address = IPv6("2001:db8::1"), .state = State::kDeprecated});
  // A second IPv4 address goes to the other addresses, yet its times fill the lease fields, as the
  // first has none.
  adapter.addresses.push_back({.address = IPv4("192.0.2.8"), .valid_seconds = 100, .lease_seconds = 200});
  adapter.gateways = {IPv4("192.0.2.1"), IPv6("fe80::2%3")};
  fields = DescribeAdapter(adapter, 86'400'000);
  CHECK(fields.ipv6_address == "2001:db8::1");
  CHECK(fields.other_addresses == "192.0.2.8");
  // Gateways of both families are listed, and here the scope %3 is kept, while it was dropped from
  // the adapter's own address above.
  CHECK(fields.gateway == "192.0.2.1 fe80::2%3");
  CHECK_FALSE(fields.lease_expires.empty());
  CHECK(fields.lease_obtained < fields.lease_expires);

  // The old description covers IPv4 only: no IPv6 address, and of the two gateways just the first.
  AdapterFields old = DescribeAdapterOld(adapter);
  CHECK(old.ipv6_address.empty());
  CHECK(old.gateway == "192.0.2.1");
}

TEST_CASE("a resolver's cache as a text") {
  // A cache with two entries, of which only the one of type 33 has a record. For the other, Find
  // returns 1, which the dump turns into its closing line; type 99 has no name there and appears
  // as UNKNOWN.
  struct Cache : DnsCache {
    std::vector<Entry> Entries() override { return {{"a.test", 33}, {"b.test", 99}}; }
    int Find(const Entry& entry, std::vector<DnsRecord>* records) override {
      if (entry.type != 33) return 1;
      *records = {{.name = "a.test",
                   .type = 33,
                   .time_to_live = 60,
                   .data_length = 16,
                   .texts = {"t"},
                   .numbers = {10, 5, 389}}};
      return 0;
    }
  } cache;
  TestInfo info;
  // Starts with old text to show that a dump without a cache empties the string and still
  // succeeds.
  std::string dump = "old";
  REQUIRE(info.DumpDnsCache(&dump) == 0);
  CHECK(dump.empty());
  info.SetDnsCache(&cache);
  REQUIRE(info.DumpDnsCache(&dump) == 0);
  CHECK(dump ==
        "a.test\r\n----------------------------------------\r\n"
        "Record Name . . . . . : a.test\r\n"
        "Record Type . . . . . : 33(SRV)\r\n"
        "Time To Live  . . . . : 60\r\n"
        "Data Length . . . . . : 16\r\n"
        "Section . . . . . . . : Answer\r\n"
        "SRV Record  . . . . . : t, 10, 5, 389\r\n"
        "No records of type UNKNOWN");
}
