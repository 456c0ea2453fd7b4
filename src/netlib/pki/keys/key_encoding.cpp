/*
 * Writes keys as SubjectPublicKeyInfo, PKCS #8 or the traditional forms of RSA and DSA. Each
 * export first makes a copy that is either completed from the private part or reduced to the
 * public one, then writes that copy with a DerWriter, and Finish turns the result into DER or PEM.
 * Errors on the way are put into the writer and come out at the end, so the steps between need no
 * checks. Several writers choose the private or public layout by what the copy holds, so that
 * first step can't be left out.
 */
#include "netlib/pki/keys/key_encoding.h"

#include "netlib/asn1/pem.h"
#include "netlib/base/errors.h"
#include "netlib/pki/errors.h"
#include "netlib/pki/keys/algorithm.h"
#include "netlib/pubkey/ec/curve_params.h"
#include "netlib/pubkey/keys.h"
#include "netlib/pubkey/records/number_bytes.h"
#include "netlib/pubkey/records/object_ids.h"

namespace tarn::pki {

namespace {

using pubkey::BigNumber;
using pubkey::DsaKeyData;
using pubkey::EcCurveId;
using pubkey::EcKeyData;
using pubkey::RsaKeyData;

constexpr char kRsaOid[] = "1.2.840.113549.1.1.1", kDsaOid[] = "1.2.840.10040.4.1",
               kEcOid[] = "1.2.840.10045.2.1";

// A writer that has failed goes to AssignTo even for PEM, so its error is returned and no
// half-written bytes are encoded.
int Finish(const DerWriter& writer, KeyForm form, const char* label, ByteString& out) {
  if (form == KeyForm::kDer || writer.Error() != 0) return writer.AssignTo(out);
  return PemEncode(writer.Bytes(), label, out);
}

// Numbers that aren't there are left out.
void WriteNumbers(std::initializer_list<const String*> numbers, DerWriter& writer) {
  for (const String* number : numbers)
    if (!number->IsEmpty()) writer.AppendUnsignedInteger(*number);
}

// One function for both layouts: n and e alone, or with a private key the version in front and six
// numbers behind. For a public form the caller must pass a key without its private part, or that
// would be written too.
void WriteRsa(const RsaKeyData& key, DerWriter& writer) {
  writer.Sequence([&] {
    if (key.HasPrivateKey()) writer.AppendInt32(0);
    WriteNumbers({&key.n, &key.e}, writer);
    if (key.HasPrivateKey()) WriteNumbers({&key.d, &key.p, &key.q, &key.dp, &key.dq, &key.q_inverse}, writer);
  });
}

// With x there is a version and x comes last; without it p, q, g and y remain, the layout that
// DsaPublicKeyDecode reads.
void WriteDsa(const DsaKeyData& key, DerWriter& writer) {
  writer.Sequence([&] {
    if (!key.x.IsEmpty()) writer.AppendInt32(0);
    WriteNumbers({&key.p, &key.q, &key.g, &key.y, &key.x}, writer);
  });
}

// Other kinds have no such form; the failure is kept in the writer and returned by Finish.
void WriteTraditional(const KeyContainer& key, DerWriter& writer) {
  if (key.kind == KeyContainer::kRsa) return WriteRsa(key.rsa, writer);
  if (key.kind == KeyContainer::kDsa) return WriteDsa(key.dsa, writer);
  writer.Fail(PkiError::kNoSuchForm);
}

// The identifier and its parameters, the same in both forms.
void WriteAlgorithm(const KeyContainer& key, DerWriter& writer) {
  writer.Sequence([&] {
    switch (key.kind) {
      case KeyContainer::kRsa:
        writer.AppendOid(kRsaOid);
        return writer.AppendNull();
      case KeyContainer::kDsa:
        writer.AppendOid(kDsaOid);
        return writer.Sequence([&] { WriteNumbers({&key.dsa.p, &key.dsa.q, &key.dsa.g}, writer); });
      case KeyContainer::kEllipticCurve:
        // The curve is written by its identifier, also for a key that was read with explicit
        // numbers.
        writer.AppendOid(kEcOid);
        return writer.AppendOid(pubkey::EcCurveOid(key.ec.curve_id));
      // The curve's identifier is the algorithm, and no parameters follow, not even NULL.
      default:
        return writer.AppendOid(pubkey::EcCurveOid(key.edwards.curve_id));
    }
  });
}

void WriteEcPrivateKey(const EcKeyData& key, DerWriter& writer) {
  String value, point;
  // d gets the full length of the field: on secp256r1 a value of 31 bytes is written as 32. Fail
  // is handed the result even when it is 0, here and below, so 0 has to leave the writer unharmed.
  writer.Fail(BigNumber::ToBytes(key.d, pubkey::EcCurveFieldSize(key.curve_id), value));
  writer.Sequence([&] {
    writer.AppendInt32(1);
    writer.AppendTlv(value);
    // Leaves the lambda only: the SEQUENCE is still closed, with version and d. The curve isn't
    // repeated inside, as the AlgorithmIdentifier around the key has it.
    if (!key.HasPublicKey()) return;
    writer.Fail(key.GetEncodedPoint(false, point));
    writer.Constructed(DerTag::Explicit(1), [&] { writer.AppendBitString(point); });
  });
}

// What goes inside the OCTET STRING of PKCS #8. An Edwards key gets a second OCTET STRING of its
// own, which ReadEdwardsInfo takes off again.
void WritePrivateBits(const KeyContainer& key, DerWriter& writer) {
  switch (key.kind) {
    case KeyContainer::kRsa:
      return WriteRsa(key.rsa, writer);
    case KeyContainer::kDsa:
      return writer.AppendUnsignedInteger(key.dsa.x);
    case KeyContainer::kEllipticCurve:
      return WriteEcPrivateKey(key.ec, writer);
    default:
      return writer.AppendTlv(key.edwards.encoded_private_key);
  }
}

// RSA and DSA keys are DER inside the BIT STRING, the others are raw bytes. The contents are built
// in a writer of their own, whose error has to be carried over or it would be lost.
void WritePublicBits(const KeyContainer& key, DerWriter& writer) {
  DerWriter bits;
  String point;
  switch (key.kind) {
    case KeyContainer::kRsa:
      WriteRsa(key.rsa, bits);
      break;
    case KeyContainer::kDsa:
      bits.AppendUnsignedInteger(key.dsa.y);
      break;
    case KeyContainer::kEllipticCurve:
      bits.Fail(key.ec.GetEncodedPoint(false, point));
      bits.AppendEncoded(point);
      break;
    default:
      bits.AppendEncoded(key.edwards.encoded_public_key);
  }
  writer.Fail(bits.Error());
  writer.AppendBitString(bits.Bytes());
}

// Other kinds than RSA get a DSA label, which does no harm for curves: WriteTraditional has failed
// the writer by then, and Finish doesn't use the label.
const char* TraditionalLabel(const KeyContainer& key, bool is_private) {
  if (key.kind == KeyContainer::kRsa) return is_private ? PemLabel::kRsaPrivateKey : PemLabel::kRsaPublicKey;
  return is_private ? PemLabel::kDsaPrivateKey : PemLabel::kDsaPublicKey;
}

}  // namespace

int CompletePrivateKey(const KeyContainer& key, KeyContainer& complete) {
  if (!key.HasPrivateKey()) return PkiError::kNoPrivateKey;
  complete.kind = key.kind;
  int error = 0;
  if (key.kind == KeyContainer::kRsa) error = key.CopyRsaKey(complete.rsa, false);
  if (key.kind == KeyContainer::kDsa) error = key.CopyDsaKey(complete.dsa, false);
  if (key.kind == KeyContainer::kEllipticCurve) error = key.CopyEcKey(complete.ec, false);
  if (key.kind == KeyContainer::kEdwards) error = key.CopyEcKey(complete.edwards, false);
  // Whatever stopped the copy, callers see the one code for a private key that can't be had.
  return error != 0 ? int{PkiError::kNoPrivateKey} : 0;
}

void SubjectPublicKeyInfoWrite(const KeyContainer& key, DerWriter& writer) {
  // Of the curves in the Edwards record only these two can be written here; the rest are refused
  // before anything is written.
  if (key.kind == KeyContainer::kEdwards && key.edwards.curve_id != EcCurveId::kEd25519 &&
      key.edwards.curve_id != EcCurveId::kEd448)
    return writer.Fail(Error::kRefused);
  KeyContainer public_key;
  writer.Fail(key.CopyPublic(public_key));
  writer.Sequence([&] {
    // Gives the empty SEQUENCE. Without this return, a container with no key would reach the
    // default branches, which take it for an Edwards key.
    if (public_key.kind == KeyContainer::kNoKey) return;
    WriteAlgorithm(public_key, writer);
    WritePublicBits(public_key, writer);
  });
}

int SubjectPublicKeyInfoExport(const KeyContainer& key, KeyForm form, ByteString& out) {
  DerWriter writer;
  SubjectPublicKeyInfoWrite(key, writer);
  return Finish(writer, form, PemLabel::kPublicKey, out);
}

int KeyToPkcs8(const KeyContainer& key, KeyForm form, ByteString& out,
               const pubkey::AlgorithmIdentifier* algorithm) {
  KeyContainer complete;
  if (int error = CompletePrivateKey(key, complete)) return error;
  DerWriter writer;
  writer.Sequence([&] {
    writer.AppendInt32(0);
    // The caller's identifier is used only for an RSA key and only when it has PSS parameters. In
    // all other cases it is ignored and the identifier follows from the key.
    if (algorithm != nullptr && algorithm->pss_params != nullptr && key.kind == KeyContainer::kRsa)
      AlgorithmIdentifierWrite(*algorithm, AbsentParameters::kLeftOut, writer);
    else
      WriteAlgorithm(complete, writer);
    writer.Constructed(DerTag::kOctetString, [&] { WritePrivateBits(complete, writer); });
  });
  return Finish(writer, form, PemLabel::kPrivateKey, out);
}

int KeyToTraditional(const KeyContainer& key, KeyForm form, ByteString& out) {
  KeyContainer complete;
  if (int error = CompletePrivateKey(key, complete)) return error;
  DerWriter writer;
  WriteTraditional(complete, writer);
  return Finish(writer, form, TraditionalLabel(key, true), out);
}

// Needs no private key, and unlike the private forms returns the copy's own error.
int KeyToTraditionalPublic(const KeyContainer& key, KeyForm form, ByteString& out) {
  KeyContainer public_key;
  if (int error = key.CopyPublic(public_key)) return error;
  DerWriter writer;
  WriteTraditional(public_key, writer);
  return Finish(writer, form, TraditionalLabel(key, false), out);
}

}  // namespace tarn::pki
