// The machine's registry: keys below HKEY_LOCAL_MACHINE, named by their path, and typed values; a path that begins with
// HKEY_CURRENT_USER leads to the user's own. Names are compared without case. A machine where nothing was ever installed
// counts the driver as installed for every product, and its registry lives as long as the process. From the first product
// on it is saved in the machine's state folder, and all processes have the same. Functions return an error number and leave
// it as the thread's last error; kNoMoreItems ends an enumeration. Any thread may call.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace tarn::platform {

enum class RegistryType : uint32_t {
  kNone = 0,
  kText = 1,
  kExpandableText = 2,
  kBinary = 3,
  kNumber = 4,
  kTexts = 7
};

struct RegistryValue {
  RegistryType type = RegistryType::kNone;
  std::vector<uint8_t> data;  // texts are UTF-16 with their terminator

  std::u16string Text() const;                // up to the first terminator
  std::vector<std::u16string> Texts() const;  // those of a list
  uint32_t Number() const;                    // 0 for anything but a number
};
RegistryValue RegistryNumber(uint32_t number);
RegistryValue RegistryText(std::u16string_view text, RegistryType type = RegistryType::kText);

[[nodiscard]] int RegistryRead(std::u16string_view key, std::u16string_view name, RegistryValue* value);
[[nodiscard]] int RegistryWrite(std::u16string_view key, std::u16string_view name,
                                const RegistryValue& value);
struct NamedValue {
  std::u16string name;
  RegistryValue value;
};
[[nodiscard]] int RegistryWriteAll(std::u16string_view key, const std::vector<NamedValue>& values);
[[nodiscard]] int RegistryDeleteValue(std::u16string_view key, std::u16string_view name);
[[nodiscard]] int RegistryDeleteKey(
    std::u16string_view key);  // one that has keys below it stays: kAccessDenied
[[nodiscard]] int RegistryDeleteTree(std::u16string_view key);  // with all below it
[[nodiscard]] int RegistryEnumValue(std::u16string_view key, int index, std::u16string* name,
                                    RegistryValue* value);
[[nodiscard]] int RegistryEnumKey(std::u16string_view key, int index, std::u16string* name);

constexpr std::u16string_view kServicesKey = u"SYSTEM\\CurrentControlSet\\Services";

// For the services that stand in the registry (setup/services.h).

struct RegistryVersion {
  uint64_t machine = 0;  // a test may play another one
  uint64_t version = 0;  // another one after each change
};
RegistryVersion CurrentRegistryVersion();

// The driver of a machine where nothing was ever installed. What is forgotten is no product's any more; `keep_service`
// leaves the rest of it.
bool HasPretendedDriver();
void ForgetPretendedDriver(bool keep_service);

// The first installation on a machine, to be made with the machine's lock; on any other it does nothing. Until it succeeds
// the machine counts as new: one that fails leaves no trace, nor does one whose process was killed.
class FirstInstallation {
 public:
  FirstInstallation();
  ~FirstInstallation();
  FirstInstallation(const FirstInstallation&) = delete;
  FirstInstallation& operator=(const FirstInstallation&) = delete;

  [[nodiscard]] int Succeed();

 private:
  bool is_first_ = false;
};

constexpr std::u16string_view kBusGuid = u"{5D1B7A5E-3C0F-4E62-9A83-7F2E61C4B0D9}";  // of the storage bus

// Which start of the computer the registry was last used in: a value of its own.
constexpr std::u16string_view kSessionManager = u"SYSTEM\\CurrentControlSet\\Control\\Session Manager";
constexpr const char16_t* kBootId = u"BootId";
std::u16string CurrentBootId();

// A test's machine: an empty registry for as long as this lives, or a fresh machine's with the driver installed.
class TestRegistry {
 public:
  enum class Machine { kBare, kFresh };
  explicit TestRegistry(Machine machine = Machine::kBare);
  ~TestRegistry();
  TestRegistry(const TestRegistry&) = delete;
  TestRegistry& operator=(const TestRegistry&) = delete;
};

}  // namespace tarn::platform
