// The system's service control manager, under the names of its functions. Services are keys of the registry; their drivers
// run inside this process, and each process finds those running that start by themselves and whose binary is there. What
// starts follows from the binary's name: "tarn24…" is the file system's driver, which has a storage bus of its own,
// "tarnpnpbus…" the bus, others just run. Functions return an error number and leave it as the thread's last error. Any
// thread may call.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace tarn::platform {

struct ServiceError {
  enum : int {
    kCannotStop = 1052,
    kAlreadyRunning = 1056,
    kDoesNotExist = 1060,
    kNotActive = 1062,
    kMarkedForDelete = 1072,
    kExists = 1073,
  };
};

struct ServiceState {
  enum : uint32_t { kStopped = 1, kStartPending = 2, kStopPending = 3, kRunning = 4 };
};

struct ServiceStatus {
  uint32_t type = 0;
  uint32_t state = 0;
  uint32_t accepted_controls = 0;
  uint32_t exit_code = 0;
  uint32_t specific_exit_code = 0;
  uint32_t checkpoint = 0;
  uint32_t wait_hint = 0;
};

struct ServiceConfig {
  std::u16string display_name;
  uint32_t type = 0;
  uint32_t start_type = 0;
  uint32_t error_control = 0;
  std::u16string binary_path;  // ImageFile says which file that is
  std::u16string load_order_group;
};

enum class ScmAccess { kConnect, kChange };  // to change services is for administrators: kAccessDenied
[[nodiscard]] int OpenSCManager(ScmAccess access);

[[nodiscard]] int OpenService(std::u16string_view name);  // whether it is there
[[nodiscard]] int CreateService(std::u16string_view name, const ServiceConfig& config);
[[nodiscard]] int QueryServiceStatus(std::u16string_view name, ServiceStatus* status);
[[nodiscard]] int StartService(std::u16string_view name);
[[nodiscard]] int StopService(std::u16string_view name);
[[nodiscard]] int DeleteService(
    std::u16string_view name);  // a running one goes when it stops, unless it is kept

// A binary's path as services have it: "\SystemRoot\…", "\??\C:\…", "C:\…", or below the Windows directory.
std::u16string ImageFile(std::u16string_view binary_path);

// For the drivers themselves.

bool IsDriverRunning(std::u16string_view service);    // one of the file system
uint64_t DriverVersion(std::u16string_view service);  // of its binary as it was when it started
bool IsBusRunning();
void CountStorages(int change);  // drivers with storages can't stop
bool CanServiceStop(std::u16string_view service);

// Before something is installed. The machine gets the system's folders, and the driver that it pretended to have ends: with
// a storage it goes on, but no product has it any more.
void PrepareInstallation();

// For tests: the service answers that it can't stop, for as long as this lives or until the computer's restart.
class StubbornService {
 public:
  explicit StubbornService(std::u16string name);
  ~StubbornService();
  StubbornService(const StubbornService&) = delete;
  StubbornService& operator=(const StubbornService&) = delete;

 private:
  const std::u16string name_;
};

}  // namespace tarn::platform
