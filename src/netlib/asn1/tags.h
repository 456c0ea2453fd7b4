// The identifier octets of ASN.1 elements (X.690, 8.1.2): class, constructed bit and number in one value.
#pragma once

#include <cstdint>

namespace tarn::pki {

struct DerTag {
  enum : uint8_t {
    kBoolean = 0x01,
    kInteger = 0x02,
    kBitString = 0x03,
    kOctetString = 0x04,
    kNull = 0x05,
    kObjectId = 0x06,
    kUtf8String = 0x0C,
    kPrintableString = 0x13,
    kIa5String = 0x16,
    kUtcTime = 0x17,
    kGeneralizedTime = 0x18,
    kGeneralString = 0x1B,
    kBmpString = 0x1E,
    kSequence = 0x30,
    kSet = 0x31,
  };

  static constexpr uint8_t kConstructed = 0x20;

  static constexpr uint8_t Application(int number) { return static_cast<uint8_t>(0x60 | number); }
  // [number], as a primitive element or around others.
  static constexpr uint8_t Implicit(int number) { return static_cast<uint8_t>(0x80 | number); }
  static constexpr uint8_t Explicit(int number) { return static_cast<uint8_t>(0xA0 | number); }
};

}  // namespace tarn::pki
