// NetInfo: adapters and neighbours.

#include "netlib/sockets/lookup/net_info.h"

#include "netlib/base/component/setting_table.h"
#include "netlib/base/text/hex.h"
#include "netlib/sockets/errors.h"
#include "platform/clock/times.h"
#include "platform/modules/system_function.h"

namespace tarn {

using platform::NetworkAdapter;
using platform::NetworkParameters;
using platform::SocketAddress;
using platform::SystemFunction;

namespace {

constexpr const char* kLibrary = "iphlpapi.dll";
constexpr int kMissing = -1;

constexpr SystemFunction<int(std::vector<NetworkAdapter>*), kMissing> kGetAdapters{kLibrary,
                                                                                   "GetAdaptersAddresses"};
constexpr SystemFunction<int(std::vector<NetworkAdapter>*), kMissing> kGetAdaptersOld{kLibrary,
                                                                                      "GetAdaptersInfo"};
constexpr SystemFunction<int(uint32_t, std::vector<SocketAddress>*), kMissing> kGetPerAdapterInfo{
    kLibrary, "GetPerAdapterInfo"};
constexpr SystemFunction<int(NetworkParameters*), kMissing> kGetNetworkParameters{kLibrary,
                                                                                  "GetNetworkParams"};
constexpr SystemFunction<int(const SocketAddress&, const SocketAddress*, std::vector<uint8_t>*), kMissing>
    kResolveNeighbour{kLibrary, "ResolveIpNetEntry2"};

}  // namespace

// Look-ups are answered by messages, and there is no socket to poll.
NetInfo::NetInfo() {
  (void)SetUseWindowsMessages(true);
  (void)Refresh();
}

NetInfo::~NetInfo() {
  (void)CancelRequests();
}

int NetInfo::Refresh() {
  parameters_ = {};
  (void)kGetNetworkParameters(&parameters_);
  LoadInterfaces();
  return CancelRequests();
}

void NetInfo::LoadInterfaces() {
  adapters_.clear();
  if ((use_old_api_ ? kGetAdaptersOld(&adapters_) : kGetAdapters(&adapters_)) != 0) adapters_.clear();
  load_time_ = platform::UnixMillisFromFileTime(platform::GetSystemTimeAsFileTime()) / 1000;
  if (selected_ < AdapterCount()) return;
  selected_ = 0;
  fields_ = {};
}

int NetInfo::SelectAdapter(int index) {
  if (adapters_.empty()) LoadInterfaces();
  if (index < 0 || index >= AdapterCount())
    return SetError(SocketResult::kBadAdapterIndex, "Bad Adapter Index.");
  selected_ = index;
  NetworkAdapter& adapter = adapters_[static_cast<size_t>(index)];
  if (use_old_api_)
    if (int error = kGetPerAdapterInfo(adapter.index, &adapter.dns_servers))
      OnError(error, "Error getting per-adapter info.");
  fields_ = use_old_api_ ? DescribeAdapterOld(adapter) : DescribeAdapter(adapter, load_time_);
  return 0;
}

int NetInfo::GetMacAddressIPv6(const SocketAddress& address, std::string* mac) {
  if (!kResolveNeighbour)
    return SetError(SocketResult::kNoHardwareAddress,
                    "IPv6 MAC address resolution is only supported in Windows 6 (Vista) and higher.");
  SocketAddress source{.family = platform::AddressFamily::kIPv6};
  bool has_source = !arp_address_.empty() && platform::LookUpIPv6(arp_address_.c_str(), &source.ipv6) == 0;
  std::vector<uint8_t> hardware_address;
  if (int error = kResolveNeighbour(address, has_source ? &source : nullptr, &hardware_address)) {
    std::string text = "Can't get MAC address (error: " + std::to_string(error) + ").";
    return SetError(SocketResult::kNoHardwareAddress, text.c_str());
  }
  *mac = HexText(hardware_address, "-");
  return 0;
}

int NetInfo::DumpDnsCache(std::string* dump) {
  *dump = dns_cache_ ? tarn::DumpDnsCache(*dns_cache_) : "";
  return 0;
}

int NetInfo::Config(ConfigSetting& setting, const char** result) {
  using Row = SettingRow<NetInfo>;
  using Setting = const ConfigSetting;
  static constexpr Row kRows[] = {
      Row::Field<&NetInfo::default_to_machine_settings_>("DefaultToMachineSettings"),
      Row::Field<&NetInfo::use_old_api_>("UseOldAPI"),
      Row::Field<&NetInfo::arp_address_>("ARPAddress"),
      Row::Field<&NetInfo::blocking_resolve_>("BlockingResolve"),
      {"AdapterDadState", nullptr, [](NetInfo& info, Setting&) { return info.fields_.dad_state; }},
      {"AdapterIPv6DadState", nullptr, [](NetInfo& info, Setting&) { return info.fields_.ipv6_dad_state; }},
      {"AdapterOtherDadStates", nullptr,
       [](NetInfo& info, Setting&) { return info.fields_.other_dad_states; }},
  };
  if (auto answer = ApplySetting(kRows, *this, *this, setting, result)) return *answer;
  return Socket::Config(setting, result);
}

}  // namespace tarn
