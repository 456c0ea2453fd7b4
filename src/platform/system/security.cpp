#include "platform/system/security.h"

#include <algorithm>
#include <cstring>

#include "platform/errors.h"

namespace tarn::platform {

namespace {

// Revision, sub-authority count, six bytes of authority, then four for each sub-authority.
struct Sid {
  static constexpr size_t kRevision = 0, kCount = 1, kAuthority = 2, kSubAuthorities = 8;
};

struct Header {
  enum : size_t { kRevision = 0, kControl = 2, kOwner = 4, kGroup = 8, kDacl = 16, kSize = 20 };
};

// Revision, a gap, the size and the number of entries, which follow.
struct Acl {
  enum : size_t { kRevision = 0, kBytes = 2, kCount = 4, kEntries = 8 };
};

struct Ace {
  enum : size_t { kType = 0, kBytes = 2, kMask = 4, kSid = 8 };
  enum : uint8_t { kAllowed = 0, kDenied = 1 };
};

template <typename Number>
Number Load(std::span<const uint8_t> bytes, size_t offset) {
  Number number;
  std::memcpy(&number, &bytes[offset], sizeof number);
  return number;
}

// The identifiers of this system's users, groups and permission bits begin so; the last part is the number.
struct NumberedSid {
  uint8_t authority;
  uint8_t count;
  uint32_t first[2];
};
constexpr NumberedSid kUser = {22, 2, {1}}, kGroup = {22, 2, {2}}, kMode = {5, 3, {88, 3}},
                      kWorld = {1, 1, {}};

bool ReadSid(std::span<const uint8_t> sid, const NumberedSid& start, uint32_t* number) {
  const size_t length = GetLengthSid(sid);
  if (length == 0 || sid[Sid::kCount] != start.count) return false;
  for (size_t i = Sid::kAuthority; i < Sid::kSubAuthorities; ++i)
    if (sid[i] != (i + 1 == Sid::kSubAuthorities ? start.authority : 0)) return false;
  for (size_t i = 0; i + 1 < start.count; ++i)
    if (Load<uint32_t>(sid, Sid::kSubAuthorities + 4 * i) != start.first[i]) return false;
  *number = Load<uint32_t>(sid, length - 4);
  return true;
}

// What one of owner, group and everybody may do, as three bits.
struct Right {
  uint32_t bit;
  uint32_t mask;
  uint32_t deciding;
};
constexpr Right kRights[] = {{4, 0x120089, 0x1}, {2, 0x120116, 0x2}, {1, 0x1200A0, 0x20}};
constexpr uint32_t kEverything = 0x10000000;

uint32_t MaskOf(uint32_t bits) {
  uint32_t mask = 0;
  for (const Right& right : kRights)
    if (bits & right.bit) mask |= right.mask;
  return mask;
}
uint32_t BitsOf(uint32_t mask) {
  uint32_t bits = 0;
  for (const Right& right : kRights)
    if (mask & (right.deciding | kEverything)) bits |= right.bit;
  return bits;
}

// Writes the parts of a file's descriptor one behind the other.
class DescriptorWriter {
 public:
  size_t Size() const { return size_; }
  const OwnerDescriptor& Bytes() const { return bytes_; }

  template <typename Number>
  void Put(Number number) {
    PutAt(size_, number);
    size_ += sizeof number;
  }
  template <typename Number>
  void PutAt(size_t offset, Number number) {
    std::memcpy(&bytes_[offset], &number, sizeof number);
  }
  void PutSid(const NumberedSid& start, uint32_t number) {
    Put<uint8_t>(1);
    Put(start.count);
    size_ += Sid::kSubAuthorities - 1 - Sid::kAuthority;  // zeros
    Put(start.authority);
    for (int i = 0; i + 1 < start.count; ++i) Put(start.first[i]);
    Put(number);
  }
  void PutAce(uint8_t type, uint32_t mask, const NumberedSid& start, uint32_t number) {
    Put<uint16_t>(type);
    Put(static_cast<uint16_t>(Ace::kSid + Sid::kSubAuthorities + 4 * start.count));
    Put(mask);
    PutSid(start, number);
  }

 private:
  OwnerDescriptor bytes_{};
  size_t size_ = 0;
};

// The permission bits that a list of entries stands for.
uint32_t ReadMode(const SecurityDescriptor& descriptor) {
  uint32_t mode = 0, exact;
  std::span<const uint8_t> rest = descriptor.dacl.subspan(Acl::kEntries);
  for (int i = Load<uint16_t>(descriptor.dacl, Acl::kCount); i > 0 && rest.size() > Ace::kSid; --i) {
    const size_t bytes = Load<uint16_t>(rest, Ace::kBytes);
    if (bytes <= Ace::kSid || bytes > rest.size()) break;
    std::span<const uint8_t> sid = rest.subspan(Ace::kSid, bytes - Ace::kSid);
    if (ReadSid(sid, kMode, &exact)) return exact;
    const uint32_t bits = rest[Ace::kType] == Ace::kAllowed ? BitsOf(Load<uint32_t>(rest, Ace::kMask)) : 0;
    uint32_t everybody;
    if (ReadSid(sid, kWorld, &everybody) && everybody == 0) mode |= bits * 0111;
    if (EqualSid(sid, descriptor.group)) mode |= bits << 3;
    if (EqualSid(sid, descriptor.owner)) mode |= bits << 6;
    rest = rest.subspan(bytes);
  }
  return mode;
}

bool FindSid(std::span<const uint8_t> bytes, size_t field, std::span<const uint8_t>* sid) {
  uint32_t offset;
  std::memcpy(&offset, &bytes[field], sizeof offset);
  if (offset == 0) return true;
  if (offset < Header::kSize || offset > bytes.size()) return false;
  *sid = bytes.subspan(offset, GetLengthSid(bytes.subspan(offset)));
  return !sid->empty();
}

}  // namespace

size_t GetLengthSid(std::span<const uint8_t> bytes) {
  constexpr uint8_t kRevision = 1, kMostSubAuthorities = 15;
  if (bytes.size() < Sid::kSubAuthorities || bytes[Sid::kRevision] != kRevision) return 0;
  if (bytes[Sid::kCount] > kMostSubAuthorities) return 0;
  size_t length = Sid::kSubAuthorities + 4 * bytes[Sid::kCount];
  return length <= bytes.size() ? length : 0;
}

std::vector<uint8_t> MakeSid(uint8_t authority, std::span<const uint32_t> sub_authorities) {
  std::vector<uint8_t> sid(Sid::kSubAuthorities + 4 * sub_authorities.size());
  sid[Sid::kRevision] = 1;
  sid[Sid::kCount] = static_cast<uint8_t>(sub_authorities.size());
  sid[Sid::kSubAuthorities - 1] = authority;
  std::memcpy(&sid[Sid::kSubAuthorities], sub_authorities.data(), 4 * sub_authorities.size());
  return sid;
}

bool EqualSid(std::span<const uint8_t> a, std::span<const uint8_t> b) {
  size_t length = GetLengthSid(a);
  return length != 0 && length == GetLengthSid(b) && std::equal(a.begin(), a.begin() + length, b.begin());
}

int ReadSecurityDescriptor(std::span<const uint8_t> bytes, SecurityDescriptor* descriptor) {
  if (bytes.size() < Header::kSize || bytes[Header::kRevision] != 1)
    return FailWith(kInvalidSecurityDescriptor);
  SecurityDescriptor read;
  std::memcpy(&read.control, &bytes[Header::kControl], sizeof read.control);
  if (!(read.control & DescriptorControl::kSelfRelative) || !FindSid(bytes, Header::kOwner, &read.owner) ||
      !FindSid(bytes, Header::kGroup, &read.group))
    return FailWith(kInvalidSecurityDescriptor);
  auto dacl = Load<uint32_t>(bytes, Header::kDacl);
  if ((read.control & DescriptorControl::kDaclPresent) && dacl != 0) {
    if (dacl > bytes.size() || bytes.size() - dacl < Acl::kEntries)
      return FailWith(kInvalidSecurityDescriptor);
    read.dacl = bytes.subspan(dacl);
  }
  *descriptor = read;
  return 0;
}

OwnerDescriptor MakeSecurityDescriptor(const FileOwner& owner) {
  DescriptorWriter writer;
  writer.Put<uint16_t>(1);
  writer.Put<uint16_t>(DescriptorControl::kSelfRelative | DescriptorControl::kDaclPresent);
  for (size_t i = writer.Size(); i < Header::kSize; i += 4) writer.Put<uint32_t>(0);
  writer.PutAt(Header::kOwner, static_cast<uint32_t>(writer.Size()));
  writer.PutSid(kUser, owner.user);
  writer.PutAt(Header::kGroup, static_cast<uint32_t>(writer.Size()));
  writer.PutSid(kGroup, owner.group);

  const size_t acl = writer.Size();
  writer.PutAt(Header::kDacl, static_cast<uint32_t>(acl));
  writer.Put<uint16_t>(2);
  writer.Put(static_cast<uint16_t>(std::tuple_size_v<OwnerDescriptor> - acl));
  writer.Put<uint32_t>(4);  // entries
  writer.PutAce(Ace::kDenied, 0, kMode, owner.mode);
  writer.PutAce(Ace::kAllowed, MaskOf(owner.mode >> 6 & 7), kUser, owner.user);
  writer.PutAce(Ace::kAllowed, MaskOf(owner.mode >> 3 & 7), kGroup, owner.group);
  writer.PutAce(Ace::kAllowed, MaskOf(owner.mode & 7), kWorld, 0);
  return writer.Bytes();
}

int ReadFileOwner(std::span<const uint8_t> bytes, FileOwner* owner) {
  SecurityDescriptor descriptor;
  if (int error = ReadSecurityDescriptor(bytes, &descriptor)) return error;
  ReadSid(descriptor.owner, kUser, &owner->user);
  ReadSid(descriptor.group, kGroup, &owner->group);
  constexpr uint32_t kAllBits = 07777;
  if (!descriptor.dacl.empty()) owner->mode = ReadMode(descriptor) & kAllBits;
  return 0;
}

}  // namespace tarn::platform
