/*
 * Turns the pages of an open container from its old key to a new one and then makes the mounted
 * state agree. A container in a single disk file is copied page by page into a new file that takes
 * its place; others, and empty ones, are changed where they are. Both ways read through the
 * container with the old cipher and write through a second one with the new cipher. The header
 * that names the new key is written after the pages, and the cipher in memory is exchanged last.
 */
#include "vault/upkeep/reencryption.h"

#include "vault/errors.h"
#include "vault/io/file_io.h"

namespace tarn::vault {

namespace {

class Reencryption {
 public:
  Reencryption(VaultHandle& handle, const EncryptionChange& change, const VaultProgress& progress)
      : handle_(handle),
        mount_(*handle.mount),
        source_(*mount_.container),
        change_(change),
        progress_(progress),
        page_(source_.page_size()) {
    progress_.operation = change.mode != 0 ? VaultProgress::kEncrypt : VaultProgress::kDecrypt;
  }

  [[nodiscard]] int Run() {
    uint32_t last = 0;
    if (int error = VaultBitmapFindLastUsed(*mount_.bitmap, &last)) return error;
    // In an empty container only the header changes, in one sector.
    const bool is_empty = last <= RootPage(handle_);
    const bool is_by_copy = handle_.io_mode == IoMode::kDiskFile && !is_empty;
    if (int error = is_by_copy ? ByCopy() : InPlace()) return error;
    // Not earlier: until the pages are done, source_ has to read them with the old key, and
    // InPlace also writes through it to go back.
    source_.SetCipher(change_.cipher);
    VaultCacheDropFrom(*mount_.cache, 0);  // the disk holds other bytes now
    mount_.cipher = change_.cipher;
    progress_.Tell(source_.page_count(), source_.page_count());
    return 0;
  }

 private:
  void Describe(HeaderPage& header) const {
    header.Set(HeaderOffset::kEncryptionMode, change_.mode);
    std::copy(change_.hash.begin(), change_.hash.end(), header.bytes() + HeaderOffset::kPasswordHash);
  }
  HeaderPage NewHeader() {
    HeaderPage header = source_.Header();
    Describe(header);
    return header;
  }

  // Takes a page from one to the other, from one key to the other. One that can't be written keeps the old key.
  [[nodiscard]] int CopyPage(uint32_t number, VaultContainer& from, VaultContainer& to, bool with_plain) {
    if (int error = from.ReadPage(number, page_.data())) return error;
    // A plain page is the same under both keys. In place it can stay as it is, but a new file
    // needs it too.
    if (!with_plain && VaultPageCipher::IsPlain(page_.data())) return 0;
    const std::vector<PagePart> parts = {{number, page_.data(), 0, source_.page_size()}};
    const int error = to.WriteParts(parts);
    // In place the failed write may have spoiled the only copy, so the page goes back with the old
    // key. When a new file is written, the source was not touched.
    if (error != 0 && !with_plain) (void)from.WriteParts(parts);
    return error;
  }

  // The same with all that are in use, up to a page. `reached` is the first one that was not copied.
  [[nodiscard]] int CopyPages(VaultContainer& from, VaultContainer& to, bool with_plain, uint32_t* reached) {
    VaultBitmap& bitmap = *mount_.bitmap;
    const uint32_t end = source_.page_count();
    for (uint32_t& number = *reached = VaultBitmapCounts(bitmap).first_page; number < end; ++number) {
      if (!progress_.Tell(number, end)) return VaultError::kInterrupted;
      // Pages of the bitmap are not asked for their state and count as in use. Another page whose
      // state is all default is free and is passed over.
      PageUse use{.committed = true};
      if (VaultBitmapPageFor(bitmap, number) != number)
        if (int error = VaultBitmapGetPageState(bitmap, number, &use)) return error;
      if (use == PageUse{}) continue;
      if (int error = CopyPage(number, from, to, with_plain)) return error;
    }
    return 0;
  }

  [[nodiscard]] int InPlace() {
    VaultContainer target(handle_.io.get(), NewHeader(), source_.header_page(), source_.page_count(), false,
                          change_.cipher);
    uint32_t reached = 0;
    int error = CopyPages(source_, target, false, &reached);
    if (error == 0) {
      if (int failed = source_.Barrier(BarrierPoint::kNewContainer)) return failed;
      // The header goes after the barrier: if it named the new key before the pages were down, a
      // crash between the two would leave pages that its key does not fit.
      if (int failed = source_.WriteHeader([this](HeaderPage& header) { Describe(header); }))
        return source_.Fail(failed);
      return source_.Barrier(BarrierPoint::kNewContainer);
    }
    // Back to the old key: the header still names it.
    for (uint32_t number = VaultBitmapCounts(*mount_.bitmap).first_page; number < reached; ++number) {
      PageUse use;
      if (VaultBitmapPageFor(*mount_.bitmap, number) == number) continue;
      int failed = VaultBitmapGetPageState(*mount_.bitmap, number, &use);
      if (failed == 0 && use != PageUse{}) failed = CopyPage(number, target, source_, false);
      if (failed != 0) return source_.Fail(failed);
    }
    return error;
  }

  [[nodiscard]] int WriteCopy(FileIo& copy) {
    const uint32_t size = source_.page_size();
    if (int error = copy.SetSize(uint64_t{source_.page_count()} * size)) return error;
    // The pages up to the header go over as raw bytes, without a cipher. The header among them
    // still names the old key until WriteHeader below.
    for (uint32_t number = 0; number <= source_.header_page(); ++number) {
      if (int error = handle_.io->Read(uint64_t{number} * size, page_.data(), size)) return error;
      if (int error = copy.Write(uint64_t{number} * size, page_.data(), size)) return error;
    }
    VaultContainer target(&copy, NewHeader(), source_.header_page(), source_.page_count(), false,
                          change_.cipher);
    uint32_t reached = 0;
    if (int error = CopyPages(source_, target, true, &reached)) return error;
    if (int error = target.WriteHeader([](HeaderPage&) {})) return error;
    return copy.Flush();
  }

  [[nodiscard]] int ByCopy() {
    // Run comes here only for IoMode::kDiskFile, and the cast relies on that.
    FileIo& io = static_cast<FileIo&>(*handle_.io);
    FileIo copy(io.files());
    if (int error = copy.CreateBeside(handle_.name)) return error;
    int error = WriteCopy(copy);
    if (error == 0) error = copy.TakePlaceOf(&io);
    if (error != 0) {
      (void)copy.Close();  // it goes with that
      return error;
    }
    // The file that took the place has this header already; the one that source_ holds must
    // follow.
    source_.ChangeHeader([this](HeaderPage& header) { Describe(header); });
    return 0;
  }

  VaultHandle& handle_;
  VaultMount& mount_;
  VaultContainer& source_;
  const EncryptionChange& change_;
  VaultProgress progress_;
  std::vector<uint8_t> page_;
};

}  // namespace

int VaultReencrypt(VaultHandle& handle, const EncryptionChange& change, const VaultProgress& progress) {
  return Reencryption(handle, change, progress).Run();
}

}  // namespace tarn::vault
