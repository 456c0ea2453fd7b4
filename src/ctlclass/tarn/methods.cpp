#include "ctlclass/tarn/icon_methods.h"
#include "ctlclass/tarn/install_methods.h"
#include "ctlclass/tarn/tables.h"
#include "ctlclass/tarn/tarn_core.h"
#include "drvsuplib/errors.h"
#include "drvsuplib/misc/privileges.h"
#include "drvsuplib/misc/text.h"
#include "netlib/base/files/path_text.h"
#include "platform/errors.h"
#include "platform/threads/sleep.h"
#include "storlib/bus.h"
#include "tarnapi/control.h"
#include "tarnapi/installed.h"
#include "tarnapi/notifications.h"
#include "tarnapi/routing.h"
#include "tarnconnect.h"
#include "urqlib/current_request.h"

namespace tarn {

using platform::SystemError;

namespace {

using Call = MethodCall;

TarnVolume& VolumeOf(ComponentBase& core) {
  return TarnCoreOf(core).Volume();
}

// Paths on the volume are the driver's, with "\". One that begins with "/" is the machine's where a method takes those.
std::u16string VolumePath(const char16_t* path) {
  std::u16string copy;
  const char16_t* normal = NormalizeLongPath(path, copy);
  return normal ? normal : u"";
}
std::u16string MachinePath(const char16_t* path) {
  return *path == u'/' ? path : VolumePath(path);
}

template <TarnRuleList kList>
int AddProcess(ComponentBase& core, Call& call) {
  TarnProcessRule rule;
  rule.process_name = MachinePath(call.Text(0));
  rule.process_id = static_cast<uint32_t>(call.Int(1));
  rule.effect = {call.Int(2) != 0, static_cast<uint32_t>(call.Int(3))};
  return VolumeOf(core).AddProcessRule(kList, rule);
}

template <TarnRuleList kList>
int RemoveProcess(ComponentBase& core, Call& call) {
  return VolumeOf(core).RemoveProcessRule(kList, MachinePath(call.Text(0)),
                                          static_cast<uint32_t>(call.Int(1)));
}

// Mounting points and the mount

uint64_t Session(const Call& call, int i) {
  const auto* session = call.Address<const uint64_t>(i);
  return session ? *session : 0;
}

int AddMountingPoint(ComponentBase& core, Call& call) {
  return VolumeOf(core).AddMountingPoint(MachinePath(call.Text(0)), static_cast<uint32_t>(call.Int(1)),
                                         Session(call, 2));
}

int RemoveMountingPoint(ComponentBase& core, Call& call) {
  return VolumeOf(core).RemoveMountingPoint(call.Int(0), MachinePath(call.Text(1)),
                                            static_cast<uint32_t>(call.Int(2)), Session(call, 3));
}

int Initialize(ComponentBase& core, Call& call) {
  return VolumeOf(core).Initialize(call.Text(0));
}
int CreateStorage(ComponentBase& core, Call&) {
  return VolumeOf(core).CreateStorage();
}
int DeleteStorage(ComponentBase& core, Call& call) {
  return VolumeOf(core).DeleteStorage(call.Int(0) != 0);
}
int MountMedia(ComponentBase& core, Call& call) {
  return VolumeOf(core).MountMedia(static_cast<uint32_t>(call.Int(0)));
}
int UnmountMedia(ComponentBase& core, Call& call) {
  return VolumeOf(core).UnmountMedia(call.Int(0) != 0);
}

int DispatchDriverRequests(ComponentBase& core, Call&) {
  constexpr int kNotOwnerMode = 400;
  constexpr uint32_t kBetweenLooks = 50;
  OwnerThread& owner = VolumeOf(core).Owner();
  if (!owner.IsOn()) return kNotOwnerMode;
  if (!owner.Dispatch()) platform::Sleep(kBetweenLooks);  // applications call this in a loop
  return 0;
}

// The storage

int SetStorageSwitch(ComponentBase& core, Call& call) {
  if (!VolumeOf(core).HasStorage()) return TarnCoreOf(core).RefuseInactive();
  return ErrorUnless(StorLibSend(VolumeOf(core).StorageId(), TarnControl::kStorageSwitch,
                                 static_cast<uint32_t>(call.Int(0) != 0)));
}

int PassFileHandle(ComponentBase& core, Call& call) {
  if (!VolumeOf(core).HasStorage()) return TarnCoreOf(core).RefuseInactive();
  return ErrorUnless(TarnPassFileHandle(VolumeOf(core).StorageId(), MachinePath(call.Text(0)), call.Int(1)));
}

int RouteToFile(ComponentBase& core, Call& call) {
  if (!VolumeOf(core).HasStorage()) return TarnCoreOf(core).RefuseInactive();
  const auto* file_ref = call.Address<const int64_t>(0);
  const auto* file = reinterpret_cast<const TarnFile*>(static_cast<intptr_t>(file_ref ? *file_ref : 0));
  if (file == nullptr) return SystemError::kInvalidParameter;
  bool routed = TarnRouteToFile(file->record, MachinePath(call.Text(1)), call.Int(2));
  call.SetInt(3, routed);
  return ErrorUnless(routed);
}

int SignalStorage(ComponentBase& core, Call& call) {
  TarnVolume& volume = VolumeOf(core);
  if (!volume.IsMounted()) return TarnCoreOf(core).RefuseInactive();
  int error = volume.Owner().Run([&] { return ErrorUnless(TarnSignalStorage(volume.StorageId())); });
  call.SetInt(0, error == 0);
  return error;
}

int NotifyFileRange(ComponentBase& core, Call& call) {
  const auto* first = call.Address<const int64_t>(1);
  const auto* second = call.Address<const int64_t>(2);
  if (first == nullptr || second == nullptr) return SystemError::kInvalidParameter;
  return VolumeOf(core).NotifyFileRange(VolumePath(call.Text(0)), *first, *second, call.Int(3) != 0);
}

int NotifyDirectoryChange(ComponentBase& core, Call& call) {
  bool sent = false;
  int result =
      VolumeOf(core).NotifyDirectoryChange(VolumePath(call.Text(0)), static_cast<uint32_t>(call.Int(1)),
                                           VolumePath(call.Text(2)), call.Int(3) != 0, &sent);
  call.SetInt(4, sent);
  return result;
}

int CreateOpenedFilesSnapshot(ComponentBase& core, Call&) {
  return VolumeOf(core).CreateOpenedFilesSnapshot();
}
int CloseOpenedFilesSnapshot(ComponentBase& core, Call&) {
  return VolumeOf(core).CloseOpenedFilesSnapshot();
}

// The request that the calling thread serves

int GetCurrentFileName(ComponentBase& core, Call& call) {
  return call.SetText(0, TarnCoreOf(core).GetCurrentFileName());
}

template <bool (*kGet)(uint32_t*)>
int GetOriginatorId(ComponentBase& core, Call& call) {
  if (!VolumeOf(core).IsMounted()) return TarnCoreOf(core).RefuseInactive();
  uint32_t id = 0;
  bool got = kGet(&id);
  call.SetInt(0, id);
  return ErrorUnless(got);
}

int GetOriginatorProcessName(ComponentBase& core, Call& call) {
  if (!VolumeOf(core).IsMounted()) return TarnCoreOf(core).RefuseInactive();
  std::u16string name;
  int error = ErrorUnless(UrqGetOriginatorProcessName(&name));
  int conversion = call.SetText(0, name.c_str());
  return error ? error : conversion;
}

int GetOriginatorToken(ComponentBase& core, Call& call) {
  if (!VolumeOf(core).IsMounted()) return TarnCoreOf(core).RefuseInactive();
  uint64_t token = UrqGetOriginatorToken();
  if (token == kNoToken) return platform::GetLastError();
  int error = call.SetResult(static_cast<int64_t>(token));
  if (error != 0) platform::CloseDevice(token);
  return error;
}

int ResetTimeout(ComponentBase& core, Call& call) {
  if (!VolumeOf(core).IsMounted()) return TarnCoreOf(core).RefuseInactive();
  bool reset = UrqResetTimeout(static_cast<uint32_t>(call.Int(0)));
  call.SetInt(1, reset);
  return ErrorUnless(reset);
}

// Who opened a handle. Null, with the error, for a missing one.
const TarnHandle* HandleOf(ComponentBase& core, const Call& call, int* error) {
  const auto* handle_ref = call.Address<const int64_t>(0);
  const auto* handle =
      reinterpret_cast<const TarnHandle*>(static_cast<intptr_t>(handle_ref ? *handle_ref : 0));
  *error = 0;
  if (!VolumeOf(core).HasStorage()) return *error = TarnCoreOf(core).RefuseInactive(), nullptr;
  if (handle == nullptr) *error = SystemError::kInvalidParameter;
  return handle;
}

template <uint32_t TarnHandle::*kId>
int GetHandleCreatorId(ComponentBase& core, Call& call) {
  int error;
  if (const TarnHandle* handle = HandleOf(core, call, &error)) call.SetInt(1, handle->*kId);
  return error;
}

int GetHandleCreatorProcessName(ComponentBase& core, Call& call) {
  int error;
  std::u16string name;
  if (const TarnHandle* handle = HandleOf(core, call, &error))
    error = ErrorUnless(UrqGetProcessNameByPid(handle->creator_process_id, &name));
  int conversion = call.SetText(1, name.c_str());
  return error ? error : conversion;
}

int GetHandleCreatorToken(ComponentBase& core, Call& call) {
  int error;
  const TarnHandle* handle = HandleOf(core, call, &error);
  if (handle == nullptr) return error;
  uint64_t token = UrqGetTokenByTid(handle->creator_thread_id);
  if (token == kNoToken) return platform::GetLastError();
  error = call.SetResult(static_cast<int64_t>(token));
  if (error != 0) platform::CloseDevice(token);
  return error;
}

// The machine

int FileMatchesMask(ComponentBase&, Call& call) {
  call.SetInt(3, DsMatchWildcard(call.Text(1), call.Text(0), call.Int(2) != 0));
  return 0;
}

int IsTarnVolume(ComponentBase&, Call& call) {
  call.SetInt(1, TarnIsTarnVolume(MachinePath(call.Text(0))));
  return 0;
}

int GetModuleStatus(ComponentBase&, Call& call) {
  TarnModuleStatus status;
  int error = ErrorUnless(TarnGetModuleStatus(call.Text(0), static_cast<uint32_t>(call.Int(1)), &status));
  call.SetInt(2, status.is_installed ? status.state : 0);
  return error;
}

int GetModuleVersion(ComponentBase&, Call& call) {
  TarnModuleStatus status;
  if (!TarnGetModuleStatus(call.Text(0), static_cast<uint32_t>(call.Int(1)), &status))
    return platform::GetLastError();
  return call.SetResult(static_cast<int64_t>(status.version));
}

int ShutdownSystem(ComponentBase&, Call& call) {
  call.SetInt(4, DsShutdownSystem(call.Text(0), static_cast<uint32_t>(call.Int(1)), call.Int(2) != 0,
                                  call.Int(3) != 0));
  return 0;
}

// A failure that the method has not described gets the system's text, else an older one would stand for it.
template <int (*kRun)(ComponentBase&, Call&)>
constexpr MethodRow Method(int32_t number, MethodParameters parameters = "") {
  return {number, parameters, [](ComponentBase& core, Call& call) {
            core.SetLastErrorCode(0);
            int error = kRun(core, call);
            return core.LastErrorCode() == error ? error : core.SetErrorFromSystem(error);
          }};
}

constexpr MethodRow kRows[] = {
    Method<&AddProcess<TarnRuleList::kDenied>>(TARN_Method_AddDeniedProcess, "text int bool int"),
    Method<&AddProcess<TarnRuleList::kGranted>>(TARN_Method_AddGrantedProcess, "text int bool int"),
    Method<&AddMountingPoint>(TARN_Method_AddMountingPoint, "text int int64*"),
    Method<&CloseOpenedFilesSnapshot>(TARN_Method_CloseOpenedFilesSnapshot),
    Method<&CreateOpenedFilesSnapshot>(TARN_Method_CreateOpenedFilesSnapshot),
    Method<&CreateStorage>(TARN_Method_CreateStorage),
    Method<&DeleteStorage>(TARN_Method_DeleteStorage, "bool"),
    Method<&SetStorageSwitch>(TARN_Method_SetStorageSwitch, "bool"),
    Method<&DispatchDriverRequests>(TARN_Method_DispatchDriverRequests),
    Method<&PassFileHandle>(TARN_Method_PassFileHandle, "text int"),
    Method<&FileMatchesMask>(TARN_Method_FileMatchesMask, "text text bool -> bool"),
    Method<&NotifyFileRange>(TARN_Method_NotifyFileRange, "text int64* int64* bool"),
    Method<&GetModuleStatus>(TARN_Method_GetModuleStatus, "text int -> int"),
    Method<&GetCurrentFileName>(TARN_Method_GetCurrentFileName, "-> text"),
    Method<&GetHandleCreatorId<&TarnHandle::creator_process_id>>(TARN_Method_GetHandleCreatorProcessId,
                                                                 "int64* -> int"),
    Method<&GetHandleCreatorProcessName>(TARN_Method_GetHandleCreatorProcessName, "int64* -> text"),
    Method<&GetHandleCreatorId<&TarnHandle::creator_thread_id>>(TARN_Method_GetHandleCreatorThreadId,
                                                                "int64* -> int"),
    Method<&GetHandleCreatorToken>(TARN_Method_GetHandleCreatorToken, "int64* -> int64"),
    Method<&GetModuleVersion>(TARN_Method_GetModuleVersion, "text int -> int64"),
    Method<&GetOriginatorId<&UrqGetOriginatorProcessId>>(TARN_Method_GetOriginatorProcessId, "-> int"),
    Method<&GetOriginatorProcessName>(TARN_Method_GetOriginatorProcessName, "-> text"),
    Method<&GetOriginatorId<&UrqGetOriginatorThreadId>>(TARN_Method_GetOriginatorThreadId, "-> int"),
    Method<&GetOriginatorToken>(TARN_Method_GetOriginatorToken, "-> int64"),
    Method<&Initialize>(TARN_Method_Initialize, "text"),
    Method<&Install>(TARN_Method_Install, "text text text int int -> int"),
    Method<&IsTarnVolume>(TARN_Method_IsTarnVolume, "text -> bool"),
    Method<&IsIconInstalled>(TARN_Method_IsIconInstalled, "text -> bool"),
    Method<&MountMedia>(TARN_Method_MountMedia, "int"),
    Method<&NotifyDirectoryChange>(TARN_Method_NotifyDirectoryChange, "text int text bool -> bool"),
    Method<&InstallIcon>(TARN_Method_InstallIcon, "text text text -> int"),
    Method<&SignalStorage>(TARN_Method_SignalStorage, "-> bool"),
    Method<&RemoveProcess<TarnRuleList::kDenied>>(TARN_Method_RemoveDeniedProcess, "text int"),
    Method<&RemoveProcess<TarnRuleList::kGranted>>(TARN_Method_RemoveGrantedProcess, "text int"),
    Method<&RemoveMountingPoint>(TARN_Method_RemoveMountingPoint, "int text int int64*"),
    Method<&ResetIcon>(TARN_Method_ResetIcon),
    Method<&ResetTimeout>(TARN_Method_ResetTimeout, "int -> bool"),
    Method<&RouteToFile>(TARN_Method_RouteToFile, "int64* text int -> bool"),
    Method<&SetIcon>(TARN_Method_SetIcon, "text"),
    Method<&ShutdownSystem>(TARN_Method_ShutdownSystem, "text int bool bool -> bool"),
    Method<&Uninstall>(TARN_Method_Uninstall, "text text text int -> int"),
    Method<&UnmountMedia>(TARN_Method_UnmountMedia, "bool"),
    Method<&UninstallIcon>(TARN_Method_UninstallIcon, "text text -> int"),
};

}  // namespace

std::span<const MethodRow> TarnMethodRows() {
  return kRows;
}

}  // namespace tarn
