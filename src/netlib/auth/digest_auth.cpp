#include "netlib/auth/digest_auth.h"

#include <algorithm>
#include <utility>

#include "netlib/base/bytes/endian.h"
#include "netlib/base/text/hex.h"
#include "netlib/base/text/scan.h"
#include "netlib/base/text/text_helpers.h"
#include "netlib/crypto/primitives/md5.h"
#include "netlib/crypto/random/random_generator.h"

namespace tarn {

namespace {

constexpr std::string_view kAuth = "auth";
constexpr std::string_view kAuthInt = "auth-int";
constexpr std::string_view kMd5Session = "MD5-sess";

std::string Hash(std::string_view text) {
  crypto::Md5 md5;
  md5.Update(text.data(), text.size());
  uint8_t digest[crypto::Md5::kDigestSize];
  md5.Finish(digest);
  return HexText(digest);
}

std::string Quoted(std::string_view text) {
  return '"' + std::string(text) + '"';
}

// RFC 2616, 2.2. What a challenge had in quotes still has its backslashes.
std::string Escaped(std::string_view text) {
  std::string escaped;
  for (char c : text) {
    if (c == '"' || c == '\\') escaped += '\\';
    escaped += c;
  }
  return escaped;
}

std::string_view ChosenQop(std::string_view offered) {
  if (offered.starts_with("auth,")) return kAuth;
  for (std::string_view qop : {kAuthInt, kAuth})
    if (offered.find(qop) != offered.npos) return qop;
  return offered;
}

// Takes everything up to a character, which is dropped.
std::string_view TakeUntil(std::string_view* text, char end) {
  std::string_view taken = text->substr(0, text->find(end));
  text->remove_prefix(std::min(taken.size() + 1, text->size()));
  return taken;
}

// The same up to a quote that no backslash stands before.
std::string_view TakeQuoted(std::string_view* text) {
  size_t end = 0;
  while (end < text->size() && (*text)[end] != '"') end += (*text)[end] == '\\' ? 2 : 1;
  const std::string_view taken = text->substr(0, end);
  text->remove_prefix(std::min(end + 1, text->size()));
  return taken;
}

void SkipBlanks(std::string_view* text) {
  text->remove_prefix(std::min(text->find_first_not_of(" \t"), text->size()));
}

}  // namespace

void DigestAuth::Reset() {
  challenge_ = {};
  client_nonce_.clear();
  nonce_count_ = 0;
}

void DigestAuth::Clear() {
  *this = {};
}

DigestAuth::Challenge DigestAuth::Read(std::string_view text) {
  Challenge challenge;
  const std::pair<std::string_view, std::string*> fields[] = {
      {"REALM", &challenge.realm},         {"QOP", &challenge.qop},
      {"NONCE", &challenge.nonce},         {"OPAQUE", &challenge.opaque},
      {"ALGORITHM", &challenge.algorithm},
  };
  for (SkipBlanks(&text); !text.empty(); SkipBlanks(&text)) {
    std::string_view name = TakeUntil(&text, '=');
    name = TrimSpaces(name.substr(name.rfind(',') + 1));  // behind the rest of a list without quotes
    SkipBlanks(&text);
    std::string_view value;
    if (text.starts_with('"')) {
      text.remove_prefix(1);
      value = TakeQuoted(&text);
      SkipBlanks(&text);
      if (text.starts_with(',')) text.remove_prefix(1);
    } else {
      value = TakeUntil(&text, ',');
    }
    for (const auto& [field, kept] : fields)
      if (EqualsIgnoreCase(name, field)) *kept = value;
  }
  return challenge;
}

int DigestAuth::ParseChallenge(std::string_view text) {
  Challenge challenge = Read(text);
  bool is_known =
      EqualsIgnoreCase(challenge.algorithm, "MD5") || EqualsIgnoreCase(challenge.algorithm, kMd5Session);
  if (!is_known) return 0;
  Reset();
  challenge_ = std::move(challenge);
  challenge_.qop = ChosenQop(challenge_.qop);
  if (challenge_.qop.empty()) return 0;
  uint8_t nonce[4];
  if (int error = crypto::RandomGenerator::Process().GetBytes(nonce, sizeof nonce)) return error;
  client_nonce_ = HexText(nonce);
  return 0;
}

void DigestAuth::SetRequest(std::string_view method, std::string_view uri, std::string_view body) {
  method_ = method;
  uri_ = uri;
  body_ = body;
}

int DigestAuth::BuildAuthorization(std::string* value, bool with_algorithm) {
  const Challenge& c = challenge_;
  if (c.nonce.empty() || user.empty()) return 0;
  if (!c.qop.empty() && c.qop != kAuth && c.qop != kAuthInt) {
    error_text_ = "Digest authentication error: unknown qop value.";
    return kUnknownQop;
  }
  std::string text = "Digest username=" + Quoted(Escaped(user)) + ", realm=" + Quoted(c.realm) +
                     ", nonce=" + Quoted(c.nonce) + ", uri=" + Quoted(uri_);
  if (with_algorithm) text += ", algorithm=" + Quoted(c.algorithm);
  if (!c.qop.empty()) {
    ++nonce_count_;
    text += ", qop=" + Quoted(c.qop) + ", nc=" + NonceCount() + ", cnonce=" + Quoted(client_nonce_);
  }
  text += ", response=" + Quoted(ComputeResponse());
  if (!c.opaque.empty()) text += ", opaque=" + Quoted(c.opaque);
  *value = std::move(text);
  return 0;
}

std::string DigestAuth::NonceCount() const {
  uint8_t bytes[4];
  StoreBig(bytes, nonce_count_);
  return HexText(bytes);
}

std::string DigestAuth::ComputeResponse() const {
  const Challenge& c = challenge_;
  std::string secret = user + ":" + c.realm + ":" + password;
  if (EqualsIgnoreCase(c.algorithm, kMd5Session)) secret = Hash(secret) + ":" + c.nonce + ":" + client_nonce_;
  std::string request = method_ + ":" + uri_;
  if (c.qop == kAuthInt) request += ":" + Hash(body_);
  std::string protection;
  if (!c.qop.empty()) protection = NonceCount() + ":" + client_nonce_ + ":" + c.qop + ":";
  return Hash(Hash(secret) + ":" + c.nonce + ":" + protection + Hash(request));
}

}  // namespace tarn
