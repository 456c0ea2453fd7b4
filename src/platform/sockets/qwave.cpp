#include "platform/sockets/qwave.h"

#include <algorithm>

#include "platform/errors.h"
#include "platform/sockets/datagrams.h"

namespace tarn::platform {

namespace {

// Options of the socket do it all, so there is nothing to keep: a flow is its socket's handle and 1.
constexpr uint64_t kOnlyHandle = 1;

int32_t Result(int error) {
  if (error != 0) SetLastError(error);
  return error == 0;
}

}  // namespace

int32_t QOSCreateHandle(uint64_t* handle) {
  *handle = kOnlyHandle;
  return 1;
}

int32_t QOSCloseHandle(uint64_t) {
  return 1;
}

int32_t QOSAddSocketToFlow(uint64_t, SocketHandle socket, int traffic_type, uint32_t* flow) {
  // In the order of the traffic types: best effort, background, excellent effort, audio and video, voice, control.
  constexpr int kPriorities[] = {0, 1, 3, 4, 5, 6};
  if (traffic_type < 0 || traffic_type >= static_cast<int>(std::size(kPriorities)))
    return Result(SystemError::kInvalidParameter);
  if (int error = SetDatagramOption(socket, DatagramOption::kPriority, kPriorities[traffic_type]))
    return Result(error);
  *flow = static_cast<uint32_t>(socket) + 1;
  return 1;
}

int32_t QOSSetFlow(uint64_t, uint32_t flow, int dscp_value) {
  constexpr int kHighestDscp = 63;
  constexpr int kDscpShift = 2;  // the two bits below it tell of congestion
  if (dscp_value < 0 || dscp_value > kHighestDscp) return Result(SystemError::kInvalidParameter);
  SocketHandle socket = flow - 1;
  int priority = 0;  // marking changes it
  (void)GetDatagramOption(socket, DatagramOption::kPriority, &priority);
  int error = SetDatagramOption(socket, DatagramOption::kTypeOfService, dscp_value << kDscpShift);
  return Result(error ? error : SetDatagramOption(socket, DatagramOption::kPriority, priority));
}

int32_t QOSRemoveSocketFromFlow(uint64_t, SocketHandle socket, uint32_t) {
  return Result(SetDatagramOption(socket, DatagramOption::kPriority, 0));
}

std::span<const EntryPoint> QwaveEntryPoints() {
  static constexpr EntryPoint kEntryPoints[] = {
      EntryPointOf<QOSCreateHandle>("QOSCreateHandle"),
      EntryPointOf<QOSCloseHandle>("QOSCloseHandle"),
      EntryPointOf<QOSAddSocketToFlow>("QOSAddSocketToFlow"),
      EntryPointOf<QOSSetFlow>("QOSSetFlow"),
      EntryPointOf<QOSRemoveSocketFromFlow>("QOSRemoveSocketFromFlow"),
  };
  return kEntryPoints;
}

}  // namespace tarn::platform
