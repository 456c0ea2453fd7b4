// The names of part files: power cuts while a new container takes them, and files of others that have them.

#include <doctest/doctest.h>

#include "vault/crash_folder.h"
#include "vault/page_forest.h"

namespace tarn::vault::test {

namespace {

int Create(CrashFolder& folder, bool in_parts, const std::u16string& name = u"box", uint32_t pages = 20) {
  const auto grow = [pages](VaultHandle& made) { return VaultBitmapResize(*made.mount->bitmap, pages); };
  const FormatRequest request{.name = name,
                              .overwrite = true,
                              .page_size = 512,
                              .part_size = in_parts ? kPartSize : 0,
                              .prepare = grow};
  HandleOwner handle = MakeHandle(folder, in_parts);
  if (int error = VaultFormat(*handle, request)) return error;
  return VaultCloseAndFree(std::move(handle));
}

// Whichever kind it is.
int Open(CrashFolder& folder) {
  HandleOwner handle = MakeHandle(folder, true);
  const int error = VaultOpenHandle(*handle, {.name = u"box"});
  if (error != VaultError::kNotAVault) return error;
  handle = MakeHandle(folder, false);
  return VaultOpenHandle(*handle, {.name = u"box"});
}

}  // namespace

TEST_CASE("a power cut while a container takes the names of its parts leaves none in the way") {
  enum Old { kNone, kInOneFile, kInParts };
  for (const Old old : {kNone, kInOneFile, kInParts}) {
    CAPTURE(int{old});
    CrashFolder folder;
    if (old != kNone) REQUIRE(Create(folder, old == kInParts) == 0);
    folder.StartLog();
    REQUIRE(Create(folder, true) == 0);
    for (size_t events = 0; events <= folder.EventCount(); ++events) {
      CAPTURE(events);
      // Several files can't change at once: between an old container in parts and the new one there is none.
      CrashFolder found(folder.Image(events, events));
      const int opened = Open(found);
      if (opened != 0) {
        CHECK(opened == platform::SystemError::kFileNotFound);
        CHECK(old != kInOneFile);
        CHECK(events < folder.EventCount());
      }
      for (const bool in_parts : {true, false}) {
        CrashFolder left(folder.Image(events, events));
        REQUIRE(Create(left, in_parts) == 0);
        CHECK(left.Has(u"box1") == in_parts);
        CHECK_FALSE(left.Has(u"box.old-parts"));
      }
      // Somebody may have put a container of his own where a part would have been.
      CrashFolder left(folder.Image(events, events));
      if (!left.Has(u"box.old-parts") || left.Has(u"box1")) continue;
      REQUIRE(Create(left, false, u"box1", 6) == 0);
      CHECK(Create(left, true) == platform::SystemError::kFileExists);
      CHECK(left.Has(u"box1"));
    }
  }
}

}  // namespace tarn::vault::test
