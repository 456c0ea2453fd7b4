#include "netlib/sockets/lookup/adapter_fields.h"

#include <algorithm>

#include "netlib/base/text/hex.h"
#include "netlib/base/text/text_helpers.h"
#include "platform/clock/times.h"

namespace tarn {

using platform::AdapterAddress;
using platform::AddressFamily;
using platform::kForEver;
using platform::NetworkAdapter;
using platform::SocketAddress;

namespace {

struct Name {
  int number;
  const char* text;
};

constexpr Name kOldTypes[] = {{1, "OTHER"}, {6, "ETHERNET"},  {9, "TOKENRING"}, {15, "FDDI"},
                              {23, "PPP"},  {24, "LOOPBACK"}, {28, "SLIP"}};
constexpr Name kTypes[] = {{1, "OTHER"},     {6, "ETHERNET"},  {9, "TOKENRING"},
                           {23, "PPP"},      {24, "LOOPBACK"}, {37, "ATM"},
                           {71, "WIRELESS"}, {131, "TUNNEL"},  {144, "FIREWIRE"}};
constexpr Name kStatuses[] = {{1, "Up"},      {2, "Down"},       {3, "Testing"},       {4, "Unknown"},
                              {5, "Dormant"}, {6, "NotPresent"}, {7, "LowerLayerDown"}};

template <size_t kCount>
const char* NameOf(const Name (&names)[kCount], int number) {
  auto row = std::ranges::find(names, number, &Name::number);
  return row != std::end(names) ? row->text : nullptr;
}

template <size_t kCount>
std::string NameOrNumber(const Name (&names)[kCount], int number) {
  const char* name = NameOf(names, number);
  return name ? name : std::to_string(number);
}

const char* StateName(AdapterAddress::State state) {
  constexpr const char* kStates[] = {"Invalid", "Tentative", "Duplicate", "Deprecated", "Preferred"};
  return kStates[static_cast<int>(state)];
}

void Join(std::string* list, const std::string& text) {
  if (!list->empty()) *list += ' ';
  *list += text;
}

std::string ListOf(const std::vector<SocketAddress>& addresses) {
  std::string list;
  for (const SocketAddress& address : addresses) Join(&list, AddressText(address));
  return list;
}

std::string LocalTime(int64_t seconds) {
  platform::SystemTime utc, local;
  platform::FileTime time = platform::FileTimeFromUnixMillis(seconds * 1000);
  String text;
  if (seconds == 0 || platform::FileTimeToSystemTime(time, &utc) != 0 ||
      platform::SystemTimeToTzSpecificLocalTime(utc, &local) != 0 ||
      text.Format("%04d/%02d/%02d %02d:%02d:%02d", local.year, local.month, local.day, local.hour,
                  local.minute, local.second) != 0)
    return {};
  return std::string(text.View());
}

AdapterFields CommonFields(const NetworkAdapter& adapter) {
  AdapterFields fields;
  fields.index = adapter.index;
  fields.uses_dhcp = adapter.uses_dhcp;
  fields.has_wins = !adapter.wins_servers.empty();
  fields.name = adapter.name;
  fields.description = adapter.description;
  fields.hardware_address = HexText(adapter.hardware_address, "-");
  fields.dns_servers = ListOf(adapter.dns_servers);
  if (adapter.dhcp_server != platform::kAnyIPv4) fields.dhcp_server = platform::IPv4Text(adapter.dhcp_server);
  std::string* wins[] = {&fields.primary_wins, &fields.secondary_wins};
  for (size_t i = 0; i < std::min(adapter.wins_servers.size(), std::size(wins)); ++i) {
    if (adapter.wins_servers[i].family != AddressFamily::kIPv4) break;
    *wins[i] = AddressText(adapter.wins_servers[i]);
  }
  return fields;
}

void AddIPv4(const AdapterAddress& address, AdapterFields* fields) {
  constexpr int kWholeAddress = 32;
  std::string text = AddressText(address.address);
  if (fields->ipv4_mask.empty() && address.prefix_length < kWholeAddress)
    fields->ipv4_mask = platform::IPv4Text(platform::MaskOfPrefix(address.prefix_length));
  if (fields->ipv4_address.empty()) {
    fields->ipv4_address = text;
    fields->dad_state = StateName(address.state);
  } else {
    Join(&fields->other_addresses, text);
    Join(&fields->other_dad_states, StateName(address.state));
  }
}

void AddIPv6(const AdapterAddress& address, AdapterFields* fields) {
  std::string text = AddressText(address.address);
  text = text.substr(0, text.find('%'));
  const char* state = StateName(address.state);
  if (EqualsIgnoreCase(std::string_view(text).substr(0, 4), "FE80")) {
    fields->link_local_address = text;
    fields->link_local_dad_state = state;
  } else if (fields->ipv6_address.empty()) {
    fields->ipv6_address = text;
    fields->ipv6_dad_state = state;
  } else {
    Join(&fields->other_addresses, text);
    Join(&fields->other_dad_states, state);
  }
}

// Of several addresses the last one says when the lease ends.
void AddLease(const AdapterAddress& address, int64_t load_time, AdapterFields* fields) {
  fields->lease_expires.clear();
  if (address.valid_seconds != kForEver) {
    int64_t expires = load_time + address.valid_seconds;
    fields->lease_expires = LocalTime(expires);
    fields->lease_obtained = LocalTime(expires - address.lease_seconds);
  } else if (address.lease_seconds != kForEver && fields->lease_obtained.empty()) {
    fields->lease_obtained = LocalTime(load_time - address.lease_seconds);
  }
}

}  // namespace

AdapterFields DescribeAdapter(const NetworkAdapter& adapter, int64_t load_time) {
  AdapterFields fields = CommonFields(adapter);
  const char* status = NameOf(kStatuses, adapter.status);
  fields.status = status ? status : "";
  fields.type = NameOrNumber(kTypes, adapter.type);
  fields.ipv6_zone = adapter.ipv6_zone;
  fields.gateway = ListOf(adapter.gateways);
  for (const AdapterAddress& address : adapter.addresses) {
    if (address.address.family == AddressFamily::kIPv4)
      AddIPv4(address, &fields);
    else
      AddIPv6(address, &fields);
    if (adapter.uses_dhcp) AddLease(address, load_time, &fields);
  }
  if (fields.ipv6_address.empty()) {
    fields.ipv6_address = fields.link_local_address;
    fields.ipv6_dad_state = fields.link_local_dad_state;
  }
  return fields;
}

AdapterFields DescribeAdapterOld(const NetworkAdapter& adapter) {
  AdapterFields fields = CommonFields(adapter);
  fields.type = NameOrNumber(kOldTypes, adapter.type);
  for (const AdapterAddress& address : adapter.addresses)
    if (address.address.family == AddressFamily::kIPv4) AddIPv4(address, &fields);
  fields.dad_state.clear();
  fields.other_dad_states.clear();
  for (const SocketAddress& gateway : adapter.gateways)
    if (gateway.family == AddressFamily::kIPv4 && fields.gateway.empty())
      fields.gateway = AddressText(gateway);
  fields.lease_obtained = LocalTime(adapter.lease_obtained);
  fields.lease_expires = LocalTime(adapter.lease_expires);
  return fields;
}

}  // namespace tarn
