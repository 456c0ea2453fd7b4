#include "platform/sockets/wpcap.h"

#include <dlfcn.h>

namespace tarn::platform {

namespace {

constexpr size_t kErrorSize = 256;  // that the library may write

struct Device {  // how the library's own record begins
  Device* next;
  char* name;
};

// What is used of the library, by its documented interface.
struct Library {
  void* module = dlopen("libpcap.so.0.8", RTLD_NOW);
  template <typename Function>
  Function* Find(const char* name) const {
    return module ? reinterpret_cast<Function*>(dlsym(module, name)) : nullptr;
  }
  int (*find_all)(Device**, char*) = Find<int(Device**, char*)>("pcap_findalldevs");
  void (*free_all)(Device*) = Find<void(Device*)>("pcap_freealldevs");
  void* (*open_live)(const char*, int, int, int,
                     char*) = Find<void*(const char*, int, int, int, char*)>("pcap_open_live");
  int (*send)(void*, const uint8_t*, int) = Find<int(void*, const uint8_t*, int)>("pcap_sendpacket");
  void (*close)(void*) = Find<void(void*)>("pcap_close");
};

// Null when it isn't installed.
const Library* Load(std::string* error) {
  static const Library library;
  if (library.find_all && library.free_all && library.open_live && library.send && library.close)
    return &library;
  *error = "libpcap is not installed";
  return nullptr;
}

}  // namespace

int pcap_findalldevs_ex(std::vector<std::string>* devices, std::string* error) {
  const Library* library = Load(error);
  if (library == nullptr) return -1;
  Device* first = nullptr;
  char text[kErrorSize] = "";
  if (library->find_all(&first, text) != 0) {
    *error = text;
    return -1;
  }
  devices->clear();
  for (const Device* device = first; device; device = device->next) devices->emplace_back(device->name);
  library->free_all(first);
  return 0;
}

CaptureHandle pcap_open(const char* device, std::string* error) {
  constexpr int kLongestFrame = 65535, kTimeout = 1;
  const Library* library = Load(error);
  if (library == nullptr) return nullptr;
  char text[kErrorSize] = "";
  CaptureHandle handle = library->open_live(device, kLongestFrame, 0, kTimeout, text);
  if (handle == nullptr) *error = text;
  return handle;
}

int pcap_sendpacket(CaptureHandle handle, const uint8_t* frame, int size) {
  std::string error;
  const Library* library = Load(&error);
  return library ? library->send(handle, frame, size) : -1;
}

void pcap_close(CaptureHandle handle) {
  std::string error;
  if (const Library* library = Load(&error)) library->close(handle);
}

std::span<const EntryPoint> WpcapEntryPoints() {
  static constexpr EntryPoint kEntryPoints[] = {
      EntryPointOf<pcap_findalldevs_ex>("pcap_findalldevs_ex"),
      EntryPointOf<pcap_open>("pcap_open"),
      EntryPointOf<pcap_sendpacket>("pcap_sendpacket"),
      EntryPointOf<pcap_close>("pcap_close"),
  };
  return kEntryPoints;
}

}  // namespace tarn::platform
