// The library's volume: its methods as functions. Results are error numbers; ErrorText says what the last one means.
#pragma once

#include <tarnconnect.h>

#include <cstring>
#include <initializer_list>
#include <string>
#include <thread>
#include <utility>

#include "event.h"

class Volume {
 public:
  Volume(TarnConnect_EventCallback callback, void* user_data)
      : object_(TarnConnect_TARN_Create(callback, reinterpret_cast<intptr_t>(user_data), nullptr, 0)) {}
  ~Volume() { Destroy(); }
  Volume(const Volume&) = delete;
  Volume& operator=(const Volume&) = delete;

  void Destroy() {  // unmounts first
    if (object_ != nullptr) TarnConnect_TARN_Destroy(std::exchange(object_, nullptr));
  }

  // Mounts at a folder of the machine, which has to be empty.
  int Mount(const char* product, const char* folder, bool for_everybody = true) {
    constexpr int64_t kNoTimeout = 0, kSymbolicLink = 0x10000, kOwnSession = 0x10000000;
    const int64_t flags = kSymbolicLink | (for_everybody ? 0 : kOwnSession);
    int64_t session = 0;
    int error = Call(TARN_Method_Initialize, {Address(product)});
    for (int feature :
         {TARN_Property_UseReparsePoints, TARN_Property_UseHardLinks, TARN_Property_UseFileSecurity})
      TarnConnect_TARN_Set(object_, feature, 0, 1, 0);
    // A few more threads than processors, as some wait for the kernel; many would take turns with cold caches.
    const std::string threads =
        "MinWorkerThreadCount=" + std::to_string(std::thread::hardware_concurrency() + 4);
    if (error == 0) error = Call(TARN_Method_Config, {Address(threads.c_str())});
    if (error == 0) error = Call(TARN_Method_CreateStorage, {});
    if (error == 0) error = Call(TARN_Method_MountMedia, {kNoTimeout});
    if (error == 0) error = Call(TARN_Method_AddMountingPoint, {Address(folder), flags, Address(&session)});
    return error;
  }

  bool Matches(const char* name, const char* mask) {
    if (std::strcmp(mask, "*") == 0) return true;  // nearly always
    int64_t values[] = {Address(mask), Address(name), /* case-sensitive */ 1, 0};
    int32_t lengths[4] = {};
    TarnConnect_TARN_Do(object_, TARN_Method_FileMatchesMask, 3, values, lengths, nullptr);
    return values[3] != 0;
  }

  int Call(int32_t method, std::initializer_list<int64_t> parameters) {
    constexpr int kMost = 8;
    int64_t values[kMost] = {};
    int32_t lengths[kMost] = {}, count = 0;
    for (int64_t parameter : parameters) values[count++] = parameter;
    return TarnConnect_TARN_Do(object_, method, count, values, lengths, nullptr);
  }

  void* Object() { return object_; }
  const char* ErrorText() { return TarnConnect_TARN_GetLastError(object_); }

 private:
  void* object_;
};
