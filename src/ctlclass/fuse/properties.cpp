#include "ctlclass/fuse/fuse_component.h"
#include "ctlclass/fuse/tables.h"
#include "ctlclass/tarn/tables.h"
#include "platform/errors.h"
#include "tarnconnect.h"

namespace tarn {

using platform::SystemError;

namespace {

FuseComponent& ComponentOf(ComponentBase& core) {
  return static_cast<FuseComponent&>(core);
}

// Each shows a property of the volume's core.
template <int32_t kProperty>
int64_t Read(ComponentBase& core, int32_t index) {
  return TarnPropertyRow(kProperty).read(ComponentOf(core).Volume(), index);
}
template <int32_t kProperty>
int Write(ComponentBase& core, int64_t value) {
  return ComponentOf(core).RunInCore(
      [value](FuseTarnCore& volume) { return TarnPropertyRow(kProperty).write(volume, value); });
}
template <int32_t kProperty>
bool Has(ComponentBase& core, int32_t index) {
  return TarnPropertyRow(kProperty).list->has(ComponentOf(core).Volume(), index);
}

constexpr ListRow kDenied = {&Has<TARN_Property_AccessDeniedProcessId>,
                             "Invalid AccessDeniedProcessIndex (out of bounds)."};
constexpr ListRow kGranted = {&Has<TARN_Property_AccessGrantedProcessId>,
                              "Invalid AccessGrantedProcessIndex (out of bounds)."};

int SetSerializeEvents(ComponentBase& core, int64_t value) {
  constexpr int64_t kOnOwnerThread = 2;
  return ComponentOf(core).RunInCore([value](FuseTarnCore& volume) {
    if (value == kOnOwnerThread) return int{SystemError::kInvalidParameter};  // nothing would serve it there
    int error = volume.CheckGuard(TarnGuard::kUntilStorage);
    return error ? error : TarnPropertyRow(TARN_Property_SerializeEvents).write(volume, value);
  });
}

constexpr PropertyKind kNumber = PropertyKind::kNumber, kText = PropertyKind::kText;

constexpr PropertyRow kRows[] = {
    {FUSE_Property_AccessDeniedProcessCount, kNumber, &Read<TARN_Property_AccessDeniedProcessCount>},
    {FUSE_Property_AccessDeniedProcessAccessMask, kNumber, &Read<TARN_Property_AccessDeniedProcessAccessMask>,
     nullptr, &kDenied},
    {FUSE_Property_AccessDeniedProcessSwitch, kNumber, &Read<TARN_Property_AccessDeniedProcessSwitch>,
     nullptr, &kDenied},
    {FUSE_Property_AccessDeniedProcessId, kNumber, &Read<TARN_Property_AccessDeniedProcessId>, nullptr,
     &kDenied},
    {FUSE_Property_AccessDeniedProcessName, kText, &Read<TARN_Property_AccessDeniedProcessName>, nullptr,
     &kDenied},
    {FUSE_Property_AccessGrantedProcessCount, kNumber, &Read<TARN_Property_AccessGrantedProcessCount>},
    {FUSE_Property_AccessGrantedProcessAccessMask, kNumber,
     &Read<TARN_Property_AccessGrantedProcessAccessMask>, nullptr, &kGranted},
    {FUSE_Property_AccessGrantedProcessSwitch, kNumber, &Read<TARN_Property_AccessGrantedProcessSwitch>,
     nullptr, &kGranted},
    {FUSE_Property_AccessGrantedProcessId, kNumber, &Read<TARN_Property_AccessGrantedProcessId>, nullptr,
     &kGranted},
    {FUSE_Property_AccessGrantedProcessName, kText, &Read<TARN_Property_AccessGrantedProcessName>, nullptr,
     &kGranted},
    {FUSE_Property_ProcessRestrictionsEnabled, kNumber, &Read<TARN_Property_ProcessRestrictionsEnabled>,
     &Write<TARN_Property_ProcessRestrictionsEnabled>},
    {FUSE_Property_SerializeEvents, kNumber, &Read<TARN_Property_SerializeEvents>, &SetSerializeEvents},
    {FUSE_Property_StorageCharacteristics, kNumber, &Read<TARN_Property_StorageCharacteristics>,
     &Write<TARN_Property_StorageCharacteristics>},
    {FUSE_Property_UserValue64, PropertyKind::kInt64, &Read<TARN_Property_UserValue64>,
     &Write<TARN_Property_UserValue64>},
};

}  // namespace

std::span<const PropertyRow> FusePropertyRows() {
  return kRows;
}

}  // namespace tarn
