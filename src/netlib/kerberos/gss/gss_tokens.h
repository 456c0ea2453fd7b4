// The tokens of signed and sealed messages (RFC 4121, 4.2.6). Each object makes or reads one, whose message comes in any
// number of pieces. An error's text becomes the owner's last error; the object is then of no use any more.
#pragma once

#include <array>

#include "netlib/kerberos/base/aes_enctypes.h"
#include "netlib/kerberos/gss/gss_context.h"

namespace tarn {

class GssToken {
 public:
  GssToken(GssKeys& keys, ComponentBase& owner) : keys_(keys), owner_(owner) {}

 protected:
  using Header = std::array<uint8_t, 16>;

  Header BuildHeader(uint16_t id) const;
  int CheckMicHeader(ByteView token) const;
  int CheckWrapHeader(ByteView token) const;

  const KrbKey& Key() const;
  uint32_t& OwnNumber() { return keys_.is_initiator ? keys_.initiator_number : keys_.acceptor_number; }
  int Wrong(const char* text) const { return owner_.SetError(KerberosError::kWrongKey, text); }
  int Explain(int error) const;  // gives it the text that goes with its code

  GssKeys& keys_;
  ComponentBase& owner_;
};

class GssSigner : public GssToken {
 public:
  using GssToken::GssToken;
  [[nodiscard]] int Add(ByteView chunk, bool final, ByteString& token);  // complete at the end, empty before

 private:
  KerberosKeyEntry checksum_;
  bool has_begun_ = false;
};

class GssVerifier : public GssToken {
 public:
  using GssToken::GssToken;
  [[nodiscard]] int Add(ByteView token, ByteView chunk, bool final);

 private:
  KerberosKeyEntry checksum_;
  String token_;  // as the first call has given it
};

class GssSealer : public GssToken {
 public:
  using GssToken::GssToken;
  [[nodiscard]] int Add(ByteView chunk, bool final, ByteString& token_part);
  [[nodiscard]] int Whole(ByteView message, ByteString& token);  // with any encryption type

 private:
  KerberosKeyEntryEx cipher_;
  Header header_{};
  bool has_begun_ = false;
};

class GssOpener : public GssToken {
 public:
  using GssToken::GssToken;
  [[nodiscard]] int Add(ByteView chunk, bool final, ByteString& message_part);
  [[nodiscard]] int Whole(ByteView token, ByteString& message);

 private:
  int TakeHeader(ByteView* chunk);
  int RemoveHeaderCopy(ByteView header, ByteString& message) const;

  KerberosKeyEntryEx cipher_;
  String header_;
  size_t body_ = 0;  // bytes behind the header so far
};

}  // namespace tarn
