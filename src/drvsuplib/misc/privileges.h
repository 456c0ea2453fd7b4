// What the calling thread may do: its own token while it acts for somebody else, else the process's.
//
//   std::shared_ptr<platform::Token> token = DsOpenToken();
//   if (!DsEnablePrivilege(token.get(), u"SeShutdownPrivilege")) return platform::GetLastError();
#pragma once

#include <memory>
#include <string_view>

#include "platform/system/tokens.h"

namespace tarn {

std::shared_ptr<platform::Token> DsOpenToken(bool* is_thread_token = nullptr);  // null on failure

[[nodiscard]] bool DsEnablePrivilege(platform::Token* token, std::u16string_view name);
bool DsIsPrivilegeEnabled(const platform::Token* token, std::u16string_view name);

// Whether the calling thread is an administrator: one whose token is filtered is none. Leaves no error.
bool DsDoesUserHaveAdminRights();

// Reading and writing every file for a backup.
[[nodiscard]] bool DsEnableBackupRestorePrivileges(platform::Token* token);
bool DsAreBackupRestorePrivilegesEnabled(const platform::Token* token);

// Of the calling thread; nothing happens where they are enabled already.
[[nodiscard]] bool DsEnsureBackupRestorePrivileges();
[[nodiscard]] bool DsEnsureLoadDriverPrivilege();
[[nodiscard]] bool DsEnsureShutdownPrivilege();

// With the time in seconds that programs get to end.
[[nodiscard]] bool DsShutdownSystem(std::u16string_view message, uint32_t timeout, bool force, bool restart);

}  // namespace tarn
