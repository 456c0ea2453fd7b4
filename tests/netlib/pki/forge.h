// Certificates of every kind, sound and unsound, made with the library's own writers. One key for each name.
#pragma once

#include <functional>
#include <map>

#include "netlib/pki/trust/path_rules.h"
#include "netlib/pki/x509/creation.h"
#include "netlib/pki/x509/times.h"
#include "netlib/pubkey/keys.h"
#include "platform/clock/times.h"
#include "tests_pki.h"

namespace tarn::pki {

inline X509Extension Extension(const char* oid, bool critical, const std::function<void(DerWriter&)>& write) {
  X509Extension extension{String(oid), critical, {}};
  DerWriter writer;
  writer.Constructed(DerTag::kOctetString, [&] { write(writer); });
  REQUIRE(writer.AssignTo(extension.value) == 0);
  return extension;
}

// cA, and how many issuers may follow; -1 for any number.
inline X509Extension BasicConstraints(bool is_issuer, int path_length = -1) {
  return Extension(ExtensionOid::kBasicConstraints, true, [&](DerWriter& writer) {
    const uint8_t yes = 0xFF;
    writer.Sequence([&] {
      if (is_issuer) writer.AppendTlv({&yes, 1}, DerTag::kBoolean);
      if (path_length >= 0) writer.AppendInt32(path_length);
    });
  });
}

inline X509Extension Usage(uint32_t usage) {
  X509Extension extension{String(ExtensionOid::kKeyUsage), true, {}};
  DerWriter writer;
  KeyUsageWrite(usage, writer);
  REQUIRE(writer.AssignTo(extension.value) == 0);
  return extension;
}

inline X509Extension Purposes(const char* oids) {
  X509Extension extension{String(ExtensionOid::kExtendedKeyUsage), false, {}};
  DerWriter writer;
  ExtendedKeyUsageValueWrite(oids, writer);
  REQUIRE(writer.AssignTo(extension.value) == 0);
  return extension;
}

inline X509Extension AltNames(const char* names) {
  X509Extension extension;
  DerWriter writer;
  SubjectAltNameWrite(names, writer);
  REQUIRE(X509ExtensionParse(writer.Bytes(), extension) == 0);
  return extension;
}

// Each subtree's base as a general name: its tag and contents.
struct Subtree {
  uint8_t tag;
  std::string base;
};
inline X509Extension NameConstraints(const std::vector<Subtree>& permitted,
                                     const std::vector<Subtree>& excluded = {}) {
  return Extension(ExtensionOid::kNameConstraints, true, [&](DerWriter& writer) {
    writer.Sequence([&] {
      int number = 0;
      for (const auto* list : {&permitted, &excluded}) {
        const uint8_t tag = DerTag::Explicit(number++);
        if (list->empty()) continue;
        writer.Constructed(tag, [&] {
          for (const Subtree& subtree : *list)
            writer.Sequence([&] { writer.AppendText(subtree.base, subtree.tag); });
        });
      }
    });
  });
}

class Forge {
 public:
  struct Options {
    std::vector<X509Extension> extensions = {};
    uint32_t days = 100;
    const char* issuer_name = nullptr;  // as it stands in the certificate, where it differs
    const char* key = nullptr;          // likewise the subject's key
    const char* serial = "01";
  };

  const KeyContainer& Key(const std::string& name) {
    KeyContainer& key = keys_[name];
    if (key.kind == KeyContainer::kNoKey)
      REQUIRE(pubkey::CreateKeyByAlgorithmName("ECDSA_P256", 0, key) == 0);
    return key;
  }

  X509Certificate Make(const char* subject, const char* issuer, const Options& options) {
    X509Certificate certificate;
    REQUIRE(CertificateCreate({.subject_key = &Key(options.key != nullptr ? options.key : subject),
                               .subject = subject,
                               .serial = options.serial,
                               .end_day = options.days,
                               .issuer = options.issuer_name != nullptr ? options.issuer_name : issuer,
                               .issuer_key = &Key(issuer),
                               .extensions = options.extensions},
                              certificate) == 0);
    return certificate;
  }
  X509Certificate Issuer(const char* subject, const char* issuer, std::vector<X509Extension> more = {}) {
    more.insert(more.begin(), BasicConstraints(true));
    return Make(subject, issuer, {.extensions = std::move(more)});
  }

 private:
  std::map<std::string, KeyContainer> keys_;
};

}  // namespace tarn::pki
