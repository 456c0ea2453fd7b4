// Power cuts while folders are copied: each file is there as a whole or not at all, on either side.

#include <doctest/doctest.h>

#include <fstream>

#include "platform/files/temp_folder.h"
#include "vault/content_cuts.h"
#include "vault/copy/copy_place.h"
#include "vault/crash_folder.h"

namespace tarn::vault::test {

TEST_CASE("an import that a power cut ends leaves whole files") {
  platform::TempFolder folder;
  std::filesystem::create_directories(folder.Host("in/deep/er"));
  const auto write = [&folder](const char* name, size_t size, char byte) {
    std::ofstream(folder.Host("in/") + name, std::ios::binary) << std::string(size, byte);
  };
  write("empty", 0, ' ');
  write("small", 100, 's');
  write("deep/large", 40000, 'l');
  write("deep/er/file", 3000, 'f');

  const DiskPtr disk = std::make_shared<CrashDisk>();
  HandleOwner handle;
  REQUIRE(FormatOnDisk(disk, 512, &handle) == 0);
  // A file that takes another's place has a name beside it first.
  const ContentCuts::Reader read = [](VaultHandle& from, Listing* listing) {
    const int error = ListFiles(from, listing);
    std::erase_if(*listing, [](const auto& item) { return item.first.find(".new") != std::string::npos; });
    return error;
  };
  ContentCuts cuts(disk, read);
  const auto note = [&](auto&&...) {
    Listing listing;
    const int error = read(*handle, &listing);
    cuts.Add(listing);
    return error;
  };
  REQUIRE(VaultTxManagerFinishCommits(*handle->mount->transactions) == 0);
  disk->StartLog();
  REQUIRE(note() == 0);
  const FolderCopy copy{.flags = CopyFlag::kTree | CopyFlag::kReplace | CopyFlag::kCallHooks,
                        .hooks = {.before = note, .after = note}};
  REQUIRE(VaultImportFolder(*handle, folder.Wide("in"), u"\\", copy) == 0);
  write("small", 700, 'S');
  write("deep/large", 30000, 'L');
  REQUIRE(VaultImportFolder(*handle, folder.Wide("in"), u"\\", copy) == 0);
  REQUIRE(VaultCloseAndFree(std::move(handle)) == 0);
  CHECK(cuts.FirstLoss(5) == "");
}

TEST_CASE("an exported file that replaces another is the old one or the new one") {
  const DiskBytes old_bytes(5000, 'o');
  const DiskBytes new_bytes(9000, 'n');
  CrashFolder folder({{u"file", old_bytes}});
  std::unique_ptr<CopyTarget> target;
  REQUIRE(DiskPlace(folder)->Create(u"file", {}, true, &target) == 0);
  REQUIRE(target->Write(0, new_bytes.data(), 4000) == 0);
  REQUIRE(target->Write(4000, new_bytes.data(), 5000) == 0);
  REQUIRE(target->Finish() == 0);
  const size_t done = folder.EventCount();
  for (size_t events = 0; events <= done; ++events)
    for (uint64_t seed = 0; seed < 8; ++seed) {
      CAPTURE(events);
      CAPTURE(seed);
      const FolderImage left = folder.Image(events, seed);
      REQUIRE(left.contains(u"file"));
      const DiskBytes& found = left.at(u"file");
      CHECK((found == new_bytes || (found == old_bytes && events < done)));
    }
}

}  // namespace tarn::vault::test
