// The kinds of certificate stores by the numbers of the setting; the even one of a pair names a file, the odd one is
// its bytes.
#pragma once

namespace tarn::pki {

struct StoreType {
  enum : int {
    kUser = 0,     // the system's store of the current user
    kMachine = 1,  // and of the machine
    kPfxFile = 2,
    kPfxBytes = 3,
    kPemFile = 6,
    kPemBytes = 7,
    kPublicKeyFile = 8,
    kPublicKeyBytes = 9,
    kSshPublicKeyBytes = 10,
    kP7bFile = 11,
    kP7bBytes = 12,
    kSshPublicKeyFile = 13,
    kPpkFile = 14,
    kPpkBytes = 15,
    kXmlFile = 16,
    kXmlBytes = 17,
    kJwkFile = 18,
    kJwkBytes = 19,
    kSecurityKey = 20,
    kSecurityKeyOld = 23,
    kAuto = 99,
  };

  static bool IsSystemStore(int type) { return type == kUser || type == kMachine; }
  static bool IsFile(int type);
  // Whether a store that was found to be of one type may be loaded as the other.
  static bool Fits(int requested, int detected);
};

}  // namespace tarn::pki
