#include "drvsuplib/misc/event_log_switch.h"

#include <atomic>
#include <mutex>
#include <string>

#include "drvsuplib/errors.h"
#include "platform/errors.h"
#include "platform/system/registry.h"

namespace tarn {

namespace {

using platform::RegistryType;
using platform::RegistryValue;
using platform::SystemError;

constexpr size_t kMostCharacters = 29;

enum class Switch { kUnknown, kOff, kOn };

std::mutex source_mutex;  // guards source_name
std::u16string source_name;
std::atomic<Switch> state{Switch::kUnknown};

// Empty without a source name.
std::u16string SwitchKey() {
  std::lock_guard lock(source_mutex);
  if (source_name.empty()) return {};
  return u"SOFTWARE\\Merrowby Softworks\\" + source_name + u"\\EventLog";
}

bool ReadSwitch(const std::u16string& key) {
  RegistryValue value;
  return platform::RegistryRead(key, u"Enabled", &value) == 0 && value.Number() != 0;
}

}  // namespace

void EvtLogForgetSwitch() {
  state = Switch::kUnknown;
}

bool EvtLogSetSourceName(const char16_t* name) {
  std::u16string text = name ? name : u"";
  if (text.empty() || text.size() > kMostCharacters) {
    platform::SetLastError(SystemError::kInvalidParameter);
    return false;
  }
  {
    std::lock_guard lock(source_mutex);
    source_name = text;
  }
  EvtLogForgetSwitch();
  return EvtLogIsEnabled();
}

bool EvtLogIsEnabled() {
  Switch known = state;
  if (known != Switch::kUnknown) return known == Switch::kOn;
  std::u16string key = SwitchKey();
  if (key.empty()) {
    platform::SetLastError(DriverError::kNotInitialized);
    return false;
  }
  bool enabled = ReadSwitch(key);
  state = enabled ? Switch::kOn : Switch::kOff;
  return enabled;
}

int EvtLogSetEnabled(bool enable) {
  std::u16string key = SwitchKey();
  if (key.empty()) return DriverError::kNotInitialized;
  if (EvtLogIsEnabled() == enable) return 0;
  if (int error = platform::RegistryWrite(key, u"Enabled", platform::RegistryNumber(enable))) return error;
  state = enable ? Switch::kOn : Switch::kOff;
  return 0;
}

bool EvtLogRegisterMsgDll(const std::u16string& module) {
  constexpr std::u16string_view kSource = u"SYSTEM\\CurrentControlSet\\Services\\EventLog\\Application\\TARN";
  constexpr uint32_t kErrorsWarningsNotices = 7;
  std::u16string file = u"%SystemRoot%\\System32\\" + module;
  return platform::RegistryWrite(kSource, u"EventMessageFile",
                                 platform::RegistryText(file, RegistryType::kExpandableText)) == 0 &&
         platform::RegistryWrite(kSource, u"TypesSupported",
                                 platform::RegistryNumber(kErrorsWarningsNotices)) == 0;
}

}  // namespace tarn
