#include "ctlclass/frame/kept_text.h"
#include "ctlclass/tarn/setting_fields.h"
#include "ctlclass/tarn/tables.h"
#include "platform/errors.h"
#include "tarnconnect.h"

namespace tarn {

using platform::SystemError;
using S = TarnSettings;

namespace {

template <auto kMember, TarnGuard kGuard = TarnGuard::kNone, TarnSettingSend kSend = nullptr,
          TarnAccepts kAccepts = nullptr>
constexpr PropertyRow Field(int32_t number) {
  using Rule = TarnField<kMember, kGuard, kSend, kAccepts>;
  constexpr bool kIs64 = std::is_same_v<typename Rule::Value, int64_t>;
  return {number, kIs64 ? PropertyKind::kInt64 : PropertyKind::kNumber,
          [](ComponentBase& core, int32_t) { return static_cast<int64_t>(Rule::Get(TarnCoreOf(core))); },
          [](ComponentBase& core, int64_t value) { return Rule::Set(TarnCoreOf(core), value); }};
}

// Lists

const GuardedList<TarnProcessRule>& Denied(ComponentBase& core) {
  return TarnCoreOf(core).Volume().Rules(TarnRuleList::kDenied);
}
const GuardedList<TarnProcessRule>& Granted(ComponentBase& core) {
  return TarnCoreOf(core).Volume().Rules(TarnRuleList::kGranted);
}
const GuardedList<TarnMountingPoint>& Points(ComponentBase& core) {
  return TarnCoreOf(core).Volume().MountingPoints();
}
const GuardedList<TarnOpenedFile>& Opened(ComponentBase& core) {
  return TarnCoreOf(core).Volume().OpenFiles();
}

template <auto kList>
constexpr ListRow ListOf(const char* out_of_bounds) {
  return {[](ComponentBase& core, int32_t index) { return index >= 0 && index < kList(core).Count(); },
          out_of_bounds};
}
constexpr ListRow kDenied = ListOf<&Denied>("Invalid AccessDeniedProcessIndex (out of bounds).");
constexpr ListRow kGranted = ListOf<&Granted>("Invalid AccessGrantedProcessIndex (out of bounds).");
constexpr ListRow kPoints = ListOf<&Points>("Invalid MountingPointIndex (out of bounds).");
constexpr ListRow kOpened = ListOf<&Opened>("Invalid OpenFileIndex (out of bounds).");

template <auto kList>
int64_t Count(ComponentBase& core, int32_t) {
  return kList(core).Count();
}

// An element's part; what another thread has just removed reads as empty.
template <auto kList, auto kPart>
int64_t Element(ComponentBase& core, int32_t index) {
  auto items = kList(core).All();
  if (index < 0 || static_cast<size_t>(index) >= items.size()) return kPart({});
  return kPart(std::move(items[index]));
}

int64_t RuleMask(TarnProcessRule rule) {
  return rule.effect.access_mask;
}
int64_t RuleSwitch(TarnProcessRule rule) {
  return rule.effect.on;
}
int64_t RuleProcessId(TarnProcessRule rule) {
  return rule.process_id;
}
int64_t RuleProcessName(TarnProcessRule rule) {
  return KeepText(std::move(rule.process_name));
}
int64_t PointSession(TarnMountingPoint point) {
  return static_cast<int64_t>(point.session);
}
int64_t PointFlags(TarnMountingPoint point) {
  return point.flags;
}
int64_t PointName(TarnMountingPoint point) {
  return KeepText(std::move(point.name));
}
int64_t OpenedFlag(TarnOpenedFile file) {
  return file.flag;
}
int64_t OpenedName(TarnOpenedFile file) {
  return KeepText(std::move(file.name));
}
int64_t OpenedValue(TarnOpenedFile file) {
  return file.value;
}
int64_t OpenedSecondName(TarnOpenedFile file) {
  return KeepText(std::move(file.second_name));
}

template <uint32_t TarnSnapshotSize::*kPart>
int64_t Snapshot(ComponentBase& core, int32_t) {
  TarnSnapshotSize size;
  int error = TarnCoreOf(core).Volume().GetSnapshotSize(&size);
  if (error == 0) return size.*kPart;
  core.SetErrorFromSystem(error);
  return -1;
}

// Properties with rules of their own

int64_t IsActive(ComponentBase& core, int32_t) {
  return TarnCoreOf(core).Volume().IsMounted();
}
int64_t IsStoragePresent(ComponentBase& core, int32_t) {
  return TarnCoreOf(core).Volume().HasStorage();
}

int64_t FileSystemName(ComponentBase& core, int32_t) {
  return KeepText(TarnCoreOf(core).Settings().file_system_name);
}
int SetFileSystemName(ComponentBase& core, int64_t value) {
  constexpr size_t kMostCharacters = 10;
  std::u16string name = reinterpret_cast<const char16_t*>(static_cast<intptr_t>(value));
  if (TarnCoreOf(core).Volume().IsMounted())
    return core.SetErrorW(SystemError::kAccessDenied, u"Storage is Active");
  if (name.size() > kMostCharacters)
    return core.SetErrorW(SystemError::kInvalidParameter,
                          u"The passed value exceeds the filesystem name limit of 10 characters");
  TarnCoreOf(core).Settings().file_system_name = std::move(name);
  return 0;
}

int64_t StorageGuid(ComponentBase& core, int32_t) {
  return KeepText(TarnCoreOf(core).Settings().storage_guid_text);
}
int SetStorageGuid(ComponentBase& core, int64_t value) {
  if (int error = TarnCoreOf(core).CheckGuard(TarnGuard::kUntilStorage)) return error;
  std::u16string text = reinterpret_cast<const char16_t*>(static_cast<intptr_t>(value));
  platform::Guid guid = {};
  if (text.empty()) text = TarnSettings().storage_guid_text;
  if (!platform::CLSIDFromString(text, &guid)) return core.SetErrorFromSystem(SystemError::kInvalidParameter);
  TarnCoreOf(core).Settings().storage_guid = guid;
  TarnCoreOf(core).Settings().storage_guid_text = std::move(text);
  return 0;
}

// Of a name's characters. Values of 0 or less are passed over.
template <auto kMember>
constexpr PropertyRow Limit(int32_t number) {
  PropertyRow row = Field<kMember, TarnGuard::kUntilStorage>(number);
  row.write = [](ComponentBase& core, int64_t value) {
    if (int error = TarnCoreOf(core).CheckGuard(TarnGuard::kUntilStorage)) return error;
    constexpr int64_t kMost = 32767;  // the driver counts the bytes in 16 bits
    if (value > 0) TarnCoreOf(core).Settings().*kMember = static_cast<int>(std::min(value, kMost));
    return 0;
  };
  return row;
}

int SetSerializeEvents(ComponentBase& core, int64_t value) {
  constexpr int64_t kOnOwnerThread = 2;
  if (int error = TarnField<&S::serialize_events, TarnGuard::kUntilMount>::Set(TarnCoreOf(core), value))
    return error;
  if (!TarnCoreOf(core).Volume().HasStorage()) (void)core.SetAllInMainThread(value == kOnOwnerThread);
  return 0;
}

int SetProcessRestrictions(ComponentBase& core, int64_t value) {
  TarnCore& tarn_core = TarnCoreOf(core);
  int error = TarnField<&S::process_restrictions_enabled, TarnGuard::kNone, SendProcessRestrictions>::Set(
      tarn_core, value);
  if (error != 0 || value == 0 || !tarn_core.Volume().IsMounted()) return error;
  return core.SetErrorFromSystem(tarn_core.Volume().SendAllProcessRules());
}

constexpr PropertyRow ReadOnly(int32_t number, int64_t (*read)(ComponentBase&, int32_t),
                               const ListRow* list = nullptr, PropertyKind kind = PropertyKind::kNumber) {
  return {number, kind, read, nullptr, list};
}
constexpr PropertyRow Text(int32_t number, int64_t (*read)(ComponentBase&, int32_t), const ListRow* list) {
  return ReadOnly(number, read, list, PropertyKind::kText);
}

constexpr TarnGuard kAnyTime = TarnGuard::kNone;
constexpr TarnGuard kStorage = TarnGuard::kUntilStorage;
constexpr TarnGuard kMount = TarnGuard::kUntilMount;

constexpr PropertyRow kRows[] = {
    ReadOnly(TARN_Property_AccessDeniedProcessCount, &Count<&Denied>),
    ReadOnly(TARN_Property_AccessDeniedProcessAccessMask, &Element<&Denied, &RuleMask>, &kDenied),
    ReadOnly(TARN_Property_AccessDeniedProcessSwitch, &Element<&Denied, &RuleSwitch>, &kDenied),
    ReadOnly(TARN_Property_AccessDeniedProcessId, &Element<&Denied, &RuleProcessId>, &kDenied),
    Text(TARN_Property_AccessDeniedProcessName, &Element<&Denied, &RuleProcessName>, &kDenied),
    ReadOnly(TARN_Property_AccessGrantedProcessCount, &Count<&Granted>),
    ReadOnly(TARN_Property_AccessGrantedProcessAccessMask, &Element<&Granted, &RuleMask>, &kGranted),
    ReadOnly(TARN_Property_AccessGrantedProcessSwitch, &Element<&Granted, &RuleSwitch>, &kGranted),
    ReadOnly(TARN_Property_AccessGrantedProcessId, &Element<&Granted, &RuleProcessId>, &kGranted),
    Text(TARN_Property_AccessGrantedProcessName, &Element<&Granted, &RuleProcessName>, &kGranted),
    ReadOnly(TARN_Property_Active, &IsActive),
    Field<&S::file_cache_mode, kAnyTime, SendFileCacheMode, Between<0, 3>>(TARN_Property_FileCacheMode),
    {TARN_Property_FileSystemName, PropertyKind::kText, &FileSystemName, &SetFileSystemName},
    Field<&S::fire_all_open_close_events, kStorage>(TARN_Property_FireAllOpenCloseEvents),
    Field<&S::capability_bit06, kStorage>(TARN_Property_CapabilityBit06),
    Limit<&S::max_file_name_length>(TARN_Property_MaxFileNameLength),
    Limit<&S::max_file_path_length>(TARN_Property_MaxFilePathLength),
    Field<&S::storage_parameter64, kAnyTime, SendStorageParameter64>(TARN_Property_StorageParameter64),
    Field<&S::metadata_cache_enabled, kAnyTime, SendMetadataCacheEnabled>(TARN_Property_MetadataCacheEnabled),
    Field<&S::metadata_cache_size, kAnyTime, SendMetadataCacheSize, Positive>(
        TARN_Property_MetadataCacheSize),
    ReadOnly(TARN_Property_MountingPointCount, &Count<&Points>),
    ReadOnly(TARN_Property_MountingPointAuthenticationId, &Element<&Points, &PointSession>, &kPoints,
             PropertyKind::kInt64),
    ReadOnly(TARN_Property_MountingPointFlags, &Element<&Points, &PointFlags>, &kPoints),
    Text(TARN_Property_MountingPointName, &Element<&Points, &PointName>, &kPoints),
    Field<&S::non_existent_files_cache_enabled, kAnyTime, SendNonExistentFilesCacheEnabled>(
        TARN_Property_NonExistentFilesCacheEnabled),
    Field<&S::non_existent_files_cache_size, kAnyTime, SendNonExistentFilesCacheSize, Positive>(
        TARN_Property_NonExistentFilesCacheSize),
    ReadOnly(TARN_Property_OpenFileCount, &Count<&Opened>),
    ReadOnly(TARN_Property_OpenFileFlag, &Element<&Opened, &OpenedFlag>, &kOpened),
    Text(TARN_Property_OpenFileName, &Element<&Opened, &OpenedName>, &kOpened),
    ReadOnly(TARN_Property_OpenFileValue, &Element<&Opened, &OpenedValue>, &kOpened),
    Text(TARN_Property_OpenFileSecondName, &Element<&Opened, &OpenedSecondName>, &kOpened),
    ReadOnly(TARN_Property_OpenedFilesSnapshotValue, &Snapshot<&TarnSnapshotSize::third>),
    ReadOnly(TARN_Property_OpenedFilesSnapshotCount, &Snapshot<&TarnSnapshotSize::count>),
    {TARN_Property_ProcessRestrictionsEnabled, PropertyKind::kNumber,
     Field<&S::process_restrictions_enabled>(0).read, &SetProcessRestrictions},
    Field<&S::capability_bit02_disabled, kStorage>(TARN_Property_CapabilityBit02Disabled),
    {TARN_Property_SerializeEvents, PropertyKind::kNumber, Field<&S::serialize_events>(0).read,
     &SetSerializeEvents},
    Field<&S::storage_characteristics, kStorage>(TARN_Property_StorageCharacteristics),
    {TARN_Property_StorageGUID, PropertyKind::kText, &StorageGuid, &SetStorageGuid},
    ReadOnly(TARN_Property_StoragePresent, &IsStoragePresent),
    Field<&S::storage_type, kStorage>(TARN_Property_StorageType),
    Field<&S::capability_bit07, kStorage>(TARN_Property_CapabilityBit07),
    Field<&S::capability_bit23, kStorage>(TARN_Property_CapabilityBit23),
    Field<&S::use_extended_attributes, kStorage>(TARN_Property_UseExtendedAttributes),
    Field<&S::storage_timeout_option, kStorage>(TARN_Property_StorageTimeoutOption),
    Field<&S::use_offload, kStorage>(TARN_Property_UseOffload),
    Field<&S::capability_bit30, kStorage>(TARN_Property_CapabilityBit30),
    Field<&S::user_value64>(TARN_Property_UserValue64),
    Field<&S::use_named_streams, kMount>(TARN_Property_UseNamedStreams),
    Field<&S::capability_bit03, kMount>(TARN_Property_CapabilityBit03),
    Field<&S::use_directory_empty_event, kMount>(TARN_Property_UseDirectoryEmptyEvent),
    Field<&S::use_quotas, kMount>(TARN_Property_UseQuotas),
    Field<&S::use_file_ids, kMount>(TARN_Property_UseFileIds),
    Field<&S::use_hard_links, kMount>(TARN_Property_UseHardLinks),
    Field<&S::use_object_ids, kMount>(TARN_Property_UseObjectIds),
    Field<&S::use_reparse_points, kMount>(TARN_Property_UseReparsePoints),
    Field<&S::use_short_file_names, kMount>(TARN_Property_UseShortFileNames),
    Field<&S::use_file_security, kMount>(TARN_Property_UseFileSecurity),
};

}  // namespace

std::span<const PropertyRow> TarnPropertyRows() {
  return kRows;
}

}  // namespace tarn
