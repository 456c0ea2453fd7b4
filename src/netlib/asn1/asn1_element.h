// One encoded ASN.1 element that splits itself into its children. It copies nothing: the bytes are the caller's and
// have to stay.
//
//   Asn1Element certificate(der);
//   if (int error = certificate.ParseChildren()) return error;
//   if (certificate.ChildCount() < 3) return PkiError::kMalformed;
//   if (int error = DerGetElementOid(certificate.Child(1).Contents(), 0, algorithm)) return error;
//
// Lengths may be indefinite and longer than need be (BER). Tags are for the caller to compare.
#pragma once

#include <ranges>
#include <vector>

#include "netlib/asn1/tags.h"
#include "netlib/base/bytes/byte_view.h"

namespace tarn::pki {

class Asn1Element {
 public:
  Asn1Element() = default;
  explicit Asn1Element(ByteView der) : der_(der) {}

  // One level: a child splits itself when it is asked to. kMalformed, and kBadElement for a damaged child behind the
  // first one. Elements of indefinite length may lie in each other 64 levels deep.
  [[nodiscard]] int ParseChildren();

  uint8_t Tag() const { return der_.empty() ? uint8_t{DerTag::kOctetString} : der_[0]; }
  bool IsConstructed() const { return (Tag() & DerTag::kConstructed) != 0; }
  ByteView Der() const { return der_; }
  ByteView Contents() const;  // empty when the element is damaged

  int ChildCount() const { return static_cast<int>(children_.size()); }
  // Beyond the last one an element without bytes, which no reader accepts.
  Asn1Element Child(int index) const;
  auto Children() const {
    return std::views::transform(children_, [](ByteView der) { return Asn1Element(der); });
  }

 private:
  ByteView der_;
  std::vector<ByteView> children_;
};

// Where the first of some elements lies.
struct DerElementPlace {
  size_t contents_start, contents_end, end;
};
// False when it is damaged or goes on behind the last byte.
[[nodiscard]] bool DerParseTlv(ByteView bytes, DerElementPlace* place);

}  // namespace tarn::pki
