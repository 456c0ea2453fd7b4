// The bytes of one entry: a file, an alternate stream, a folder's own data. Small data lies in the entry's records,
// the rest in pages; compressed data in groups of pages, each compressed by itself.
//
//   FileData data(settings);
//   if (int error = data.Load(records)) return error;
//   if (int error = data.Write(tx, offset, bytes)) return error;
//   if (int error = data.Settle(tx, records)) return error;     // everything but the records
//   if (int error = data.Store(&records)) return error;
//   return records.Save(tx);
//
// It keeps what was written in memory until then, as far as a few groups hold it. Whoever calls sees to it that
// nobody else does, and uses one transaction from the first change to the records.
#pragma once

#include <list>
#include <span>
#include <vector>

#include "vault/crypt/cipher_key.h"
#include "vault/data/codecs.h"
#include "vault/data/data_index.h"
#include "vault/data/file_keys.h"
#include "vault/entries/entry_table.h"
#include "vault/records/entry_records.h"

namespace tarn::vault {

struct FileDataSettings {
  uint32_t page_size = 0;
  bool journals_data = false;
  bool plain = false;  // the pages are never encrypted with the container
  const VaultCryptHooks* crypt = nullptr;
  const VaultCompressionHooks* compression = nullptr;
  FileKeyCache* keys = nullptr;
};

// 0, or kInvalidParameter for what can't be; fills in what was left open.
[[nodiscard]] int VaultCheckCompression(const VaultCompressionHooks& hooks, CompressionRecord* compression);

class FileData {
 public:
  explicit FileData(const FileDataSettings& settings) : settings_(settings) {}

  [[nodiscard]] int Load(const EntryRecords& records);

  uint64_t size() const { return size_.size; }
  const CompressionRecord& compression() const { return compression_; }
  // What the data takes in the container, as far as that is decided.
  uint64_t AllocatedSize() const;

  // Data that is encrypted can't be touched before it has its key: kInvalidPassword.
  bool NeedsKey() const { return encryption_.algorithm != 0 && !key_.Encrypts(); }
  // A wrong password is kInvalidPassword, also when the data has its key already.
  [[nodiscard]] int Unlock(Password password);
  // The same with a key that was kept for the file; false when there is none.
  bool UnlockFromCache();
  void KeepKey(uint32_t seconds) const;

  // Up to the end of the data; kSeekBeyondEnd there.
  [[nodiscard]] int Read(VaultTx& tx, uint64_t offset, std::span<uint8_t> out, size_t* count);
  // The same for what was read before and has not changed since; false when that can't be said of all of it.
  bool ReadKnown(const StillPages& pages, uint64_t offset, std::span<uint8_t> out, size_t* count) const;
  // Behind the end too; what lies between are zeros then, and takes no room.
  [[nodiscard]] int Write(VaultTx& tx, uint64_t offset, std::span<const uint8_t> bytes);
  [[nodiscard]] int SetSize(VaultTx& tx, uint64_t size);
  // Sees to it that the data can grow to this size, until it is settled. A smaller one is set.
  [[nodiscard]] int Reserve(VaultTx& tx, uint64_t size);

  // Write everything anew.
  [[nodiscard]] int SetCompression(VaultTx& tx, const CompressionRecord& compression);
  [[nodiscard]] int SetEncryption(VaultTx& tx, uint8_t mode, Password password);

  // Finds a place for all data, in pages unless these records have room for it. What has no place yet stays in
  // memory, and the call can be made again.
  [[nodiscard]] int Settle(VaultTx& tx, const EntryRecords& records);
  [[nodiscard]] int Store(EntryRecords* records) const;
  [[nodiscard]] int SetOwner(VaultTx& tx, const EntryRecords& records) const;  // who names the first page
  void ShowIn(EntryRecords* records) const;                                    // only what others look at
  void KeepTimes(const KeptTimes& times);                                      // that were set
  void ForgetChanges() { changed_at_ = 0; }                                    // they are committed
  void ForgetPlaces() { places_.Clear(); }                                     // before anything changes

 private:
  // A group of pages in the clear.
  struct Window {
    uint32_t first_page = 0;
    bool is_changed = false;
    std::vector<uint8_t> bytes;
  };

  uint32_t PageBytes() const { return DataBytes(settings_.page_size); }
  uint64_t CountPages(uint64_t size) const { return size / PageBytes() + (size % PageBytes() != 0); }
  uint32_t PagesFor(uint64_t size) const { return static_cast<uint32_t>(CountPages(size)); }
  uint64_t GroupBytes() const { return uint64_t{compression_.unit} * PageBytes(); }
  size_t SmallLimit() const;
  bool IsPlain() const { return compression_.method == 0 && encryption_.algorithm == 0; }

  [[nodiscard]] int DecodeSmall();
  [[nodiscard]] int EncodeSmall(std::vector<uint8_t>* record, SizeRecord* size) const;
  [[nodiscard]] int MoveToPages(VaultTx& tx);

  enum class WindowUse { kRead, kChange, kReplace };  // the last one needs nothing of the old bytes

  Window* FindWindow(uint64_t offset);
  [[nodiscard]] int OpenWindow(VaultTx& tx, uint64_t offset, WindowUse use, Window** window);
  [[nodiscard]] int CloseWindow(VaultTx& tx, std::vector<uint8_t>* bytes);
  [[nodiscard]] int ReadGroups(VaultTx& tx, Window* window);
  [[nodiscard]] int ReadCompressed(VaultTx& tx, Window* window, uint32_t at, PageHold page, uint32_t* pages);
  [[nodiscard]] int AppendPage(const PageHold& page, uint32_t number, std::vector<uint8_t>* bytes) const;
  [[nodiscard]] int WriteWindow(VaultTx& tx, Window* window);
  [[nodiscard]] int WritePages(VaultTx& tx, uint32_t first, std::span<const uint8_t> bytes, uint8_t method,
                               uint32_t group);
  [[nodiscard]] int WritePage(VaultTx& tx, uint32_t number, DataPage data);
  [[nodiscard]] int ReadPaged(VaultTx& tx, uint64_t offset, std::span<uint8_t> out);
  [[nodiscard]] int WritePaged(VaultTx& tx, uint64_t offset, std::span<const uint8_t> bytes);
  // What the data grows by before the place that will be written is a hole.
  [[nodiscard]] int SetSizeForWrite(VaultTx& tx, uint64_t size, uint64_t place);
  [[nodiscard]] int SetPagedSize(VaultTx& tx, uint64_t size, uint64_t place);
  [[nodiscard]] int Recode(VaultTx& tx, FileData fresh);
  void Touch();
  void TouchIn(EntryRecords* records) const;

  FileDataSettings settings_;
  SizeRecord size_;
  EncryptionRecord encryption_;
  CompressionRecord compression_;
  VaultCipherKey key_;
  bool is_paged_ = false;
  std::vector<uint8_t> small_;   // all data, unless it is paged
  bool is_small_coded_ = false;  // still as the records have it: it needs its key
  DataIndex index_;
  KnownPlaces places_;
  std::list<Window> windows_;  // most recently used first
  uint64_t changed_at_ = 0;    // 0 = not at all
  KeptTimes kept_times_;
};

}  // namespace tarn::vault
