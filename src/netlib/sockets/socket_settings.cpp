// Socket: the settings that all networking classes share.

#include <algorithm>

#include "netlib/base/component/setting_table.h"
#include "netlib/base/text/text_helpers.h"
#include "netlib/sockets/socket.h"

namespace tarn {

namespace {

using platform::SocketOption;

struct TrafficType {
  const char* name;
  int number;
};
constexpr TrafficType kTrafficTypes[] = {
    {"BestEffort", 0}, {"Background", 1}, {"ExcellentEffort", 2},
    {"AudioVideo", 3}, {"Voice", 4},      {"Control", 5},
};

// A name counts in any case, so "voice" gives 4; other text is read as a number.
int TrafficTypeOf(const ConfigSetting& setting) {
  for (const TrafficType& type : kTrafficTypes)
    if (EqualsIgnoreCase(setting.value.View(), type.name)) return type.number;
  return setting.GetInt();
}

// Accepts a write and drops it, for rows whose answer is fixed, such as WinsockVersion.
int Ignore(Socket&, const ConfigSetting&) {
  return 0;
}

}  // namespace

// The number of the timeout stays what it is, and means the new unit from now on.
int Socket::SetTimeoutUnit(bool milliseconds) {
  // Has to be read before the unit changes, because GetTimeout converts by it. With 60 seconds,
  // timeout_ is 60000 and value is 60; switching to milliseconds then stores 60. SetTimeout also
  // clears the running deadline.
  int value = GetTimeout();
  timeout_in_milliseconds_ = milliseconds;
  return SetTimeout(value);
}

int Socket::SetBufferSize(SocketOption option, unsigned size, unsigned* kept) {
  *kept = size;
  // Without an open socket the size is only kept and the answer is 0. A size of 0 is kept too, but
  // leaves an open socket as it is.
  return size != 0 && IsOpen() ? platform::SetSocketOption(socket_, option, static_cast<int>(size)) : 0;
}

// The special values are compared as text before GetBool sees them. The family set for "2" and "3"
// is only a start: Resolve chooses it anew for kTrySixFirst, and ConnectRacing before each
// attempt.
int Socket::SetIpVersion(Socket& socket, const ConfigSetting& setting) {
  if (setting.value == "3") {
    socket.use_ipv6_ = false;
    socket.ip_version_ = IpVersion::kRace;
  } else if (setting.value == "2") {
    socket.use_ipv6_ = true;
    socket.ip_version_ = IpVersion::kTrySixFirst;
  } else {
    socket.use_ipv6_ = setting.GetBool();
    socket.ip_version_ = socket.use_ipv6_ ? IpVersion::kSix : IpVersion::kFour;
  }
  return 0;
}

// Asks this table first, then the security settings, then the base class. The first to answer ends
// the search, so a row here hides a setting of the same name further down.
int Socket::Config(ConfigSetting& setting, const char** result) {
  using Row = SettingRow<Socket>;
  using Setting = const ConfigSetting;
  // Plain members use Row::Field; a row with functions of its own is for a write that does more
  // than store, or a read that answers something else. UseIOCP, for one, reads whether a pool
  // exists. In the short setters, ", 0" turns an assignment into the result for success.
  // RecordToString is not symmetric: writing "on" in any case starts the recording and other text
  // stops it, while reading returns the recorded text.
  static constexpr Row kRows[] = {
      Row::Field<&Socket::wait_slice_>("SelectWaitMillis"),
      Row::Field<&Socket::absolute_timeout_>("AbsoluteTimeout"),
      {"TimeoutInMilliseconds", [](Socket& socket, Setting& s) { return socket.SetTimeoutUnit(s.GetBool()); },
       [](Socket& socket, Setting&) { return SettingText(socket.timeout_in_milliseconds_); }},
      {"WinsockStatus", Ignore, [](Socket&, Setting&) { return std::string("0"); }},
      {"WinsockVersion", Ignore, [](Socket&, Setting&) { return std::string("2.2"); }},
      {"UseIOCP", [](Socket& socket, Setting& s) { return socket.SetIocpMode(s.GetBool()); },
       [](Socket& socket, Setting&) { return std::to_string(int{socket.pool_ != nullptr}); }},
      {"UseWindowsMessages",
       [](Socket& socket, Setting& s) { return socket.SetUseWindowsMessages(s.GetBool()); },
       [](Socket& socket, Setting&) { return SettingText(socket.uses_messages_); }},
      Row::Field<&Socket::ignore_external_events_>("IgnoreExternalEvents"),
      Row::Field<&Socket::ignore_other_window_events_>("IgnoreOtherWindowEvents"),
      {"QOSTrafficType",
       [](Socket& socket, Setting& s) { return socket.qos_traffic_type_ = TrafficTypeOf(s), 0; },
       [](Socket& socket, Setting&) { return SettingText(socket.qos_traffic_type_); }},
      Row::Field<&Socket::qos_dscp_value_>("QOSDSCPValue"),
      {"UseIPv6", SetIpVersion, [](Socket& socket, Setting&) { return SettingText(socket.use_ipv6_); }},
      Row::Field<&Socket::use_get_addr_info_>("UseGetAddrInfo"),
      Row::Field<&Socket::record_file_name_>("RecordToFile"),
      {"RecordToString",
       [](Socket& socket, Setting& s) { return socket.records_to_text_ = s.value.EqualsIgnoreCase("on"), 0; },
       [](Socket& socket, Setting&) { return socket.record_text_; }},
  };
  if (auto answer = ApplySetting(kRows, *this, *this, setting, result)) return *answer;
  if (auto answer = security_settings_.Config(*this, setting, result)) return *answer;
  return ComponentBase::Config(setting, result);
}

}  // namespace tarn
