/*
 * Answers the driver's settings and its list of silos from one state for the whole process.
 * Handles of both kinds only read and change that state, so a setting made through one handle is
 * seen through the others. Control calls hold the mutex while they work on it, and the private
 * helpers rely on that and don't lock again. GetDriverState and SetDriverState copy the state out
 * and in as a whole under the same mutex.
 */
#include "platform/driver/bus/control_device.h"

#include <algorithm>
#include <mutex>

#include "platform/driver/bus/bus.h"
#include "platform/driver/bus/storage.h"
#include "platform/errors.h"
#include "platform/setup/services.h"

namespace tarn::platform::driver {

namespace {

struct Code {
  enum : uint32_t {
    kReadyToUninstall = 0x92000,
    kInstallationCompleted = 0x92004,
    kSetQueryInfoHandling = 0x9200C,
    kGetVersion = 0x92010,
    kGetWriteMemoryLimits = 0x92018,
    kSetWriteMemoryLimits = 0x9201C,
    kSetLogging = 0x923CC,
    kListSilos = 0x222000,
    kSiloNumber = 0x222004,
    kSiloOfNumber = 0x222008,
    kCurrentSilo = 0x22200C,
  };
};

// Works on the copy that AllStorages returns, so the bus's table isn't locked while the storages
// are asked.
bool HasMedia() {
  auto has_medium = [](const std::shared_ptr<Storage>& storage) { return storage->HasMedium(); };
  return std::ranges::any_of(AllStorages(), has_medium);
}

std::mutex mutex;  // guards state
DriverState state;

// The highest value means that the limit stays as it is, so it can't be set as a limit. An input
// of 0xFFFFFFFF, 0xFFFFFFFF and 50 changes the percentage alone.
void SetLimit(uint32_t value, uint32_t* limit) {
  constexpr uint32_t kUnchanged = 0xFFFFFFFF;
  if (value != kUnchanged) *limit = value;
}

class ControlDevice : public DriverDevice {
 public:
  // The name is copied, because the view may point into a path that is gone before the handle is.
  explicit ControlDevice(std::u16string_view service) : service_(service) {}

  int Control(ControlCall& call) override {
    // Needs nothing from the state, so it is answered before the lock is taken; the storages are
    // not asked while the mutex is held.
    if (call.code == Code::kReadyToUninstall) return HasMedia() ? SystemError::kBusy : 0;
    std::lock_guard lock(mutex);
    switch (call.code) {
      case Code::kInstallationCompleted:
        state.installation_completed = true;
        return 0;
      case Code::kGetVersion:
        // A version of 0 in the state means that none was set, and the service's binary is asked
        // instead.
        return call.Answer(state.version ? state.version : DriverVersion(service_));
      case Code::kGetWriteMemoryLimits:
        return call.Answer(state.limits);
      case Code::kSetWriteMemoryLimits:
        return SetLimits(call);
      case Code::kSetQueryInfoHandling:
        return Store(call, &state.query_info_handling);
      case Code::kSetLogging:
        return Store(call, &state.logging);
    }
    return SystemError::kInvalidFunction;
  }

 private:
  // Takes the first four bytes and ignores what follows; a shorter input leaves the setting as it
  // was.
  static int Store(const ControlCall& call, uint32_t* setting) {
    if (call.input.size() < sizeof *setting) return SystemError::kInvalidParameter;
    *setting = call.Input<uint32_t>();
    return 0;
  }

  static int SetLimits(const ControlCall& call) {
    // Checked before the first limit is touched, so a short input changes none of them.
    if (call.input.size() < sizeof(WriteMemoryLimits)) return SystemError::kInvalidParameter;
    auto limits = call.Input<WriteMemoryLimits>();
    SetLimit(limits.physical_use, &state.limits.physical_use);
    SetLimit(limits.absolute, &state.limits.absolute);
    SetLimit(limits.percent, &state.limits.percent);
    return 0;
  }

  const std::u16string service_;
};

class SiloDevice : public DriverDevice {
 public:
  int Control(ControlCall& call) override {
    std::lock_guard lock(mutex);
    // Without silos this device refuses each code, known or not, with the same error.
    if (!state.has_silos) return SystemError::kInvalidFunction;
    switch (call.code) {
      case Code::kCurrentSilo:
        return call.Answer(state.current_silo);
      case Code::kListSilos:
        return List(call);
      case Code::kSiloNumber:
        return NumberOf(call);
      case Code::kSiloOfNumber:
        return SiloOf(call);
    }
    return SystemError::kInvalidFunction;
  }

 private:
  // Each record: the distance to the next one, 0 at the end; the id; the name with its terminator.
  static int List(ControlCall& call) {
    constexpr size_t kHeader = 4 + sizeof(Guid);
    std::vector<uint8_t> list;
    for (const Silo& silo : state.silos) {
      size_t name_bytes = (silo.name.size() + 1) * 2;
      size_t start = list.size();
      // The distance is rounded up to a multiple of 4 so that the next record starts aligned. With
      // 16 bytes of id, the name "ab" takes 20 + 6 = 26 bytes: the distance is 28 when another
      // record follows. The last record has distance 0 and ends without padding. Comparing
      // addresses finds the last one even if two silos are equal.
      uint32_t next =
          &silo == &state.silos.back() ? 0 : static_cast<uint32_t>((kHeader + name_bytes + 3) & ~size_t{3});
      // Growing the list fills it with zeros, which is what the padding then holds.
      list.resize(start + (next ? next : kHeader + name_bytes));
      std::memcpy(&list[start], &next, sizeof next);
      std::memcpy(&list[start + 4], silo.id.data(), silo.id.size());
      std::memcpy(&list[start + kHeader], silo.name.c_str(), name_bytes);
    }
    if (list.size() <= call.output.size()) return call.Answer(list.data(), list.size());
    // A list that doesn't fit is not cut short: the caller gets the size it needs in bytes and can
    // ask again.
    call.Answer(static_cast<uint32_t>(list.size()));
    return SystemError::kMoreData;
  }

  // The reverse of SiloOf: the silo at position 0 has number 1, so 0 is free to be refused there.
  static int NumberOf(ControlCall& call) {
    if (call.input.size() < sizeof(Guid)) return SystemError::kInvalidParameter;
    for (size_t i = 0; i < state.silos.size(); ++i)
      if (state.silos[i].id == call.Input<Guid>()) return call.Answer(static_cast<uint32_t>(i + 1));
    return SystemError::kFileNotFound;
  }

  static int SiloOf(ControlCall& call) {
    if (call.input.size() < sizeof(uint32_t)) return SystemError::kInvalidParameter;
    size_t number = call.Input<uint32_t>();
    if (number == 0 || number > state.silos.size()) return SystemError::kFileNotFound;
    return call.Answer(state.silos[number - 1].id);
  }
};

}  // namespace

std::shared_ptr<Device> OpenControlDevice(std::u16string_view service) {
  return std::make_shared<ControlDevice>(service);
}

std::shared_ptr<Device> OpenSiloDevice() {
  return std::make_shared<SiloDevice>();
}

DriverState GetDriverState() {
  std::lock_guard lock(mutex);
  return state;
}

// Replaces everything, including settings that control calls have made since the state was last
// read.
void SetDriverState(DriverState new_state) {
  std::lock_guard lock(mutex);
  state = std::move(new_state);
}

}  // namespace tarn::platform::driver
