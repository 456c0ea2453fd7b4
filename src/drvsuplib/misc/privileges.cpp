#include "drvsuplib/misc/privileges.h"

#include <algorithm>

#include "drvsuplib/misc/log.h"
#include "platform/errors.h"
#include "platform/system/notices.h"
#include "platform/system/security.h"

namespace tarn {

namespace {

constexpr std::u16string_view kBackup = u"SeBackupPrivilege";
constexpr std::u16string_view kRestore = u"SeRestorePrivilege";
constexpr std::u16string_view kLoadDriver = u"SeLoadDriverPrivilege";
constexpr std::u16string_view kShutdown = u"SeShutdownPrivilege";

bool EnsurePrivilege(std::u16string_view name) {
  std::shared_ptr<platform::Token> token = DsOpenToken();
  return token != nullptr &&
         (DsIsPrivilegeEnabled(token.get(), name) || DsEnablePrivilege(token.get(), name));
}

}  // namespace

std::shared_ptr<platform::Token> DsOpenToken(bool* is_thread_token) {
  std::shared_ptr<platform::Token> token = platform::OpenThreadToken();
  if (is_thread_token != nullptr) *is_thread_token = token != nullptr;
  if (token != nullptr) return token;
  if (platform::GetLastError() != platform::TokenError::kNoToken) {
    DsLogCallFailure("OpenThreadToken");
    return nullptr;
  }
  token = platform::OpenProcessToken();
  if (token == nullptr) DsLogCallFailure("OpenProcessToken");
  return token;
}

bool DsEnablePrivilege(platform::Token* token, std::u16string_view name) {
  int error = token->EnablePrivilege(name);
  if (error == 0) return true;
  DsLogCallFailure(error == platform::TokenError::kNoSuchPrivilege ? "LookupPrivilegeValue"
                                                                   : "AdjustTokenPrivileges");
  return false;
}

bool DsIsPrivilegeEnabled(const platform::Token* token, std::u16string_view name) {
  for (const platform::Privilege& privilege : token->Privileges())
    if (privilege.name == name) return privilege.enabled;
  return false;
}

bool DsDoesUserHaveAdminRights() {
  const std::shared_ptr<platform::Token> token = DsOpenToken();
  if (token == nullptr) return false;
  platform::SetLastError(0);
  return token->IsIn(platform::Administrators());
}

bool DsEnableBackupRestorePrivileges(platform::Token* token) {
  return DsEnablePrivilege(token, kBackup) && DsEnablePrivilege(token, kRestore);
}

bool DsAreBackupRestorePrivilegesEnabled(const platform::Token* token) {
  return DsIsPrivilegeEnabled(token, kBackup) && DsIsPrivilegeEnabled(token, kRestore);
}

bool DsEnsureBackupRestorePrivileges() {
  return EnsurePrivilege(kBackup) && EnsurePrivilege(kRestore);
}

bool DsEnsureLoadDriverPrivilege() {
  return EnsurePrivilege(kLoadDriver);
}

bool DsEnsureShutdownPrivilege() {
  return EnsurePrivilege(kShutdown);
}

bool DsShutdownSystem(std::u16string_view message, uint32_t timeout, bool force, bool restart) {
  if (!DsEnsureShutdownPrivilege()) return false;
  platform::InitiateSystemShutdown({message, timeout, force, restart});
  return true;
}

}  // namespace tarn
