#include "platform/driver/kernel/reparse_data.h"

#include <sys/stat.h>
#include <sys/sysmacros.h>

#include "platform/driver/kernel/conversions.h"

namespace tarn::platform::driver {

namespace {

// All begin with the tag and the length of what follows the header.
constexpr size_t kLength = 4, kHeader = 8;

// Two names in one buffer, and whether they are relative.
struct LinkData {
  enum : uint32_t {
    kSubstituteOffset = 8,
    kSubstituteBytes = 10,
    kPrintOffset = 12,
    kPrintBytes = 14,
    kFlags = 16,
    kNames = 20,
  };
  static constexpr uint32_t kRelative = 1;
};

// What NFS servers keep: the type as a word, and a device's two numbers.
struct SpecialData {
  enum : uint32_t { kType = 8, kMajor = 16, kMinor = 20, kSize = 16, kDeviceSize = 24 };
};
constexpr struct {
  mode_t type;
  uint64_t word;
} kSpecialTypes[] = {{S_IFIFO, 0x4F464946}, {S_IFSOCK, 0x4B434F53}, {S_IFCHR, 0x524843}, {S_IFBLK, 0x4B4C42}};

Buffer MakeData(uint32_t tag, size_t size) {
  Buffer data(size);
  std::memset(data.data(), 0, size);
  Store(data, 0, tag);
  Store(data, kLength, static_cast<uint16_t>(size - kHeader));
  return data;
}

}  // namespace

// Both names are the same text.
Buffer MakeLinkData(const std::u16string& target, bool is_relative) {
  auto bytes = static_cast<uint16_t>(target.size() * 2);
  Buffer data = MakeData(ReparseTag::kSymbolicLink, LinkData::kNames + bytes);
  Store(data, LinkData::kSubstituteBytes, bytes);
  Store(data, LinkData::kPrintBytes, bytes);
  Store(data, LinkData::kFlags, is_relative ? LinkData::kRelative : 0);
  std::memcpy(data.data() + LinkData::kNames, target.data(), bytes);
  return data;
}

std::string TargetOf(const Buffer& data) {
  if (data.size() < LinkData::kNames || Load<uint32_t>(data, 0) != ReparseTag::kSymbolicLink) return {};
  size_t offset = LinkData::kNames + Load<uint16_t>(data, LinkData::kPrintOffset);
  size_t bytes = Load<uint16_t>(data, LinkData::kPrintBytes);
  if (offset + bytes > data.size()) return {};
  std::u16string target(bytes / 2, u'\0');
  std::memcpy(target.data(), data.data() + offset, target.size() * 2);
  return HostText(target);
}

Buffer MakeSpecialData(const SpecialFile& file) {
  const bool is_device = S_ISCHR(file.type) || S_ISBLK(file.type);
  Buffer data = MakeData(ReparseTag::kSpecialFile, is_device ? SpecialData::kDeviceSize : SpecialData::kSize);
  for (const auto& row : kSpecialTypes)
    if (row.type == file.type) Store(data, SpecialData::kType, row.word);
  if (is_device) {
    Store(data, SpecialData::kMajor, uint32_t{major(file.device)});
    Store(data, SpecialData::kMinor, uint32_t{minor(file.device)});
  }
  return data;
}

SpecialFile SpecialFileOf(const Buffer& data) {
  SpecialFile file;
  if (data.size() < SpecialData::kSize || Load<uint32_t>(data, 0) != ReparseTag::kSpecialFile) return file;
  for (const auto& row : kSpecialTypes)
    if (row.word == Load<uint64_t>(data, SpecialData::kType)) file.type = row.type;
  if ((S_ISCHR(file.type) || S_ISBLK(file.type)) && data.size() >= SpecialData::kDeviceSize)
    file.device =
        makedev(Load<uint32_t>(data, SpecialData::kMajor), Load<uint32_t>(data, SpecialData::kMinor));
  return file;
}

}  // namespace tarn::platform::driver
