#include "drvsuplib/install/inf.h"

#include <charconv>

#include "drvsuplib/errors.h"
#include "drvsuplib/install/files.h"
#include "drvsuplib/misc/log.h"
#include "drvsuplib/misc/machines.h"
#include "platform/files/paths.h"
#include "platform/files/search.h"
#include "platform/setup/inf.h"
#include "platform/text/ascii.h"

namespace tarn {

using platform::InfFile;
using platform::InfLine;
using platform::SystemError;

namespace {

// One INF while it is read. The first step that fails leaves its error, and its name in the event log.
class InfReader {
 public:
  explicit InfReader(const std::u16string& path) : path_(path) {}

  bool Open() { return Check(inf_.Open(path_), "SetupOpenInfFile", path_); }
  bool Find(std::u16string_view section, std::u16string_view key = {}) {
    return Check(inf_.FindFirstLine(section, key, &line_), "SetupFindFirstLine", section);
  }
  bool Field(size_t field, std::u16string* text) {
    if (field >= line_.fields.size()) return Check(SystemError::kInvalidData, "SetupGetStringField", path_);
    *text = line_.fields[field];
    return true;
  }
  bool Number(size_t field, uint32_t* number) {
    return Check(platform::GetIntField(line_, field, number), "SetupGetIntField", path_);
  }

  // The line that names the device: behind its key the install section and the hardware id.
  bool FindDevice() { return Find(u"Manufacturer") && Find(inf_.GetActualSection(line_.Text(1))); }
  std::u16string ActualSection(size_t field) const { return inf_.GetActualSection(line_.Text(field)); }
  const InfFile& File() const { return inf_; }

 private:
  static bool Check(int error, const char* callee, std::u16string_view subject) {
    if (error == 0) return true;
    DsLogCallFailure(callee, error, DsLogFormat("%S", std::u16string(subject).c_str()));
    return Fail(error);
  }

  const std::u16string path_;
  InfFile inf_;
  InfLine line_;
};

// "3.1.2" is 3 and 1 in the upper half; what follows needs a third dot to count.
uint64_t VersionOf(std::u16string_view text) {
  uint64_t parts[4] = {};
  size_t count = 0;
  const std::string digits(text.begin(), text.end());
  const char* next = digits.data();
  const char* end = next + digits.size();
  while (count < std::size(parts)) {
    uint64_t part = 0;
    next = std::from_chars(next, end, part).ptr;
    parts[count++] = part & 0xFFFF;
    if (next == end || *next++ != '.') break;
  }
  if (count < 2) return 0;
  const uint64_t high = parts[0] << 48 | parts[1] << 32;
  return count < std::size(parts) ? high : high | parts[2] << 16 | parts[3];
}

std::u16string_view FolderOf(std::u16string_view path) {
  return path.substr(0, path.size() - DsGetFilePart(path).size());
}

}  // namespace

bool DsGetInfDeviceClass(const std::u16string& path, std::u16string* class_guid) {
  InfReader inf(path);
  return inf.Open() && inf.Find(u"Version", u"ClassGuid") && inf.Field(1, class_guid);
}

bool DsGetInfDeviceHardwareId(const std::u16string& path, std::u16string* hardware_id) {
  InfReader inf(path);
  return inf.Open() && inf.FindDevice() && inf.Field(2, hardware_id);
}

bool DsGetInfFileVersion(const std::u16string& path, uint64_t* version) {
  InfReader inf(path);
  std::u16string text;
  if (!inf.Open() || !inf.Find(u"Version", u"DriverVer") || !inf.Field(2, &text)) return false;
  *version = VersionOf(text);
  return true;
}

bool DsGetInfDeviceServiceParameters(const std::u16string& path, DriverKind* kind, std::u16string* name,
                                     std::u16string* binary) {
  InfReader inf(path);
  if (!inf.Open() || !inf.FindDevice()) return false;
  std::u16string service, section, file;
  if (!inf.Find(inf.ActualSection(1) + u".Services") || !inf.Field(1, &service)) return false;
  DriverKind read;
  if (kind != nullptr || binary != nullptr) {
    if (!inf.Field(3, &section)) return false;
  }
  if (kind != nullptr) {
    const bool has_all = inf.Find(section, u"ServiceType") && inf.Number(1, &read.type) &&
                         inf.Find(section, u"StartType") && inf.Number(1, &read.start_type) &&
                         inf.Find(section, u"ErrorControl") && inf.Number(1, &read.error_control);
    if (!has_all) return false;
  }
  if (binary != nullptr && (!inf.Find(section, u"ServiceBinary") || !inf.Field(1, &file))) return false;
  if (kind != nullptr) *kind = read;
  if (name != nullptr) *name = std::move(service);
  if (binary != nullptr) *binary = DsGetFilePart(file);
  return true;
}

bool DsGetInfDeviceServiceName(const std::u16string& path, std::u16string* name) {
  return DsGetInfDeviceServiceParameters(path, nullptr, name, nullptr);
}

bool DsGetInfSourceName(const std::u16string& path, std::u16string_view file_name, std::u16string* source) {
  InfReader inf(path);
  std::u16string full_path;
  if (int error = platform::GetFullPathName(path.c_str(), &full_path)) return Fail(error);
  if (!inf.Open()) return false;
  *source = std::u16string(FolderOf(full_path)) + inf.File().GetSourceName(file_name);
  return true;
}

bool DsGetInstalledInfFileNameByHardwareId(std::u16string_view hardware_id, std::u16string* path) {
  const std::u16string folder = DsGetWindowsDirectory() + u"\\inf\\";
  platform::FindHandle search;
  platform::FindData entry;
  int error = platform::FindFirstFile((folder + u"oem*.inf").c_str(), &search, &entry);
  for (; error == 0; error = platform::FindNextFile(search, &entry)) {
    std::u16string id;
    if (!DsGetInfDeviceHardwareId(folder + entry.name, &id) || !platform::EqualsIgnoreCase(id, hardware_id))
      continue;
    *path = folder + entry.name;
    return true;
  }
  return Fail(error == SystemError::kNoMoreFiles ? SystemError::kFileNotFound : error);
}

bool DsGetInstalledInfFileNameByInf(const std::u16string& inf, std::u16string* path) {
  std::u16string id;
  return DsGetInfDeviceHardwareId(inf, &id) && DsGetInstalledInfFileNameByHardwareId(id, path);
}

}  // namespace tarn
