// Security identifiers and self-relative descriptors, as programs and the driver hand them over. All lengths are checked.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

namespace tarn::platform {

// The length of the identifier that the bytes begin with; 0 when they hold no valid one.
size_t GetLengthSid(std::span<const uint8_t> bytes);
bool EqualSid(std::span<const uint8_t> a, std::span<const uint8_t> b);  // false unless both are valid

struct DescriptorControl {
  enum : uint16_t { kDaclPresent = 0x4, kSaclPresent = 0x10, kSelfRelative = 0x8000 };
};

struct SecurityDescriptor {
  uint16_t control = 0;
  std::span<const uint8_t> owner;  // empty when there is none
  std::span<const uint8_t> group;
};

// kInvalidSecurityDescriptor for bytes that are no self-relative descriptor, or whose identifiers lie outside.
constexpr int kInvalidSecurityDescriptor = 1338;
[[nodiscard]] int ReadSecurityDescriptor(std::span<const uint8_t> bytes, SecurityDescriptor* descriptor);

}  // namespace tarn::platform
