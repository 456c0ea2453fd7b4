// Digest authentication (RFC 2617): takes a server's or proxy's challenge and answers it for one request after another.
//
//   DigestAuth auth;
//   auth.user = "ann", auth.password = "…";
//   if (int error = auth.ParseChallenge(header_value_behind_the_word_Digest)) return error;
//   auth.SetRequest("GET", "/index.html", {});
//   if (int error = auth.BuildAuthorization(&value)) return error;      // ErrorText says why
//
// One thread at a time.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace tarn {

class DigestAuth {
 public:
  enum : int { kUnknownQop = 1 };  // the challenge wants a protection that nobody here knows

  std::string user;
  std::string password;

  void Reset();  // forgets the challenge, not the user and the request
  void Clear();  // everything

  // One for another algorithm than MD5 and MD5-sess is passed over: servers offer several, and what an earlier one
  // said stays.
  [[nodiscard]] int ParseChallenge(std::string_view text);

  // The body counts only where the challenge wants it protected.
  void SetRequest(std::string_view method, std::string_view uri, std::string_view body);

  // The header's value, counted anew each time. Without a user or a challenge it stays as it is.
  [[nodiscard]] int BuildAuthorization(std::string* value, bool with_algorithm = false);
  const std::string& ErrorText() const { return error_text_; }

 private:
  std::string ComputeResponse() const;
  std::string NonceCount() const;

  struct Challenge {
    std::string realm;
    std::string qop;  // the quality of protection that was chosen
    std::string algorithm = "md5";
    std::string nonce;
    std::string opaque;
  };
  static Challenge Read(std::string_view text);

  Challenge challenge_;
  std::string client_nonce_;
  uint32_t nonce_count_ = 0;

  std::string method_;
  std::string uri_;
  std::string body_;
  std::string error_text_;
};

}  // namespace tarn
