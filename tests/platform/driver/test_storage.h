// A storage of the bus for as long as a test needs it, reached as the library reaches it: by handles and control codes.
#pragma once

#include <cstring>
#include <string>
#include <string_view>
#include <vector>

#include "platform/driver/bus/bus.h"
#include "platform/errors.h"
#include "platform/modules/devices.h"

namespace tarn::platform::driver {

struct Bytes : std::vector<uint8_t> {
  template <typename Number>
  Bytes& Add(Number number) {
    auto* first = reinterpret_cast<const uint8_t*>(&number);
    insert(end(), first, first + sizeof number);
    return *this;
  }
  Bytes& Add(std::u16string_view text) {
    for (char16_t unit : text) Add(unit);
    return *this;
  }
  Bytes& Zeros(size_t count) {
    insert(end(), count, 0);
    return *this;
  }
};

// A handle that closes itself.
struct Opened {
  DeviceHandle handle;
  ~Opened() { CloseDevice(handle); }

  int Send(uint32_t code, Bytes input, Bytes* output = nullptr) const {
    uint32_t returned = 0;
    Bytes none;
    if (output == nullptr) output = &none;
    bool sent = DeviceIoControl(handle, code, input.data(), static_cast<uint32_t>(input.size()),
                                output->data(), static_cast<uint32_t>(output->size()), &returned);
    output->resize(returned);
    return sent ? 0 : GetLastError();
  }

  template <typename Number>
  Number Ask(uint32_t code, Bytes input = {}) const {
    Bytes output;
    output.resize(sizeof(Number));
    Number number{};
    if (Send(code, input, &output) == 0 && output.size() == sizeof number)
      std::memcpy(&number, output.data(), sizeof number);
    return number;
  }
};

inline Opened OpenBusDevice() {
  return {OpenDevice((u"\\\\.\\" + BusGuidText()).c_str())};
}

inline Bytes Creation(std::u16string_view name = u"", uint32_t data = 0) {
  Bytes record;
  record.Add(uint32_t{7}).Add(uint16_t{1}).Add(uint16_t{4}).Add(uint32_t{512});
  record.Add(uint16_t{4}).Add(static_cast<uint16_t>(name.size() * 2)).Zeros(16);
  return record.Add(data).Add(name);
}

// Creates a storage and opens its device; the storage goes with it.
struct TestStorage {
  Opened bus = OpenBusDevice();
  uint32_t id = bus.Ask<uint32_t>(0x2A2004, Creation(u"A"));
  Opened device{bus.Ask<DeviceHandle>(0x2A2014, Bytes().Add(0x1200A0u).Add(0x20u).Add(id))};
  ~TestStorage() { bus.Send(0x2A2008, Bytes().Add(id)); }
};

}  // namespace tarn::platform::driver
