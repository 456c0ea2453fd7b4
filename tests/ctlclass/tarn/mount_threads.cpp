// The volume's life: what is refused when, and its end at any moment.
#include <atomic>
#include <thread>

#include "mounted.h"
#include "platform/driver/bus/bus.h"
#include "platform/driver/bus/storage.h"
#include "platform/errors.h"
#include "platform/files/temp_folder.h"
#include "platform/threads/sleep.h"
#include "platform/threads/thread.h"

using tarn::platform::ShortPauses;
using tarn::platform::SystemError;
using namespace tarn::platform::driver;

namespace {

int32_t Do(Mounted& mounted, int32_t method, int64_t first = 0) {
  return mounted.volume.Call(method, {first});
}

void Eject() {
  for (const auto& storage : AllStorages()) storage->Eject();
}

}  // namespace

TEST_CASE("each step of the mount has its place") {
  Mounted mounted;
  CHECK(Do(mounted, TARN_Method_MountMedia) == 614);
  CHECK(std::string(mounted.volume.ErrorText()) == "Storage is Not Active");
  mounted.Mount();
  CHECK(Do(mounted, TARN_Method_MountMedia) == 1230);
  CHECK(std::string(mounted.volume.ErrorText()) == "Storage is Active");
  CHECK(Do(mounted, TARN_Method_CreateStorage) == 5023);
  CHECK(Do(mounted, TARN_Method_DeleteStorage) == 5);  // it still has a mounting point
  CHECK(Do(mounted, TARN_Method_UnmountMedia, 1) == 0);
  CHECK(Do(mounted, TARN_Method_MountMedia, 2999) == 1292);
  CHECK(std::string(mounted.volume.ErrorText()) != "Storage is Active");
  CHECK(Do(mounted, TARN_Method_MountMedia) == 0);
  CHECK(Do(mounted, TARN_Method_DeleteStorage, 1) == 0);
  CHECK(AllStorages().empty());
}

TEST_CASE("the application may refuse the mount") {
  ShortPauses pauses;
  Mounted mounted;
  mounted.on_event = [](int32_t id, Event& event) {
    if (id == TARN_Event_Mount) event.Answer(1234);
    return id == TARN_Event_Mount;
  };
  CHECK(mounted.volume.Mount(Mounted::kProduct, "Q:") == 1234);
  CHECK(TarnConnect_TARN_Get(mounted.volume.Object(), TARN_Property_Active, 0, 0, nullptr) == 0);
  mounted.on_event = nullptr;
  CHECK(Do(mounted, TARN_Method_MountMedia) == 0);
}

TEST_CASE("a machine that has no thread left refuses the mount") {
  ShortPauses pauses;
  tarn::platform::TempFolder folder;
  bool has_mounted = false;
  for (int left = 0; left < 100 && !has_mounted; ++left) {
    CAPTURE(left);
    Mounted mounted;
    tarn::platform::ThreadShortage shortage(left);
    const int error = mounted.volume.Mount(Mounted::kProduct, folder.Host().c_str());
    has_mounted = error == 0;
    if (error == SystemError::kAccessDenied) return;  // nobody may mount here
    CHECK((has_mounted || error == SystemError::kNoSystemResources));
  }
  CHECK(has_mounted);
}

TEST_CASE("a request's handler can't wait for the volume's end") {
  Mounted mounted;
  mounted.Mount();
  std::atomic<int> unmounted{0}, deleted{0};
  mounted.on_event = [&](int32_t id, Event&) {
    if (id == TARN_Event_CreateFile) {
      unmounted = Do(mounted, TARN_Method_UnmountMedia, 1);
      deleted = Do(mounted, TARN_Method_DeleteStorage, 1);
    }
    return false;
  };
  VolumeFile file;
  CHECK(mounted.client.Open(At(u"\\a", CreateDisposition::kCreate), &file) == 0);
  CHECK(unmounted == SystemError::kBusy);
  CHECK(deleted == SystemError::kBusy);
}

TEST_CASE("an ejected volume tells its application, which may destroy it there and then") {
  for (bool destroys : {false, true}) {
    auto mounted = std::make_unique<Mounted>();
    mounted->Mount();
    std::atomic<bool> is_over{false};
    mounted->on_event = [&](int32_t id, Event&) {
      if (id != TARN_Event_Ejected) return false;
      if (destroys) mounted->volume.Destroy();
      is_over = true;
      return true;
    };
    Eject();
    while (!is_over) std::this_thread::yield();
    mounted.reset();
    CHECK(AllStorages().empty());
  }
}

TEST_CASE("a volume that is destroyed in one of its own events ends behind it") {
  for (int32_t destroying : std::initializer_list<int32_t>{TARN_Event_CreateFile, TARN_Event_CloseFile}) {
    CAPTURE(destroying);
    Mounted mounted;
    std::atomic<bool> is_destroyed{false};
    mounted.on_event = [&](int32_t id, Event&) {
      if (id == destroying && !is_destroyed) {
        mounted.volume.Destroy();
        is_destroyed = true;
      }
      return false;
    };
    mounted.Mount();
    {
      VolumeFile file;
      (void)mounted.client.Open(At(u"\\a", CreateDisposition::kCreate), &file);
    }
    while (!is_destroyed || !AllStorages().empty()) std::this_thread::yield();
  }
}

TEST_CASE("a late word of an ejection leaves the next storage alone") {
  for (int round = 0; round < 20; ++round) {
    Mounted mounted;
    std::atomic<bool> is_first{true};
    mounted.on_event = [&](int32_t id, Event&) {
      if (id != TARN_Event_Unmount || !is_first.exchange(false)) return false;
      Eject();
      std::this_thread::sleep_for(
          std::chrono::milliseconds(5));  // the word arrives, and waits for the deletion
      return false;
    };
    mounted.Mount();
    CHECK(Do(mounted, TARN_Method_DeleteStorage, 1) == 0);
    mounted.Mount();
    VolumeFile file;
    CHECK(mounted.client.Open(At(u"\\a", CreateDisposition::kCreate), &file) == 0);
  }
}

TEST_CASE("a volume whose device is gone ends with its workers") {
  for (bool is_deleted : {false, true}) {
    auto mounted = std::make_unique<Mounted>();
    mounted->Mount();
    VolumeFile file;
    CHECK(mounted->client.Open(At(u"\\a", CreateDisposition::kCreate), &file) == 0);
    for (const auto& storage : AllStorages()) storage->Vanish();
    if (is_deleted) CHECK(Do(*mounted, TARN_Method_DeleteStorage, 1) == 0);
    mounted.reset();
  }
}

TEST_CASE("a volume ends at any moment while programs use it") {
  ShortPauses pauses;
  for (int round = 0; round < 60; ++round) {
    auto mounted = std::make_unique<Mounted>();
    mounted->Mount();
    std::atomic<bool> stops{false};
    std::vector<std::thread> programs;
    for (int i = 0; i < 4; ++i)
      programs.emplace_back([&stops, client = mounted->client, i]() mutable {
        std::vector<uint8_t> bytes(100);
        for (int step = 0; !stops; ++step) {
          VolumeFile file;
          uint32_t count;
          std::u16string path = u"\\f" + std::u16string(1, static_cast<char16_t>(u'0' + (step + i) % 5));
          if (client.Open(At(path, CreateDisposition::kOpenIf), &file) != 0) continue;
          static_cast<void>(file.Write(step % 1000, bytes, &count));
          if (step % 7 == 0) static_cast<void>(file.Delete());
        }
      });
    std::this_thread::sleep_for(std::chrono::microseconds(round * 100));
    if (round % 3 == 0) Do(*mounted, TARN_Method_UnmountMedia, 1);
    if (round % 3 == 1) Eject();
    mounted.reset();
    stops = true;
    for (std::thread& program : programs) program.join();
    CHECK(AllStorages().empty());
  }
}
