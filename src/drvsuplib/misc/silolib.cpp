#include "drvsuplib/misc/silolib.h"

#include <charconv>
#include <cstring>
#include <mutex>

#include "drvsuplib/errors.h"
#include "drvsuplib/misc/log.h"
#include "netlib/base/bytes/endian.h"
#include "platform/errors.h"
#include "platform/modules/devices.h"

namespace tarn {

using platform::SystemError;

namespace {

constexpr std::u16string_view kDevicePrefix = u"\\\\?\\{4AADC6C1-6064-436D-8DD1-287536212007}#";
constexpr size_t kMostPathCharacters = 263;

struct SiloControl {
  enum : uint32_t { kAll = 0x222000, kNumberOf = 0x222004, kWithNumber = 0x222008, kCurrent = 0x22200C };
};

std::mutex path_mutex;  // guards the path
std::u16string& DevicePath() {
  static auto& path = *new std::u16string;
  return path;
}

bool SiloLibControlDeviceIoctl(uint32_t code, void* input, uint32_t input_size, void* output,
                               uint32_t output_size, uint32_t* returned = nullptr) {
  std::u16string path;
  {
    std::lock_guard lock(path_mutex);
    path = DevicePath();
  }
  if (path.empty()) {
    DsLogWrite(platform::EventType::kError,
               "SiloLibControlDeviceIoctl says: silo library not initialized (yet?)");
    platform::SetLastError(DriverError::kNotInitialized);
    return false;
  }
  platform::DeviceHandle device = platform::OpenDevice(path.c_str());
  if (device == platform::kNoDevice) {
    DsLogCallFailure("CreateFile");
    return false;
  }
  bool sent = platform::DeviceIoControl(device, code, input, input_size, output, output_size, returned);
  int error = platform::GetLastError();
  if (!sent && error != SystemError::kInvalidFunction && error != SystemError::kMoreData)
    DsLogCallFailure("DeviceIoControl");
  platform::CloseDevice(device);
  return sent;
}

// One question with an answer of known size.
template <typename Answer>
bool Ask(uint32_t code, void* question, uint32_t question_size, Answer* answer) {
  if (SiloLibControlDeviceIoctl(code, question, question_size, answer, sizeof *answer)) return true;
  if (platform::GetLastError() == SystemError::kInvalidFunction) platform::SetLastError(0);
  return false;
}

// 0 for anything but a decimal number.
uint32_t NumberOf(std::u16string_view text) {
  std::string digits(text.begin(), text.end());
  uint32_t number = 0;
  auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), number);
  return error == std::errc{} && end == digits.data() + digits.size() ? number : 0;
}

// Records follow one another: the distance to the next one, the id, the name with its end.
std::vector<SiloLibSilo> ReadSilos(const std::vector<uint8_t>& records) {
  constexpr size_t kName = sizeof(uint32_t) + sizeof(platform::Guid);
  std::vector<SiloLibSilo> silos;
  for (size_t at = 0; records.size() - at >= kName;) {
    SiloLibSilo silo;
    std::memcpy(silo.id.data(), &records[at + sizeof(uint32_t)], silo.id.size());
    for (size_t i = at + kName; i + sizeof(char16_t) <= records.size(); i += sizeof(char16_t)) {
      char16_t c = LoadLittle<uint16_t>(&records[i]);
      if (c == 0) break;
      silo.name.push_back(c);
    }
    silos.push_back(std::move(silo));
    auto next = LoadLittle<uint32_t>(&records[at]);
    if (next < kName || next > records.size() - at) break;
    at += next;
  }
  return silos;
}

}  // namespace

bool SiloLibOpenControlDevice(std::u16string_view service) {
  std::u16string path = std::u16string(kDevicePrefix) + std::u16string(service);
  if (path.size() > kMostPathCharacters) {
    platform::SetLastError(DriverError::kBufferOverflow);
    DsLogCallFailure("SiloLibOpenControlDevice");
    return false;
  }
  std::lock_guard lock(path_mutex);
  DevicePath() = std::move(path);
  return true;
}

bool SiloLibIsInitialized() {
  std::lock_guard lock(path_mutex);
  return !DevicePath().empty();
}

bool SiloLibIoctl22200C(platform::Guid* current) {
  return Ask(SiloControl::kCurrent, nullptr, 0, current);
}

bool SiloLibIoctl222004(platform::Guid silo, uint32_t* number) {
  return Ask(SiloControl::kNumberOf, &silo, sizeof silo, number);
}

bool SiloLibIoctl222008(uint32_t number, platform::Guid* silo) {
  return Ask(SiloControl::kWithNumber, &number, sizeof number, silo);
}

bool SiloLibGetSiloIdFromText(std::u16string_view text, platform::Guid* silo) {
  if (platform::CLSIDFromString(text, silo)) return true;
  uint32_t number = NumberOf(text);
  return number != 0 ? SiloLibIoctl222008(number, silo) : Fail(SystemError::kInvalidParameter);
}

bool SiloLibIsCurrentSilo(const platform::Guid& silo) {
  platform::Guid current = {};
  if (!SiloLibIoctl22200C(&current)) return false;
  if (current == silo) return true;
  platform::SetLastError(0);
  return false;
}

bool SiloLibIsAvailable() {
  platform::Guid current = {};
  bool read = SiloLibIoctl22200C(&current);
  bool has_silos = read || platform::GetLastError() != 0;
  platform::SetLastError(0);
  return has_silos && current == kHostSilo;
}

bool SiloLibIoctl222000(std::vector<SiloLibSilo>* silos) {
  constexpr uint32_t kFirstSize = 4096;
  std::vector<uint8_t> records(kFirstSize);
  uint32_t returned = 0;
  while (!SiloLibControlDeviceIoctl(SiloControl::kAll, nullptr, 0, records.data(),
                                    static_cast<uint32_t>(records.size()), &returned)) {
    int error = platform::GetLastError();
    auto needed = LoadLittle<uint32_t>(records.data());
    if (error != SystemError::kMoreData || needed <= records.size()) return false;
    records.assign(needed, 0);
  }
  records.resize(returned);
  *silos = ReadSilos(records);
  return true;
}

}  // namespace tarn
