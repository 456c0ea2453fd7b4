/*
 * Feeds a hash object of the platform and collects its digest. Init opens a provider and creates
 * the hash, Update feeds it, and the last piece finishes it into digest_. A reusable hash is then
 * ready for the next message; the other kind has to be created anew by Reset. For an HMAC the key
 * is kept, since every hash created needs it.
 */
#include "netlib/crypto/cng/cng_hasher.h"

#include <algorithm>
#include <iterator>

#include "netlib/base/errors.h"
#include "netlib/crypto/cng/entry_points.h"

namespace tarn::crypto {

namespace {

struct DigestRow {
  const char16_t* name;
  int length;
};

constexpr DigestRow kDigests[] = {{u"SHA1", 20}, {u"SHA256", 32}, {u"SHA384", 48}, {u"SHA512", 64}};

constexpr size_t kPiece = size_t{1} << 30;  // the platform counts in 32 bits

}  // namespace

CngHasher::~CngHasher() {
  DestroyHash();
}

int CngHasher::Init(int algorithm) {
  DestroyHash();
  if (algorithm < 0 || algorithm >= std::ssize(kDigests)) return CryptoError::kNotOnPlatform;
  const DigestRow& digest = kDigests[algorithm];
  digest_length_ = digest.length;
  const uint32_t flags = is_hmac_ ? platform::BCryptFlag::kHmac : 0;
  // Where a reusable hash is refused, a second attempt asks for a plain one.
  is_reusable_ = CngOpenProvider(digest.name, flags | platform::BCryptFlag::kReusable, &provider_) == 0;
  if (!is_reusable_)
    if (int error = CngOpenProvider(digest.name, flags, &provider_))
      return error == CryptoError::kNotOnPlatform ? error : Error::kRefused;
  return CreateHash();
}

int CngHasher::SetHmacKey(int algorithm, ByteView key) {
  is_hmac_ = true;
  if (int error = key_.Assign(key)) return error;
  return Init(algorithm);
}

int CngHasher::Update(ByteView data, bool final) {
  if (hash_ == 0) return CryptoError::kNotOnPlatform;
  while (!data.empty()) {
    const ByteView piece = data.first(std::min(data.size(), kPiece));
    // Set before the call, since even a failed one may have changed the hash, and Reset then has
    // to finish it.
    is_running_ = true;
    if (int error = Cng().bcrypt.HashData(hash_, piece.data(), static_cast<uint32_t>(piece.size())))
      return error;
    data = data.subspan(piece.size());
  }
  return final ? Finish() : 0;
}

int CngHasher::Reset() {
  if (hash_ == 0) return CryptoError::kNotOnPlatform;
  if (!is_reusable_) return CreateHash();
  const int error = is_running_ ? Finish() : 0;  // only a finish makes the hash begin afresh
  // That finish wrote the digest of a message that was broken off.
  digest_.Clear();
  return error;
}

std::unique_ptr<Hasher> CngHasher::Clone() const {
  auto copy = std::make_unique<CngHasher>();
  // The copy takes over the data fed so far and goes on by itself. Before Init there is no hash,
  // and the copy has none either.
  if (hash_ != 0 && Cng().bcrypt.DuplicateHash(hash_, &copy->hash_) != 0) return nullptr;
  copy->digest_length_ = digest_length_;
  copy->provider_ = provider_;
  copy->is_hmac_ = is_hmac_;
  copy->is_reusable_ = is_reusable_;
  copy->is_running_ = is_running_;
  copy->key_ = key_;
  copy->digest_ = digest_;
  return copy;
}

int CngHasher::CreateHash() {
  DestroyHash();
  digest_.Clear();
  return Cng().bcrypt.CreateHash(provider_, &hash_, key_.Bytes(), static_cast<uint32_t>(key_.Length()),
                                 is_reusable_ ? platform::BCryptFlag::kReusable : 0);
}

int CngHasher::Finish() {
  // Makes room first: if that fails, the hash is still unfinished and is_running_ still says so.
  if (int error = digest_.Assign(digest_length_, nullptr)) return error;
  is_running_ = false;
  const int error = Cng().bcrypt.FinishHash(hash_, digest_.Bytes(), static_cast<uint32_t>(digest_length_));
  if (error != 0) digest_.Clear();
  return error;
}

void CngHasher::DestroyHash() {
  if (hash_ != 0) Cng().bcrypt.DestroyHash(hash_);
  hash_ = 0;
  is_running_ = false;
}

}  // namespace tarn::crypto
