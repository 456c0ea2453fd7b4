// Public keys as SSH carries them (RFC 4253, 6.6; RFC 5656; RFC 8709), alone or in a line with a comment, and their
// fingerprints.
#pragma once

#include <string>

#include "netlib/pki/formats/ssh_wire.h"
#include "netlib/pubkey/records/key_container.h"

namespace tarn::pki {

using pubkey::KeyContainer;

// "ssh-rsa", "ecdsa-sha2-nistp256"; empty for a key that SSH doesn't know.
std::string_view SshKeyType(const KeyContainer& key);
// "nistp256", "nistp384" or "nistp521"; empty for another curve.
std::string_view SshCurveName(int curve_id);
// In any case; EcCurveId::kNone for another name.
int SshCurveFromName(std::string_view name);

// The type's name and the public fields. kBadData for a kind of key that SSH doesn't know, kNoSuchForm for a curve.
void SshPublicKeyWrite(const KeyContainer& key, SshWriter& writer);
// The fields behind the type's name. kBadData for a type that is unknown or a key that is damaged.
[[nodiscard]] int SshPublicFieldsRead(std::string_view type, SshReader& reader, KeyContainer& key);

// A key's bytes, or a line of text with them in Base64; else kBadData.
[[nodiscard]] int SshPublicKeyBlobParse(ByteView data, KeyContainer& key);

// "ssh-ed25519 AAAA… comment"; without a comment the blank before it stays.
[[nodiscard]] int SshPublicKeyLine(const KeyContainer& key, std::string_view comment, ByteString& out);

// A comment for files in which a line break would end it.
std::string InOneLine(std::string_view comment);

// The digest of the public key as "9f:0a:…", by "MD5", "SHA1" or "SHA256"; no key gives no text.
[[nodiscard]] int SshKeyFingerprint(const KeyContainer& key, const char* hash_name, ByteString& text);

}  // namespace tarn::pki
