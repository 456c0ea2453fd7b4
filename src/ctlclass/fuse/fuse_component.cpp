/*
 * Mounts and unmounts the virtual volume and answers configuration settings by name. Config looks
 * a name up in kRows, whose rows either touch a member of the component or reach into the core;
 * unknown names go on to the core itself. Work that can fail in the core runs through RunInCore,
 * which turns the core's error into this component's. Mount creates the storage, then the media,
 * then the mounting point, and takes the storage away again if a later step fails; settings
 * checked with kUntilStorage therefore have to come before it.
 */
#include "ctlclass/fuse/fuse_component.h"

#include "ctlclass/tarn/tables.h"
#include "platform/errors.h"
#include "storlib/mounting_points.h"
#include "tarnconnect.h"

namespace tarn {

using platform::SystemError;

namespace {

constexpr int kInvalidArgument = 22;  // an errno, as the operations use them
constexpr int kUtf8 = 65001;
constexpr int kOwnSession = -1;

// Plain function pointers, so that the table can be constexpr. Lambdas fit in only without
// captures, which is why the templates below take the member or property as a template argument.
struct ConfigRow {
  const char* name;
  int (*set)(FuseComponent& component, ConfigSetting& setting);
  int (*query)(FuseComponent& component, const char** result);
};

int AnswerBool(FuseComponent& component, const char** result, bool value) {
  return component.SetConfigResult(result, value ? "True" : "False");
}

// A setting kept in a member of the component but guarded by the core's state. The check comes
// first, so a refused setting leaves the old value in place.
template <int FuseComponent::*kMember>
constexpr ConfigRow UntilStorage(const char* name) {
  return {name,
          [](FuseComponent& component, ConfigSetting& setting) {
            int error = component.RunInCore(
                [](FuseTarnCore& core) { return core.CheckGuard(TarnGuard::kUntilStorage); });
            if (error == 0) component.*kMember = setting.GetInt();
            return error;
          },
          [](FuseComponent& component, const char** result) {
            return component.SetConfigResultInt(result, component.*kMember);
          }};
}

// A property of the core, which may only change before there is a storage.
template <int32_t kProperty>
int SetInCore(FuseComponent& component, int64_t value) {
  // The guard and the write share one run, so either one's failure is reported in the same way,
  // and nothing is written after a refusal.
  return component.RunInCore([value](FuseTarnCore& core) {
    int error = core.CheckGuard(TarnGuard::kUntilStorage);
    return error ? error : TarnPropertyRow(kProperty).write(core, value);
  });
}
template <int32_t kProperty>
int64_t ReadInCore(FuseComponent& component) {
  return TarnPropertyRow(kProperty).read(component.Volume(), 0);
}

template <int32_t kProperty>
constexpr ConfigRow CoreSwitch(const char* name) {
  return {name,
          [](FuseComponent& component, ConfigSetting& setting) {
            return SetInCore<kProperty>(component, setting.GetBool());
          },
          [](FuseComponent& component, const char** result) {
            return AnswerBool(component, result, ReadInCore<kProperty>(component) != 0);
          }};
}
template <int32_t kProperty>
constexpr ConfigRow CoreNumber(const char* name) {
  return {name,
          [](FuseComponent& component, ConfigSetting& setting) {
            return SetInCore<kProperty>(component, setting.GetInt());
          },
          [](FuseComponent& component, const char** result) {
            return component.SetConfigResultInt(result, static_cast<int>(ReadInCore<kProperty>(component)));
          }};
}

int SetVolumeLabel(FuseComponent& component, ConfigSetting& setting) {
  // Null stands for text that could not be converted. Unlike the core's properties above, the
  // label is set without a kUntilStorage check.
  const char16_t* label = setting.GetValueUtf16(kUtf8);
  if (label == nullptr) return component.SetErrorFromSystem(SystemError::kNoUnicodeTranslation);
  component.Volume().ChangeVolumeLabel(label);
  return 0;
}

constexpr ConfigRow kRows[] = {
    UntilStorage<&FuseComponent::timeout>("Timeout"),
    CoreSwitch<TARN_Property_MetadataCacheEnabled>("MetadataCacheEnabled"),
    CoreSwitch<TARN_Property_NonExistentFilesCacheEnabled>("NonExistentFilesCacheEnabled"),
    {"AsyncMountingPointNotifications",
     [](FuseComponent& component, ConfigSetting& setting) {
       // Read by Mount alone, so a change while mounted shows at the next Mount.
       component.async_mounting_point_notifications = setting.GetBool();
       return 0;
     },
     [](FuseComponent& component, const char** result) {
       return AnswerBool(component, result, component.async_mounting_point_notifications);
     }},
    UntilStorage<&FuseComponent::authentication_id>("AuthenticationId"),
    CoreNumber<TARN_Property_StorageCharacteristics>("StorageCharacteristics"),
    CoreNumber<TARN_Property_StorageType>("StorageType"),
    {"WindowsVolumeLabel", SetVolumeLabel,
     [](FuseComponent& component, const char** result) {
       return component.SetConfigResultW(result, component.Volume().VolumeLabel().c_str(), kUtf8);
     }},
    {"OmitEventFilenames",  // the operations know files by their names
     [](FuseComponent& component, ConfigSetting& setting) {
       // Switching it off is accepted as it changes nothing; switching it on is refused, and the
       // query always says False.
       return setting.GetBool() ? component.SetErrorFromSystem(SystemError::kInvalidParameter) : 0;
     },
     [](FuseComponent& component, const char** result) { return AnswerBool(component, result, false); }},
    {"LastError", [](FuseComponent&, ConfigSetting&) { return 0; },
     [](FuseComponent& component, const char** result) {
       return component.SetConfigResult(result, component.LastErrorText());
     }},
};

// 0 for a name that leads nowhere.
uint32_t KindOfMountingPoint(std::u16string_view name) {
  // "X:" and "\\server\share" become symbolic links, "/mnt" and "C:\data" go to the mount manager.
  // "C:\" has only three characters and gives 0. The size is tested first so that the index and
  // substr stay in range.
  if ((name.size() == 2 && name[1] == u':') || name.starts_with(u"\\\\"))
    return StorLibMounting::kSymbolicLink;
  bool is_folder = name.starts_with(u'/') || (name.size() >= 4 && name.substr(1, 2) == u":\\");
  return is_folder ? uint32_t{StorLibMounting::kMountManager} : 0;
}

}  // namespace

int FuseComponent::Config(ConfigSetting& setting, const char** result) {
  // The first row with the name decides. The core sees only names that no row has.
  for (const ConfigRow& row : kRows)
    if (setting.Is(row.name)) return setting.is_query ? row.query(*this, result) : row.set(*this, setting);
  return RunInCore([&](FuseTarnCore& core) { return core.Config(setting, result); });
}

// The core's old error is cleared first, so a text found after a failure belongs to this run.
// Without a text, the system's one for the code is used. Success leaves this component's last
// error alone.
int FuseComponent::RunInCore(FunctionRef<int(FuseTarnCore&)> run) {
  (void)core_.ReplaceError(0, "");
  int error = run(core_);
  if (error == 0) return 0;
  const char* text = core_.LastErrorText();
  return *text ? SetError(error, text) : SetErrorFromSystem(error);
}

int FuseComponent::Mount(const std::u16string& mounting_point) {
  if (mounting_point.size() < 2) return SetError(kInvalidArgument, kWhatMountingPointsAre);
  uint32_t flags = KindOfMountingPoint(mounting_point);
  if (flags == 0) return SetError(SystemError::kInvalidParameter, kWhatMountingPointsAre);
  // A session replaces the kind found above, even for a folder. The asynchronous flag must be
  // added after this assignment or it would be lost.
  if (authentication_id != 0) flags = StorLibMounting::kSymbolicLink | StorLibMounting::kSession;
  // Both -1 and 0 give session 0; only the kSession flag, set for -1, tells them apart. An id of 5
  // is passed as 5.
  const uint32_t session = authentication_id == kOwnSession ? 0 : static_cast<uint32_t>(authentication_id);
  if (async_mounting_point_notifications) flags |= StorLibMounting::kAsynchronous;

  // If this fails there is nothing to undo, hence the early return outside the cleanup below.
  if (int error = RunInCore([](FuseTarnCore& core) { return core.Volume().CreateStorage(); })) return error;
  int error = RunInCore([&](FuseTarnCore& core) {
    int failure = core.Volume().MountMedia(static_cast<uint32_t>(timeout));
    if (failure != 0) return failure;
    return core.Volume().AddMountingPoint(mounting_point, flags, session);
  });
  // Called directly and not by RunInCore: a failure of the cleanup must not replace the error that
  // caused it.
  if (error != 0) (void)core_.Volume().DeleteStorage(true);
  return error;
}

int FuseComponent::Unmount() {
  // Half of it would be done before the storage's deletion refuses.
  if (core_.IsInEvent()) return SetErrorFromSystem(SystemError::kBusy);
  // Mount adds a single mounting point, so it is the first.
  constexpr int32_t kTheOnlyOne = 0;
  int error =
      RunInCore([](FuseTarnCore& core) { return core.Volume().RemoveMountingPoint(kTheOnlyOne, {}, 0, 0); });
  // Tried even when the removal failed, so that the storage does not stay behind. The earlier
  // error is the one returned.
  int deletion_error = RunInCore([](FuseTarnCore& core) { return core.Volume().DeleteStorage(true); });
  return error ? error : deletion_error;
}

}  // namespace tarn
