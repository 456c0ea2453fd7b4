// What a container knows of an entry (a file, a folder, a link, an alternate stream): a list of tagged records in a
// chain of pages. The number of the chain's first page is the entry everywhere in the engine. The first record is
// the header; records of the engine stand before those of users.
//
//   EntryRecords records;
//   if (int error = EntryRecords::Load(tx, entry, &records)) return error;
//   if (int error = records.Set(RecordTag::kSize, bytes)) return error;
//   return records.Save(tx);
//
// Whoever saves holds the lock on the tree (entries/entry_table.h) and has settled the entry.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "vault/pages/transaction.h"

namespace tarn::vault {

struct RecordTag {
  enum : uint16_t {
    kFirstOfEngine = 0xF000,
    kHeader = 0xF001,
    kSize = 0xF002,
    kEncryption = 0xF003,
    kInlineData = 0xF010,
    kInlineTarget = 0xF011,
    kFirstReference = 0xF100,  // up to kLastReference: the number of a page that belongs to the entry
    kNameTree = 0xF101,
    kDataRoot = 0xF102,
    kTargetChain = 0xF103,
    kLastReference = 0xF1FF,
    kFirstInherited = 0xF200,  // up to kLastInherited: what new entries take from their folder
    kCompression = 0xF201,
    kLastInherited = 0xF2FF,
    kDead = 0xFFFF,
  };
};

struct EntryHeader {
  uint32_t id = 0;  // random, never 0; seeds the encryption of its data
  uint32_t attributes = 0;
  uint32_t mode = 0;
  uint32_t owner = 0;
  uint32_t group = 0;
  uint64_t created = 0;
  uint64_t changed = 0;
  uint64_t modified = 0;
  uint64_t accessed = 0;
  uint64_t fifth_time = 0;  // kept for the application
  uint64_t sixth_time = 0;
};

// The defaults are those of an entry without such a record.
struct SizeRecord {
  uint64_t size = 0;
  uint32_t pages = 0;       // that the data counts
  uint32_t held_pages = 0;  // that it really has
  uint16_t inline_length = 0;
  uint8_t block_flag = 0;
  uint8_t block_unit = 0;
  uint32_t seed = 0;  // 0 = the entry's id
  bool operator==(const SizeRecord&) const = default;
};
struct EncryptionRecord {
  uint8_t algorithm = 0;
  uint8_t check_mode = 0;
  std::array<uint8_t, 32> password_check = {};
};
struct CompressionRecord {
  uint8_t method = 0;
  uint8_t level = 0;
  uint8_t unit = 1;  // data pages that are compressed together
};

class EntryRecords {
 public:
  using Bytes = std::span<const uint8_t>;

  // Of an entry that is still to be made.
  static EntryRecords New(uint32_t page_size);

  // Damaged lists are refused, so that all below can rely on them.
  [[nodiscard]] static int Load(VaultTx& tx, uint32_t entry, EntryRecords* records);

  // What can be saved of a damaged list; kCorrupted when that is nothing. `is_damaged` tells that something is lost,
  // and then Rescue puts the rest in its place.
  [[nodiscard]] static int Salvage(VaultTx& tx, uint32_t entry, EntryRecords* records, bool* is_damaged);
  [[nodiscard]] int Rescue(VaultTx& tx);

  // Writes only the pages that change, and names the records' pages as owners of what they refer to.
  [[nodiscard]] int Save(VaultTx& tx);

  uint32_t entry() const { return entry_; }

  // Valid until the next change.
  std::optional<Bytes> Find(uint16_t tag) const;
  uint32_t FindPage(uint16_t tag) const;  // the number in a reference; 0 = none

  // The page that has the record, as it was loaded or saved: the owner of what it refers to.
  uint32_t PageOf(uint16_t tag) const;

  // kInvalidParameter for more than a record can hold.
  [[nodiscard]] int Set(uint16_t tag, Bytes bytes);
  [[nodiscard]] int SetPage(uint16_t tag, uint32_t page);
  bool Delete(uint16_t tag);

  // Whether all would fit into one page with a record of this length in place of two others.
  bool Fits(size_t length, uint16_t instead_of, uint16_t and_of) const;

  // In their order.
  struct Record {
    uint16_t tag = 0;
    Bytes bytes;
  };
  std::vector<Record> List(uint16_t first, uint16_t last) const;

  EntryHeader Header() const;
  void SetHeader(const EntryHeader& header);

  // The records with a form of their own. The attributes of the entry follow them.
  SizeRecord Size() const;
  EncryptionRecord Encryption() const;
  CompressionRecord Compression() const;
  [[nodiscard]] int SetSize(const SizeRecord& size);
  [[nodiscard]] int SetEncryption(const EncryptionRecord& encryption);
  [[nodiscard]] int SetCompression(const CompressionRecord& compression);

  // Raises the times of a change; an earlier time changes nothing.
  void Touch(uint64_t now, bool is_modified);

  const std::vector<uint32_t>& Pages() const { return pages_; }

 private:
  friend int VaultEntryCreate(VaultTx&, const EntryHeader&, uint8_t, uint32_t*);

  struct Reference {
    uint32_t page = 0;
    uint32_t owner = 0;
    bool operator==(const Reference&) const = default;
  };
  size_t Offset(uint16_t tag) const;
  uint32_t PageAt(size_t offset) const { return pages_.at(offset / page_bytes_); }
  std::vector<Reference> References() const;
  [[nodiscard]] int Check() const;
  size_t IntactLength() const;
  uint16_t FirstRecordIn(size_t page, size_t* record) const;

  uint32_t entry_ = 0;
  uint8_t page_type_ = PageType::kRecords;
  uint32_t page_bytes_ = 0;
  std::vector<uint8_t> bytes_;
  std::vector<uint32_t> pages_;
  std::vector<Reference> saved_references_;
};

// A new entry that no folder names yet. The header's id is drawn here, and its times are now.
[[nodiscard]] int VaultEntryCreate(VaultTx& tx, const EntryHeader& header, uint8_t page_type,
                                   uint32_t* entry);

}  // namespace tarn::vault
