// Times as the container engine keeps them: 100-ns units since 1601-01-01 00:00 UTC, all bits set for none. The
// calendar is the Gregorian one all the way. Pure functions.
#pragma once

#include <cstdint>

namespace tarn::vault {

inline constexpr uint64_t kNoTime = ~uint64_t{0};

struct VaultDateTime {
  uint32_t year = 1601;
  uint32_t month = 1;
  uint32_t day = 1;
  uint32_t hour = 0;
  uint32_t minute = 0;
  uint32_t second = 0;
  uint32_t millisecond = 0;
  uint32_t microsecond = 0;
  bool operator==(const VaultDateTime&) const = default;
};

// The first fills only the date, the second only the time of day.
void VaultDecodeDate(uint64_t time, VaultDateTime* fields);
void VaultDecodeTimeOfDay(uint64_t time, VaultDateTime* fields);
VaultDateTime VaultDecodeDateTime(uint64_t time);

// False, and kNoTime, for fields out of range; years are 1601 to 9999, microseconds are not checked.
bool VaultEncodeDate(uint32_t year, uint32_t month, uint32_t day, uint64_t* time);
bool VaultEncodeTimeOfDay(uint32_t hour, uint32_t minute, uint32_t second, uint32_t millisecond,
                          uint32_t microsecond, uint64_t* units);
bool VaultEncodeDateTime(const VaultDateTime& fields, uint64_t* time);

uint64_t VaultToday();  // 00:00 UTC
bool IsLeapYear(uint32_t year);

struct EntryAttribute {
  enum : uint32_t {
    kFile = 0x1,
    kDirectory = 0x2,
    kStream = 0x4,
    kCompressed = 0x8,
    kEncrypted = 0x10,
    kSymbolicLink = 0x20,
    kReadOnly = 0x40,
    kArchive = 0x80,
    kHidden = 0x100,
    kSystem = 0x200,
    kTemporary = 0x400,
  };
};

// Between the attributes of an entry and those that files outside have. Compression and encryption of a file
// outside say nothing about its entry.
uint32_t VaultMapAttributes(uint32_t entry_attributes);
uint32_t VaultAttributesFromWindows(uint32_t file_attributes);

}  // namespace tarn::vault
