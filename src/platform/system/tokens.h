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

class Token {
 public:
  Token(uint64_t authentication_id, std::vector<Privilege> privileges);

  uint64_t authentication_id() const { return authentication_id_; }  // of the logon session
  std::vector<Privilege> Privileges() const;
  [[nodiscard]] int EnablePrivilege(
      std::u16string_view name);  // kNotAllAssigned for one that the token lacks

 private:
  const uint64_t authentication_id_;
  mutable std::mutex mutex_;  // guards privileges_
  std::vector<Privilege> privileges_;
};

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
