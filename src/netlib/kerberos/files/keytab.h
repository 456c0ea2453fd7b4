// A keytab: the long-term keys of some principals, in a file that kadmin or ktutil wrote.
//
//   KrbKeytab keytab;
//   if (int error = keytab.Load("/etc/krb5.keytab")) return error;        // or with "FILE:" in front
//   if (keytab.FindKey(enctype, {"HTTP/web", "EXAMPLE.COM"})) Use(keytab.Selected()->key);
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "netlib/kerberos/base/enctypes.h"

namespace tarn {

struct KrbKeytabEntry {
  std::string realm;
  std::string principal;  // its components with "/" between them
  uint32_t key_version = 0;
  KrbKey key;
};

class KrbKeytab {
 public:
  // Forgets the last file, also when the name is empty or an error is returned. What stands in front of a damaged entry
  // is kept. FileError, or Error::kReadPastEnd for a file that is cut.
  [[nodiscard]] int Load(const char* file_name);

  const std::string& FileName() const { return file_name_; }
  int Version() const { return version_; }
  const std::vector<KrbKeytabEntry>& Entries() const { return entries_; }

  struct Wanted {
    std::string_view principal, realm;
    int key_version = -1;  // any
  };
  // Selects a key of the type: the principal's own before others, then what fits the realm and the version best. False
  // when there is none of the type at all.
  bool FindKey(int enctype, const Wanted& wanted);
  const KrbKeytabEntry* Selected() const {
    return selected_ < 0 ? nullptr : &entries_[static_cast<size_t>(selected_)];
  }
  void Unselect() { selected_ = -1; }

 private:
  int ReadEntry(ByteView bytes);

  std::string file_name_;
  int version_ = 0;
  std::vector<KrbKeytabEntry> entries_;
  int selected_ = -1;
};

}  // namespace tarn
