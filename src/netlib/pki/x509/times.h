// Times of certificates. Read, they are texts of fourteen digits in UTC, "20240229235959", which compare as they are.
#pragma once

#include <string_view>

#include "netlib/asn1/der_writer.h"
#include "netlib/base/text/string.h"

namespace tarn::pki {

// The contents of a UTCTime or GeneralizedTime. kBadElement for another tag, or what is no time.
[[nodiscard]] int X509TimeRead(ByteView contents, uint8_t tag, ByteString& text);

// A UTCTime up to 2049, as RFC 5280 wants it. Error::kBadRange without a text.
void X509TimeWrite(std::string_view text, DerWriter& writer);

// A time such as "20240131235959.5+0100", whose minutes, seconds and zone may be missing, in the form of a pattern
// (netlib/base/encoding/date_pattern.h). With `to_local` one that has a zone becomes local time. False, and nothing is
// written, for what is no time.
enum class TimeTextZone { kUtc, kLocal };
[[nodiscard]] bool TimeTextConvert(std::string_view text, const char* pattern, TimeTextZone zone,
                                   ByteString& out, bool* had_zone = nullptr);

// The time in so many seconds, in the fourteen digits; now for 0.
constexpr int64_t kSecondsPerDay = 24 * 60 * 60;
[[nodiscard]] int TimeTextInSeconds(int64_t seconds, ByteString& text);

}  // namespace tarn::pki
