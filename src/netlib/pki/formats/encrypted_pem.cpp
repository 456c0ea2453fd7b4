/*
 * Encrypts and decrypts PEM bodies whose cipher and IV stand in the block's headers. PemDecryptKey
 * finds the block in a text and leaves the decryption to PemDecryptBlock, which reads the headers
 * that PemEncryptAndEncode writes. A block without "DEK-Info" counts as unencrypted, and its body
 * is copied without using the password.
 */
#include "netlib/pki/formats/encrypted_pem.h"

#include <algorithm>

#include "netlib/base/bytes/byte_text.h"
#include "netlib/base/encoding/base64.h"
#include "netlib/base/text/hex.h"
#include "netlib/crypto/random/random_generator.h"
#include "netlib/pki/errors.h"
#include "netlib/pki/formats/password_cipher.h"

namespace tarn::pki {

int PemEncryptAndEncode(ByteView data, std::string_view label, std::string_view password, ByteString& out) {
  constexpr int kIv = 8;
  String iv, encrypted, headers;
  if (int error = crypto::RandomGenerator::FillString(kIv, iv)) return error;
  // The IV is also the salt of the key derivation, so the header needs to carry just this one
  // value; PemDecryptBlock passes it back in both roles.
  if (int error = PemCipherEncrypt(data, password, {.salt = iv}, encrypted)) return error;
  if (int error = headers.AssignSz("Proc-Type: 4,ENCRYPTED\r\nDEK-Info: DES-EDE3-CBC,")) return error;
  if (int error = BytesToHex(iv.Data(), iv.Length(), true, headers)) return error;
  return PemArmorEncode(encrypted, label, {.headers = headers.Data()}, out);
}

int PemDecryptBlock(const PemBlock& block, std::string_view password, ByteString& out) {
  const std::vector<PemHeader> headers = PemHeadersParse(block.headers);
  const auto info = std::ranges::find(headers, "DEK-Info", &PemHeader::name);
  if (info == headers.end()) return block.body.CopyTo(out);
  // For "DES-EDE3-CBC,0011223344556677" the comma is at 12: the cipher is the first 12 characters
  // and the hex starts at 13. Without a comma the position is clamped to the length, so the whole
  // value is the cipher and the IV stays empty.
  const size_t comma = std::min(info->value.find(','), info->value.size());
  String iv;
  if (comma < info->value.size())
    if (int error = BytesAppendFromHex(iv, info->value.c_str() + comma + 1)) return error;
  return PemCipherDecrypt(block.body, password,
                          {.cipher = std::string_view(info->value).substr(0, comma), .salt = iv, .iv = iv},
                          out);
}

int PemDecryptKey(ByteView text, std::string_view label, std::string_view password, bool is_strict,
                  ByteString& out) {
  // PEM and Base64 are pure ASCII, while DER of 128 bytes or more has a length byte with the high
  // bit set, such as the 82 in 30 82. This comes before the strict check, so DER is accepted in
  // strict mode too.
  if (std::ranges::any_of(text, [](uint8_t byte) { return byte >= 0x80; })) return out.Assign(text);
  std::vector<PemBlock> blocks;
  (void)PemParse(TextOf(text), blocks);
  const auto found = std::ranges::find(blocks, label, &PemBlock::label);
  if (found != blocks.end()) return PemDecryptBlock(*found, password, out);
  if (is_strict || TextOf(text).find("-----BEGIN") != std::string_view::npos) return PkiError::kNoSuchForm;
  // Decoded in a local string, so that bad Base64 doesn't touch the output.
  String body;
  if (int error = body.Assign(text)) return error;
  if (int error = Base64Decode(body)) return error;
  return body.CopyTo(out);
}

}  // namespace tarn::pki
