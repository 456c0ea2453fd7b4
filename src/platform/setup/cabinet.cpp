#include "platform/setup/cabinet.h"

#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "platform/errors.h"
#include "platform/files/files.h"
#include "platform/files/little_endian.h"
#include "platform/files/names.h"
#include "platform/files/paths.h"
#include "platform/setup/cabinet_folder.h"
#include "platform/setup/services.h"

namespace tarn::platform {

namespace {

struct Header {
  enum : size_t {
    kMark = 0,
    kFiles = 16,
    kMajorVersion = 25,
    kFolderCount = 26,
    kFileCount = 28,
    kFlags = 30
  };
  enum : size_t { kEnd = 36 };
};
struct HeaderFlag {
  enum : uint16_t { kGoesOnBefore = 1, kGoesOnBehind = 2, kHasReserved = 4 };
};
struct Reserved {
  enum : size_t { kInHeader = 0, kInFolder = 2, kInBlock = 3, kEnd = 4 };
};
struct FolderEntry {
  enum : size_t { kFirstBlock = 0, kBlockCount = 4, kPacking = 6, kEnd = 8 };
};
struct FileEntry {
  enum : size_t { kSize = 0, kOffset = 4, kFolder = 8, kEnd = 16 };
};
constexpr uint8_t kMark[] = {'M', 'S', 'C', 'F'};
constexpr uint8_t kMajorVersion = 1;
constexpr size_t kLongestName = 256;

struct Member {
  CabinetFile file;
  uint32_t offset = 0;  // in its folder
  uint16_t folder = 0;
};

struct Contents {
  std::vector<CabinetFolder> folders;
  std::vector<Member> members;
};

// Hands out the bytes of the cabinet's tables, one record after another.
class Records {
 public:
  explicit Records(const File& file) : file_(file) {}

  void GoTo(uint64_t offset) { offset_ = offset; }
  // Null when the file ends before; the record holds until the next call.
  const uint8_t* Next(size_t size) {
    bytes_.resize(size);
    size_t read = 0;
    if (ReadFile(file_, offset_, bytes_.data(), size, &read) != 0 || read < size) return nullptr;
    offset_ += size;
    return bytes_.data();
  }
  std::optional<std::string> NextText() {
    bytes_.resize(kLongestName + 1);
    size_t read = 0;
    if (ReadFile(file_, offset_, bytes_.data(), bytes_.size(), &read) != 0) return std::nullopt;
    const auto end = std::find(bytes_.begin(), bytes_.begin() + static_cast<ptrdiff_t>(read), 0);
    if (end == bytes_.begin() + static_cast<ptrdiff_t>(read)) return std::nullopt;
    std::string text(bytes_.begin(), end);
    offset_ += text.size() + 1;
    return text;
  }

 private:
  const File& file_;
  uint64_t offset_ = 0;
  std::vector<uint8_t> bytes_;
};

bool ReadFolders(Records* records, size_t count, size_t reserved_in_folder, uint8_t reserved_in_block,
                 std::vector<CabinetFolder>* folders) {
  constexpr uint16_t kPackingMask = 0xF;
  for (; count > 0; --count) {
    const uint8_t* entry = records->Next(FolderEntry::kEnd + reserved_in_folder);
    if (entry == nullptr) return false;
    const auto packing = ReadLittle<uint16_t>(entry + FolderEntry::kPacking) & kPackingMask;
    if (packing > static_cast<uint16_t>(CabinetPacking::kMsZip)) return false;
    folders->push_back({ReadLittle<uint32_t>(entry + FolderEntry::kFirstBlock),
                        ReadLittle<uint16_t>(entry + FolderEntry::kBlockCount),
                        static_cast<CabinetPacking>(packing), reserved_in_block});
  }
  return true;
}

bool ReadMembers(Records* records, size_t count, size_t folder_count, std::vector<Member>* members) {
  for (; count > 0; --count) {
    const uint8_t* entry = records->Next(FileEntry::kEnd);
    if (entry == nullptr) return false;
    Member member;
    member.file.size = ReadLittle<uint32_t>(entry + FileEntry::kSize);
    member.offset = ReadLittle<uint32_t>(entry + FileEntry::kOffset);
    member.folder =
        ReadLittle<uint16_t>(entry + FileEntry::kFolder);  // numbers at the end: in another cabinet
    const std::optional<std::string> name = records->NextText();
    if (!name || name->empty() || member.folder >= folder_count) return false;
    if (WideFromHost(*name, &member.file.name) != 0) return false;
    members->push_back(std::move(member));
  }
  return true;
}

bool ReadContents(const File& file, Contents* contents) {
  Records records(file);
  const uint8_t* bytes = records.Next(Header::kEnd);
  if (bytes == nullptr || !std::equal(std::begin(kMark), std::end(kMark), bytes) ||
      bytes[Header::kMajorVersion] != kMajorVersion)
    return false;
  const auto files = ReadLittle<uint32_t>(bytes + Header::kFiles);
  const auto folder_count = ReadLittle<uint16_t>(bytes + Header::kFolderCount);
  const auto file_count = ReadLittle<uint16_t>(bytes + Header::kFileCount);
  const auto flags = ReadLittle<uint16_t>(bytes + Header::kFlags);
  if (flags & (HeaderFlag::kGoesOnBefore | HeaderFlag::kGoesOnBehind)) return false;
  uint8_t reserved_in_folder = 0, reserved_in_block = 0;
  if (flags & HeaderFlag::kHasReserved) {
    const uint8_t* reserved = records.Next(Reserved::kEnd);
    if (reserved == nullptr) return false;
    reserved_in_folder = reserved[Reserved::kInFolder];
    reserved_in_block = reserved[Reserved::kInBlock];
    records.GoTo(size_t{Header::kEnd} + size_t{Reserved::kEnd} +
                 ReadLittle<uint16_t>(reserved + Reserved::kInHeader));
  }
  if (!ReadFolders(&records, folder_count, reserved_in_folder, reserved_in_block, &contents->folders))
    return false;
  records.GoTo(files);
  return ReadMembers(&records, file_count, folder_count, &contents->members);
}

// Walks through the folders, which can only be read from front to back.
class Unpacker {
 public:
  Unpacker(const File& cabinet, const std::vector<CabinetFolder>& folders)
      : cabinet_(cabinet), folders_(folders) {}

  [[nodiscard]] int Extract(const Member& member) {
    if (int error = GoTo(member)) return error;
    (void)!DeleteFile(member.file.target.c_str());  // never through a link or into a file in use
    File target;
    const FileOptions new_file = {.access = FileAccess::kWrite, .disposition = Disposition::kCreateNew};
    if (int error = CreateFile(member.file.target.c_str(), new_file, &target)) return error;
    if (fchmod(target.Descriptor(), S_IRWXU) != 0) return FailWith(ErrorFromErrno(errno));
    if (int error = Read(member.file.size, &target)) return error;
    return CloseHandle(&target);
  }

 private:
  int GoTo(const Member& member) {
    if (reader_ == nullptr || folder_ != member.folder) {
      folder_ = member.folder;
      reader_ = std::make_unique<CabinetFolderReader>(cabinet_, folders_[folder_]);
    }
    if (member.offset < reader_->position()) return FailWith(SystemError::kInvalidData);
    return Read(member.offset - reader_->position(), nullptr);
  }

  int Read(uint64_t count, const File* target) {
    while (count > 0) {
      std::span<const uint8_t> bytes;
      if (int error = reader_->Read(count, &bytes)) return error;
      if (target != nullptr)
        if (int error = WriteFile(*target, bytes.data(), bytes.size())) return error;
      count -= bytes.size();
    }
    return 0;
  }

  const File& cabinet_;
  const std::vector<CabinetFolder>& folders_;
  std::unique_ptr<CabinetFolderReader> reader_;
  uint16_t folder_ = 0;
};

int Stop(int error) {
  return FailWith(error != 0 ? error : SystemError::kOperationAborted);
}

}  // namespace

int SetupIterateCabinet(const char16_t* cabinet, const CabinetCallback& callback) {
  PrepareInstallation();
  File file;
  if (int error = CreateFile(cabinet, {}, &file)) return error;
  Contents contents;
  if (!ReadContents(file, &contents)) return FailWith(SystemError::kInvalidData);
  CabinetFile itself = {.name = cabinet, .target = {}};
  if (int error = static_cast<int>(callback(CabinetNotice::kCabinet, itself))) return FailWith(error);
  Unpacker unpacker(file, contents.folders);
  for (Member& member : contents.members) {
    const uint32_t answer = callback(CabinetNotice::kFileInCabinet, member.file);
    if (answer == CabinetAnswer::kStop) return Stop(GetLastError());
    if (answer == CabinetAnswer::kLeaveOut) continue;
    member.file.error = unpacker.Extract(member);
    if (int error = static_cast<int>(callback(CabinetNotice::kFileExtracted, member.file)))
      return FailWith(error);
  }
  return 0;
}

}  // namespace tarn::platform
