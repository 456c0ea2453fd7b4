#include "netlib/kerberos/gss/tickets.h"

#include "netlib/asn1/asn1_element.h"
#include "netlib/asn1/der_reader.h"
#include "netlib/base/errors.h"
#include "netlib/kerberos/base/kdc_errors.h"

namespace tarn {

namespace {

int Invalid(ComponentBase& owner, const char* text) {
  return owner.SetError(KerberosError::kInvalid, text);
}

int CheckVersion(const KrbFields& fields, ComponentBase& owner, const char* text) {
  int version = 0;
  if (int error = fields.GetInt(0, &version)) return error;
  return version == kKrbVersion ? 0 : Invalid(owner, text);
}

int GetTextIfThere(const KrbFields& fields, int number, std::string* text) {
  return fields.Has(number) ? fields.GetText(number, text) : 0;
}

// The value of the first entry of a type in AuthorizationData; empty.
ByteView FindTyped(ByteView list, int wanted) {
  pki::Asn1Element entries(list);
  if (entries.ParseChildren() != 0) return {};
  for (pki::Asn1Element entry : entries.Children()) {
    KrbFields fields;
    int type = 0;
    ByteView value;
    const bool is_sound = fields.Parse(entry.Der()) == 0 && fields.GetInt(0, &type) == 0;
    if (is_sound && type == wanted && fields.GetOctets(1, &value) == 0) return value;
  }
  return {};
}

}  // namespace

int KrbTicket::Parse(ByteView ticket, KrbKeytab& keytab, ComponentBase& owner) {
  constexpr int kFields = 4;
  KrbFields fields;
  if (int error = fields.Parse(ticket, KrbTag::kTicket)) return error;
  if (fields.Count() != kFields) return Invalid(owner, "Invalid Ticket");
  if (int error = CheckVersion(fields, owner, "Invalid Ticket: tkt-vno")) return error;
  KrbEncryptedData data;
  if (int error = fields.GetText(1, &realm)) return error;
  if (int error = service.Parse(fields, 2, owner)) return error;
  if (int error = data.Parse(fields, 3)) return error;

  if (keytab.FileName().empty()) return owner.SetError(Error::kRefused, "TODO");
  const std::string principal = service.Text();
  if (!keytab.FindKey(data.enctype, {principal, realm, data.key_version}))
    return Invalid(owner, "Invalid keytab file");
  String plaintext;
  plaintext.MakeSecure();
  if (int error = KrbDecrypt(keytab.Selected()->key, KrbUsage::kTicket, data.ciphertext, plaintext, owner))
    return error;
  return ParseEncrypted(plaintext, owner);
}

int KrbTicket::ParseEncrypted(ByteView plaintext, ComponentBase& owner) {
  KrbFields fields;
  std::string auth_time;
  if (int error = fields.Parse(plaintext, KrbTag::kTicketPart)) return error;
  if (int error = fields.GetKey(1, &session_key)) return error;
  if (int error = fields.GetText(2, &client_realm)) return error;
  if (int error = client.Parse(fields, 3, owner)) return error;
  if (int error = fields.GetText(5, &auth_time)) return error;
  if (int error = GetTextIfThere(fields, 6, &start_time)) return error;
  if (start_time.empty()) start_time = auth_time;
  return fields.GetText(7, &end_time);
}

int KrbTicket::CheckTimes(int64_t now, int64_t skew, ComponentBase& owner) const {
  int64_t start = 0, end = 0;
  if (!KerberosTimeToUnixMs(start_time, &start) || now < start - skew)
    return Invalid(owner, KrbKdcErrorText(KrbErrorCode::kTicketNotYetValid));
  if (!KerberosTimeToUnixMs(end_time, &end) || now > end + skew)
    return Invalid(owner, KrbKdcErrorText(KrbErrorCode::kTicketExpired));
  return 0;
}

int KrbAuthenticator::Parse(const KrbEncryptedData& data, const KrbTicket& ticket, ComponentBase& owner) {
  String plaintext;
  plaintext.MakeSecure();
  KrbKey key = ticket.session_key;
  key.enctype = data.enctype;
  if (int error = KrbDecrypt(key, KrbUsage::kAuthenticator, data.ciphertext, plaintext, owner)) return error;
  KrbFields fields;
  if (int error = fields.Parse(plaintext, KrbTag::kAuthenticator)) return error;
  if (int error = CheckVersion(fields, owner, "Invalid authenticator-vno")) return error;
  if (int error = fields.GetText(1, &client_realm)) return error;
  if (int error = client.Parse(fields, 2, owner)) return error;
  if (int error = fields.GetInt(4, &timestamp.microseconds)) return error;
  if (int error = fields.GetText(5, &timestamp.time)) return error;
  if (fields.Has(6))
    if (int error = fields.GetKey(6, &subkey)) return error;
  ByteView authorization;
  if (fields.Has(8))
    if (int error = fields.GetElement(8, &authorization)) return error;
  return authorization_data.Assign(authorization);
}

int KrbNegotiatedEnctype(ByteView authorization_data) {
  constexpr int kIfRelevant = 1, kEtypeNegotiation = 129;
  pki::Asn1Element types(FindTyped(FindTyped(authorization_data, kIfRelevant), kEtypeNegotiation));
  if (types.ParseChildren() != 0) return KrbEnctype::kNone;
  for (pki::Asn1Element type : types.Children()) {
    int enctype = 0;
    if (pki::DerGetElement(type.Der(), 0, &enctype) == 0 && KrbKeySize(enctype) > 0) return enctype;
  }
  return KrbEnctype::kNone;
}

}  // namespace tarn
