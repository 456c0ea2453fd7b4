/*
 * Checks UMAC tags against fixed vectors for the empty message and against nettle for longer ones.
 * A table pairs each tag length with the nettle functions for it, and both sides get the same key,
 * message and nonce. One keyed state serves all messages of a tag length, so computing a tag must
 * also make it ready for the next message. The last case covers lengths that are refused.
 */
#include "netlib/crypto/mac/umac.h"

#include <doctest/doctest.h>
#include <nettle/umac.h>

#include <string>

#include "hex_of.h"
#include "netlib/base/errors.h"
#include "netlib/crypto/algorithm.h"

using namespace tarn;
using namespace tarn::crypto;

namespace {

const ByteView kKey = BytesOf("abcdefghijklmnop");
const ByteView kNonce = BytesOf("bcdefghi");

// An empty message never enters the loop, so its tag is computed without a single Update. The last
// piece may be shorter, as substr stops at the end.
std::string Tag(UmacState& umac, std::string_view message, size_t piece, ByteView nonce = kNonce) {
  for (size_t at = 0; at < message.size(); at += piece) umac.Update(BytesOf(message.substr(at, piece)));
  REQUIRE(umac.ComputeTag(nonce) == 0);
  return HexOf(umac.GetTag());
}

// Nettle has a context type and functions for each tag length. Passing them as template arguments
// gives each length a plain function of one signature, which the table can point to.
template <typename Context, auto kSetKey, auto kSetNonce, auto kUpdate, auto kDigest>
std::string NettleTag(std::string_view message, size_t size, ByteView nonce) {
  Context context;
  uint8_t tag[16];
  // Takes no length and reads 16 bytes, so kKey must be that long.
  kSetKey(&context, kKey.data());
  kSetNonce(&context, nonce.size(), nonce.data());
  kUpdate(&context, message.size(), BytesOf(message).data());
  kDigest(&context, size, tag);
  return HexOf({tag, size});
}

}  // namespace

TEST_CASE("UMAC gives the vectors of RFC 4418 and nettle's tags") {
  struct {
    int bits;
    const char* empty;
    std::string (*nettle)(std::string_view, size_t, ByteView);
  } cases[] = {
      {32, "113145fb",
       &NettleTag<umac32_ctx, umac32_set_key, umac32_set_nonce, umac32_update, umac32_digest>},
      {64, "6e155fad26900be1",
       &NettleTag<umac64_ctx, umac64_set_key, umac64_set_nonce, umac64_update, umac64_digest>},
      {96, "32fedb100c79ad58f07ff764",
       &NettleTag<umac96_ctx, umac96_set_key, umac96_set_nonce, umac96_update, umac96_digest>},
      {128, "32fedb100c79ad58f07ff7643cc60465",
       &NettleTag<umac128_ctx, umac128_set_key, umac128_set_nonce, umac128_update, umac128_digest>},
  };
  constexpr size_t kMost = 1 << 24;  // that one polynomial is good for; longer messages need a second one
  // These lie on both sides of 32 bytes, of the 1024-byte blocks that UMAC hashes first, and of
  // the limit above.
  const size_t lengths[] = {1, 31, 32, 33, 1023, 1024, 1025, 2048, 5000, kMost, kMost + 1, kMost + 1025};
  for (auto& c : cases) {
    CAPTURE(c.bits);
    UmacState umac;
    REQUIRE(umac.SetTagAndKey(kKey, c.bits) == 0);
    CHECK(Tag(umac, "", 1) == c.empty);
    for (size_t length : lengths) {
      CAPTURE(length);
      std::string message(length, '\xFF');
      for (size_t i = 0; i < length; i += 7) message[i] = static_cast<char>(i);
      // The last bytes, 0x69 and 0x6A, differ in their two lowest bits. For short tags UMAC uses
      // those bits to pick a part of one cipher block, so 32-bit tags take parts 1 and 2, and
      // 64-bit tags parts 1 and 0.
      for (const char* nonce : {"bcdefghi", "bcdefghj"})
        CHECK(Tag(umac, message, 1000, BytesOf(nonce)) ==
              c.nettle(message, static_cast<size_t>(c.bits) / 8, BytesOf(nonce)));
    }
  }
}

TEST_CASE("UMAC refuses other lengths of tag, key and nonce") {
  CryptoAlgorithm algorithm;
  CHECK(algorithm.SelectUmac(kKey, 48) == Error::kRefused);
  // The object exists even after a refused selection, but gives no tag.
  CHECK(algorithm.GetUmac()->ComputeTag(kNonce) == Error::kRefused);
  CHECK(algorithm.SelectUmac(kKey.first(15), 64) == Error::kRefused);
  REQUIRE(algorithm.SelectUmac(kKey, 64) == 0);
  // A refused nonce leaves the key in place: the next call succeeds without selecting again.
  CHECK(algorithm.GetUmac()->ComputeTag(BytesOf("twelve bytes")) == Error::kRefused);
  CHECK(algorithm.GetUmac()->ComputeTag(kNonce) == 0);
}
