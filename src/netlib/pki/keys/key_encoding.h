// Keys in their DER and PEM forms.
//
// A private form wants a private key, whose missing parts are computed: kNoPrivateKey. kNoSuchForm for a kind of key
// that the form can't hold, Error::kRefused for a curve that it can't.
#pragma once

#include "netlib/asn1/der_writer.h"
#include "netlib/pubkey/records/algorithm_identifier.h"
#include "netlib/pubkey/records/key_container.h"

namespace tarn::pki {

using pubkey::KeyContainer;

enum class KeyForm { kDer, kPem };

// The same key without attributes, with all that can be computed from its private part.
[[nodiscard]] int CompletePrivateKey(const KeyContainer& key, KeyContainer& complete);

// SubjectPublicKeyInfo: "PUBLIC KEY". No key gives an empty SEQUENCE.
void SubjectPublicKeyInfoWrite(const KeyContainer& key, DerWriter& writer);
[[nodiscard]] int SubjectPublicKeyInfoExport(const KeyContainer& key, KeyForm form, ByteString& out);

// PKCS #8: "PRIVATE KEY". An RSA key may be for RSASSA-PSS alone; only its certificate's `algorithm` tells.
[[nodiscard]] int KeyToPkcs8(const KeyContainer& key, KeyForm form, ByteString& out,
                             const pubkey::AlgorithmIdentifier* algorithm = nullptr);

// PKCS #1, and DSA's counterpart of it: "RSA PRIVATE KEY" and the like.
[[nodiscard]] int KeyToTraditional(const KeyContainer& key, KeyForm form, ByteString& out);
[[nodiscard]] int KeyToTraditionalPublic(const KeyContainer& key, KeyForm form, ByteString& out);

}  // namespace tarn::pki
