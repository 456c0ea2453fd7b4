// Reads cabinet files: stored or MSZIP folders that lie in one file as a whole. All sums, sizes and offsets are checked, and
// nothing is written but what the callback has named.
#pragma once

#include <cstdint>
#include <functional>
#include <string>

namespace tarn::platform {

enum class CabinetNotice : uint32_t {
  kCabinet = 16,        // first
  kFileInCabinet = 17,  // one of CabinetAnswer; `target` is where it goes
  kFileExtracted = 19,  // with its error; the answer is 0, or an error that ends everything
};
struct CabinetAnswer {
  enum : uint32_t { kStop = 0, kExtract = 1, kLeaveOut = 2 };
};

struct CabinetFile {
  std::u16string name;  // as the cabinet has it, with folders; nobody has looked whether it leads outside
  std::u16string target;
  uint32_t size = 0;
  int error = 0;
};
using CabinetCallback = std::function<uint32_t(CabinetNotice, CabinetFile&)>;

// An error number, also the thread's last error: what the callback gave, its last error after kStop, kInvalidData for
// anything but a sound cabinet. Files get the mode 0700, and replace others.
[[nodiscard]] int SetupIterateCabinet(const char16_t* cabinet, const CabinetCallback& callback);

}  // namespace tarn::platform
