/*
 * Translates between KeyContainer and SSH's public key blob, which begins with the name of the key
 * type. SshPublicKeyWrite builds the blob on which the text line and the fingerprint rest;
 * SshPublicKeyBlobParse accepts the blob or such a line and leaves the fields to
 * SshPublicFieldsRead. Errors while writing stay in the SshWriter, so its Error() has to be asked
 * before the bytes are used.
 */
#include "netlib/pki/formats/ssh_public_key.h"

#include <algorithm>

#include "netlib/base/bytes/byte_text.h"
#include "netlib/base/encoding/base64.h"
#include "netlib/base/text/hex.h"
#include "netlib/base/text/scan.h"
#include "netlib/base/text/text_helpers.h"
#include "netlib/crypto/one_shot.h"
#include "netlib/pki/errors.h"

namespace tarn::pki {

namespace {

using pubkey::EcCurveId;

struct SshCurve {
  int id;
  std::string_view name, key_type;
};
// The key type opens the blob, while the shorter name is a field of its own before the point.
constexpr SshCurve kCurves[] = {
    {EcCurveId::kSecp256r1, "nistp256", "ecdsa-sha2-nistp256"},
    {EcCurveId::kSecp384r1, "nistp384", "ecdsa-sha2-nistp384"},
    {EcCurveId::kSecp521r1, "nistp521", "ecdsa-sha2-nistp521"},
};
constexpr std::string_view kEcdsaPrefix = "ecdsa-sha2-", kEd25519 = "ssh-ed25519", kEd448 = "ssh-ed448";

const SshCurve* FindCurve(int id) {
  const auto found = std::ranges::find(kCurves, id, &SshCurve::id);
  return found != std::end(kCurves) ? found : nullptr;
}

// The second word of a line.
std::string_view KeyOfLine(std::string_view line) {
  // "ssh-rsa AAAA me" loses its first 7 characters, then the blank, and is cut at the next one:
  // "AAAA". A line of one word gives an empty text.
  line = TrimSpaces(line);
  line.remove_prefix(std::min(line.find(' '), line.size()));
  line = TrimSpaces(line);
  return line.substr(0, line.find(' '));
}

int ReadEcFields(SshReader& reader, KeyContainer& key) {
  key.kind = KeyContainer::kEllipticCurve;
  key.ec.curve_id = SshCurveFromName(reader.Text());
  const ByteView point = reader.String();
  // Looked at before the point is decoded, because a blob that ends early has only given an empty
  // one.
  if (!reader.IsSound() || key.ec.curve_id == EcCurveId::kNone) return PkiError::kBadData;
  return key.ec.SetEncodedPoint(point) == 0 ? 0 : int{PkiError::kBadData};
}

}  // namespace

std::string_view SshCurveName(int curve_id) {
  const SshCurve* curve = FindCurve(curve_id);
  return curve != nullptr ? curve->name : std::string_view();
}

int SshCurveFromName(std::string_view name) {
  for (const SshCurve& curve : kCurves)
    if (EqualsIgnoreCase(curve.name, name)) return curve.id;
  return EcCurveId::kNone;
}

// The names are constants, so the views outlive the key.
std::string_view SshKeyType(const KeyContainer& key) {
  switch (key.kind) {
    case KeyContainer::kRsa:
      return "ssh-rsa";
    case KeyContainer::kDsa:
      return "ssh-dss";
    case KeyContainer::kEllipticCurve:
      return FindCurve(key.ec.curve_id) != nullptr ? FindCurve(key.ec.curve_id)->key_type
                                                   : std::string_view();
    case KeyContainer::kEdwards:
      if (key.edwards.curve_id == EcCurveId::kEd25519) return kEd25519;
      return key.edwards.curve_id == EcCurveId::kEd448 ? kEd448 : std::string_view();
    default:
      return {};
  }
}

void SshPublicKeyWrite(const KeyContainer& key, SshWriter& writer) {
  KeyContainer public_key;
  String point;
  const std::string_view type = SshKeyType(key);
  // By this line kBadData means that there is no key at all; any other key without a type name
  // gives kNoSuchForm.
  if (type.empty())
    return writer.Fail(key.kind == KeyContainer::kNoKey ? PkiError::kBadData : PkiError::kNoSuchForm);
  writer.Fail(key.CopyPublic(public_key));
  writer.AppendText(type);
  switch (public_key.kind) {
    case KeyContainer::kRsa:
      for (const String* number : {&public_key.rsa.e, &public_key.rsa.n}) writer.AppendMpint(*number);
      break;
    case KeyContainer::kDsa:
      // SSH's order is p, q, g, y; the private form in ssh2_key.cpp has g before q.
      for (const String* number :
           {&public_key.dsa.p, &public_key.dsa.q, &public_key.dsa.g, &public_key.dsa.y})
        writer.AppendMpint(*number);
      break;
    case KeyContainer::kEllipticCurve:
      writer.AppendText(SshCurveName(public_key.ec.curve_id));
      writer.Fail(public_key.ec.GetEncodedPoint(false, point));
      writer.AppendString(point);
      break;
    // Edwards keys, since kinds without a type name have returned above. Their bytes go out as a
    // plain string: as an mpint they would lose leading zeros.
    default:
      writer.AppendString(public_key.edwards.encoded_public_key);
  }
}

// The caller has already read the type, so the reader must stand right behind it. Afterwards it
// stands behind the last field, and what follows isn't looked at here. The key may be partly
// filled when this fails.
int SshPublicFieldsRead(std::string_view type, SshReader& reader, KeyContainer& key) {
  if (type == "ssh-rsa") {
    key.kind = KeyContainer::kRsa;
    for (String* number : {&key.rsa.e, &key.rsa.n})
      if (int error = number->Assign(reader.String())) return error;
  } else if (type == "ssh-dss") {
    key.kind = KeyContainer::kDsa;
    for (String* number : {&key.dsa.p, &key.dsa.q, &key.dsa.g, &key.dsa.y})
      if (int error = number->Assign(reader.String())) return error;
  } else if (type.starts_with(kEcdsaPrefix)) {
    return ReadEcFields(reader, key);
  } else if (type == kEd25519 || type == kEd448) {
    key.kind = KeyContainer::kEdwards;
    key.edwards.curve_id = type == kEd25519 ? EcCurveId::kEd25519 : EcCurveId::kEd448;
    if (int error = key.edwards.encoded_public_key.Assign(reader.String())) return error;
  } else {
    return PkiError::kBadData;
  }
  return reader.IsSound() ? 0 : int{PkiError::kBadData};
}

int SshPublicKeyBlobParse(ByteView data, KeyContainer& key) {
  SshReader blob(data);
  const std::string_view type = blob.Text();
  // A text line fails this test: "ssh-" read as a length is 0x7373682D, more than 1.9 billion.
  // Once the data has a readable type it counts as a blob, and an unknown type isn't tried as
  // text.
  if (blob.IsSound()) return SshPublicFieldsRead(type, blob, key);
  String bytes;
  // A copy, because it is decoded in place; the reader below looks into it. The line's first word
  // is ignored, as the type is read from the decoded blob.
  if (int error = bytes.Assign(KeyOfLine(TextOf(data)))) return error;
  if (int error = Base64Decode(bytes)) return error;
  SshReader line(bytes);
  const std::string_view line_type = line.Text();
  return line.IsSound() ? SshPublicFieldsRead(line_type, line, key) : int{PkiError::kBadData};
}

int SshPublicKeyLine(const KeyContainer& key, std::string_view comment, ByteString& out) {
  SshWriter blob;
  String line;
  SshPublicKeyWrite(key, blob);
  if (blob.Error() != 0) return blob.Error();
  // The type can't be empty here, since the blob would have failed before.
  if (int error = line.Append(SshKeyType(key))) return error;
  if (int error = line.Append(" ")) return error;
  if (int error = Base64Encode(line, blob.Bytes().Data(), blob.Bytes().Length())) return error;
  if (int error = line.Append(" " + InOneLine(comment))) return error;
  return line.CopyTo(out);
}

// Each CR or LF becomes a blank of its own, so "a\r\nb" gets two and the length stays the same.
std::string InOneLine(std::string_view comment) {
  std::string line(comment);
  std::ranges::replace_if(
      line, [](char c) { return c == '\r' || c == '\n'; }, ' ');
  return line;
}

int SshKeyFingerprint(const KeyContainer& key, const char* hash_name, ByteString& text) {
  // Cleared first, so that a missing key gives an empty text and success instead of an older
  // fingerprint.
  text.Clear();
  if (key.kind == KeyContainer::kNoKey) return 0;
  SshWriter blob;
  String digest;
  SshPublicKeyWrite(key, blob);
  if (blob.Error() != 0) return PkiError::kBadData;
  if (int error = crypto::HashBufferByName(blob.Bytes(), hash_name, digest)) return error;
  // Byte by byte, to get a colon between the pairs: a digest of 16 bytes gives 47 characters.
  for (int i = 0; i < digest.Length(); ++i) {
    if (i > 0)
      if (int error = text.Append(":")) return error;
    if (int error = BytesAppendHex(text, digest.Data() + i, 1)) return error;
  }
  return 0;
}

}  // namespace tarn::pki
