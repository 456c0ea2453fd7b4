#include "platform/system/tokens.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <utility>

#include "platform/errors.h"
#include "platform/files/machine.h"
#include "platform/system/security.h"

namespace tarn::platform {

static thread_local std::shared_ptr<Token> thread_token;

// The owner of a folder that is yet to be made will be who may make it.
static bool OwnsStateFolder() {
  std::filesystem::path folder = Machine::Current().StateFolder();
  struct stat status;
  while (stat(folder.c_str(), &status) != 0 && folder.has_relative_path()) folder = folder.parent_path();
  return folder.has_relative_path() && status.st_uid == geteuid();
}

TokenGroup Administrators() {
  constexpr uint8_t kNtAuthority = 5;
  constexpr uint32_t kBuiltinAdministrators[] = {32, 544};
  return {MakeSid(kNtAuthority, kBuiltinAdministrators)};
}

Token::Token(uint64_t authentication_id, std::vector<Privilege> privileges, std::vector<TokenGroup> groups)
    : authentication_id_(authentication_id), groups_(std::move(groups)), privileges_(std::move(privileges)) {}

bool Token::IsIn(const TokenGroup& group) const {
  return std::ranges::any_of(groups_, [&](const TokenGroup& own) {
    return (own.attributes & TokenGroup::kEnabled) && EqualSid(own.sid, group.sid);
  });
}

std::vector<Privilege> Token::Privileges() const {
  std::lock_guard lock(mutex_);
  return privileges_;
}

int Token::EnablePrivilege(std::u16string_view name) {
  if (!name.starts_with(u"Se") || !name.ends_with(u"Privilege"))
    return FailWith(TokenError::kNoSuchPrivilege);
  std::lock_guard lock(mutex_);
  for (Privilege& privilege : privileges_) {
    if (privilege.name != name) continue;
    privilege.enabled = true;
    return 0;
  }
  return FailWith(TokenError::kNotAllAssigned);
}

std::shared_ptr<Token> OpenProcessToken() {
  // Every user of the machine is one logon session. Only the superuser may do what privileges stand for.
  static auto& token = *new std::shared_ptr<Token>([] {
    constexpr uint64_t kFirstSession = 0x10000;
    std::vector<Privilege> privileges = {{u"SeChangeNotifyPrivilege", true}, {u"SeShutdownPrivilege"}};
    if (geteuid() == 0)
      for (const char16_t* name : {u"SeBackupPrivilege", u"SeRestorePrivilege", u"SeLoadDriverPrivilege"})
        privileges.push_back({name});
    std::vector<TokenGroup> groups;
    if (geteuid() == 0 || OwnsStateFolder()) groups.push_back(Administrators());
    return std::make_shared<Token>(kFirstSession + geteuid(), std::move(privileges), std::move(groups));
  }());
  return token;
}

std::shared_ptr<Token> OpenThreadToken() {
  if (thread_token == nullptr) SetLastError(TokenError::kNoToken);
  return thread_token;
}

Impersonation::Impersonation(std::shared_ptr<Token> token)
    : previous_(std::exchange(thread_token, std::move(token))) {}

Impersonation::~Impersonation() {
  thread_token = std::move(previous_);
}

}  // namespace tarn::platform
