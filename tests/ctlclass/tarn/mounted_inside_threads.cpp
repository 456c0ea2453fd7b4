// Handlers that look into their own volume, on their own threads.
#include <atomic>
#include <memory>

#include "at_folder.h"

namespace fs = std::filesystem;

TEST_CASE("an event's handler can look into its own volume") {
  AtFolder volume;
  if (!volume.Mount()) return;
  const std::string folder = volume / "folder", file = folder + "/file", other = folder + "/other";
  fs::create_directory(folder);
  constexpr size_t kPage = 4096;  // the kernel keeps the one that is being written to itself
  for (const std::string& path : {file, other}) std::ofstream(path) << std::string(kPage, 'a');
  const int opened = open(file.c_str(), O_RDWR | O_APPEND | O_CLOEXEC);
  std::atomic<int> count{0};
  // A new name each time, so that no earlier answer about it can be used again. The counter is
  // atomic because handlers call this on their own threads.
  auto find = [&] { return TryOpen(folder + "/new" + std::to_string(++count), O_RDONLY); };
  auto list = [&] {
    std::error_code error;
    fs::directory_iterator names(folder, error);
    return error.value();
  };
  // The file is opened with O_APPEND, so this writes from byte 4096 on, in the second page, while
  // read asks for byte 0 in the first.
  auto append = [&] { return write(opened, "more", 4) == 4 ? 0 : errno; };
  auto read = [&] {
    char byte;
    return pread(opened, &byte, 1, 0) == 1 ? 0 : errno;
  };
  auto open_other = [&] { return TryOpen(other, O_RDONLY); };
  // The cause raises the event, and the handler then looks. The result is what that look should
  // return, 0 or an error number.
  struct {
    int32_t event_id;
    std::function<int()> cause, look;
    int result;
  } cases[] = {
      {TARN_Event_GetFileInfo, find, find, ENOENT},
      {TARN_Event_GetFileInfo, find, list, 0},
      {TARN_Event_EnumerateDirectory, list, find, ENOENT},
      {TARN_Event_SetFileSize, append, read, 0},
      {TARN_Event_WriteFile, append, read, 0},
      // Its turn is over when the handler has returned.
      {TARN_Event_OpenFile, open_other, open_other, EDEADLK},
      {TARN_Event_CloseFile, open_other, open_other, EDEADLK},
  };
  for (const auto& each : cases) {
    CAPTURE(&each - cases);
    constexpr int kNotYet = -1, kLooking = -2;
    // Goes from kNotYet to kLooking and then to the look's result, which isn't negative.
    const auto result = std::make_shared<std::atomic<int>>(kNotYet);  // handlers may end later
    volume.on_event = [result, its_event = each.event_id, look = each.look](int32_t event_id, Event&) {
      int expected = kNotYet;
      // Only the first event of the kind gets past the exchange. A look can raise the same event
      // again, as find does within GetFileInfo, and would otherwise go on without end.
      if (event_id == its_event && result->compare_exchange_strong(expected, kLooking)) *result = look();
      return false;
    };
    each.cause();
    // The cause may return before its handler has run, as with closing, so the result is waited
    // for.
    CHECK(IsSoon([&] { return *result >= 0; }));
    CHECK(*result == each.result);
    volume.on_event = nullptr;
  }
  close(opened);
}
