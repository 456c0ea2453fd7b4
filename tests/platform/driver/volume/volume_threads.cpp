#include <doctest/doctest.h>

#include <random>

#include "platform/driver/memory_library.h"

using namespace tarn::platform;
using namespace tarn::platform::driver;

namespace {

OpenParameters At(std::u16string path, uint16_t disposition) {
  OpenParameters parameters;
  parameters.path = std::move(path);
  parameters.access = Access::kReadWrite | Access::kDelete;
  parameters.disposition = disposition;
  return parameters;
}

// A program that does one thing after another with a few files that all others use too.
void UseFiles(MemoryLibrary& library, unsigned seed, int steps) {
  std::minstd_rand dice(seed);
  auto name = [&] {
    constexpr const char16_t* kFolders[] = {u"", u"\\old", u"\\new"};
    return kFolders[dice() % 3] + std::u16string(u"\\f") + static_cast<char16_t>(u'0' + dice() % 4);
  };
  std::vector<uint8_t> bytes(100);
  VolumeFile file, folder;
  uint32_t count;
  bool is_open = false;
  for (int i = 0; i < steps; ++i) {
    const bool is_old = dice() % 2 == 0;
    if (i % 10 == 0 &&
        library.client.Open(At(is_old ? u"\\old" : u"\\new", CreateDisposition::kOpen), &folder) == 0) {
      static_cast<void>(folder.Rename(is_old ? u"\\new" : u"\\old", false));
      folder.Close();
    }
    if (!is_open) {
      is_open = library.client.Open(At(name(), static_cast<uint16_t>(dice() % 6)), &file) == 0;
      continue;
    }
    switch (dice() % 8) {
      case 0:
        static_cast<void>(file.Rename(name(), dice() % 2 == 0));
        break;
      case 1:
        static_cast<void>(file.Delete());
        break;
      case 2:
        static_cast<void>(file.SetSize(dice() % 200));
        break;
      case 3:
        static_cast<void>(file.Read(dice() % 100, bytes, &count));
        break;
      case 4:
      case 5:
        static_cast<void>(file.Write(dice() % 200, bytes, &count));
        break;
      default:
        file.Close();
        is_open = false;
    }
  }
}

}  // namespace

TEST_CASE("the library sees each file in order, whatever many programs do at once") {
  MemoryLibrary::Settings settings;
  settings.threads = 4;
  MemoryLibrary library(settings);
  OpenParameters folder = At(u"\\old", CreateDisposition::kCreate);
  folder.options = CreateOption::kDirectory;
  VolumeFile made;
  REQUIRE(library.client.Open(std::move(folder), &made) == 0);
  made.Close();
  std::vector<std::thread> programs;
  for (unsigned i = 0; i < 8; ++i) programs.emplace_back([&, i] { UseFiles(library, i + 1, 2000); });
  for (std::thread& program : programs) program.join();
  library.Stop();
  CHECK(library.faults == 0);
  CHECK(library.open_records == 0);
}

TEST_CASE("a file keeps its size for who opens it while the last other program closes it") {
  MemoryLibrary library;
  const std::vector<uint8_t> text(10);
  uint32_t count;
  VolumeFile file;
  REQUIRE(library.client.Open(At(u"\\a", CreateDisposition::kCreate), &file) == 0);
  REQUIRE(file.Write(0, text, &count) == 0);
  file.Close();
  std::atomic<int> wrong{0};
  std::vector<std::thread> programs;
  for (int i = 0; i < 4; ++i)
    programs.emplace_back([&] {
      for (int n = 0; n < 2000; ++n) {
        VolumeFile mine;
        if (library.client.Open(At(u"\\a", CreateDisposition::kOpen), &mine) != 0 ||
            mine.size() != text.size())
          ++wrong;
      }
    });
  for (std::thread& program : programs) program.join();
  CHECK(wrong == 0);
}

TEST_CASE("the medium can go at any moment, and workers can come and go") {
  for (unsigned round = 0; round < 20; ++round) {
    MemoryLibrary library;
    std::vector<std::thread> programs;
    for (unsigned i = 0; i < 4; ++i)
      programs.emplace_back([&, i] { UseFiles(library, round * 4 + i + 1, 200); });
    library.AddWorker();
    while (library.served < 100) std::this_thread::yield();
    library.Stop();
    for (std::thread& program : programs) program.join();
    CHECK(library.faults == 0);
  }
}
