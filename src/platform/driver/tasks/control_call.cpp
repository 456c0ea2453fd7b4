/*
 * Wraps the arguments of a control code into a ControlCall for the derived device, unless the log
 * makes the code fail first.
 */
#include "platform/driver/tasks/control_call.h"

#include <algorithm>

#include "platform/driver/tasks/control_log.h"
#include "platform/errors.h"

namespace tarn::platform::driver {

int ControlCall::Answer(const void* bytes, size_t count) {
  size_t fits = std::min(count, output.size() - returned);
  // With 10 bytes of output and 8 returned, an answer of 4 copies 2 and comes to kMoreData.
  if (fits > 0) std::memcpy(output.data() + returned, bytes, fits);
  returned += static_cast<uint32_t>(fits);
  return fits == count ? 0 : SystemError::kMoreData;
}

int DriverDevice::Control(uint32_t code, std::span<uint8_t> input, std::span<uint8_t> output,
                          uint32_t* returned) {
  constexpr uint32_t kFetch = 0x222007;  // a worker's, again and again
  if (int error = code == kFetch ? 0 : LogControl(code, input)) return error;
  ControlCall call = {code, input, output};
  int error = Control(call);
  *returned = call.returned;
  // The count is passed on with an error too, as kMoreData comes with bytes.
  return error;
}

}  // namespace tarn::platform::driver
