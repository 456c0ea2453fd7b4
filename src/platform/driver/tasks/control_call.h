// One control code on its way through the driver's devices, which all derive from DriverDevice.
#pragma once

#include <cstdint>
#include <cstring>
#include <span>

#include "platform/system/device.h"

namespace tarn::platform::driver {

// A device checks that the input is as long as it needs; what it answers is cut to the output.
struct ControlCall {
  uint32_t code = 0;
  std::span<uint8_t> input;
  std::span<uint8_t> output;
  uint32_t returned = 0;

  // The field at an offset of the input; only where the input is known to reach so far.
  template <typename Number>
  Number Input(uint32_t offset = 0) const {
    Number number;
    std::memcpy(&number, input.data() + offset, sizeof number);
    return number;
  }

  // Appends to the answer: kMoreData when it does not fit whole.
  int Answer(const void* bytes, size_t count);
  template <typename Number>
  int Answer(Number number) {
    return Answer(&number, sizeof number);
  }
};

class DriverDevice : public Device {
 public:
  int Control(uint32_t code, std::span<uint8_t> input, std::span<uint8_t> output, uint32_t* returned) final;

 protected:
  virtual int Control(ControlCall& call) = 0;  // an error number
};

}  // namespace tarn::platform::driver
