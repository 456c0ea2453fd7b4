// TarnVolume: the names that lead to the storage, and the rules for processes.
#include "storlib/mounting_points.h"

#include "ctlclass/tarn/tarn_core.h"
#include "ctlclass/tarn/volume.h"
#include "drvsuplib/errors.h"
#include "platform/errors.h"

namespace tarn {

using platform::SystemError;

namespace {

bool IsMountingPoint(std::u16string_view name, uint32_t flags) {
  if (flags & (StorLibMounting::kFreeLetter | StorLibMounting::kNetwork)) return true;
  return name.starts_with(u'/') || name.starts_with(u'\\') || (name.size() >= 2 && name[1] == u':');
}

// What is wrong with a name at which nothing could be mounted; null where the error's own text says it.
const char* ReasonFor(std::u16string_view name, int error) {
  const bool is_missing = error == SystemError::kFileNotFound,
             is_no_folder = error == SystemError::kPathNotFound;
  if (!is_missing && !is_no_folder && error != SystemError::kInvalidParameter) return nullptr;
  if (name.starts_with(u'/') && name.find_first_of(u"\\:*?\"<>|") != name.npos)
    return "Nothing can be mounted at a path with any of \\ : * ? \" < > | in it.";
  if (is_missing) return "The folder to mount at is not there.";
  return is_no_folder ? "What is to be mounted at is not a folder." : kWhatMountingPointsAre;
}

}  // namespace

int TarnVolume::AddMountingPoint(std::u16string_view name, uint32_t flags, uint64_t session) {
  TarnSettings& settings = core_.Settings();
  if (!HasStorage()) return core_.RefuseInactive();
  if (!settings.flush_file_before_unlock_is_explicit && !IsMounted()) {
    settings.flush_file_before_unlock = flags & StorLibMounting::kNetwork;
    settings.flush_file_before_unlock_is_explicit = true;
  }
  if (!IsMountingPoint(name, flags))
    return core_.SetError(SystemError::kInvalidParameter, kWhatMountingPointsAre);
  const int error = owner_.Run([&] {
    std::u16string used;
    if (!StorLibAddMountingPoint(storage_, flags, {std::nullopt, session}, name, &used))
      return platform::GetLastError();
    mounting_points_.Add({session, flags, std::move(used)});
    return 0;
  });
  const char* reason = ReasonFor(name, error);
  return reason ? core_.SetError(SystemError::kInvalidParameter, reason) : error;
}

int TarnVolume::RemoveMountingPoint(int32_t index, std::u16string_view name, uint32_t flags,
                                    uint64_t session) {
  if (!HasStorage()) return core_.RefuseInactive();
  TarnMountingPoint point;
  if (!mounting_points_.Get(index, &point)) {
    if (name.empty()) return SystemError::kInvalidParameter;
    point = {session, flags, std::u16string(name)};
  }
  return owner_.Run([&] {
    if (!StorLibDeleteMountingPoint(storage_, point.flags, {std::nullopt, point.session}, point.name))
      return platform::GetLastError();
    mounting_points_.RemoveFirst([&](const TarnMountingPoint& each) {
      return each.name == point.name && each.flags == point.flags && each.session == point.session;
    });
    return 0;
  });
}

int TarnVolume::ApplyRule(TarnRuleList list, const TarnProcessRule& rule) {
  bool has_name = !rule.process_name.empty();
  if (has_name && rule.process_id != 0) return SystemError::kInvalidParameter;
  bool by_id = !has_name && rule.process_id != 0;
  bool sent = by_id ? TarnApplyProcessRuleById(storage_, list, rule.process_id, rule.effect)
                    : TarnApplyProcessRuleByName(storage_, list, rule.process_name, rule.effect);
  return sent ? 0 : platform::GetLastError();
}

int TarnVolume::AddProcessRule(TarnRuleList list, const TarnProcessRule& rule) {
  if (IsMounted() && core_.Settings().process_restrictions_enabled)
    if (int error = ApplyRule(list, rule)) return error;
  rules_[ListIndex(list)].Add(rule);
  return 0;
}

int TarnVolume::RemoveProcessRule(TarnRuleList list, std::u16string_view process_name, uint32_t process_id) {
  if (IsMounted() && core_.Settings().process_restrictions_enabled) {
    if (!process_name.empty() && process_id != 0) return SystemError::kInvalidParameter;
    bool by_id = process_name.empty() && process_id != 0;
    bool removed = by_id ? TarnRemoveProcessRuleById(storage_, list, process_id)
                         : TarnRemoveProcessRuleByName(storage_, list, process_name);
    if (!removed) return platform::GetLastError();
  }
  rules_[ListIndex(list)].RemoveFirst([&](const TarnProcessRule& rule) {
    return rule.process_name == process_name && rule.process_id == process_id;
  });
  return 0;
}

int TarnVolume::SendAllProcessRules() {
  for (TarnRuleList list : {TarnRuleList::kGranted, TarnRuleList::kDenied})
    for (const TarnProcessRule& rule : rules_[ListIndex(list)].All())
      if (int error = ApplyRule(list, rule)) return error;
  return 0;
}

}  // namespace tarn
