#include "netlib/crypto/hash/digest_state.h"

#include "netlib/crypto/primitives/hmac.h"
#include "netlib/crypto/primitives/keccak.h"
#include "netlib/crypto/primitives/md2.h"
#include "netlib/crypto/primitives/md4.h"
#include "netlib/crypto/primitives/md5.h"
#include "netlib/crypto/primitives/ripemd160.h"
#include "netlib/crypto/primitives/sha1.h"
#include "netlib/crypto/primitives/sha2.h"
#include "platform/system/memory.h"

namespace tarn::crypto {

namespace {

class Md5Sha1 {
 public:
  static constexpr size_t kBlockSize = Md5::kBlockSize;
  static constexpr size_t kDigestSize = Md5::kDigestSize + Sha1::kDigestSize;

  void Update(const void* data, size_t length) {
    md5_.Update(data, length);
    sha1_.Update(data, length);
  }
  void Finish(uint8_t* digest) {
    md5_.Finish(digest);
    sha1_.Finish(digest + Md5::kDigestSize);
  }
  void Reset() { *this = Md5Sha1(); }

 private:
  Md5 md5_;
  Sha1 sha1_;
};

template <typename Primitive>
class StateOf : public DigestState {
 public:
  explicit StateOf(const Primitive& primitive) : primitive_(primitive) {}
  StateOf(const StateOf&) = default;
  // It may have hashed a password.
  ~StateOf() override { platform::WipeMemory(&primitive_, sizeof primitive_); }

  void Update(ByteView data) override { primitive_.Update(data.data(), data.size()); }
  void Finish(uint8_t* digest) override { primitive_.Finish(digest); }
  void Reset() override { primitive_.Reset(); }
  std::unique_ptr<DigestState> Clone() const override { return std::make_unique<StateOf>(*this); }
  void SetKeccakPadding(bool is_on) override {
    if constexpr (std::is_base_of_v<KeccakSponge, Primitive>)
      primitive_.SetSuffix(is_on ? KeccakSponge::kKeccakSuffix : KeccakSponge::kSha3Suffix);
  }

 private:
  Primitive primitive_;
};

template <typename Digest>
constexpr DigestRow RowOf() {
  return {
      .digest_size = Digest::kDigestSize,
      .make = []() -> std::unique_ptr<DigestState> { return std::make_unique<StateOf<Digest>>(Digest()); },
      .make_hmac = [](ByteView key) -> std::unique_ptr<DigestState> {
        return std::make_unique<StateOf<Hmac<Digest>>>(Hmac<Digest>(key.data(), key.size()));
      },
      .pbkdf2 =
          [](ByteView password, ByteView salt, uint32_t iterations, std::span<uint8_t> out) {
            Pbkdf2(Hmac<Digest>(password.data(), password.size()), salt.data(), salt.size(), iterations,
                   out.data(), out.size());
          },
  };
}

template <typename... Digests>
constexpr std::array<DigestRow, sizeof...(Digests)> RowsOf() {
  return {RowOf<Digests>()...};
}

// In the order of LocalHash.
constexpr auto kRows =
    RowsOf<Sha1, Md5, Sha256, Sha224, Sha512, Sha512_224, Sha512_256, Sha384, Ripemd160, Md4, Md2, Md5Sha1,
           Sha3_224, Sha3_256, Sha3_384, Sha3_512, Shake128, Shake256>();
static_assert(kRows.size() == LocalHash::kShake256 + 1);

}  // namespace

const DigestRow* FindDigest(int index) {
  return index >= 0 && static_cast<size_t>(index) < kRows.size() ? &kRows[static_cast<size_t>(index)]
                                                                 : nullptr;
}

int HashLocalDigestSize(int index) {
  const DigestRow* row = FindDigest(index);
  return row != nullptr ? static_cast<int>(row->digest_size) : 0;
}

}  // namespace tarn::crypto
