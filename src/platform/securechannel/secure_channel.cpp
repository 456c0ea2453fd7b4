/*
 * Puts channels behind the interface of a security package by turning handles into objects.
 * Credentials and channels are kept as crypto objects and the package itself has no fields, so a
 * call on a channel begins with a lookup and answers kInvalidHandle when that finds nothing.
 * Handshake steps of both sides meet in the private Step; what happens inside a channel is left to
 * Channel.
 */
#include "platform/securechannel/secure_channel.h"

#include "platform/securechannel/attributes.h"
#include "platform/securechannel/channel.h"

namespace tarn::platform {

namespace {

class SecureChannel final : public SecurityPackage {
 public:
  // The identity is ignored. options must point to a SecureChannelOptions, as the cast cannot
  // check it, and the handle is written only on success.
  SecurityStatus AcquireCredentials(CredentialUse use, const SecurityIdentity*, const void* options,
                                    uintptr_t* credentials) override {
    if (options == nullptr) return SecurityCode::kUnknownCredentials;
    std::shared_ptr<ChannelCredentials> made;
    const SecurityStatus status =
        ChannelCredentials::Make(use, *static_cast<const SecureChannelOptions*>(options), &made);
    if (status == SecurityCode::kOk) *credentials = AddCryptoObject(std::move(made));
    return status;
  }
  void FreeCredentials(uintptr_t credentials) override { RemoveCryptoObject(credentials); }

  SecurityStatus InitializeContext(uintptr_t credentials, const ContextStep& step,
                                   uintptr_t* context) override {
    return Step(credentials, step, context, false);
  }
  SecurityStatus AcceptContext(uintptr_t credentials, const ContextStep& step, uintptr_t* context) override {
    return Step(credentials, step, context, true);
  }
  void DeleteContext(uintptr_t context) override { RemoveCryptoObject(context); }

  SecurityStatus ApplyControlToken(uintptr_t context, SecurityBuffers input) override {
    const auto channel = CryptoObjectOf<Channel>(context);
    // Only the first buffer is read, and having none counts as a bad handle.
    if (channel == nullptr || input.empty()) return SecurityCode::kInvalidHandle;
    return channel->Control({static_cast<const uint8_t*>(input[0].data), input[0].size});
  }
  SecurityStatus QueryAttribute(uintptr_t context, uint32_t attribute, void* value) override {
    const auto channel = CryptoObjectOf<Channel>(context);
    return channel != nullptr ? QueryChannel(*channel, attribute, value)
                              : SecurityStatus{SecurityCode::kInvalidHandle};
  }
  SecurityStatus Encrypt(uintptr_t context, SecurityBuffers message) override {
    const auto channel = CryptoObjectOf<Channel>(context);
    return channel != nullptr ? channel->Encrypt(message) : SecurityStatus{SecurityCode::kInvalidHandle};
  }
  SecurityStatus Decrypt(uintptr_t context, SecurityBuffers message) override {
    const auto channel = CryptoObjectOf<Channel>(context);
    return channel != nullptr ? channel->Decrypt(message) : SecurityStatus{SecurityCode::kInvalidHandle};
  }

 private:
  static SecurityStatus Step(uintptr_t credentials_handle, const ContextStep& step, uintptr_t* context,
                             bool as_server) {
    const auto credentials = CryptoObjectOf<ChannelCredentials>(credentials_handle);
    // A wrong direction is refused before a channel is made, so *context stays 0 for a first step.
    if (credentials == nullptr || credentials->IsServer() != as_server) return SecurityCode::kInvalidHandle;
    // A new channel stays in *context even when its first step fails: the caller can still fetch
    // what there is to say to the peer, and has to delete the context.
    if (*context == 0) *context = AddCryptoObject(std::make_shared<Channel>(credentials, step));
    const auto channel = CryptoObjectOf<Channel>(*context);
    return channel != nullptr ? channel->Step(*credentials, step)
                              : SecurityStatus{SecurityCode::kInvalidHandle};
  }
};

}  // namespace

SecurityPackage& SecureChannelPackage() {
  // Made on the first call and kept until the program ends, because the map of packages holds its
  // address.
  static SecureChannel package;
  return package;
}

}  // namespace tarn::platform
