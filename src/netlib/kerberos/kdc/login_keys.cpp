#include "netlib/kerberos/kdc/login_keys.h"

#include <algorithm>

#include "netlib/base/text/text_helpers.h"

namespace tarn {

void LoginKeys::Reset() {
  chosen_ = KrbEnctype::kNone;
  salt_.clear();
  known_ = {};
  login_.keytab.Unselect();
}

// Only a type that this client allows: anybody could name one under which the password is soon guessed.
bool LoginKeys::Has(int enctype, int version) {
  if (std::ranges::find(login_.enctypes, enctype) == login_.enctypes.end()) return false;
  if (login_.keytab.FileName().empty()) return true;
  return login_.keytab.FindKey(enctype, {login_.user, login_.realm, version});
}

int LoginKeys::NoneInCommon() {
  log_.LogLine(1, "Encryption type could not be matched", "Info");
  return owner_.SetError(KerberosError::kWrongKey, "Cannot find encryption type match with server.");
}

int LoginKeys::Choose(const KdcHints& hints) {
  std::vector<int> offered;
  for (const KdcHints::Entry& entry : hints.entries) offered.push_back(entry.enctype);
  if (offered.empty()) {
    offered.push_back(KrbEnctype::kRc4);  // what such old KDCs have
    offered.insert(offered.end(), login_.enctypes.begin(), login_.enctypes.end());
  }
  const auto found = std::ranges::find_if(offered, [this](int enctype) { return Has(enctype); });
  if (found == offered.end()) return NoneInCommon();
  chosen_ = *found;
  login_.TakeSelection();
  const char* match = login_.keytab.Selected() != nullptr ? "Encryption type match. " : "";
  log_.LogLine(2, std::string(match) + "Current encryption type is " + KrbEnctypeLogText(chosen_) + ".",
               "Verbose");
  TakeSalt(hints, chosen_);
  return 0;
}

const KdcHints::Entry* LoginKeys::TakeSalt(const KdcHints& hints, int enctype) {
  const auto own = std::ranges::find(hints.entries, enctype, &KdcHints::Entry::enctype);
  const KdcHints::Entry* entry = own != hints.entries.end() ? &*own : nullptr;
  const std::string& salt = entry != nullptr && !entry->salt.empty() ? entry->salt : hints.salt;
  if (salt.empty()) return entry;
  salt_ = salt;
  log_.LogLine(2, "Current salt is \"" + salt_ + "\".", "Verbose");
  return entry;
}

int LoginKeys::Find(int enctype, int version, const KdcHints& hints, const KrbKey** key) {
  const KdcHints::Entry* hint = TakeSalt(hints, enctype);
  if (!Has(enctype, version)) return NoneInCommon();
  login_.TakeSelection();
  const KrbKeytabEntry* selected = login_.keytab.Selected();
  if (selected == nullptr)
    return FromPassword(enctype, hint != nullptr ? ByteView(hint->parameters) : ByteView(), key);
  *key = &selected->key;
  return 0;
}

int LoginKeys::FromPassword(int enctype, ByteView parameters, const KrbKey** key) {
  std::string salt = salt_;
  if (salt.empty()) {
    salt = login_.realm + login_.user;
    std::erase(salt, '/');
  }
  *key = &known_.key;
  const bool is_known = known_.key.enctype == enctype && known_.salt == salt &&
                        std::ranges::equal(ByteView(known_.parameters), parameters);
  if (is_known) return 0;
  known_ = {};
  if (int error = KrbStringToKey(enctype, login_.password.View(), salt, parameters, &known_.key, owner_))
    return error;
  known_.salt = salt;
  return known_.parameters.Assign(parameters);
}

}  // namespace tarn
