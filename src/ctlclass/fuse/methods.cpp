#include "ctlclass/fuse/fuse_component.h"
#include "ctlclass/fuse/fuse_listing.h"
#include "ctlclass/fuse/tables.h"
#include "ctlclass/tarn/tables.h"
#include "platform/clock/times.h"
#include "platform/errors.h"
#include "tarnapi/installed.h"
#include "tarnconnect.h"

namespace tarn {

using platform::SystemError;

namespace {

using Call = MethodCall;

constexpr int64_t kNanosecondsPerTick = 100;
constexpr int64_t kTicksPerSecond = platform::kFileTimePerSecond;
constexpr int64_t kUnixEpochSeconds = platform::kUnixEpoch / platform::kFileTimePerSecond;

FuseComponent& ComponentOf(ComponentBase& core) {
  return static_cast<FuseComponent&>(core);
}

// A 64-bit parameter; missing ones count as 0.
int64_t Int64(const Call& call, int i) {
  const auto* value = call.Address<const int64_t>(i);
  return value ? *value : 0;
}

// A method of the volume's core, with the same parameters.
template <int32_t kMethod>
int InCore(ComponentBase& core, Call& call) {
  return ComponentOf(core).RunInCore(
      [&call](FuseTarnCore& volume) { return TarnMethodRow(kMethod).run(volume, call); });
}

int Mount(ComponentBase& core, Call& call) {
  return ComponentOf(core).Mount(call.Text(0));
}
int Unmount(ComponentBase& core, Call&) {
  return ComponentOf(core).Unmount();
}

// The volume has the numbers of flags and modules in the other order.
int Install(ComponentBase& core, Call& call) {
  constexpr int kFlags = 3, kModules = 4;
  const int32_t flags = call.Int(kFlags), modules = call.Int(kModules);
  call.SetInt(kFlags, modules);
  call.SetInt(kModules, flags);
  const int error = InCore<TARN_Method_Install>(core, call);
  call.SetInt(kFlags, flags);
  call.SetInt(kModules, modules);
  return error;
}

int GetModuleVersion(ComponentBase& core, Call& call) {
  TarnModuleStatus status;
  if (!TarnGetModuleStatus(call.Text(0), kDriverModule, &status))
    return core.SetErrorFromSystem(platform::GetLastError());
  return call.SetResult(static_cast<int64_t>(status.version));
}

int FillDir(ComponentBase& core, Call& call) {
  constexpr int kInvalidArgument = 22, kResult = 11;
  FuseStat stat;
  stat.inode = Int64(call, 2);
  stat.mode = call.Int(3);
  stat.size = Int64(call, 7);
  stat.access_time = Int64(call, 8);
  stat.modification_time = Int64(call, 9);
  stat.change_time = Int64(call, 10);
  const int result = FuseFillDirEntry(Int64(call, 0), call.Text(1), stat);
  if (result == kInvalidArgument)
    return core.SetError(result, platform::ErrorMessage(SystemError::kInvalidParameter).c_str());
  call.SetInt(kResult, result);
  return result;
}

// Times

int FileTimeToNanoseconds(ComponentBase&, Call& call) {
  call.SetInt(1, Int64(call, 0) % kTicksPerSecond * kNanosecondsPerTick);
  return 0;
}
int FileTimeToUnixTime(ComponentBase&, Call& call) {
  return call.SetResult(Int64(call, 0) / kTicksPerSecond - kUnixEpochSeconds);
}
int UnixTimeToFileTime(ComponentBase&, Call& call) {
  uint64_t seconds = static_cast<uint64_t>(Int64(call, 0)) + kUnixEpochSeconds;
  return call.SetResult(static_cast<int64_t>(seconds * kTicksPerSecond) + call.Int(1) / kNanosecondsPerTick);
}

constexpr MethodRow kRows[] = {
    {FUSE_Method_AddDeniedProcess, "text int bool int", &InCore<TARN_Method_AddDeniedProcess>},
    {FUSE_Method_AddGrantedProcess, "text int bool int", &InCore<TARN_Method_AddGrantedProcess>},
    {FUSE_Method_FileTimeToNanoseconds, "int64* -> int", &FileTimeToNanoseconds},
    {FUSE_Method_FileTimeToUnixTime, "int64* -> int64", &FileTimeToUnixTime},
    {FUSE_Method_FillDir, "int64* text int64* int int int int int64* int64* int64* int64* -> int", &FillDir},
    {FUSE_Method_GetModuleStatus, "text int -> int", &InCore<TARN_Method_GetModuleStatus>},
    {FUSE_Method_GetModuleVersion, "text -> int64", &GetModuleVersion},
    {FUSE_Method_GetOriginatorProcessId, "-> int", &InCore<TARN_Method_GetOriginatorProcessId>},
    {FUSE_Method_GetOriginatorProcessName, "-> text", &InCore<TARN_Method_GetOriginatorProcessName>},
    {FUSE_Method_GetOriginatorThreadId, "-> int", &InCore<TARN_Method_GetOriginatorThreadId>},
    {FUSE_Method_GetOriginatorToken, "-> int64", &InCore<TARN_Method_GetOriginatorToken>},
    {FUSE_Method_Initialize, "text", &InCore<TARN_Method_Initialize>},
    {FUSE_Method_Install, "text text text int int -> int", &Install},
    {FUSE_Method_Mount, "text", &Mount},
    {FUSE_Method_RemoveDeniedProcess, "text int", &InCore<TARN_Method_RemoveDeniedProcess>},
    {FUSE_Method_RemoveGrantedProcess, "text int", &InCore<TARN_Method_RemoveGrantedProcess>},
    {FUSE_Method_Uninstall, "text text text int -> int", &InCore<TARN_Method_Uninstall>},
    {FUSE_Method_UnixTimeToFileTime, "int64* int -> int64", &UnixTimeToFileTime},
    {FUSE_Method_Unmount, "", &Unmount},
};

}  // namespace

std::span<const MethodRow> FuseMethodRows() {
  return kRows;
}

}  // namespace tarn
