// GssContext: messages, each by an object that lives as long as the message takes.

#include <optional>

#include "netlib/kerberos/gss/gss_tokens.h"

namespace tarn {

struct GssContext::InProgress {
  std::optional<GssSigner> signer;
  std::optional<GssVerifier> verifier;
  std::optional<GssSealer> sealer;
  std::optional<GssOpener> opener;
};

namespace {

template <typename Token, typename Add>
int Continue(std::optional<Token>& token, GssKeys& keys, ComponentBase& owner, bool final, Add add) {
  if (!token) token.emplace(keys, owner);
  const int error = add(*token);
  if (error != 0 || final) token.reset();
  return error;
}

}  // namespace

GssContext::GssContext(ComponentBase& owner) : owner_(owner), in_progress_(std::make_unique<InProgress>()) {}

GssContext::~GssContext() = default;

void GssContext::Reset() {
  keys = {};
  in_progress_ = std::make_unique<InProgress>();
}

int GssContext::GssGetMic(ByteView message, ByteString& token) {
  return GssSigner(keys, owner_).Add(message, true, token);
}

int GssContext::GssVerifyMic(ByteView token, ByteView message) {
  return GssVerifier(keys, owner_).Add(token, message, true);
}

int GssContext::GssWrap(ByteView message, ByteString& token) {
  return GssSealer(keys, owner_).Whole(message, token);
}

int GssContext::GssUnwrap(ByteView token, ByteString& message) {
  return GssOpener(keys, owner_).Whole(token, message);
}

int GssContext::GssGetMicBlock(ByteView chunk, bool final, ByteString& token) {
  return Continue(in_progress_->signer, keys, owner_, final,
                  [&](GssSigner& signer) { return signer.Add(chunk, final, token); });
}

int GssContext::GssVerifyMicBlock(ByteView token, ByteView chunk, bool final) {
  return Continue(in_progress_->verifier, keys, owner_, final,
                  [&](GssVerifier& verifier) { return verifier.Add(token, chunk, final); });
}

int GssContext::GssWrapBlock(ByteView chunk, bool final, ByteString& token_part) {
  return Continue(in_progress_->sealer, keys, owner_, final,
                  [&](GssSealer& sealer) { return sealer.Add(chunk, final, token_part); });
}

int GssContext::GssUnwrapBlock(ByteView chunk, bool final, ByteString& message_part) {
  return Continue(in_progress_->opener, keys, owner_, final,
                  [&](GssOpener& opener) { return opener.Add(chunk, final, message_part); });
}

}  // namespace tarn
