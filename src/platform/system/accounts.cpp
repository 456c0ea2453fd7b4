#include "platform/system/accounts.h"

#include <grp.h>
#include <limits.h>
#include <pwd.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <vector>

#include "platform/errors.h"
#include "platform/files/paths.h"

namespace tarn::platform {

namespace {

// `look_up` is getpwuid_r or getgrgid_r, whose records need a buffer of unknown size.
template <typename Record, typename Id, typename LookUp>
int NameOf(Id id, LookUp look_up, char* Record::*name, std::string* out) {
  std::vector<char> buffer(1024);
  Record record;
  Record* found = nullptr;
  int error = look_up(id, &record, buffer.data(), buffer.size(), &found);
  while (error == ERANGE) {
    buffer.resize(buffer.size() * 2);
    error = look_up(id, &record, buffer.data(), buffer.size(), &found);
  }
  if (found == nullptr) return FailWith(error ? ErrorFromErrno(error) : SystemError::kNotFound);
  *out = found->*name;
  return 0;
}

}  // namespace

int GetFileAccounts(const char16_t* file_name, Account* owner, Account* group) {
  std::string path;
  if (int error = HostPath(file_name, &path)) return error;
  struct stat status;
  if (stat(path.c_str(), &status) != 0) return FailWithErrno(errno, path);
  char host[HOST_NAME_MAX + 1] = {};
  if (gethostname(host, HOST_NAME_MAX) != 0) return FailWith(ErrorFromErrno(errno));
  Account owner_found{host, {}}, group_found{host, {}};
  if (int error = NameOf(status.st_uid, getpwuid_r, &passwd::pw_name, &owner_found.name)) return error;
  if (int error = NameOf(status.st_gid, getgrgid_r, &group::gr_name, &group_found.name)) return error;
  *owner = owner_found;
  *group = group_found;
  return 0;
}

}  // namespace tarn::platform
