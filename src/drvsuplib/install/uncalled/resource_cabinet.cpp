#include "drvsuplib/install/uncalled/resource_cabinet.h"

#include "drvsuplib/errors.h"
#include "drvsuplib/install/folders.h"
#include "drvsuplib/misc/log.h"
#include "platform/files/files.h"
#include "platform/files/names.h"
#include "platform/modules/resources.h"

namespace tarn {

namespace {

// Where others may have put a file, or a link, of that name: nothing of theirs is ever written to.
class TemporaryFile {
 public:
  explicit TemporaryFile(std::u16string path) : path_(std::move(path)) {}
  ~TemporaryFile() {
    const int last_error = platform::GetLastError();
    if (is_ours_) (void)!platform::DeleteFile(path_.c_str());
    platform::SetLastError(last_error);
  }
  TemporaryFile(const TemporaryFile&) = delete;
  TemporaryFile& operator=(const TemporaryFile&) = delete;

  bool Write(const std::vector<uint8_t>& data) {
    (void)!platform::DeleteFile(path_.c_str());
    platform::File file;
    const platform::FileOptions options = {.access = platform::FileAccess::kWrite,
                                           .disposition = platform::Disposition::kCreateNew};
    is_ours_ = platform::CreateFile(path_.c_str(), options, &file) == 0;
    if (!is_ours_) return DsLogCallFailure("CreateFile"), false;
    return platform::WriteFile(file, data.data(), data.size()) == 0 || (DsLogCallFailure("WriteFile"), false);
  }

 private:
  const std::u16string path_;
  bool is_ours_ = false;
};

}  // namespace

bool DsInstallCabFromResource(uint32_t resource, CabModules modules, const CabInstallation& installation,
                              uint32_t* restart) {
  std::vector<uint8_t> data;
  if (platform::LoadResource(resource, u"CAB", &data) != 0 &&
      platform::LoadResource(resource, platform::kRawData, &data) != 0)
    return DsLogCallFailure("FindResource"), false;
  modules.cabinet = DsGetTempDirectory(u"{00000000-0000-0000-0000-000000000000}.cab");
  if (modules.cabinet.empty()) return false;
  TemporaryFile file(modules.cabinet);
  return file.Write(data) && DsInstallCab(std::move(modules), installation, restart);
}

}  // namespace tarn
