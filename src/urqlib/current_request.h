// What a request's handler can learn and do about the request that its thread serves. Outside of one every function
// fails with kInvalidHandle as the last error.
#pragma once

#include <cstdint>
#include <string>

#include "platform/modules/devices.h"

namespace tarn {

[[nodiscard]] bool UrqGetOriginatorProcessId(uint32_t* id);
[[nodiscard]] bool UrqGetOriginatorThreadId(uint32_t* id);
[[nodiscard]] bool UrqGetOriginatorProcessName(std::u16string* name);
[[nodiscard]] bool UrqGetProcessNameByPid(uint32_t process_id, std::u16string* name);

constexpr uint64_t kNoToken = ~uint64_t{0};
uint64_t UrqGetOriginatorToken();  // kNoToken on failure; the caller's to close
uint64_t UrqGetTokenByTid(uint32_t thread_id);

[[nodiscard]] bool UrqResetTimeout(uint32_t milliseconds);

// Memory that the driver may still read after the handler returned, until the thread fetches its next request. At most
// kMostResultBuffers for a request, then kMoreData.
constexpr int kMostResultBuffers = 6;
uint8_t* UrqThreadBufferAlloc(size_t size);

// A device handle that the driver takes over with this request's result: closed once it has.
void UrqCloseAfterFetch(platform::DeviceHandle handle);

}  // namespace tarn
