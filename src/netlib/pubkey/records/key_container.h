// A key of any kind with its attributes, names and values such as "Comment"; `kind` says which of the records
// is in use.
#pragma once

#include "netlib/base/text/packed_string_list.h"
#include "netlib/pubkey/records/dsa_key_data.h"
#include "netlib/pubkey/records/ec_key_data.h"
#include "netlib/pubkey/records/rsa_key_data.h"

namespace tarn::pubkey {

struct KeyContainer {
  enum Kind : int {
    kNoKey = 0,
    kRsa = 1,
    kDsa = 2,
    kEllipticCurve = 3,
    kEdwards = 4,  // the curves whose keys are byte strings of their own form
  };

  Kind kind = kNoKey;
  RsaKeyData rsa;
  DsaKeyData dsa;
  EcKeyData ec;       // kEllipticCurve
  EcKeyData edwards;  // kEdwards
  PackedStringList attribute_names, attribute_values;

  bool HasPrivateKey() const;
  int KeyBits() const;                           // 0 without a key
  bool Equals(const KeyContainer& other) const;  // whatever zeros stand before their numbers

  // The public part alone, computed if need be, in a container without attributes; no key gives none.
  [[nodiscard]] int CopyPublic(KeyContainer& out) const;
  // The key with its public part computed if need be, or that part alone. Error::kRefused for another kind of
  // key.
  [[nodiscard]] int CopyRsaKey(RsaKeyData& key, bool public_only) const;
  [[nodiscard]] int CopyEcKey(EcKeyData& key, bool public_only) const;
  [[nodiscard]] int CopyDsaKey(DsaKeyData& key, bool public_only) const;

  const char* GetAttribute(std::string_view name) const;  // empty without one of exactly that name
  [[nodiscard]] int SetAttribute(std::string_view name, std::string_view value);
};

}  // namespace tarn::pubkey
