#include "platform/driver/device_names.h"

#include "platform/ascii.h"
#include "platform/driver/bus.h"
#include "platform/driver/control_device.h"
#include "platform/driver/links.h"
#include "platform/driver/storage.h"
#include "platform/errors.h"
#include "platform/names.h"
#include "platform/registry.h"

namespace tarn::platform::driver {

namespace {

constexpr std::u16string_view kServices = u"SYSTEM\\CurrentControlSet\\Services\\";
constexpr std::u16string_view kSiloPrefix = u"{4AADC6C1-6064-436D-8DD1-287536212007}#";
constexpr std::u16string_view kRedirector = u"\\Device\\Mup\\";

// A file that is none of ours, and the redirector's side of a network link.
class OtherFile : public DriverDevice {
 public:
  int Control(ControlCall&) override { return SystemError::kInvalidFunction; }
};

std::u16string_view WithoutPrefix(std::u16string_view path) {
  for (std::u16string_view prefix : {u"\\\\.\\", u"\\\\?\\", u"\\??\\"})
    if (path.starts_with(prefix)) return path.substr(prefix.size());
  return path;
}

bool IsDriverService(std::u16string_view name) {
  RegistryValue value;
  return StartsWithIgnoreCase(name, u"tarn24") &&
         RegistryRead(std::u16string(kServices) + std::u16string(name), u"ImagePath", &value) == 0;
}

bool IsNetworkLink(std::u16string_view path) {
  if (!StartsWithIgnoreCase(path, kRedirector)) return false;
  path.remove_prefix(kRedirector.size());
  size_t separator = path.find(u'\\');
  return separator != path.npos && HasNetworkLink(path.substr(0, separator), path.substr(separator + 1));
}

std::shared_ptr<Device> FindDevice(std::u16string_view path) {
  std::u16string_view name = WithoutPrefix(path);
  uint32_t index;
  if (FindLink(name, &index, &name)) {
    std::shared_ptr<Storage> storage = FindStorage(index);
    return storage ? storage->Open() : nullptr;
  }
  std::u16string bus = BusGuidText();
  if (!bus.empty() && name.size() == bus.size() && StartsWithIgnoreCase(name, bus)) return OpenBus();
  if (StartsWithIgnoreCase(name, kSiloPrefix) && IsDriverService(name.substr(kSiloPrefix.size())))
    return OpenSiloDevice();
  if (IsDriverService(name)) return OpenControlDevice();
  if (IsNetworkLink(path)) return std::make_shared<OtherFile>();
  return nullptr;
}

}  // namespace

int OpenByPath(std::u16string_view path, std::shared_ptr<Device>* device) {
  *device = FindDevice(path);
  if (*device) return 0;
  unsigned attributes;
  if (path.starts_with(u"\\\\.\\")) return SystemError::kFileNotFound;
  if (int error = GetFileAttributes(std::u16string(path).c_str(), &attributes)) return error;
  *device = std::make_shared<OtherFile>();
  return 0;
}

}  // namespace tarn::platform::driver
