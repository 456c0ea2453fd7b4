#include "vault/paths/access.h"

#include "vault/base/text.h"
#include "vault/errors.h"
#include "vault/handle/handle_state.h"
#include "vault/paths/path_walk.h"

namespace tarn::vault {

namespace {

bool IsAllowed(const EntryHeader& header, const AccessQuestion& question) {
  const int shift = question.user == header.owner ? 6 : question.group == header.group ? 3 : 0;
  return (header.mode >> shift & question.rights) == question.rights;
}

int Check(VaultHandle& handle, std::u16string_view path, LastName last, const AccessQuestion& question,
          bool* allowed) {
  return VaultReadRecords(handle, path, last, [&](const EntryRecords& records) {
    *allowed = IsAllowed(records.Header(), question);
    return 0;
  });
}

bool IsQuestion(std::u16string_view path, const AccessQuestion& question) {
  constexpr uint32_t kAll = AccessRight::kRead | AccessRight::kWrite | AccessRight::kExecute;
  return !path.empty() && question.rights != 0 && (question.rights & ~kAll) == 0;
}

}  // namespace

int VaultCheckAccess(VaultHandle& handle, std::u16string_view path, const AccessQuestion& question,
                     bool of_folder, bool* allowed) {
  if (!IsQuestion(path, question)) return VaultError::kInvalidParameter;
  return Check(handle, path, of_folder ? LastName::kParent : LastName::kEntry, question, allowed);
}

int VaultCheckPathAccess(VaultHandle& handle, std::u16string_view path, const AccessQuestion& question,
                         bool only_folders, bool* allowed) {
  if (!IsQuestion(path, question)) return VaultError::kInvalidParameter;
  const char16_t separator = handle.options.separator;
  std::u16string whole;
  if (int error = VaultNormalizePath(separator, &whole, path, VaultError::kPathNotFound)) return error;
  bool all = true;
  for (size_t end = whole.find(separator, 1); all && end != whole.npos; end = whole.find(separator, end + 1))
    if (int error = Check(handle, whole.substr(0, end), LastName::kTarget, question, &all)) return error;
  if (all && !only_folders)
    if (int error = Check(handle, whole.empty() ? path : whole, LastName::kEntry, question, &all))
      return error;
  *allowed = all;
  return 0;
}

}  // namespace tarn::vault
