// The result codes of Kerberos. Those of DER (Asn1Error), of ciphers (CryptoError) and of sockets pass through as they are.
#pragma once

namespace tarn {

struct KerberosError {
  enum : int {
    kBadReply = 1,        // the KDC answered something else than it was asked
    kInvalid = 202,       // a file, a message or a setting
    kNotSupported = 702,  // with this encryption type
    kBusy = 950,
    kNoUser = 951,
    kRefused = 952,      // by the KDC, whose reason is the last error's text
    kWrongKey = 953,     // or changed bytes; also no key that both sides know
    kUnknownType = 954,  // of encryption
  };
};

}  // namespace tarn
