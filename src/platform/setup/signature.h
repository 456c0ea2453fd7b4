// Who signed a cabinet, and whether that can be trusted. Functions return an error number and leave it as the thread's last
// error.
//
//   CabinetSigner signer;
//   if (int error = GetCabinetSigner(file, &signer)) return error;
//   if (signer.name != expected) …
//   if (int error = WinVerifyTrust(file, signer)) …
#pragma once

#include <string>

namespace tarn::platform {

struct SignatureError {
  enum : int {
    kNone = static_cast<int>(0x800B0100),
    kNotTrusted = static_cast<int>(0x800B0109),
  };
};

struct CabinetSigner {
  std::u16string name;      // his simple display name
  std::string fingerprint;  // the certificate's SHA-256, in hexadecimal
};
[[nodiscard]] int GetCabinetSigner(const char16_t* cabinet,
                                   CabinetSigner* signer);  // only what the file says

// Whether the file is as this signer left it, and his certificate leads to a trusted root: those of `roots.pem` in the
// machine's state folder, else the system's. Asks /usr/bin/osslsigncode, and is kNotTrusted without it.
[[nodiscard]] int WinVerifyTrust(const char16_t* cabinet, const CabinetSigner& signer);

// For tests: the tool is not installed while this lives.
class MissingSignatureTool {
 public:
  MissingSignatureTool();
  ~MissingSignatureTool();
  MissingSignatureTool(const MissingSignatureTool&) = delete;
  MissingSignatureTool& operator=(const MissingSignatureTool&) = delete;
};

}  // namespace tarn::platform
