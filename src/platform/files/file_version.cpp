#include "platform/files/file_version.h"

#include <algorithm>
#include <iterator>
#include <vector>

#include "platform/errors.h"
#include "platform/files/files.h"
#include "platform/files/little_endian.h"

namespace tarn::platform {

// The fixed part begins with its signature and the version of its own layout; the file's version follows.
static constexpr uint8_t kMark[] = {0xBD, 0x04, 0xEF, 0xFE, 0, 0, 1, 0};
static constexpr size_t kRecordSize = sizeof kMark + 2 * sizeof(uint32_t);

int GetFileVersion(const char16_t* name, uint64_t* version) {
  File file;
  if (int error = CreateFile(name, {}, &file)) return error;
  constexpr size_t kPart = 1 << 16;
  std::vector<uint8_t> bytes(kPart);
  for (uint64_t offset = 0;;
       offset += kPart - kRecordSize) {  // a record across two parts is whole in the second
    size_t read = 0;
    if (int error = ReadFile(file, offset, bytes.data(), bytes.size(), &read)) return error;
    const auto end = bytes.begin() + static_cast<ptrdiff_t>(read);
    const auto found = std::search(bytes.begin(), end, std::begin(kMark), std::end(kMark));
    if (end - found >= static_cast<ptrdiff_t>(kRecordSize)) {
      const uint8_t* halves = &*found + sizeof kMark;
      *version = uint64_t{ReadLittle<uint32_t>(halves)} << 32 | ReadLittle<uint32_t>(halves + 4);
      return 0;
    }
    if (read < kPart) return FailWith(kNoVersionInFile);
  }
}

}  // namespace tarn::platform
