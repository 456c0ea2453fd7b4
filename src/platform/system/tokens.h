// Who a thread acts for: the process's token, or one of its own while it plays another logon session. A null token is a
// failure, with the thread's last error.
#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

namespace tarn::platform {

struct TokenError {
  enum : int { kNoToken = 1008, kNotAllAssigned = 1300, kNoSuchPrivilege = 1313 };
};

struct Privilege {
  std::u16string name;
  bool enabled = false;
};

struct TokenGroup {
  enum : uint32_t { kEnabled = 0x4 };  // it counts for what the token may do

  std::vector<uint8_t> sid;
  uint32_t attributes = kEnabled;
};
TokenGroup Administrators();  // S-1-5-32-544, enabled

class Token {
 public:
  Token(uint64_t authentication_id, std::vector<Privilege> privileges, std::vector<TokenGroup> groups = {});

  uint64_t authentication_id() const { return authentication_id_; }  // of the logon session
  std::vector<Privilege> Privileges() const;
  bool IsIn(const TokenGroup& group) const;  // and it counts
  [[nodiscard]] int EnablePrivilege(
      std::u16string_view name);  // kNotAllAssigned for one that the token lacks

 private:
  const uint64_t authentication_id_;
  const std::vector<TokenGroup> groups_;
  mutable std::mutex mutex_;  // guards privileges_
  std::vector<Privilege> privileges_;
};

// An administrator is the superuser, and who owns the machine's state folder: it is his own machine.
std::shared_ptr<Token> OpenProcessToken();
std::shared_ptr<Token> OpenThreadToken();  // kNoToken unless the thread has one of its own

// The calling thread acts for another session while this lives.
class Impersonation {
 public:
  explicit Impersonation(std::shared_ptr<Token> token);
  ~Impersonation();
  Impersonation(const Impersonation&) = delete;
  Impersonation& operator=(const Impersonation&) = delete;

 private:
  std::shared_ptr<Token> previous_;
};

}  // namespace tarn::platform
