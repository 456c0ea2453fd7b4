// The bytes that every page of a container begins with. This is the one place that knows their offsets.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>

#include "netlib/base/bytes/endian.h"

namespace tarn::vault {

inline constexpr uint32_t kSmallestPage = 512;
inline constexpr uint32_t kLargestPage = 65536;
inline constexpr uint32_t kPageHeaderSize = 32;
inline constexpr uint32_t kSectorSize = 512;  // written whole or not at all, whatever happens

struct PageOffset {
  enum : uint32_t {
    kChecksum = 0,
    kGeneration = 4,  // open marker of the mount that stamped the page
    kType = 8,
    kState = 9,
    kPosition = 10,  // while the page moves: place of the reference in its owner, plus 1; or kAdoptsPages
    kOwner = 12,
    kLink = 16,  // the page journaled before this one
    kHome = 20,  // of a journaled working copy the page that it is a copy of
    kNext = 24,  // in chains; the rest of the header belongs to the page's type
  };
};

// Until its commit is applied: the page becomes the owner of all that it refers to.
inline constexpr uint16_t kAdoptsPages = 0xFFFF;

struct PageType {
  enum : uint8_t {
    kNone = 0,
    kRecords = 2,
    kDirectory = 3,
    kNameChain = 4,
    kValueChain = 5,
    kData = 6,
    kDataLeaf = 7,
    kDataIndex = 8,
    kMask = 0x0F,
    kPlain = 0x80,  // never encrypted
    kBitmap = 0x81,
  };
};

// All but those of the bitmap, which change in place: when large they are often mostly empty, and have no room on the disk
// for that.
constexpr bool IsTrimmedType(uint8_t type) {
  return type >= PageType::kRecords && type <= PageType::kDataIndex;
}

// What a transaction did to a page. The values are on the disk: recovery acts by them.
struct PageState {
  enum : uint8_t {
    kNone = 0,
    kNew = 1,
    kReleased = 2,
    kNewReleased = 3,
    kCopied = 4,  // committed page with a working copy, named by its link
    kCopiedReleased = 6,
    kCopy = 8,
    kCopyReleased = 10,
    kMovedTo = 17,
    kMovedFrom = 18,  // the link names the new location
    kMask = 0x1F,
    kKeep = 31,  // as an argument: leave the state as it is
  };
};

// Whether the commit takes the page out of use.
constexpr bool IsFreedByCommit(uint8_t state) {
  return (state & 2) != 0 || state == PageState::kCopy;
}

// Whether only the transaction knows the page, so that a rollback frees it.
constexpr bool IsFreedByRollback(uint8_t state) {
  return (state & 9) != 0;
}

inline bool IsZero(const uint8_t* bytes, size_t length) {
  return length == 0 || (bytes[0] == 0 && std::memcmp(bytes, bytes + 1, length - 1) == 0);
}

// A look at the header of a page somebody else holds.
class PageView {
 public:
  explicit PageView(uint8_t* bytes) : bytes_(bytes) {}

  uint8_t* bytes() const { return bytes_; }

  template <typename Integer>
  Integer Get(uint32_t offset) const {
    return LoadLittle<Integer>(bytes_ + offset);
  }
  template <typename Integer>
  void Set(uint32_t offset, Integer value) const {
    StoreLittle<Integer>(bytes_ + offset, value);
  }

  uint32_t Checksum() const { return Get<uint32_t>(PageOffset::kChecksum); }
  uint32_t Generation() const { return Get<uint32_t>(PageOffset::kGeneration); }
  void SetGeneration(uint32_t generation) const { Set(PageOffset::kGeneration, generation); }
  uint8_t TypeByte() const { return bytes_[PageOffset::kType]; }
  void SetTypeByte(uint8_t type) const { bytes_[PageOffset::kType] = type; }
  uint8_t Type() const { return TypeByte() & PageType::kMask; }
  uint8_t State() const { return bytes_[PageOffset::kState] & PageState::kMask; }
  void SetState(uint8_t state) const {
    uint8_t& byte = bytes_[PageOffset::kState];
    byte = static_cast<uint8_t>((byte & ~PageState::kMask) | (state & PageState::kMask));
  }
  uint32_t Owner() const { return Get<uint32_t>(PageOffset::kOwner); }
  void SetOwner(uint32_t owner) const { Set(PageOffset::kOwner, owner); }
  uint32_t Link() const { return Get<uint32_t>(PageOffset::kLink); }
  void SetLink(uint32_t link) const { Set(PageOffset::kLink, link); }

 private:
  uint8_t* bytes_;
};

}  // namespace tarn::vault
