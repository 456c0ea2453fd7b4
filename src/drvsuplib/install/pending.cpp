#include "drvsuplib/install/pending.h"

#include <vector>

#include "drvsuplib/misc/log.h"
#include "platform/errors.h"
#include "platform/files/names.h"
#include "platform/system/pending_renames.h"
#include "platform/text/ascii.h"

namespace tarn {

using platform::PendingRename;
using platform::SystemError;

namespace {

constexpr char16_t kVoid = u'@';  // as a path's first character: the operation names no file any more

size_t StartOfPath(std::u16string_view entry) {
  constexpr size_t kPrefix = 4;  // "\??\"
  return kPrefix + entry.starts_with(u'!');
}

bool IsPath(std::u16string_view entry, std::u16string_view path) {
  const size_t start = StartOfPath(entry);
  return entry.size() > start && platform::EqualsIgnoreCase(entry.substr(start), path);
}

bool ReadList(platform::PendingRenames* list) {
  if (list->Read() == 0) return true;
  DsLogCallFailure("RegQueryValueEx");
  return false;
}

bool WriteList(const platform::PendingRenames& list) {
  if (list.Write() == 0) return true;
  DsLogCallFailure("RegSetValueEx");
  return false;
}

void DeleteSource(const std::u16string& entry) {
  if (entry.size() <= StartOfPath(entry)) return;
  const std::u16string source = entry.substr(StartOfPath(entry));
  const int error = platform::DeleteFile(source.c_str());
  const bool is_gone = error == 0 || error == SystemError::kFileNotFound ||
                       error == SystemError::kPathNotFound || error == SystemError::kBadPathName;
  if (!is_gone)
    (void)!platform::MoveFileEx(source.c_str(), nullptr, platform::MoveOption::kDelayUntilRestart);
}

}  // namespace

bool DsRemovePendingMoveOperations(const std::u16string& path) {
  platform::PendingRenames list;
  if (!ReadList(&list)) return false;
  const size_t removed = std::erase_if(list.pairs, [&](const PendingRename& pair) {
    return !pair.source.empty() && IsPath(pair.target.empty() ? pair.source : pair.target, path);
  });
  return removed == 0 || WriteList(list);
}

bool DsFindPendingReplacement(const std::u16string& path, PendingReplacement* found) {
  *found = {};
  platform::PendingRenames list;
  if (!ReadList(&list)) return false;
  for (const PendingRename& pair : list.pairs) {
    if (IsPath(pair.source, path)) return *found = {true, {}}, true;
    if (!IsPath(pair.target, path) || pair.source.size() <= StartOfPath(pair.source)) continue;
    *found = {true, pair.source.substr(StartOfPath(pair.source))};
    return true;
  }
  return true;
}

bool DsCancelPendingOperations(const std::u16string& path) {
  platform::PendingRenames list;
  if (!ReadList(&list)) return false;
  std::vector<std::u16string> sources;
  bool is_changed = false;
  for (PendingRename& pair : list.pairs) {
    const bool is_source = IsPath(pair.source, path);
    if (!is_source && !IsPath(pair.target, path)) continue;
    if (!is_source) sources.push_back(pair.source);
    std::u16string& entry = is_source ? pair.source : pair.target;
    entry[StartOfPath(entry)] = kVoid;
    is_changed = true;
  }
  if (is_changed && !WriteList(list)) return false;
  for (const std::u16string& source : sources) DeleteSource(source);
  return true;
}

}  // namespace tarn
