// Security identifiers and self-relative descriptors, as programs and the driver hand them over. All lengths are checked.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

namespace tarn::platform {

// The length of the identifier that the bytes begin with; 0 when they hold no valid one.
size_t GetLengthSid(std::span<const uint8_t> bytes);
std::vector<uint8_t> MakeSid(uint8_t authority, std::span<const uint32_t> sub_authorities);
bool EqualSid(std::span<const uint8_t> a, std::span<const uint8_t> b);  // false unless both are valid

struct DescriptorControl {
  enum : uint16_t { kDaclPresent = 0x4, kSaclPresent = 0x10, kSelfRelative = 0x8000 };
};

struct SecurityDescriptor {
  uint16_t control = 0;
  std::span<const uint8_t> owner;  // empty when there is none
  std::span<const uint8_t> group;
  std::span<const uint8_t> dacl;  // the list of who may do what
};

// Whom a file belongs to on this system, and the twelve permission bits.
struct FileOwner {
  uint32_t mode = 0;
  uint32_t user = 0;
  uint32_t group = 0;
  bool operator==(const FileOwner&) const = default;
};

// A descriptor holds them as others write it: the owner S-1-22-1-USER, the group S-1-22-2-GROUP, entries for owner, group
// and everybody, and the exact bits as an entry for S-1-5-88-3-MODE that denies nothing.
using OwnerDescriptor = std::array<uint8_t, 156>;
OwnerDescriptor MakeSecurityDescriptor(const FileOwner& owner);
// What a descriptor doesn't tell stays as it was; without exact bits they follow from the entries.
[[nodiscard]] int ReadFileOwner(std::span<const uint8_t> descriptor, FileOwner* owner);

// kInvalidSecurityDescriptor for bytes that are no self-relative descriptor, or whose identifiers lie outside.
constexpr int kInvalidSecurityDescriptor = 1338;
[[nodiscard]] int ReadSecurityDescriptor(std::span<const uint8_t> bytes, SecurityDescriptor* descriptor);

}  // namespace tarn::platform
