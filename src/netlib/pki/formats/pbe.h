// Encryption with passwords by the schemes of PKCS #5 (RFC 8018) and PKCS #12 (RFC 7292, appendix C), each named by an
// AlgorithmIdentifier.
#pragma once

#include <vector>

#include "netlib/asn1/der_writer.h"

namespace tarn::pki {

struct PbeOid {
  static constexpr char kPbes2[] = "1.2.840.113549.1.5.13";
  static constexpr char kPkcs12TripleDes[] = "1.2.840.113549.1.12.1.3";
  static constexpr char kPkcs12Rc2With40Bits[] = "1.2.840.113549.1.12.1.6";
  static constexpr char kAes256Cbc[] = "2.16.840.1.101.3.4.1.42";
  static constexpr char kAes128Cbc[] = "2.16.840.1.101.3.4.1.2";
  static constexpr char kTripleDesCbc[] = "1.2.840.113549.3.7";
};

// The forms in which the schemes of PKCS #12 may have taken a password, the proper one first: UTF-16, and for files of
// old each byte by itself. An empty one is no text at all, or its terminator alone.
std::vector<String> Pkcs12PasswordTexts(std::string_view password);

struct PbePassword {
  std::string_view text;       // as it was given
  std::vector<String> pkcs12;  // see above
  explicit PbePassword(std::string_view given) : text(given), pkcs12(Pkcs12PasswordTexts(given)) {}

  // Whether a file may have so many steps for one more key. All of its keys together get some ten seconds: a damaged one
  // could ask for days.
  bool AllowsSteps(int iterations);

 private:
  int steps_left_ = 30'000'000;
};

// Decrypts what the scheme says. kUnsupported for a scheme that isn't known here, kWrongPassword when nothing sensible
// comes out: the plain text of all such files is one element.
[[nodiscard]] int PbeDecrypt(ByteView data, ByteView algorithm, PbePassword& password, ByteString& out);

// Encrypts with a cipher of PBES2 or a scheme of PKCS #12, and writes its AlgorithmIdentifier. Others are
// kUnsupported.
[[nodiscard]] int PbeEncrypt(ByteView data, std::string_view oid, std::string_view password,
                             DerWriter& algorithm, ByteString& out);

}  // namespace tarn::pki
