/*
 * Holds one writer for each export format and the table that maps names to them. A writer gets an
 * ExportInput whose certificate and key may be null, checks what it needs, and either encodes or
 * returns through Refuse or HasNothing, which set the error text along with the code. Auto and PEM
 * encode nothing themselves: they choose among the other writers by the kind of item or key.
 */
#include "netlib/pki/formats/export_formats.h"

#include "netlib/asn1/pem.h"
#include "netlib/base/text/text_helpers.h"
#include "netlib/pki/errors.h"
#include "netlib/pki/formats/encrypted_key.h"
#include "netlib/pki/formats/jwk.h"
#include "netlib/pki/formats/openssh_key.h"
#include "netlib/pki/formats/pkcs7.h"
#include "netlib/pki/formats/putty_key.h"
#include "netlib/pki/formats/ssh2_key.h"
#include "netlib/pki/formats/ssh_public_key.h"
#include "netlib/pki/formats/xml_key.h"
#include "netlib/pki/keys/key_encoding.h"
#include "netlib/pki/x509/creation.h"

namespace tarn::pki {

namespace {

int WriteX509(const ExportInput& input, ByteString& out) {
  if (input.certificate == nullptr) return input.Refuse("Cannot export key to X509 format.");
  return PemEncode(input.certificate->der, PemLabel::kCertificate, out);
}

int WriteP7b(const ExportInput& input, ByteString& out) {
  // A PKCS #7 item is copied whole, with all it contains; the other items give a new document with
  // just their one certificate.
  if (const auto* document = input.item.Get<Pkcs7Document>()) return document->der.CopyTo(out);
  if (input.certificate == nullptr) return input.Refuse("Cannot export key to P7B format.");
  return BuildP7b({input.certificate, 1}, out);
}

int WritePfx(const ExportInput& input, ByteString& out) {
  if (input.certificate == nullptr && input.key == nullptr) return input.HasNothing();
  X509Certificate made;
  const X509Certificate* certificate = input.certificate;
  // The file is built around a certificate, so a bare key gets a self-signed one. `made` is
  // declared outside this block because `certificate` points to it until the build is done.
  if (certificate == nullptr) {
    if (CreateSelfSignedCertForKey(*input.key, made) != 0)
      return input.Refuse("Cannot export to PFX/PKCS#12.");
    certificate = &made;
  }
  // Without a request for the private key, or without one to give, an empty container is passed
  // and only the certificate is written.
  const bool has_key = input.options.with_private_key && input.HasPrivateKey();
  const int error = Pkcs12Build(*certificate, has_key ? *input.key : KeyContainer(), input.options.password,
                                input.options.ciphers, out);
  // With a key the builder's own code is passed on; without one each failure becomes the general
  // refusal.
  return error != 0 && !has_key ? input.Refuse("Cannot export to PFX/PKCS#12.") : error;
}

int WritePkcs8(const ExportInput& input, ByteString& out) {
  // Not asking for the private key selects the public form, which is never encrypted. An item
  // without a key falls through to the refusal below.
  if (!input.options.with_private_key && input.key != nullptr)
    return SubjectPublicKeyInfoExport(*input.key, KeyForm::kPem, out);
  if (!input.HasPrivateKey()) return input.Refuse("Cannot export public key to PKCS8 private key format.");
  return KeyToPkcs8Pem(*input.key, input.options.password, out);
}

int WritePkcs1(const ExportInput& input, ByteString& out) {
  const bool is_private = input.options.with_private_key;
  // Tested before the null check, so a missing key is refused as kCannotExport when the private
  // key was asked for, and otherwise reported as kUnknownFormat.
  if (is_private && !input.HasPrivateKey())
    return input.Refuse("Cannot export public key to PKCS1/PEM private key format.");
  if (input.key == nullptr) return input.HasNothing();
  const int error = is_private ? KeyToTraditionalPem(*input.key, input.options.password, out)
                               : KeyToTraditionalPublic(*input.key, KeyForm::kPem, out);
  return error != 0 ? input.Refuse("Cannot export to PKCS#1.") : 0;
}

// A certificate wins unless the private key is asked for. After that the key's kind decides: RSA
// and DSA have a traditional form, and other kinds go out as PKCS #8.
int WritePem(const ExportInput& input, ByteString& out) {
  if (!input.options.with_private_key && input.certificate != nullptr) return WriteX509(input, out);
  if (input.key == nullptr) return input.HasNothing();
  const bool has_old_form = input.key->kind == KeyContainer::kRsa || input.key->kind == KeyContainer::kDsa;
  return has_old_form ? WritePkcs1(input, out) : WritePkcs8(input, out);
}

// A PKCS #12 item stays one only if the private key is wanted; otherwise its certificate is
// written, as for X.509 and PKCS #7 items. An item of another type that has a key, such as a key
// with its certificate, is written as the key alone.
int WriteAuto(const ExportInput& input, ByteString& out) {
  const bool is_pfx = input.item.Get<Pkcs12Pfx>() != nullptr;
  if (is_pfx && input.options.with_private_key) return WritePfx(input, out);
  if (is_pfx || input.item.Get<X509Certificate>() != nullptr || input.item.Get<Pkcs7Document>() != nullptr)
    return WriteX509(input, out);
  return input.key != nullptr ? WritePkcs8(input, out) : input.HasNothing();
}

int WriteXml(const ExportInput& input, ByteString& out) {
  const bool is_private = input.options.with_private_key;
  // X.509 and PKCS #7 items are written as certificates even when the private key is asked for. A
  // PKCS #12 item counts as a certificate only without that request, since it may have a key to
  // give.
  const bool is_certificate = input.item.Get<Pkcs7Document>() != nullptr ||
                              input.item.Get<X509Certificate>() != nullptr ||
                              (!is_private && input.item.Get<Pkcs12Pfx>() != nullptr);
  if (is_certificate && input.certificate != nullptr) return XmlCertificateWrite(*input.certificate, out);
  if (input.key == nullptr) return input.HasNothing();
  if (is_private && !input.HasPrivateKey())
    return input.Refuse("Cannot export public key to XML private key format.");
  const int error = XmlKeyWrite(*input.key, is_private, out);
  return error == PkiError::kNoSuchForm ? input.Refuse("Cannot export ECDSA key or EdDSA key to xml format.")
                                        : error;
}

int WriteJwk(const ExportInput& input, ByteString& out) {
  const bool is_private = input.options.with_private_key;
  if (is_private && !input.HasPrivateKey())
    return input.Refuse("Canot export public key to JWK private key format.");
  if (input.key == nullptr) return input.HasNothing();
  // Copied because the attributes are set on the key itself, and the item is const.
  KeyContainer key = *input.key;
  for (int i = 0; input.options.attribute_names != nullptr && i < input.options.attribute_names->Count();
       ++i) {
    const std::string_view name = input.options.attribute_names->GetAt(i);
    // Names such as "Comment" share the list and are passed over. A "JWK_" name is handed on with
    // its prefix.
    if (!name.starts_with("JWK_")) continue;
    if (int error = key.SetAttribute(name, input.options.attribute_values->GetAt(i))) return error;
  }
  const int error = JwkExport(key, is_private, out);
  return error == PkiError::kNoSuchForm ? input.Refuse("Unsupported key algorithm.") : error;
}

// The format has no public form.
int WritePpk(const ExportInput& input, ByteString& out) {
  if (!input.HasPrivateKey()) return input.Refuse("Cannot export public key to PPK format.");
  KeyContainer key = *input.key;
  // An empty comment sets nothing, so whatever comment the key already carries isn't overwritten.
  if (!input.comment.empty())
    if (int error = key.SetAttribute("Comment", input.comment)) return error;
  return PuttyKeyFileWrite(key, input.options.password, out);
}

int WriteOpenSsh(const ExportInput& input, ByteString& out) {
  // The public form is a single line that takes the comment but no password; the private form
  // takes both.
  if (!input.options.with_private_key && input.key != nullptr)
    return SshPublicKeyLine(*input.key, input.comment, out);
  if (!input.HasPrivateKey()) return input.Refuse("Cannot export public key to OpenSSHPrivateKey format.");
  return OpenSshPrivateKeyExport(*input.key, input.options.password, input.comment, out);
}

// A width of 0, which is what a name without "|" gives, or a negative one falls back to the
// default of Ssh2Form.
Ssh2Form FormOf(const ExportInput& input) {
  return {.comment = input.comment,
          .line_length = input.line_width > 0 ? input.line_width : Ssh2Form().line_length};
}

int WriteSsh2PublicKey(const ExportInput& input, ByteString& out) {
  return input.key != nullptr ? Ssh2PublicKeyExport(*input.key, FormOf(input), out) : input.HasNothing();
}

int WriteSsh2PrivateKey(const ExportInput& input, ByteString& out) {
  return input.key != nullptr ? SshComKeyWrite(*input.key, input.options.password, FormOf(input), out)
                              : input.HasNothing();
}

// Searched from the top, and the first match wins. The rows with false compare the whole name,
// which keeps "PKCS1" apart from "PKCS12"; the rows with true accept any ending, so
// "OpenSSHPrivateKey" finds "openssh". A new prefix row must not stand before a longer name that
// begins with it.
constexpr ExportFormat kFormats[] = {
    {"Auto", false, WriteAuto},
    {"PFX", false, WritePfx},
    {"PKCS12", false, WritePfx},
    {"P7B", false, WriteP7b},
    {"X509", false, WriteX509},
    {"PKCS8", false, WritePkcs8},
    {"PKCS1", false, WritePkcs1},
    {"PEM", false, WritePem},
    {"XML", false, WriteXml},
    {"JWK", false, WriteJwk},
    {"PPK", false, WritePpk},
    {"openssh", true, WriteOpenSsh},
    {"ssh2publickey", true, WriteSsh2PublicKey},
    {"ssh2privatekey", true, WriteSsh2PrivateKey},
};

}  // namespace

int ExportInput::Refuse(const char* reason) const {
  // Possible in a const method because `error_text` is a reference to the caller's string.
  error_text = reason;
  return PkiError::kCannotExport;
}

int ExportInput::HasNothing() const {
  error_text = "Unsupported export format: " + std::string(options.format) + ".";
  return PkiError::kUnknownFormat;
}

// For a prefix row the name is cut to the row's length first: "SSH2PublicKey|64" becomes its first
// 13 characters. A name shorter than that stays shorter and can't match. The result points into
// the static table.
const ExportFormat* FindExportFormat(std::string_view name) {
  for (const ExportFormat& format : kFormats)
    if (EqualsIgnoreCase(format.is_prefix ? name.substr(0, format.name.size()) : name, format.name))
      return &format;
  return nullptr;
}

}  // namespace tarn::pki
