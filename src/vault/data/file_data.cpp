/*
 * Keeps the bytes of one entry either in memory as small data or in numbered pages, and moves them
 * from the first form to the second once they outgrow the records. Reads and writes of paged data
 * go straight to the pages when these are plain, and otherwise through a short list of decoded
 * windows, one per group, that are written back when evicted or settled. Load replaces the whole
 * state from the records, Settle gives all changed bytes a place, and Store then writes what the
 * records must say. Anything that needs the bytes of encrypted data is refused until a key is
 * there. The size in memory decides how long the last page or group is, so the order in which
 * size, index and windows change matters throughout.
 */
#include "vault/data/file_data.h"

#include <algorithm>
#include <bit>

#include "vault/base/os.h"
#include "vault/errors.h"

namespace tarn::vault {

namespace {

constexpr uint8_t kUsualUnit = 16;
// Has to fit the single byte that a page header has for the length of its group.
constexpr uint8_t kMostPagesInGroup = 128;
constexpr size_t kMostWindows = 4;
constexpr size_t kCipherBlock = 16;
// A multiple of the cipher block, so inline data padded to this step can be encrypted without
// further padding.
constexpr size_t kInlineStep = 32;
constexpr size_t kOtherRecords = 112;  // the header and the size, which every entry with data has
constexpr size_t kCopiedAtOnce = 1 << 20;

// Works for any step but zero, not just powers of two; 33 with a step of 32 gives 64, and 0 stays
// 0.
constexpr size_t RoundUp(size_t length, size_t step) {
  return (length + step - 1) / step * step;
}

}  // namespace

// Works on a copy, so the caller's record changes only on success. Without compression the whole
// record goes back to its defaults, whatever unit or level came with it.
int VaultCheckCompression(const VaultCompressionHooks& hooks, CompressionRecord* compression) {
  CompressionRecord checked = *compression;
  if (checked.method == CompressionMethod::kNone) {
    *compression = {};
    return 0;
  }
  if (checked.method == CompressionMethod::kUsual) checked.method = CompressionMethod::kZlib;
  if (checked.method > CompressionMethod::kRunLength) return VaultError::kInvalidParameter;
  if (checked.unit == 0) checked.unit = kUsualUnit;
  // A unit left at 0 has become 16 by now. An explicit 1 is a power of two but is refused, since a
  // group of one page could never save a page.
  if (!std::has_single_bit(checked.unit) || checked.unit < 2 || checked.unit > kMostPagesInGroup)
    return VaultError::kInvalidParameter;
  if (checked.method == CompressionMethod::kZlib) {
    if (checked.level == 0) checked.level = 6;
    if (checked.level > 9) return VaultError::kInvalidParameter;
  }
  // There are no levels to choose from here, so whatever the caller gave is overwritten and not
  // refused.
  if (checked.method == CompressionMethod::kRunLength) checked.level = 1;
  if (checked.method == CompressionMethod::kApplication &&
      (hooks.compress == nullptr || hooks.decompress == nullptr))
    return VaultError::kNoCompressionHandlers;
  *compression = checked;
  return 0;
}

// Only a first estimate for SetSizeForWrite and Reserve. Settle checks against the real records
// and may still move smaller data to pages.
size_t FileData::SmallLimit() const {
  return PageBytes() - kOtherRecords;
}

void FileData::Touch() {
  changed_at_ = VaultNow();
}

void FileData::KeepTimes(const KeptTimes& times) {
  kept_times_.modified |= times.modified;
  kept_times_.changed |= times.changed;
}

// Does nothing unless the data changed. The records set their times as for any change, then the
// ones that were set explicitly are put back from the header as it was before.
void FileData::TouchIn(EntryRecords* records) const {
  if (changed_at_ == 0) return;
  const EntryHeader before = records->Header();
  records->Touch(changed_at_, true);
  EntryHeader header = records->Header();
  if (kept_times_.modified) header.modified = before.modified;
  if (kept_times_.changed) header.changed = before.changed;
  records->SetHeader(header);
}

// Builds a second object and moves it over this one at the end, so windows, known places and the
// time of change start empty. Only the kept times carry over, and the key if seed and password
// check are still the same.
int FileData::Load(const EntryRecords& records) {
  FileData loaded(settings_);
  loaded.size_ = records.Size();
  loaded.encryption_ = records.Encryption();
  loaded.compression_ = records.Compression();
  // Then no pages belong together either, whatever a crafted container says.
  if (loaded.compression_.method == CompressionMethod::kNone) loaded.compression_ = {};
  // The data may be another's now.
  if (loaded.size_.seed == size_.seed && loaded.encryption_.password_check == encryption_.password_check)
    loaded.key_ = std::move(key_);
  // Also refuses 0, which has no bit set. GroupBytes() is a divisor in many places and must not
  // become zero.
  if (!std::has_single_bit(loaded.compression_.unit) || loaded.compression_.unit > kMostPagesInGroup)
    return VaultError::kCorrupted;
  const std::optional<EntryRecords::Bytes> small = records.Find(RecordTag::kInlineData);
  const uint32_t root = records.FindPage(RecordTag::kDataRoot);
  if (small) {
    // DecodeSmall allocates as many bytes as the size record claims, so the claim is limited to
    // the largest possible group.
    const uint64_t most = uint64_t{kMostPagesInGroup} * PageBytes();
    // Inline data and a data root exclude each other. The record may be longer than inline_length
    // because of its padding, but never shorter.
    if (root != 0 || small->size() < loaded.size_.inline_length || loaded.size_.size > most)
      return VaultError::kCorrupted;
    loaded.small_.assign(small->begin(), small->end());
    loaded.is_small_coded_ = true;
  } else if (root != 0) {
    // More pages than the size needs are accepted, fewer are not, as the end of the data would
    // then have no number in the index.
    if (loaded.size_.pages == 0 || CountPages(loaded.size_.size) > loaded.size_.pages)
      return VaultError::kCorrupted;
    loaded.is_paged_ = true;
    loaded.index_ = {.root = root,
                     .pages = loaded.size_.pages,
                     .held = loaded.size_.held_pages,
                     .owner = records.PageOf(RecordTag::kDataRoot)};
  } else if (loaded.size_.size != 0) {
    // Only an empty file may have neither inline data nor a root.
    return VaultError::kCorrupted;
  }
  loaded.kept_times_ = kept_times_;
  loaded.index_.plain = settings_.plain;
  // Compressed data is journaled even if the settings don't ask for it. Recode applies the same
  // rule to its new copy, and the two have to agree.
  loaded.index_.journaled = settings_.journals_data || loaded.compression_.method != 0;
  *this = std::move(loaded);
  return 0;
}

// Counts the pages that are held, not those that are merely numbered, so holes add nothing. Small
// data counts with the padding that EncodeSmall gives it: 33 bytes count as 64.
uint64_t FileData::AllocatedSize() const {
  return is_paged_ ? uint64_t{index_.held} * PageBytes() : RoundUp(size_.size, kInlineStep);
}

// The password is checked first, even if a key is present, so a wrong one is always reported. The
// check also finds out whether the hash is of the legacy kind, and the key must then be derived
// the same way.
int FileData::Unlock(Password password) {
  if (encryption_.algorithm == 0) return 0;
  bool legacy = false;
  if (int error = VaultCheckPasswordHash(*settings_.crypt, encryption_.algorithm, password, size_.seed,
                                         encryption_.password_check, &legacy))
    return error;
  if (!NeedsKey()) return 0;
  return VaultCipherKey::Make(*settings_.crypt, encryption_.algorithm, password, size_.seed, legacy, &key_);
}

// Asks with the seed and the password check together, the same pair under which KeepKey puts the
// key.
bool FileData::UnlockFromCache() {
  return settings_.keys != nullptr && settings_.keys->Take(size_.seed, encryption_.password_check, &key_);
}

void FileData::KeepKey(uint32_t seconds) const {
  if (settings_.keys != nullptr && key_.Encrypts())
    settings_.keys->Put(size_.seed, encryption_.password_check, key_.Copy(), seconds);
}

// Undoes the steps in order: decrypt, cut off the padding, decompress. The result replaces small_
// only at the very end, so after a failure the coded bytes are still there and the call can be
// made again.
int FileData::DecodeSmall() {
  if (!is_small_coded_) return 0;
  std::vector<uint8_t> bytes = small_;
  if (encryption_.algorithm != 0) {
    // The cipher works on whole blocks, so a record that ends within one is filled up with zeros
    // first.
    bytes.resize(RoundUp(bytes.size(), kCipherBlock));
    if (int error = key_.Decrypt(*settings_.crypt, bytes, 0, size_.seed)) return error;
  }
  // The padding has to go before decompression, which would otherwise take it for packed data.
  bytes.resize(size_.inline_length);
  if (size_.block_flag != 0) {
    std::vector<uint8_t> plain(size_.size);
    size_t length = 0;
    if (int error = VaultDecompressBlock(*settings_.compression, size_.block_flag, bytes, plain, &length))
      return error;
    // A block that unpacks to fewer bytes than the size record says is an error; the rest is not
    // passed off as zeros.
    if (length != size_.size) return VaultError::kDecompressionFailed;
    bytes = std::move(plain);
  }
  if (bytes.size() != size_.size) return VaultError::kCorrupted;
  small_ = std::move(bytes);
  is_small_coded_ = false;
  return 0;
}

// As the records have it. Data of less than a page is never compressed, though a record may hold some that is.
int FileData::EncodeSmall(std::vector<uint8_t>* record, SizeRecord* size) const {
  // Works on a copy, so small_ stays in the clear and usable. The true length goes into the size
  // record before padding: 33 bytes give a record of 64 with an inline_length of 33, to which
  // DecodeSmall cuts it again.
  std::vector<uint8_t> bytes = small_;
  size->block_flag = size->block_unit = 0;
  size->inline_length = static_cast<uint16_t>(bytes.size());
  size->pages = size->held_pages = 0;
  bytes.resize(RoundUp(bytes.size(), kInlineStep));
  if (int error = key_.Encrypt(*settings_.crypt, bytes, 0, size_.seed)) return error;
  *record = std::move(bytes);
  return 0;
}

// Numbers the pages first, then writes the small bytes as an ordinary paged write. For an empty
// file this leaves is_paged_ set with no pages at all, and the callers have to clear it if the
// growth that follows fails.
int FileData::MoveToPages(VaultTx& tx) {
  const uint32_t pages = PagesFor(small_.size());
  if (int error = VaultDataSetSize(tx, &index_, pages)) return error;
  is_paged_ = true;
  const std::vector<uint8_t> bytes = std::move(small_);
  small_.clear();
  if (bytes.empty()) return 0;
  const int error = WritePaged(tx, 0, bytes);
  if (error == 0) return 0;
  // The windows hold copies of bytes that go back to small_, and must not be written to pages that
  // are given up here.
  windows_.clear();
  small_ = bytes;
  is_paged_ = false;
  const int failed = VaultDataSetSize(tx, &index_, 0);
  // Failing to give the pages back outranks the first error, as the index is then not in the state
  // that small data expects.
  return failed != 0 ? failed : error;
}

FileData::Window* FileData::FindWindow(uint64_t offset) {
  // The division comes first and drops the place within the group, so with 16 pages to a group
  // every offset in the third one gives page 32.
  const uint32_t page = static_cast<uint32_t>(offset / GroupBytes() * compression_.unit);
  auto found = std::find_if(windows_.begin(), windows_.end(),
                            [page](const Window& window) { return window.first_page == page; });
  if (found == windows_.end()) return nullptr;
  // Splicing moves the node without copying it, so pointers to windows stay valid while the list
  // is put in order of use.
  windows_.splice(windows_.begin(), windows_, found);
  return &windows_.front();
}

// Lets the one go that nobody has wanted for longest, if it needs no writing, and gives back its bytes.
int FileData::CloseWindow(VaultTx& tx, std::vector<uint8_t>* bytes) {
  auto unchanged = std::find_if(windows_.rbegin(), windows_.rend(),
                                [](const Window& window) { return !window.is_changed; });
  if (unchanged == windows_.rend()) {
    // Every window has changes, so the oldest is written. If that fails it stays in the list with
    // its bytes.
    if (int error = WriteWindow(tx, &windows_.back())) return error;
    unchanged = windows_.rbegin();
  }
  *bytes = std::move(unchanged->bytes);
  // A reverse iterator's base() is the element after the one it refers to, hence the step by one
  // before converting.
  windows_.erase(std::next(unchanged).base());
  return 0;
}

// The limit on windows is a soft one: if a read can't evict any, it opens one more than
// kMostWindows. Changes get the error instead, so unwritten data doesn't pile up.
int FileData::OpenWindow(VaultTx& tx, uint64_t offset, WindowUse use, Window** window) {
  *window = FindWindow(offset);
  if (*window != nullptr) return 0;
  std::vector<uint8_t> bytes;
  // A container without room for what was changed can still be read.
  if (windows_.size() >= kMostWindows)
    if (int error = CloseWindow(tx, &bytes); error != 0 && use != WindowUse::kRead) return error;
  // Reuses the buffer of the evicted window but clears all of it. ReadGroups relies on that, since
  // it leaves holes and everything behind the last page untouched.
  bytes.assign(GroupBytes(), 0);
  Window opened{.first_page = static_cast<uint32_t>(offset / GroupBytes() * compression_.unit),
                .bytes = std::move(bytes)};
  if (use != WindowUse::kReplace)
    if (int error = ReadGroups(tx, &opened)) return error;
  // Joins the list only after reading succeeded, so no later call can find a window that is half
  // filled.
  windows_.push_front(std::move(opened));
  *window = &windows_.front();
  return 0;
}

// Adds what a page holds, in the clear.
int FileData::AppendPage(const PageHold& page, uint32_t number, std::vector<uint8_t>* bytes) const {
  const uint32_t used = page->Get<uint16_t>(DataOffset::kUsed);
  // The length comes from the page itself and limits the copy below, so it is checked before use.
  if (used > PageBytes()) return VaultError::kCorrupted;
  const size_t before = bytes->size();
  const uint8_t* from = page->bytes() + DataOffset::kBytes;
  // Encrypted bytes fill whole cipher blocks in the page although kUsed has the plain length: with
  // 20 bytes used, 32 are copied and decrypted, then cut to 20. The page number takes part in it
  // and must be the one used in writing.
  bytes->insert(bytes->end(), from, from + (key_.Encrypts() ? RoundUp(used, kCipherBlock) : used));
  if (int error = key_.Decrypt(*settings_.crypt, std::span(*bytes).subspan(before), number, size_.seed))
    return error;
  bytes->resize(before + used);
  return 0;
}

// Each page's own header says whether it is compressed, not the setting of the file. WriteWindow
// stores a group uncompressed when packing doesn't pay, so both kinds occur side by side.
int FileData::ReadGroups(VaultTx& tx, Window* window) {
  // The inner minimum keeps the subtraction from wrapping for a window behind the last page; such
  // a window has nothing to read and stays zero.
  const uint32_t end =
      std::min<uint32_t>(compression_.unit, index_.pages - std::min(window->first_page, index_.pages));
  std::vector<uint8_t> bytes;
  for (uint32_t at = 0; at < end;) {
    PageHold page;
    if (int error = VaultDataMapPage(tx, index_, window->first_page + at, &page)) return error;
    if (page && page->Get<uint8_t>(DataOffset::kMethod) != 0) {
      uint32_t pages = 0;
      if (int error = ReadCompressed(tx, window, at, std::move(page), &pages)) return error;
      at += pages;
      continue;
    }
    bytes.clear();
    if (page)
      if (int error = AppendPage(page, window->first_page + at, &bytes)) return error;
    // A hole gives no bytes, so the zeros of the window remain.
    std::copy(bytes.begin(), bytes.end(), window->bytes.begin() + ptrdiff_t{at} * PageBytes());
    ++at;
  }
  return 0;
}

int FileData::ReadCompressed(VaultTx& tx, Window* window, uint32_t at, PageHold page, uint32_t* pages) {
  const uint8_t method = page->Get<uint8_t>(DataOffset::kMethod);
  const uint32_t group = page->Get<uint8_t>(DataOffset::kGroup);
  const uint32_t first = window->first_page + at;
  // A group of 0 would never let ReadGroups advance, and one longer than the rest of the window
  // would be unpacked past its end.
  if (group == 0 || group > compression_.unit - at) return VaultError::kCorrupted;
  std::vector<uint8_t> packed;
  // The packed bytes end at a page that is not full, at a missing page, or after the whole group.
  // A group of 16 pages packed into three and a half is read from four; if it fills exactly four,
  // the dropped fifth page ends it.
  for (uint32_t i = 0; page;) {
    if (int error = AppendPage(page, first + i, &packed)) return error;
    if (packed.size() < size_t{++i} * PageBytes() || i == group) break;  // only the last page is not full
    if (int error = VaultDataMapPage(tx, index_, first + i, &page)) return error;
  }
  const uint64_t start = uint64_t{first} * PageBytes();
  // The last group ends with the data, not with its last page. If it has 11 pages and the file
  // ends halfway through the eleventh, ten and a half pages must come out. So size_ must still be
  // the size with which the group was written.
  const size_t expected = static_cast<size_t>(
      std::min<uint64_t>(uint64_t{group} * PageBytes(), size_.size - std::min(start, size_.size)));
  size_t length = 0;
  const std::span<uint8_t> out = std::span(window->bytes).subspan(size_t{at} * PageBytes(), expected);
  if (int error = VaultDecompressBlock(*settings_.compression, method, packed, out, &length)) return error;
  *pages = group;
  return length == expected ? 0 : int{VaultError::kDecompressionFailed};
}

int FileData::WritePage(VaultTx& tx, uint32_t number, DataPage data) {
  if (!key_.Encrypts()) return VaultDataWritePage(tx, &index_, number, data);
  // Encryption works on a padded copy and leaves the caller's bytes alone. The length before
  // padding is passed on as used, because bytes.size() no longer tells it.
  std::vector<uint8_t> cipher(data.bytes.begin(), data.bytes.end());
  cipher.resize(RoundUp(cipher.size(), kCipherBlock));
  if (int error = key_.Encrypt(*settings_.crypt, cipher, number, size_.seed)) return error;
  data.used = static_cast<uint32_t>(data.bytes.size());
  data.bytes = cipher;
  return VaultDataWritePage(tx, &index_, number, data);
}

// Every page gets the same method and group, though ReadCompressed takes them from the first. Only
// the last page can be shorter than PageBytes().
int FileData::WritePages(VaultTx& tx, uint32_t first, std::span<const uint8_t> bytes, uint8_t method,
                         uint32_t group) {
  for (uint32_t number = first; !bytes.empty(); ++number) {
    const std::span<const uint8_t> part = bytes.first(std::min<size_t>(bytes.size(), PageBytes()));
    if (int error =
            WritePage(tx, number, {.bytes = part, .method = method, .group = static_cast<uint8_t>(group)}))
      return error;
    bytes = bytes.subspan(part.size());
  }
  return 0;
}

int FileData::WriteWindow(VaultTx& tx, Window* window) {
  const uint64_t start = uint64_t{window->first_page} * PageBytes();
  // Bytes behind the end of the data are not written, and a window that lies wholly behind it
  // writes nothing.
  const size_t length =
      static_cast<size_t>(std::min<uint64_t>(window->bytes.size(), size_.size - std::min(start, size_.size)));
  const std::span<const uint8_t> plain = std::span(window->bytes).first(length);
  const uint32_t pages = static_cast<uint32_t>((length + PageBytes() - 1) / PageBytes());
  Coded coded;
  std::vector<uint8_t> packed;
  if (compression_.method != 0 && pages > 1) {
    // The buffer is one page smaller than the plain data, so packing counts only if it saves at
    // least a page: 16 pages have to fit into 15. A single page is never compressed.
    packed.resize(size_t{pages - 1} * PageBytes());
    if (int error = VaultCompressBlock(*settings_.compression, compression_.method, compression_.level, plain,
                                       packed, &coded))
      return error;
  }
  if (!coded.fits) {
    if (int error = WritePages(tx, window->first_page, plain, 0, 1)) return error;
  } else {
    packed.resize(coded.length);
    if (int error = WritePages(tx, window->first_page, packed, compression_.method, pages)) return error;
    // Pages that the packed bytes no longer reach are dropped. If the packed bytes fill their last
    // page exactly, ReadCompressed needs the gap behind it to know where to stop.
    for (uint32_t i = static_cast<uint32_t>((packed.size() + PageBytes() - 1) / PageBytes()); i < pages; ++i)
      if (int error = VaultDataDropPage(tx, &index_, window->first_page + i)) return error;
  }
  // Cleared only once all pages are written, so a window whose writing failed is tried again.
  window->is_changed = false;
  return 0;
}

// Asking for no bytes succeeds even without a key or behind the end. Otherwise the count is set
// only on success, and is smaller than asked for where the data ends.
int FileData::Read(VaultTx& tx, uint64_t offset, std::span<uint8_t> out, size_t* count) {
  *count = 0;
  if (out.empty()) return 0;
  if (NeedsKey()) return VaultError::kInvalidPassword;
  if (offset >= size_.size) return VaultError::kSeekBeyondEnd;
  out = out.first(static_cast<size_t>(std::min<uint64_t>(out.size(), size_.size - offset)));
  if (is_paged_) {
    if (int error = ReadPaged(tx, offset, out)) return error;
  } else {
    if (int error = DecodeSmall()) return error;
    std::copy_n(small_.begin() + static_cast<ptrdiff_t>(offset), out.size(), out.begin());
  }
  *count = out.size();
  return 0;
}

// Needs no transaction: it relies only on the places that ReadPaged noted. If it gives up halfway,
// part of the output may be overwritten already, so the caller has to read everything again.
bool FileData::ReadKnown(const StillPages& pages, uint64_t offset, std::span<uint8_t> out,
                         size_t* count) const {
  if (offset >= size_.size) return false;
  out = out.first(static_cast<size_t>(std::min<uint64_t>(out.size(), size_.size - offset)));
  const size_t length = out.size();
  std::vector<std::span<uint8_t>> parts;
  while (!out.empty()) {
    auto number = static_cast<uint32_t>(offset / PageBytes());
    const auto first = static_cast<uint32_t>(offset % PageBytes());
    const uint32_t run = places_.Find(number);
    if (run == 0) return false;
    parts.clear();
    // Collects pages that also follow each other in the container into one read. If pages 7, 8 and
    // 9 lie at 100, 101 and 102, one call gets three parts; only the first can start within a
    // page.
    do {
      const size_t most = PageBytes() - offset % PageBytes();
      parts.push_back(out.first(std::min(out.size(), most)));
      offset += parts.back().size();
      out = out.subspan(parts.back().size());
    } while (!out.empty() && places_.Find(++number) == run + parts.size());
    if (!pages.TryRead(run, first, parts)) return false;
  }
  *count = length;
  return true;
}

int FileData::ReadPaged(VaultTx& tx, uint64_t offset, std::span<uint8_t> out) {
  constexpr size_t kMuch = 16384;  // for less a copy from memory is quicker than a call
  // The direct way bypasses the windows, so it is open only while there are none; one of them
  // might hold newer bytes than the pages. It also notes the places for ReadKnown.
  const bool is_much =
      out.size() >= std::max<size_t>(PageBytes() / 4, kMuch) && IsPlain() && windows_.empty();
  while (!out.empty()) {
    size_t count = 0;
    if (is_much)
      if (int error = VaultDataReadPast(tx, index_, offset, out, &count, &places_)) return error;
    if (count > 0) {
      offset += count;
      out = out.subspan(count);
      continue;
    }
    const uint64_t place = offset % GroupBytes();
    const std::span<uint8_t> part =
        out.first(static_cast<size_t>(std::min<uint64_t>(out.size(), GroupBytes() - place)));
    // For plain data a group is one page, so the place in the group is also the place in the page.
    // A window for it takes precedence, as it may have changes that the page lacks.
    if (IsPlain() && FindWindow(offset) == nullptr) {
      PageHold page;  // needs no window: its bytes are as they were written
      if (int error = VaultDataMapPage(tx, index_, static_cast<uint32_t>(offset / PageBytes()), &page))
        return error;
      if (page)
        std::copy_n(page->bytes() + DataOffset::kBytes + place, part.size(), part.begin());
      else
        std::fill(part.begin(), part.end(), uint8_t{0});
    } else {
      Window* window = nullptr;
      if (int error = OpenWindow(tx, offset, WindowUse::kRead, &window)) return error;
      std::copy_n(window->bytes.begin() + static_cast<ptrdiff_t>(place), part.size(), part.begin());
    }
    offset += part.size();
    out = out.subspan(part.size());
  }
  return 0;
}

int FileData::Write(VaultTx& tx, uint64_t offset, std::span<const uint8_t> bytes) {
  constexpr uint64_t kFarthest = uint64_t{1} << 63;
  if (bytes.empty()) return 0;
  // Compares with what is left and doesn't add first, so offset plus length can't overflow.
  if (offset > kFarthest || bytes.size() > kFarthest - offset) return VaultError::kInvalidParameter;
  if (NeedsKey()) return VaultError::kInvalidPassword;
  const uint64_t old_size = size_.size;
  // Grows before writing, because WritePaged judges by size_ whether a part reaches the end, and
  // small_ must be long enough for the copy.
  if (offset + bytes.size() > old_size)
    if (int error = SetSizeForWrite(tx, offset + bytes.size(), offset)) return error;
  Touch();
  if (is_paged_) {
    const int error = WritePaged(tx, offset, bytes);
    // Nobody was told of the bytes that it grew by.
    if (error != 0 && size_.size > old_size) (void)SetSize(tx, old_size);
    return error;
  }
  if (int error = DecodeSmall()) return error;
  std::copy(bytes.begin(), bytes.end(), small_.begin() + static_cast<ptrdiff_t>(offset));
  return 0;
}

int FileData::WritePaged(VaultTx& tx, uint64_t offset, std::span<const uint8_t> bytes) {
  while (!bytes.empty()) {
    const uint64_t place = offset % GroupBytes();
    const std::span<const uint8_t> part =
        bytes.first(static_cast<size_t>(std::min<uint64_t>(bytes.size(), GroupBytes() - place)));
    // Nothing of the old bytes is needed if the part starts a group and fills it or reaches the
    // end of the data. This spares reading the group first.
    const bool is_replaced =
        place == 0 && (part.size() == GroupBytes() || offset + part.size() == size_.size);
    // Looked up even for a full replacement: a window that stayed behind with old bytes would hide
    // the new page and might later overwrite it.
    Window* window = FindWindow(offset);
    if (window == nullptr && is_replaced && IsPlain()) {
      if (int error = WritePage(tx, static_cast<uint32_t>(offset / PageBytes()), {.bytes = part}))
        return error;
    } else {
      const WindowUse use = is_replaced ? WindowUse::kReplace : WindowUse::kChange;
      if (int error = OpenWindow(tx, offset, use, &window)) return error;
      std::copy(part.begin(), part.end(), window->bytes.begin() + static_cast<ptrdiff_t>(place));
      window->is_changed = true;
    }
    offset += part.size();
    bytes = bytes.subspan(part.size());
  }
  return 0;
}

int FileData::SetSize(VaultTx& tx, uint64_t size) {
  return SetSizeForWrite(tx, size, 0);
}

int FileData::SetSizeForWrite(VaultTx& tx, uint64_t size, uint64_t place) {
  if (NeedsKey()) return VaultError::kInvalidPassword;
  if (size == size_.size) return 0;
  // Page numbers have 32 bits, and PagesFor cuts the count down to that, so larger sizes are
  // refused before it is called.
  if (CountPages(size) >= UINT32_MAX) return VaultError::kInvalidParameter;
  if (!is_paged_) {
    if (int error = DecodeSmall()) return error;
    if (size > SmallLimit())
      if (int error = MoveToPages(tx)) return error;
  }
  if (is_paged_) {
    const int error = SetPagedSize(tx, size, place);
    if (index_.pages == 0) is_paged_ = false;  // an empty file that found no room
    if (error != 0) return error;
  } else {
    small_.resize(static_cast<size_t>(size));
  }
  // Set only after the pages are arranged, since SetPagedSize needs the old size to decode the
  // group at the end.
  size_.size = size;
  Touch();
  return 0;
}

// Raises the number of pages but not the size of the data. What is still unused when Settle runs
// is given back there.
int FileData::Reserve(VaultTx& tx, uint64_t size) {
  if (NeedsKey()) return VaultError::kInvalidPassword;
  if (size <= size_.size) return SetSize(tx, size);
  if (CountPages(size) >= UINT32_MAX) return VaultError::kInvalidParameter;
  if (!is_paged_) {
    if (int error = DecodeSmall()) return error;
    if (size <= SmallLimit()) return 0;
    if (int error = MoveToPages(tx)) return error;
  }
  if (PagesFor(size) <= index_.pages) return 0;
  const int error = VaultDataSetSize(tx, &index_, PagesFor(size));
  if (index_.pages == 0) is_paged_ = false;
  return error;
}

int FileData::SetPagedSize(VaultTx& tx, uint64_t size, uint64_t place) {
  if (size == 0) {
    if (int error = VaultDataSetSize(tx, &index_, 0)) return error;
    windows_.clear();
    is_paged_ = false;
    return 0;
  }
  // The group with the nearer end is written anew: what is cut off must not come back as the file grows, and a
  // compressed group is exactly as long as the file has it.
  const uint64_t end = std::min(size, size_.size);
  // Plain and encrypted pages are cut one by one, while a compressed group can only be written
  // anew as a whole.
  const uint64_t unit = compression_.method != 0 ? GroupBytes() : PageBytes();
  Window* window = nullptr;
  // Growing uncompressed data, or cutting it exactly between two units, leaves the last one as it
  // is. The window is opened before the index shrinks and while size_ is still the old one, as the
  // old group can't be decoded otherwise.
  if (end % unit != 0 && (size < size_.size || compression_.method != 0))
    if (int error = OpenWindow(tx, end, WindowUse::kChange, &window)) return error;
  const uint32_t pages = PagesFor(size);
  // Skipped when the data grows within pages that were reserved earlier, so that these are not
  // given up.
  if (size < size_.size || pages > index_.pages)
    if (int error = VaultDataSetSize(tx, &index_, pages, static_cast<uint32_t>(place / PageBytes())))
      return error;
  if (window != nullptr) {
    window->is_changed = true;
    std::fill(window->bytes.begin() + static_cast<ptrdiff_t>(end % GroupBytes()), window->bytes.end(),
              uint8_t{0});
  }
  // Windows of pages that are gone must not be written back later.
  std::erase_if(windows_, [&](const Window& other) { return other.first_page >= pages; });
  return 0;
}

// Copies everything into the new object in steps of at most 1 MiB, then takes its place. Old and
// new pages exist side by side until the copy is complete, so the container needs room for both
// for a while.
int FileData::Recode(VaultTx& tx, FileData fresh) {
  if (NeedsKey()) return VaultError::kInvalidPassword;
  fresh.index_.owner = index_.owner;
  fresh.index_.plain = index_.plain;
  fresh.index_.journaled = settings_.journals_data || fresh.compression_.method != 0;
  // The key and the password check of the new object were made with this seed, so it has to stay
  // the same.
  fresh.size_.seed = size_.seed;
  fresh.kept_times_ = kept_times_;
  std::vector<uint8_t> bytes(static_cast<size_t>(std::min<uint64_t>(kCopiedAtOnce, size_.size)));
  int error = fresh.SetSize(tx, size_.size);
  for (uint64_t offset = 0; error == 0 && offset < size_.size;) {
    size_t count = 0;
    error = Read(tx, offset, bytes, &count);
    if (error == 0) error = fresh.Write(tx, offset, std::span(bytes).first(count));
    offset += count;
  }
  // The old pages go only after every byte has arrived, so a failed copy still has its source.
  if (error == 0 && is_paged_) error = VaultDataSetSize(tx, &index_, 0);
  if (error == 0) {
    *this = std::move(fresh);
    return 0;
  }
  const int failed = VaultDataSetSize(tx, &fresh.index_, 0);  // the transaction goes on without them
  return failed != 0 ? failed : error;
}

// The choice is checked on the new object, so an invalid one is refused before anything here
// changes. The key is copied because this object still needs its own to read the old data.
int FileData::SetCompression(VaultTx& tx, const CompressionRecord& compression) {
  FileData fresh(settings_);
  fresh.compression_ = compression;
  if (int error = VaultCheckCompression(*settings_.compression, &fresh.compression_)) return error;
  fresh.encryption_ = encryption_;
  fresh.key_ = key_.Copy();
  return Recode(tx, std::move(fresh));
}

int FileData::SetEncryption(VaultTx& tx, uint8_t mode, Password password) {
  // The seed goes into both key and password check, and 0 stands for none, so a random 0 is drawn
  // again.
  while (size_.seed == 0)  // of a file that has no id yet
    if (int error = VaultRandom32(&size_.seed)) return error;
  FileData fresh(settings_);
  fresh.compression_ = compression_;
  fresh.encryption_.algorithm = StoredMode(mode);
  const uint8_t stored = fresh.encryption_.algorithm;
  if (int error = VaultCipherKey::Make(*settings_.crypt, stored, password, size_.seed, false, &fresh.key_))
    return error;
  if (stored != 0)
    if (int error = VaultPasswordHash(*settings_.crypt, stored, password, size_.seed, false,
                                      &fresh.encryption_.password_check))
      return error;
  return Recode(tx, std::move(fresh));
}

// The order matters: moving small data to pages can open windows, these must be written next, and
// only then are surplus pages cut off. Small data that is still coded lies in the records
// unchanged and needs nothing.
int FileData::Settle(VaultTx& tx, const EntryRecords& records) {
  if (!is_paged_ && !is_small_coded_ && !small_.empty()) {
    std::vector<uint8_t> record;
    SizeRecord size = size_;
    if (int error = EncodeSmall(&record, &size)) return error;
    // Tried out on a copy, because the new size record itself takes part in the question of
    // whether the data fits.
    EntryRecords with_size = records;
    if (int error = with_size.SetSize(size)) return error;
    if (!with_size.Fits(record.size(), RecordTag::kInlineData, RecordTag::kDataRoot))
      if (int error = MoveToPages(tx)) return error;
  }
  for (Window& window : windows_)
    if (window.is_changed)
      if (int error = WriteWindow(tx, &window)) return error;
  if (!is_paged_ || index_.pages <= PagesFor(size_.size)) return 0;
  if (int error = VaultDataSetSize(tx, &index_, PagesFor(size_.size)))
    return error;  // what was only reserved
  is_paged_ = index_.pages != 0;
  return 0;
}

int FileData::SetOwner(VaultTx& tx, const EntryRecords& records) const {
  return is_paged_ ? VaultTxSetPageOwner(tx, index_.root, records.PageOf(RecordTag::kDataRoot)) : 0;
}

// Brings sizes, encryption, compression and times up to date but touches neither inline data nor
// root, so these records are not enough to load the data from. Errors are ignored, and the inline
// length is capped at what 16 bits hold.
void FileData::ShowIn(EntryRecords* records) const {
  SizeRecord size = records->Size();
  size.size = size_.size;
  size.pages = index_.pages;
  size.held_pages = index_.held;
  size.inline_length = is_paged_ ? 0 : static_cast<uint16_t>(std::min<uint64_t>(size_.size, UINT16_MAX));
  (void)records->SetSize(size);
  (void)records->SetEncryption(encryption_);
  (void)records->SetCompression(compression_);
  TouchIn(records);
}

// Expects Settle to have succeeded, as it writes no windows. Afterwards at most one of inline data
// and data root remains, which Load insists on.
int FileData::Store(EntryRecords* records) const {
  SizeRecord size = size_;
  size.inline_length = 0;
  size.block_flag = size.block_unit = 0;
  size.pages = index_.pages;
  size.held_pages = index_.held;
  if (is_small_coded_) {
    // The inline record was never decoded and stays as it is, so its old length and block flag
    // must stay with it.
    size = size_;
  } else if (!is_paged_ && !small_.empty()) {
    std::vector<uint8_t> record;
    if (int error = EncodeSmall(&record, &size)) return error;
    if (int error = records->Set(RecordTag::kInlineData, record)) return error;
  } else {
    records->Delete(RecordTag::kInlineData);
  }
  if (is_paged_) {
    if (int error = records->SetPage(RecordTag::kDataRoot, index_.root)) return error;
  } else {
    records->Delete(RecordTag::kDataRoot);
  }
  if (int error = records->SetSize(size)) return error;
  if (int error = records->SetEncryption(encryption_)) return error;
  if (int error = records->SetCompression(compression_)) return error;
  TouchIn(records);
  return 0;
}

}  // namespace tarn::vault
