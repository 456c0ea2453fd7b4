#include "platform/system/security.h"

#include <algorithm>
#include <cstring>

#include "platform/errors.h"

namespace tarn::platform {

namespace {

// Revision, sub-authority count, six bytes of authority, then four for each sub-authority.
struct Sid {
  enum : size_t { kRevision = 0, kCount = 1, kSubAuthorities = 8 };
};

struct Header {
  enum : size_t { kRevision = 0, kControl = 2, kOwner = 4, kGroup = 8, kSize = 20 };
};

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
  *descriptor = read;
  return 0;
}

}  // namespace tarn::platform
