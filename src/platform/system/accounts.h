// The accounts that a file belongs to. The domain of every account here is the machine's name.
#pragma once

#include <string>

namespace tarn::platform {

struct Account {
  std::string domain;
  std::string name;
};

// An error number as in names.h; kNotFound for an account that has no name.
[[nodiscard]] int GetFileAccounts(const char16_t* file_name, Account* owner, Account* group);

}  // namespace tarn::platform
