#include "vault/records/entry_records.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "vault/base/dates.h"
#include "vault/base/os.h"
#include "vault/errors.h"
#include "vault/pages/page_chain.h"

namespace tarn::vault {

namespace {

constexpr uint32_t kHeadSize = 4;  // length and tag, before the data of each record
constexpr uint32_t kHeaderData = 76;

struct RecordsDamage {
  enum : uint8_t { kModule = 16 };
  enum : uint16_t { kLength = 1, kNoHeader = 2, kReference = 3 };
};

// From the start of a record's data, where its fields follow each other.
struct HeaderField {
  enum : uint32_t { kId = 0, kAttributes = 4, kMode = 8, kOwner = 12, kGroup = 16, kTimes = 28 };
};
struct SizeField {
  enum : uint32_t {
    kSize = 0,
    kPages = 8,
    kHeld = 12,
    kInline = 16,
    kFlag = 18,
    kUnit = 19,
    kSeed = 20,
    kAll = 28
  };
};
struct EncryptionField {
  enum : uint32_t { kAlgorithm = 0, kCheckMode = 1, kCheck = 4, kAll = 36 };
};

constexpr uint64_t EntryHeader::*kTimes[] = {&EntryHeader::created,    &EntryHeader::changed,
                                             &EntryHeader::modified,   &EntryHeader::accessed,
                                             &EntryHeader::fifth_time, &EntryHeader::sixth_time};

// A record and the zeros behind it.
size_t RoundedSize(size_t data_length) {
  return (kHeadSize + data_length + 7) / 8 * 8;
}

bool IsReference(uint16_t tag) {
  return tag >= RecordTag::kFirstReference && tag <= RecordTag::kLastReference;
}

struct Head {
  uint16_t length;
  uint16_t tag;
};

Head HeadAt(const std::vector<uint8_t>& bytes, size_t offset) {
  return {LoadLittle<uint16_t>(bytes.data() + offset), LoadLittle<uint16_t>(bytes.data() + offset + 2)};
}

size_t Next(const std::vector<uint8_t>& bytes, size_t offset) {
  return offset + RoundedSize(HeadAt(bytes, offset).length - kHeadSize);
}

}  // namespace

EntryRecords EntryRecords::New(uint32_t page_size) {
  EntryRecords records;
  records.page_bytes_ = page_size - kPageHeaderSize;
  const uint8_t empty[kHeaderData] = {};
  (void)records.Set(RecordTag::kHeader, empty);  // fits
  return records;
}

int EntryRecords::Load(VaultTx& tx, uint32_t entry, EntryRecords* records) {
  EntryRecords loaded;
  loaded.entry_ = entry;
  loaded.page_bytes_ = VaultTxPageSize(tx) - kPageHeaderSize;
  {
    PageHold first;
    if (int error = VaultChainReadPage(tx, PageType::kRecords, 0, entry, &first)) return error;
    loaded.page_type_ = first->TypeByte();
  }
  const PageChain chain{.type = PageType::kRecords, .first = entry};
  if (int error = VaultChainRead(tx, chain, &loaded.bytes_, &loaded.pages_)) return error;
  if (int fault = loaded.Check())
    return VaultTxReportDamage(tx, RecordsDamage::kModule, static_cast<uint16_t>(fault), entry);
  loaded.saved_references_ = loaded.References();
  *records = std::move(loaded);
  return 0;
}

int EntryRecords::Salvage(VaultTx& tx, uint32_t entry, EntryRecords* records, bool* is_damaged) {
  EntryRecords found;
  found.entry_ = entry;
  found.page_bytes_ = VaultTxPageSize(tx) - kPageHeaderSize;
  *is_damaged = false;
  std::vector<uint16_t> first_records;
  for (uint32_t number = entry, before = 0; number != 0;) {
    PageHold page;
    const int error = VaultChainReadPage(tx, PageType::kRecords, before, number, &page);
    *is_damaged = error != 0 || found.pages_.size() > VaultTxPageCount(tx);
    if (error != 0 && error != VaultError::kCorrupted) return error;
    if (*is_damaged) break;
    if (before == 0) found.page_type_ = page->TypeByte();
    const uint8_t* bytes = page->bytes() + ChainOffset::kBytes;
    found.bytes_.insert(found.bytes_.end(), bytes, bytes + page->Get<uint16_t>(ChainOffset::kUsed));
    found.pages_.push_back(number);
    first_records.push_back(page->Get<uint16_t>(ChainOffset::kFirstRecord));
    before = std::exchange(number, page->Get<uint32_t>(PageOffset::kNext));
  }
  if (found.Check() != 0) {
    *is_damaged = true;
    found.bytes_.resize(found.IntactLength());
    if (found.Check() != 0) return VaultError::kCorrupted;
  }
  // Who moves a page finds what refers to it by these.
  for (size_t i = 0, record = 0; i < first_records.size(); ++i)
    *is_damaged |= first_records[i] != found.FirstRecordIn(i, &record);
  found.saved_references_ = found.References();
  *records = std::move(found);
  return 0;
}

// How far into the page the first record begins that does so there; its end if none does. `record` is 0 at first, and goes
// along from page to page.
uint16_t EntryRecords::FirstRecordIn(size_t page, size_t* record) const {
  const size_t start = page * page_bytes_;
  const size_t end = std::min(start + page_bytes_, bytes_.size());
  while (*record < end && *record < start) *record = Next(bytes_, *record);
  return static_cast<uint16_t>(std::min(*record, end) - std::min(start, end));
}

// Up to the first record that can't be one.
size_t EntryRecords::IntactLength() const {
  EntryRecords part;
  part.page_bytes_ = page_bytes_;
  size_t offset = 0;
  while (bytes_.size() - offset >= kHeadSize && HeadAt(bytes_, offset).length >= kHeadSize &&
         Next(bytes_, offset) <= bytes_.size()) {
    part.bytes_.assign(bytes_.begin(), bytes_.begin() + static_cast<ptrdiff_t>(Next(bytes_, offset)));
    if (part.Check() != 0) break;
    offset = part.bytes_.size();
  }
  return offset;
}

int EntryRecords::Rescue(VaultTx& tx) {
  PageHold last;  // the page behind it may be the damaged one
  if (int error = VaultTxChangePage(tx, pages_.back(), &last)) return error;
  last->Set(PageOffset::kNext, uint32_t{0});
  last.Release();
  return Save(tx);
}

int EntryRecords::Check() const {
  for (size_t offset = 0; offset < bytes_.size(); offset = Next(bytes_, offset)) {
    if (bytes_.size() - offset < kHeadSize) return RecordsDamage::kLength;
    const Head head = HeadAt(bytes_, offset);
    if (head.length < kHeadSize || RoundedSize(head.length - kHeadSize) > bytes_.size() - offset)
      return RecordsDamage::kLength;
    const bool is_header = head.tag == RecordTag::kHeader;
    if (is_header != (offset == 0) || (is_header && head.length != kHeadSize + kHeaderData))
      return RecordsDamage::kNoHeader;
    if (IsReference(head.tag) && head.length != kHeadSize + 4) return RecordsDamage::kReference;
  }
  return bytes_.empty() ? int{RecordsDamage::kNoHeader} : 0;
}

int EntryRecords::Save(VaultTx& tx) {
  std::vector<uint32_t> pages;
  size_t record = 0;
  PageChain chain{.type = page_type_, .first = entry_};
  auto note_first_record = [&](PageHold& page, uint32_t index, bool is_written) {
    pages.push_back(page.home());
    const uint16_t first = FirstRecordIn(index, &record);
    if (page->Get<uint16_t>(ChainOffset::kFirstRecord) == first) return 0;
    if (!is_written) {
      const uint32_t number = page.home();
      page.Release();
      if (int error = VaultTxChangePage(tx, number, &page)) return error;
    }
    page->Set(ChainOffset::kFirstRecord, first);
    return 0;
  };
  if (int error = VaultChainWrite(tx, &chain, bytes_, 1, note_first_record)) return error;
  pages_ = std::move(pages);
  std::vector<Reference> references = References();
  for (const Reference& reference : references) {
    if (reference.page == 0 ||
        std::find(saved_references_.begin(), saved_references_.end(), reference) != saved_references_.end())
      continue;
    if (int error = VaultTxSetPageOwner(tx, reference.page, reference.owner)) return error;
  }
  saved_references_ = std::move(references);
  return 0;
}

std::vector<EntryRecords::Reference> EntryRecords::References() const {
  std::vector<Reference> references;
  for (size_t offset = 0; offset < bytes_.size(); offset = Next(bytes_, offset))
    if (IsReference(HeadAt(bytes_, offset).tag))
      references.push_back({LoadLittle<uint32_t>(bytes_.data() + offset + kHeadSize), PageAt(offset)});
  return references;
}

size_t EntryRecords::Offset(uint16_t tag) const {
  size_t offset = 0;
  while (offset < bytes_.size() && HeadAt(bytes_, offset).tag != tag) offset = Next(bytes_, offset);
  return offset;
}

std::optional<EntryRecords::Bytes> EntryRecords::Find(uint16_t tag) const {
  const size_t offset = Offset(tag);
  if (offset == bytes_.size()) return std::nullopt;
  return Bytes(bytes_).subspan(offset + kHeadSize, HeadAt(bytes_, offset).length - kHeadSize);
}

uint32_t EntryRecords::FindPage(uint16_t tag) const {
  const std::optional<Bytes> bytes = Find(tag);
  return bytes ? LoadLittle<uint32_t>(bytes->data()) : 0;
}

uint32_t EntryRecords::PageOf(uint16_t tag) const {
  const size_t offset = Offset(tag);
  return offset == bytes_.size() ? 0 : PageAt(offset);
}

int EntryRecords::Set(uint16_t tag, Bytes bytes) {
  const size_t size = RoundedSize(bytes.size());
  if (size >= 0x10000) return VaultError::kInvalidParameter;
  size_t offset = Offset(tag);
  size_t old_size = 0;
  if (offset != bytes_.size()) {
    old_size = Next(bytes_, offset) - offset;
  } else if (tag >= RecordTag::kFirstOfEngine) {
    for (offset = 0; offset < bytes_.size() && HeadAt(bytes_, offset).tag >= RecordTag::kFirstOfEngine;)
      offset = Next(bytes_, offset);
  }
  const auto at = bytes_.begin() + static_cast<ptrdiff_t>(offset);
  if (size > old_size)
    bytes_.insert(at, size - old_size, 0);
  else
    bytes_.erase(at, at + static_cast<ptrdiff_t>(old_size - size));
  uint8_t* record = bytes_.data() + offset;
  StoreLittle(record, static_cast<uint16_t>(kHeadSize + bytes.size()));
  StoreLittle(record + 2, tag);
  std::copy(bytes.begin(), bytes.end(), record + kHeadSize);
  std::fill(record + kHeadSize + bytes.size(), record + size, uint8_t{0});
  return 0;
}

int EntryRecords::SetPage(uint16_t tag, uint32_t page) {
  uint8_t bytes[4];
  StoreLittle(bytes, page);
  return Set(tag, bytes);
}

bool EntryRecords::Delete(uint16_t tag) {
  const size_t offset = Offset(tag);
  if (offset == bytes_.size()) return false;
  bytes_.erase(bytes_.begin() + static_cast<ptrdiff_t>(offset),
               bytes_.begin() + static_cast<ptrdiff_t>(Next(bytes_, offset)));
  return true;
}

bool EntryRecords::Fits(size_t length, uint16_t instead_of, uint16_t and_of) const {
  size_t size = bytes_.size() + RoundedSize(length);
  for (uint16_t tag : {instead_of, and_of})
    if (const std::optional<Bytes> old = Find(tag)) size -= RoundedSize(old->size());
  return size <= page_bytes_;
}

std::vector<EntryRecords::Record> EntryRecords::List(uint16_t first, uint16_t last) const {
  std::vector<Record> records;
  for (size_t offset = 0; offset < bytes_.size(); offset = Next(bytes_, offset)) {
    const Head head = HeadAt(bytes_, offset);
    if (head.tag >= first && head.tag <= last)
      records.push_back({head.tag, Bytes(bytes_).subspan(offset + kHeadSize, head.length - kHeadSize)});
  }
  return records;
}

EntryHeader EntryRecords::Header() const {
  const uint8_t* from = bytes_.data() + kHeadSize;
  EntryHeader header{.id = LoadLittle<uint32_t>(from + HeaderField::kId),
                     .attributes = LoadLittle<uint32_t>(from + HeaderField::kAttributes),
                     .mode = LoadLittle<uint32_t>(from + HeaderField::kMode),
                     .owner = LoadLittle<uint32_t>(from + HeaderField::kOwner),
                     .group = LoadLittle<uint32_t>(from + HeaderField::kGroup)};
  const uint8_t* time = from + HeaderField::kTimes;
  for (uint64_t EntryHeader::*member : kTimes) {
    header.*member = LoadLittle<uint64_t>(time);
    time += 8;
  }
  return header;
}

void EntryRecords::SetHeader(const EntryHeader& header) {
  uint8_t* to = bytes_.data() + kHeadSize;
  StoreLittle(to + HeaderField::kId, header.id);
  StoreLittle(to + HeaderField::kAttributes, header.attributes);
  StoreLittle(to + HeaderField::kMode, header.mode);
  StoreLittle(to + HeaderField::kOwner, header.owner);
  StoreLittle(to + HeaderField::kGroup, header.group);
  uint8_t* time = to + HeaderField::kTimes;
  for (uint64_t EntryHeader::*member : kTimes) {
    StoreLittle(time, header.*member);
    time += 8;
  }
}

SizeRecord EntryRecords::Size() const {
  SizeRecord size;
  const std::optional<Bytes> bytes = Find(RecordTag::kSize);
  if (bytes && bytes->size() == SizeField::kAll) {
    const uint8_t* from = bytes->data();
    size = {.size = LoadLittle<uint64_t>(from + SizeField::kSize),
            .pages = LoadLittle<uint32_t>(from + SizeField::kPages),
            .held_pages = LoadLittle<uint32_t>(from + SizeField::kHeld),
            .inline_length = LoadLittle<uint16_t>(from + SizeField::kInline),
            .block_flag = from[SizeField::kFlag],
            .block_unit = from[SizeField::kUnit],
            .seed = LoadLittle<uint32_t>(from + SizeField::kSeed)};
  }
  if (size.seed == 0) size.seed = Header().id;
  return size;
}

int EntryRecords::SetSize(const SizeRecord& size) {
  uint8_t bytes[SizeField::kAll] = {};
  StoreLittle(bytes + SizeField::kSize, size.size);
  StoreLittle(bytes + SizeField::kPages, size.pages);
  StoreLittle(bytes + SizeField::kHeld, size.held_pages);
  StoreLittle(bytes + SizeField::kInline, size.inline_length);
  bytes[SizeField::kFlag] = size.block_flag;
  bytes[SizeField::kUnit] = size.block_unit;
  StoreLittle(bytes + SizeField::kSeed, size.seed);
  return Set(RecordTag::kSize, bytes);
}

EncryptionRecord EntryRecords::Encryption() const {
  EncryptionRecord encryption;
  const std::optional<Bytes> bytes = Find(RecordTag::kEncryption);
  if (!bytes || bytes->size() != EncryptionField::kAll) return encryption;
  encryption.algorithm = (*bytes)[EncryptionField::kAlgorithm];
  encryption.check_mode = (*bytes)[EncryptionField::kCheckMode];
  std::copy_n(bytes->begin() + EncryptionField::kCheck, encryption.password_check.size(),
              encryption.password_check.begin());
  return encryption;
}

int EntryRecords::SetEncryption(const EncryptionRecord& encryption) {
  EntryHeader header = Header();
  if (encryption.algorithm == 0) {
    Delete(RecordTag::kEncryption);
    header.attributes &= ~uint32_t{EntryAttribute::kEncrypted};
    SetHeader(header);
    return 0;
  }
  header.attributes |= EntryAttribute::kEncrypted;
  SetHeader(header);
  uint8_t bytes[EncryptionField::kAll] = {};
  bytes[EncryptionField::kAlgorithm] = encryption.algorithm;
  bytes[EncryptionField::kCheckMode] = encryption.check_mode;
  std::copy(encryption.password_check.begin(), encryption.password_check.end(),
            bytes + EncryptionField::kCheck);
  return Set(RecordTag::kEncryption, bytes);
}

CompressionRecord EntryRecords::Compression() const {
  const std::optional<Bytes> bytes = Find(RecordTag::kCompression);
  if (!bytes || bytes->size() != 4) return {};
  return {(*bytes)[0], (*bytes)[1], (*bytes)[2]};
}

int EntryRecords::SetCompression(const CompressionRecord& compression) {
  EntryHeader header = Header();
  if (compression.method == 0) {
    Delete(RecordTag::kCompression);
    header.attributes &= ~uint32_t{EntryAttribute::kCompressed};
    SetHeader(header);
    return 0;
  }
  header.attributes |= EntryAttribute::kCompressed;
  SetHeader(header);
  const uint8_t bytes[] = {compression.method, compression.level, compression.unit, 0};
  return Set(RecordTag::kCompression, bytes);
}

void EntryRecords::Touch(uint64_t now, bool is_modified) {
  EntryHeader header = Header();
  if (now > header.changed) {
    header.changed = now;
    header.accessed = std::max(header.accessed, now);
  }
  if (is_modified && now > header.modified) {
    header.modified = now;
    header.accessed = std::max(header.accessed, now);
  }
  SetHeader(header);
}

int VaultEntryCreate(VaultTx& tx, const EntryHeader& header, uint8_t page_type, uint32_t* entry) {
  EntryHeader made = header;
  made.id = 0;
  while (made.id == 0)
    if (int error = VaultRandom32(&made.id)) return error;
  const uint64_t now = VaultNow();
  for (uint64_t EntryHeader::*member : kTimes) made.*member = now;

  EntryRecords records;
  const uint8_t empty[kHeaderData] = {};
  if (int error = records.Set(RecordTag::kHeader, empty)) return error;
  records.SetHeader(made);
  PageChain chain{.type = page_type};
  if (int error = VaultChainWrite(tx, &chain, records.bytes_)) return error;
  *entry = chain.first;
  return 0;
}

}  // namespace tarn::vault
