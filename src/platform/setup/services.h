// The system's service control manager, under the names of its functions. Services are keys of the registry; drivers run
// inside this process, and each process finds those running that start by themselves and whose binary is there. The
// binary's name says what starts: "tarn24*" is the file system's driver, which has the storage bus too. Functions return an
// error number and leave it as the thread's last error. Any thread may call.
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
  std::u16string name;
  std::u16string display_name;
  uint32_t type = 0;
  uint32_t start_type = 0;
  uint32_t error_control = 0;
  std::u16string binary_path;
  std::u16string load_order_group;
};

enum class ScmAccess { kConnect, kChange };  // to change services is for administrators: kAccessDenied
[[nodiscard]] int OpenSCManager(ScmAccess access);

[[nodiscard]] int CreateService(const ServiceConfig& config);
[[nodiscard]] int OpenService(std::u16string_view name);  // whether it is there
[[nodiscard]] int QueryServiceConfig(std::u16string_view name, ServiceConfig* config);
[[nodiscard]] int QueryServiceStatus(std::u16string_view name, ServiceStatus* status);
[[nodiscard]] int StartService(std::u16string_view name);
[[nodiscard]] int StopService(std::u16string_view name);
[[nodiscard]] int DeleteService(
    std::u16string_view name);  // a running one goes when it stops, unless it is kept

// For the drivers behind the services.

// Whether a running driver of the file system goes by this name.
bool IsDriverRunning(std::u16string_view name);
uint64_t DriverVersion(std::u16string_view name);  // of its binary when it started
// Drivers with storages can't stop.
void CountStorages(int change);

// For tests: the driver answers to "stop" that it can't, until this ends or the computer restarts.
class StubbornService {
 public:
  explicit StubbornService(std::u16string_view name);
  ~StubbornService();
  StubbornService(const StubbornService&) = delete;
  StubbornService& operator=(const StubbornService&) = delete;

 private:
  const std::u16string name_;
};

}  // namespace tarn::platform
