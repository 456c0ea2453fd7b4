#include "netlib/sockets/proxy/system_proxy.h"

#include "netlib/base/text/string.h"
#include "platform/system/registry.h"
#include "platform/text/text.h"

namespace tarn {

using platform::RegistryType;
using platform::RegistryValue;

namespace {

constexpr std::u16string_view kKey =
    u"HKEY_CURRENT_USER\\Software\\Microsoft\\Windows\\CurrentVersion\\Internet Settings";

// A text that is longer counts as none.
std::string ReadText(std::u16string_view name, int longest) {
  RegistryValue value;
  if (platform::RegistryRead(kKey, name, &value) != 0 || value.type != RegistryType::kText) return {};
  String text;
  if (text.AssignMultiByteFromUtf16(value.Text().c_str(), platform::CodePage::kSystem) != 0) return {};
  std::string result = text.Data();
  return static_cast<int>(result.size()) <= longest ? result : std::string();
}

}  // namespace

std::string SystemProxyServer() {
  constexpr int kLongest = 399;
  RegistryValue is_on;
  if (platform::RegistryRead(kKey, u"ProxyEnable", &is_on) != 0) return {};
  if (is_on.Number() == 0) return {};
  return ReadText(u"ProxyServer", kLongest);
}

std::string SystemProxyExceptions() {
  constexpr int kLongest = 1023;
  return ReadText(u"ProxyOverride", kLongest);
}

}  // namespace tarn
