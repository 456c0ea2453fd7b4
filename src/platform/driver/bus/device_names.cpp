/*
 * Finds out what a path leads to by trying the kinds of names in a fixed order, and opens the
 * first that fits. Links to storages come first, then the bus, the devices named after a running
 * service, network links, and the volumes by their own names. What none of these claims is looked
 * up among the machine's files. The result is a device object without a handle; the caller adds
 * that.
 */
#include "platform/driver/bus/device_names.h"

#include "platform/driver/bus/bus.h"
#include "platform/driver/bus/control_device.h"
#include "platform/driver/bus/links.h"
#include "platform/driver/bus/redirector.h"
#include "platform/driver/bus/storage.h"
#include "platform/errors.h"
#include "platform/files/names.h"
#include "platform/setup/devices.h"
#include "platform/setup/services.h"
#include "platform/text/ascii.h"

namespace tarn::platform::driver {

namespace {

constexpr std::u16string_view kSiloPrefix = u"{4AADC6C1-6064-436D-8DD1-287536212007}#";
constexpr std::u16string_view kRedirector = u"\\Device\\Mup\\";
constexpr std::u16string_view kRedirectorControl = u"NrIoctl";

// A file that is none of ours, and the redirector's side of a network link.
class OtherFile : public DriverDevice {
 public:
  int Control(ControlCall&) override { return SystemError::kInvalidFunction; }
};

// Takes off one prefix at most: "\\.\X:" becomes "X:".
std::u16string_view WithoutPrefix(std::u16string_view path) {
  for (std::u16string_view prefix : {u"\\\\.\\", u"\\\\?\\", u"\\??\\"})
    if (path.starts_with(prefix)) return path.substr(prefix.size());
  return path;
}

// For "\Device\Mup\srv\docs" it asks for server "srv" and share "docs". Whatever follows the
// server counts as the share, so a longer path doesn't match.
bool IsNetworkLink(std::u16string_view path) {
  if (!StartsWithIgnoreCase(path, kRedirector)) return false;
  path.remove_prefix(kRedirector.size());
  size_t separator = path.find(u'\\');
  return separator != path.npos && HasNetworkLink(path.substr(0, separator), path.substr(separator + 1));
}

// By the names that the kernel and the machine's list of volumes have for it; a path on the volume may follow.
std::shared_ptr<Storage> FindVolume(std::u16string_view path) {
  // The character after the name must end it, or a volume whose name ends in 1 would also answer
  // for one that ends in 12.
  for (const std::shared_ptr<Storage>& storage : AllStorages())
    for (const std::u16string& name : {storage->DeviceName(), storage->VolumeName()})
      if (StartsWithIgnoreCase(path, name) && (path.size() == name.size() || path[name.size()] == u'\\'))
        return storage;
  return nullptr;
}

std::shared_ptr<Device> FindDevice(std::u16string_view path) {
  std::u16string_view name = WithoutPrefix(path);
  uint32_t index;
  // FindLink leaves name alone when it finds nothing, which the checks below rely on.
  if (FindLink(name, &index, &name)) {
    std::shared_ptr<Storage> storage = FindStorage(index);
    return storage ? storage->Open() : nullptr;
  }
  std::u16string bus = BusGuidText();
  if (!bus.empty() && (EqualsIgnoreCase(name, bus) || name.ends_with(kBusInterface))) return OpenBus();
  // The service's name comes after the prefix here, and before the suffix in the redirector's
  // case. Both have to be tried before the plain service name.
  if (StartsWithIgnoreCase(name, kSiloPrefix) && IsDriverRunning(name.substr(kSiloPrefix.size())))
    return OpenSiloDevice();
  if (name.ends_with(kRedirectorControl) &&
      IsDriverRunning(name.substr(0, name.size() - kRedirectorControl.size())))
    return OpenRedirector();
  if (IsDriverRunning(name)) return OpenControlDevice(name);
  // Takes the path as it came, not the stripped name.
  if (IsNetworkLink(path)) return std::make_shared<OtherFile>();
  if (std::shared_ptr<Storage> storage = FindVolume(name)) return storage->Open();
  return nullptr;
}

}  // namespace

int OpenByPath(std::u16string_view path, std::shared_ptr<Device>* device) {
  *device = FindDevice(path);
  if (*device) return 0;
  unsigned attributes;
  // This prefix asks for a device, so there is no falling back to files. For other paths only the
  // file's existence matters; its attributes are not used.
  if (path.starts_with(u"\\\\.\\")) return SystemError::kFileNotFound;
  if (int error = GetFileAttributes(std::u16string(path).c_str(), &attributes)) return error;
  *device = std::make_shared<OtherFile>();
  return 0;
}

}  // namespace tarn::platform::driver
