// The remote of a drive fails now and then.
#include <doctest/doctest.h>
#include <tarnconnect.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <filesystem>

#include "folder_drive/served_folder.h"
#include "platform/files/temp_folder.h"
#include "remote_drive/known_folder.h"

namespace {

namespace fs = std::filesystem;

// A folder that is served a second time, where one kind of event can fail.
struct FailingFolder {
  static constexpr int32_t kNone = -1;

  tarn::platform::TempFolder folder;
  const std::string source = folder.Host("source"), at = folder.Host("at");
  const bool is_made = fs::create_directory(source) && fs::create_directory(at);
  ServedFolder served{source};
  std::atomic<int32_t> failing_event = kNone;
  void* volume = TarnConnect_FUSE_Create(&OnEvent, reinterpret_cast<intptr_t>(this), nullptr, 0);

  ~FailingFolder() { TarnConnect_FUSE_Destroy(volume); }

  bool Mount() {
    served.SetVolume(volume);
    REQUIRE(Call(FUSE_Method_Initialize, "{3C0E8B7A-5D12-4F6E-A9B4-1F7C62D8E054}") == 0);
    for (const char* setting : ServedFolder::kSettings) REQUIRE(Call(FUSE_Method_Config, setting) == 0);
    const int error = access("/dev/fuse", R_OK | W_OK) != 0 ? errno : Call(FUSE_Method_Mount, at.c_str());
    if (error != 0) MESSAGE("no mount here: " << error);
    return error == 0;
  }

  int Call(int32_t method, const char* text) {
    int64_t values[2] = {reinterpret_cast<intptr_t>(text)};
    int32_t lengths[2] = {};
    return TarnConnect_FUSE_Do(volume, method, 1, values, lengths, nullptr);
  }

  static int32_t OnEvent(int64_t user_data, int32_t event_id, int32_t count, int64_t* values,
                         int32_t* lengths) {
    auto* self = reinterpret_cast<FailingFolder*>(static_cast<intptr_t>(user_data));
    Event event(count, values, lengths);
    if (event_id == self->failing_event)
      event.Answer(-EIO);
    else
      self->served.Handle(event_id, event);
    return 0;
  }
};

}  // namespace

TEST_CASE("a remote that fails while the drive looks at it for the first time is known later") {
  FailingFolder remote;
  if (!remote.Mount()) return;
  tarn::platform::TempFolder place;
  fs::create_directory(place.Host("names"));
  KnownFolder folder(remote.at.c_str(), place.Host(), false);
  remote.failing_event = FUSE_Event_Create;
  folder.Find();
  remote.failing_event = FailingFolder::kNone;
  folder.Find();
  CHECK(folder.IsThere());
  fs::create_directory(place.Host("names/new"));
  KnownFolder next(remote.at.c_str(), place.Host(), false);
  next.Find();
  CHECK(next.IsThere());
}
