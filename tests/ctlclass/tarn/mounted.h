// The memory drive's volume, reached as programs reach it.
#pragma once

#include <doctest/doctest.h>

#include <atomic>
#include <functional>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "memory_drive/memory_files.h"
#include "platform/driver/bus/volume_client.h"

// Sees each event first; what it returns true for it has answered itself. It may be set while workers raise events.
class EventHandler {
 public:
  using Function = std::function<bool(int32_t event_id, Event& event)>;

  EventHandler& operator=(Function function) {
    std::lock_guard lock(mutex_);
    function_ = std::move(function);
    return *this;
  }
  Function Get() {
    std::lock_guard lock(mutex_);
    return function_;
  }
  bool operator()(int32_t event_id, Event& event) {
    Function function = Get();
    return function && function(event_id, event);
  }

 private:
  std::mutex mutex_;  // guards function_
  Function function_;
};

struct Mounted {
  static constexpr const char* kProduct = "{7D1A5C2E-93F4-4B0B-8C61-52E0A6D3B914}";

  EventHandler on_event;
  std::atomic<int> open_files{0};
  MemoryFiles files{volume};
  Volume volume{&OnEvent, this};  // goes first: it still has files to close
  tarn::platform::driver::VolumeClient client;

  void Mount(const char* at = "Q:") {
    REQUIRE_MESSAGE(volume.Mount(kProduct, at) == 0, std::string(volume.ErrorText()));
    REQUIRE(client.Connect(std::u16string(at, at + 2)) == 0);
  }

  static int32_t OnEvent(int64_t user_data, int32_t event_id, int32_t count, int64_t* values,
                         int32_t* lengths) {
    auto* mounted = reinterpret_cast<Mounted*>(static_cast<intptr_t>(user_data));
    Event event(count, values, lengths);
    const int32_t result = mounted->on_event(event_id, event) ? 0 : mounted->files.Handle(event_id, event);
    const bool is_opened = event_id == TARN_Event_CreateFile || event_id == TARN_Event_OpenFile;
    if (is_opened && event.Answered() == 0) ++mounted->open_files;
    if (event_id == TARN_Event_CloseFile) --mounted->open_files;
    return result;
  }
};

inline tarn::platform::driver::OpenParameters At(std::u16string path, uint16_t disposition,
                                                 uint32_t options = 0) {
  using tarn::platform::driver::Access;
  tarn::platform::driver::OpenParameters parameters;
  parameters.path = std::move(path);
  parameters.access = Access::kReadWrite | Access::kDelete;
  parameters.disposition = disposition;
  parameters.options = options;
  return parameters;
}
