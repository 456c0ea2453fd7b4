// One certificate setting: where a user's certificate is, which one it is there, and the certificate with its key once it
// was selected. Sockets, the TLS engine and the HTTP client have one for each certificate that they use.
//
//   CertificateOwnerBase owner;
//   if (int error = owner.SetStore(StoreType::kPemFile, "server.pem", "", "*")) Show(owner.LastErrorText());
//   Use(owner.list.CurrentCertificate(), owner.list.CurrentKey());
//
// What a peer sends goes through SetPeerCertificate. One thread at a time.
#pragma once

#include "netlib/base/component/component_base.h"
#include "netlib/pki/formats/cert_ref_list.h"
#include "netlib/pki/formats/export.h"
#include "netlib/pki/holder/platform_form.h"

namespace tarn::pki {

// Where a certificate and its key go in the platform.
struct SystemStoreTarget {
  static constexpr char kKeyChip[] = "Microsoft Platform Crypto Provider";

  int store_type = 0;  // StoreType::kUser or kMachine
  std::string_view store = "MY";
  std::string_view key_store = {};           // kKeyChip; else the key stays with its certificate
  const char* migration_password = nullptr;  // without one it never leaves the chip
};

class CertificateOwnerBase : public ComponentBase {
 public:
  CertRefList list;

  int store_type = 0;  // StoreType
  String store;        // a name, or the store's bytes
  String store_password;
  String subject;  // the selector, and after a selection the certificate's subject
  String encoded;  // what SetEncoded was given
  bool is_selected = false;

  // Forgets what was selected, then selects anew. kNotFound, kUnsupported, or why the store couldn't be read; the last
  // error has the text.
  [[nodiscard]] int SetStore(int type, std::string_view its_store, std::string_view password,
                             std::string_view its_subject);
  [[nodiscard]] int SelectSubject(std::string_view its_subject);
  // Selects the certificate that a user gives, in the store when there is one, else by itself: PEM, DER, or anything
  // that a store may hold.
  [[nodiscard]] int SetEncoded(ByteView data);
  // Takes one certificate in DER and nothing else.
  [[nodiscard]] int SetPeerCertificate(ByteView der);
  void ClearSelection();
  void CopySelection(const CertificateOwnerBase& other);
  // Whether the selected certificate can sign, also with a key that stays in the platform or on a token.
  bool HasPrivateKey() const;

  // The selected key in XML, nothing for one that has no such form; or the certificate, and without one its key.
  // kNothingSelected while nothing is.
  [[nodiscard]] int GetKeyXml(bool with_private_key, ByteString& out);
  [[nodiscard]] int GetXml(bool with_private_key, ByteString& out);

  // Puts the selected certificate with its key into a store of the platform's. kUnsupported for a store that isn't there,
  // kNotFound, kNoCertificate when it can't be added, kNoSuchForm for a key that the chip can't hold.
  [[nodiscard]] int ExportToSystemStore(const SystemStoreTarget& target);
  // CertKeyExport of what is selected. A password fetches a private key out of the machine's chip first.
  [[nodiscard]] int Export(const CertKeyExportOptions& options, const char* migration_password,
                           ByteString& out);

  // The same certificate and key as the platform's functions take them.
  PlatformForm platform_form;

 private:
  int LoadStore(int type);
  int SelectInSystemStore(std::string_view its_subject, ByteView certificate);
  void TakeSubject();
  int PutKeyIntoChip(const SystemStoreTarget& target, PlatformCertificate& certificate);
  int FetchKeyFromChip(std::string_view password, const char* migration_password);
};

}  // namespace tarn::pki
