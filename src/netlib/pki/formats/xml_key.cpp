#include "netlib/pki/formats/xml_key.h"

#include <algorithm>
#include <deque>
#include <string>

#include "netlib/base/bytes/byte_text.h"
#include "netlib/base/encoding/base64.h"
#include "netlib/formats/xml/component.h"
#include "netlib/pki/errors.h"
#include "netlib/pki/keys/key_encoding.h"

namespace tarn::pki {

namespace {

using formats::XmlDomCursor;

constexpr std::string_view kRsaKey = "RSAKeyValue", kDsaKey = "DSAKeyValue", kX509Data = "X509Data",
                           kX509Certificate = "X509Certificate";

enum class Use { kRequired, kPublic, kPrivate, kOnlyWritten };
struct Number {
  const char* name;
  String* value;
  Use use;
};
std::vector<Number> NumbersOf(KeyContainer& key) {
  auto& rsa = key.rsa;
  auto& dsa = key.dsa;
  if (key.kind == KeyContainer::kRsa)
    return {{"Modulus", &rsa.n, Use::kRequired},
            {"Exponent", &rsa.e, Use::kRequired},
            {"P", &rsa.p, Use::kPrivate},
            {"Q", &rsa.q, Use::kPrivate},
            {"DP", &rsa.dp, Use::kPrivate},
            {"DQ", &rsa.dq, Use::kPrivate},
            {"InverseQ", &rsa.q_inverse, Use::kPrivate},
            {"D", &rsa.d, Use::kPrivate}};
  return {{"P", &dsa.p, Use::kRequired}, {"Q", &dsa.q, Use::kRequired},    {"G", &dsa.g, Use::kRequired},
          {"Y", &dsa.y, Use::kPublic},   {"J", &dsa.j, Use::kOnlyWritten}, {"X", &dsa.x, Use::kPrivate}};
}

int AppendElement(std::string_view name, ByteView bytes, const Base64Format& format, String& text) {
  if (int error = text.Append("<" + std::string(name) + ">")) return error;
  if (int error = Base64Encode(text, bytes.data(), static_cast<int>(bytes.size()), format)) return error;
  return text.Append("</" + std::string(name) + ">");
}

int ReadBytes(const XmlDomCursor& element, String& bytes) {
  if (int error = bytes.Assign(element.GetText())) return error;
  return Base64Decode(bytes);
}

int ReadKey(const XmlDomCursor& element, KeyContainer& key) {
  for (const Number& number : NumbersOf(key)) {
    XmlDomCursor child;
    const int error = element.GetChild(number.name, &child);
    if (error != 0 && number.use == Use::kRequired) return error;
    if (error != 0 || number.use == Use::kOnlyWritten) continue;
    if (int failure = ReadBytes(child, *number.value)) return failure;
  }
  return 0;
}

int ReadCertificate(const XmlDomCursor& element, X509Certificate& certificate) {
  XmlDomCursor child;
  String der;
  if (int error = element.GetChild(kX509Certificate, &child)) return error;
  if (int error = ReadBytes(child, der)) return error;
  return X509CertificateParse(der, certificate);
}

}  // namespace

int XmlKeyWrite(const KeyContainer& key, bool with_private_key, ByteString& out) {
  if (key.kind != KeyContainer::kRsa && key.kind != KeyContainer::kDsa) return PkiError::kNoSuchForm;
  KeyContainer written;
  String text;
  if (int error = with_private_key ? CompletePrivateKey(key, written) : key.CopyPublic(written)) return error;
  if (int error = key.kind == KeyContainer::kRsa ? written.rsa.AllocateParts() : written.dsa.AllocateParts())
    return error;
  const std::string name(key.kind == KeyContainer::kRsa ? kRsaKey : kDsaKey);
  if (int error = text.Append("<" + name + ">")) return error;
  for (const Number& number : NumbersOf(written)) {
    if (number.value->IsEmpty() || (number.use == Use::kPrivate && !with_private_key)) continue;
    if (int error = AppendElement(number.name, *number.value, {}, text)) return error;
  }
  if (int error = text.Append("</" + name + ">")) return error;
  return text.CopyTo(out);
}

int XmlCertificateWrite(const X509Certificate& certificate, ByteString& out) {
  String text("<X509Data>");
  if (int error = AppendElement(kX509Certificate, certificate.der, {.line_breaks = true}, text)) return error;
  if (int error = text.Append("</X509Data>")) return error;
  return text.CopyTo(out);
}

int XmlKeyParse(ByteView data, std::vector<X509Certificate>& certificates, std::vector<KeyContainer>& keys) {
  const std::string text(TextOf(data));
  const auto is_named = [&](std::string_view name) { return text.find(name) != std::string::npos; };
  if (!is_named(kRsaKey) && !is_named(kDsaKey) && !is_named(kX509Data)) return PkiError::kBadData;
  formats::XmlComponent xml;
  xml.SetBuildDOM(true);
  if (int error = xml.ParseText(text.c_str())) return error;
  if (int error = xml.Finish()) return error;

  std::deque<XmlDomCursor> elements = {{xml.Reader().Dom(), xml.Reader().Dom().FirstElement()}};
  for (; !elements.empty(); elements.pop_front()) {
    const XmlDomCursor element = elements.front();
    const std::string name = element.GetQualifiedName();
    int error = 0;
    if (name.find(kX509Data) != std::string::npos) {
      error = ReadCertificate(element, certificates.emplace_back());
      if (error != 0) certificates.pop_back();
    } else if (name == kRsaKey || name == kDsaKey) {
      keys.emplace_back().kind = name == kRsaKey ? KeyContainer::kRsa : KeyContainer::kDsa;
      error = ReadKey(element, keys.back());
      if (error != 0) keys.pop_back();
    } else {
      XmlDomCursor child;
      for (int end = element.FirstChild(&child); end == 0; end = child.NextElement(&child))
        elements.push_back(child);
    }
    if (error != 0) return error;
  }
  return certificates.empty() && keys.empty() ? int{PkiError::kBadData} : 0;
}

}  // namespace tarn::pki
