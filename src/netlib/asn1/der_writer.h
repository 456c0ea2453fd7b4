// Writes DER in one pass. A constructed element encloses what is written while it is open:
//
//   DerWriter writer;
//   writer.Constructed(DerTag::kSequence, [&] {
//     writer.AppendOid("1.2.840.113549.1.1.1");
//     writer.AppendNull();
//   });
//   return writer.AppendTo(out);
//
// Nothing has to be checked in between: the first failure stays, and the writer hands out nothing after it.
#pragma once

#include <string_view>

#include "netlib/asn1/tags.h"
#include "netlib/base/text/string.h"

namespace tarn::pki {

class DerWriter {
 public:
  template <typename Write>
  void Constructed(uint8_t tag, Write write) {
    const int start = BeginConstructed(tag);
    write();
    EndConstructed(start);
  }
  template <typename Write>
  void Sequence(Write write) {
    Constructed(DerTag::kSequence, write);
  }

  void AppendTlv(ByteView contents, uint8_t tag = DerTag::kOctetString);
  void AppendText(std::string_view text, uint8_t tag) { AppendTlv(BytesOf(text), tag); }
  void AppendNull() { AppendTlv({}, DerTag::kNull); }
  void AppendInt32(int32_t value);  // in the fewest octets
  // The most significant byte first; kEncodingFailed without any.
  void AppendUnsignedInteger(ByteView magnitude);
  void AppendBitString(ByteView bytes, uint8_t tag = DerTag::kBitString);
  void AppendOid(std::string_view text);  // see ObjectIdFromText
  void AppendEncoded(ByteView elements);  // as they are

  // Remembers a failure of the caller's own; 0 is none.
  void Fail(int error);
  int Error() const { return error_; }

  // Valid until the next change; empty after a failure.
  ByteView Bytes() const { return error_ == 0 ? ByteView(data_) : ByteView(); }
  // Return the first failure, and then leave the output alone.
  [[nodiscard]] int AppendTo(ByteString& out) const;
  [[nodiscard]] int AssignTo(ByteString& out) const;

 private:
  int BeginConstructed(uint8_t tag);
  void EndConstructed(int start);
  void AppendHeader(uint8_t tag, size_t length);

  String data_;
  int error_ = 0;
};

// The string becomes one element with its old bytes as contents. Lengths of 128 and 255 and between take two octets,
// as in all files that were written so far.
[[nodiscard]] int DerWrapElement(ByteString& bytes, uint8_t tag);

}  // namespace tarn::pki
