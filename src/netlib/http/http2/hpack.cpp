/*
 * Encodes header fields into HPACK blocks and decodes them again. Both directions look fields up
 * in an HpackTable, which puts the fixed entries and the ones added on the way under one row of
 * indices. The encoder adds to its table exactly what it marks as new, and the decoder repeats
 * that from the marks, so blocks have to be handled in the order they travel. The decoder reads
 * through a BlockReader, whose soundness has to be checked before a result is used.
 */
#include "netlib/http/http2/hpack.h"

#include <algorithm>

#include "netlib/http/http2/huffman.h"

namespace tarn {

namespace {

// RFC 7541, Appendix A; the first one is none.
constexpr HpackTable::Field kStaticFields[] = {
    {"", ""},
    {":authority", ""},
    {":method", "GET"},
    {":method", "POST"},
    {":path", "/"},
    {":path", "/index.html"},
    {":scheme", "http"},
    {":scheme", "https"},
    {":status", "200"},
    {":status", "204"},
    {":status", "206"},
    {":status", "304"},
    {":status", "400"},
    {":status", "404"},
    {":status", "500"},
    {"accept-charset", ""},
    {"accept-encoding", "gzip, deflate"},
    {"accept-language", ""},
    {"accept-ranges", ""},
    {"accept", ""},
    {"access-control-allow-origin", ""},
    {"age", ""},
    {"allow", ""},
    {"authorization", ""},
    {"cache-control", ""},
    {"content-disposition", ""},
    {"content-encoding", ""},
    {"content-language", ""},
    {"content-length", ""},
    {"content-location", ""},
    {"content-range", ""},
    {"content-type", ""},
    {"cookie", ""},
    {"date", ""},
    {"etag", ""},
    {"expect", ""},
    {"expires", ""},
    {"from", ""},
    {"host", ""},
    {"if-match", ""},
    {"if-modified-since", ""},
    {"if-none-match", ""},
    {"if-range", ""},
    {"if-unmodified-since", ""},
    {"last-modified", ""},
    {"link", ""},
    {"location", ""},
    {"max-forwards", ""},
    {"proxy-authenticate", ""},
    {"proxy-authorization", ""},
    {"range", ""},
    {"referer", ""},
    {"refresh", ""},
    {"retry-after", ""},
    {"server", ""},
    {"set-cookie", ""},
    {"strict-transport-security", ""},
    {"transfer-encoding", ""},
    {"user-agent", ""},
    {"vary", ""},
    {"via", ""},
    {"www-authenticate", ""},
};
// Counts the empty entry 0 as well, so it is also the index of the newest added field: 62.
constexpr uint32_t kStaticCount = std::size(kStaticFields);

// The size as HPACK counts it, which both sides need to calculate alike to drop the same entries.
// ":status" with "200" takes 7 + 3 + 32 = 42.
int SizeOf(std::string_view name, std::string_view value) {
  constexpr size_t kOverhead = 32;
  return static_cast<int>(name.size() + value.size() + kOverhead);
}

// How a field is written: the bits in front say it, the rest of the byte begins a number.
struct Form {
  // At most one bit is set, and Has tests just that bit. As lower bits can belong to a number, the
  // forms have to be tested from the highest bit down; kUnindexed, which has no bit, is what
  // remains.
  uint8_t pattern;
  int prefix_bits;
};
constexpr Form kIndexed{0x80, 7};
constexpr Form kNewField{0x40, 6};  // which enters the table
constexpr Form kNewLimit{0x20, 5};
constexpr Form kUnindexed{0x00, 4};
constexpr Form kHuffmanText{0x80, 7};

void WriteNumber(uint32_t value, Form form, std::string* out) {
  HpackEncodeInteger(value, form.prefix_bits, form.pattern, out);
}

// The length in front is that of the coded bytes, so it is calculated before the text is coded.
void WriteText(std::string_view text, std::string* out) {
  WriteNumber(static_cast<uint32_t>(HpackHuffmanSize(text)), kHuffmanText, out);
  HpackHuffmanEncode(text, out);
}

// Takes a block apart. After its first fault it only says so.
class BlockReader {
 public:
  // Keeps a view only, so the block has to outlive the reader.
  explicit BlockReader(std::string_view block) : rest_(block) {}

  bool IsSound() const { return is_sound_; }
  bool IsAtEnd() const { return rest_.empty(); }
  // Looks at the next byte without taking it. There has to be one.
  bool Has(Form form) const { return (static_cast<uint8_t>(rest_[0]) & form.pattern) != 0; }

  // A prefix that isn't all ones is the number itself. Otherwise groups of 7 bits follow, lowest
  // first, as long as the top bit is set: with 7 prefix bits, FF 80 01 is 127 + 0 + (1 << 7) =
  // 255.
  uint32_t Number(int prefix_bits) {
    constexpr uint32_t kHighest = 1 << 28;
    constexpr int kMostShift = 28;
    const uint32_t mask = (1U << prefix_bits) - 1;
    uint64_t value = Byte() & mask;
    if (value < mask) return static_cast<uint32_t>(value);
    uint8_t byte = 0x80;
    for (int shift = 0; is_sound_ && (byte & 0x80) != 0; shift += 7) {
      byte = Byte();
      value += static_cast<uint64_t>(byte & 0x7F) << shift;
      // The limit on the shift ends a run of 80 bytes, which adds nothing to the value and would
      // otherwise push the shift past the 64 bits.
      if (shift > kMostShift || value > kHighest) Fail();
    }
    return static_cast<uint32_t>(value);
  }

  std::string Text() {
    const bool is_coded = !IsAtEnd() && Has(kHuffmanText);
    const size_t size = Number(kHuffmanText.prefix_bits);
    // Checked before the bytes are taken; a length beyond the end of the block makes the whole
    // block unsound.
    if (size > rest_.size()) Fail();
    if (!is_sound_) return {};
    const std::string_view bytes = rest_.substr(0, size);
    rest_.remove_prefix(size);
    if (!is_coded) return std::string(bytes);
    std::string text;
    if (!HpackHuffmanDecode(bytes, &text)) Fail();
    return text;
  }

  // The field is a view into the table, to be copied before an insertion can drop the entry.
  HpackTable::Field Entry(const HpackTable& table, uint32_t index) {
    if (is_sound_ && table.Has(index)) return table.Get(index);
    return Fail(), HpackTable::Field{};
  }

 private:
  uint8_t Byte() {
    // The 0 has no continuation bit, and the failure ends the loop in Number as well.
    if (rest_.empty()) return Fail(), uint8_t{0};
    const auto byte = static_cast<uint8_t>(rest_[0]);
    rest_.remove_prefix(1);
    return byte;
  }
  void Fail() { is_sound_ = false; }

  std::string_view rest_;
  bool is_sound_ = true;
};

// Reads one field, in any form but a new limit. The reader mustn't be at its end. After a fault
// the result is meaningless, and the caller has to ask IsSound.
HeaderPair ReadField(BlockReader& reader, HpackTable& table) {
  if (reader.Has(kIndexed)) {
    const auto [name, value] = reader.Entry(table, reader.Number(kIndexed.prefix_bits));
    return {std::string(name), std::string(value)};
  }
  const bool is_new = reader.Has(kNewField);
  const uint32_t index = reader.Number(is_new ? kNewField.prefix_bits : kUnindexed.prefix_bits);
  HeaderPair field;
  // Index 0 says that the name is written out; any other index borrows the name of that entry.
  field.first = index == 0 ? reader.Text() : std::string(reader.Entry(table, index).name);
  field.second = reader.Text();
  // The insertion mirrors the one of the encoder. A field that was only half read must not enter.
  if (is_new && reader.IsSound()) table.Insert(field);
  return field;
}

}  // namespace

bool HpackTable::Has(uint32_t index) const {
  return index < kStaticCount + fields_.size();
}

// Has(index) must be true. The views stay valid until the entry is dropped.
HpackTable::Field HpackTable::Get(uint32_t index) const {
  if (index < kStaticCount) return kStaticFields[index];
  const auto& [name, value] = fields_[index - kStaticCount];
  return {name, value};
}

// Goes upwards from 1, so a fixed entry is found before an added one. Starting there also keeps
// the empty entry 0 from matching, since 0 means none.
uint32_t HpackTable::FindExact(std::string_view name, std::string_view value) const {
  for (uint32_t index = 1; Has(index); ++index)
    if (const Field field = Get(index); field.name == name && field.value == value) return index;
  return 0;
}

uint32_t HpackTable::FindName(std::string_view name) const {
  for (uint32_t index = 1; Has(index); ++index)
    if (Get(index).name == name) return index;
  return 0;
}

// Inserting moves every added entry up by one index, so an index found earlier no longer fits. A
// field larger than the limit empties the table, itself included, which is what HPACK prescribes.
void HpackTable::Insert(const HeaderPair& field) {
  fields_.push_front(field);
  size_ += SizeOf(field.first, field.second);
  Trim();
}

void HpackTable::SetLimit(int limit) {
  if (limit == limit_) return;
  limit_ = limit;
  // Remembers a dip between two blocks: after 4096, 0 and 4096 again the limit looks unchanged,
  // but the entries are gone.
  lowest_limit_ = std::min(lowest_limit_, limit);
  has_new_limit_ = true;
  Trim();
}

void HpackTable::Trim() {
  // Drops the oldest first. An empty table has size 0, so back() isn't reached without an entry.
  for (; size_ > limit_; fields_.pop_back()) size_ -= SizeOf(fields_.back().first, fields_.back().second);
}

// RFC 7541, 4.2: the other side has to drop what was dropped here in between.
void HpackTable::WriteLimits(std::string* block) {
  // After a dip to 0 and back to 4096, this writes 20 for the 0 and the next step 3F E1 1F for the
  // 4096.
  if (has_new_limit_ && lowest_limit_ < limit_)
    WriteNumber(static_cast<uint32_t>(lowest_limit_), kNewLimit, block);
  if (has_new_limit_) WriteNumber(static_cast<uint32_t>(limit_), kNewLimit, block);
  has_new_limit_ = false;
  lowest_limit_ = limit_;
}

// The counterpart of BlockReader::Number: 255 with 7 prefix bits and pattern 0x80 becomes FF 80
// 01. A value equal to the mask needs a further byte, so 127 becomes FF 00.
void HpackEncodeInteger(uint32_t value, int prefix_bits, uint8_t pattern, std::string* out) {
  const uint32_t mask = (1U << prefix_bits) - 1;
  *out += static_cast<char>(pattern | std::min(value, mask));
  if (value < mask) return;
  for (value -= mask; value >= 0x80; value >>= 7) *out += static_cast<char>(0x80 | (value & 0x7F));
  *out += static_cast<char>(value);
}

void HpackEncodeHeaders(const std::vector<HeaderPair>& headers, std::string_view unindexed, HpackTable& table,
                        std::string* block) {
  // New limits have to stand at the front, before any index that counts on the entries already
  // dropped.
  table.WriteLimits(block);
  for (const HeaderPair& header : headers) {
    const auto& [name, value] = header;
    // A field that is in the table as a whole takes just its index. After ":method" with "PUT" was
    // sent as a new field, it is the byte BE, index 62, as long as it is the newest.
    if (const uint32_t index = table.FindExact(name, value)) {
      WriteNumber(index, kIndexed, block);
      continue;
    }
    const bool enters = !ListHas(unindexed, name);
    // Looked up before Insert, because the decoder resolves the index before it adds the field.
    const uint32_t index = table.FindName(name);
    WriteNumber(index, enters ? kNewField : kUnindexed, block);
    if (index == 0) WriteText(name, block);
    WriteText(value, block);
    if (enters) table.Insert(header);
  }
}

HpackResult HpackDecodeHeaders(std::string_view block, HpackTable& table, size_t* room,
                               std::vector<HeaderPair>* headers) {
  for (BlockReader reader(block); !reader.IsAtEnd();) {
    // The bit for a new limit means that only if both higher ones are clear; otherwise it is part
    // of an index.
    if (!reader.Has(kIndexed) && !reader.Has(kNewField) && reader.Has(kNewLimit)) {
      const uint32_t limit = reader.Number(kNewLimit.prefix_bits);
      // kUsualLimit is the most that this side keeps, so a larger limit makes the block bad.
      if (!reader.IsSound() || limit > HpackTable::kUsualLimit) return HpackResult::kBadBlock;
      table.SetLimit(static_cast<int>(limit));
      continue;
    }
    HeaderPair field = ReadField(reader, table);
    if (!reader.IsSound()) return HpackResult::kBadBlock;
    const auto size = static_cast<size_t>(SizeOf(field.first, field.second));
    // Compared before subtracting, as the room is unsigned and would wrap around. Decoding stops
    // here with the table partly updated, so later blocks can't be decoded reliably with it.
    if (size > *room) return HpackResult::kTooLarge;
    *room -= size;
    headers->push_back(std::move(field));
  }
  return HpackResult::kGood;
}

}  // namespace tarn
