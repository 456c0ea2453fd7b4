// Of all bytes in turn, from the first sum on, which an empty file has (FNV-1a).
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

constexpr int64_t kFirstChecksum = 0x4bf29ce484222325;

inline int64_t AddToChecksum(int64_t sum, const char* bytes, size_t count) {
  constexpr uint64_t kPrime = 0x100000001b3;
  auto value = static_cast<uint64_t>(sum);
  for (const char byte : std::span(bytes, count)) value = (value ^ static_cast<uint8_t>(byte)) * kPrime;
  return static_cast<int64_t>(value);
}
