// KerberosClient: its settings.

#include "netlib/base/component/setting_table.h"
#include "netlib/kerberos/files/krb5_config.h"
#include "netlib/kerberos/gss/gss_settings.h"
#include "netlib/kerberos/kdc/login.h"
#include "netlib/kerberos/kerberos_client.h"

namespace tarn {

namespace {

constexpr uint8_t kUsualEnctypes[] = {KrbEnctype::kDesCbcMd5, KrbEnctype::kRc4, KrbEnctype::kAes128Sha1};

}  // namespace

// "*" stands for the usual ones. An unknown name ends the list before it.
int KerberosClient::SetEncryptionTypes(std::string_view names) {
  std::vector<uint8_t>& enctypes = login_->enctypes;
  enctypes.clear();
  if (names == "*") {
    enctypes.assign(std::begin(kUsualEnctypes), std::end(kUsualEnctypes));
    return 0;
  }
  for (bool is_last = false; !is_last;) {
    const size_t comma = names.find(',');
    const std::string name(names.substr(0, comma));
    const int enctype = KrbEnctypeFromName(name);
    if (enctype == KrbEnctype::kNone)
      return SetError(KerberosError::kUnknownType, ("Invalid encryption type: " + name).c_str());
    enctypes.push_back(static_cast<uint8_t>(enctype));
    is_last = comma == names.npos;
    if (!is_last) names.remove_prefix(comma + 1);
  }
  return 0;
}

int KerberosClient::Config(ConfigSetting& setting, const char** result) {
  using Client = KerberosClient;
  using Setting = const ConfigSetting;
  using Row = SettingRow<Client>;
  constexpr auto kSetKeytab = [](Client& client, Setting& s) { return client.SetKeytabFile(s.value.Data()); };
  constexpr auto kKeytab = [](Client& client, Setting&) { return client.login_->keytab.FileName(); };
  static constexpr Row kRows[] = {
      Row::Switch<&Client::log_kerberos_packets_>("LogKerberosPackets"),
      {"EncryptionTypes",
       [](Client& client, Setting& s) { return client.SetEncryptionTypes(s.value.View()); },
       [](Client& client, Setting&) { return client.login_->EnctypeNames(); }},
      Row::Switch<&Client::uses_platform_api_>("UsePlatformKerberosAPI"),
      {"LocalHost", [](Client& client, Setting& s) { return client.SetLocalHost(s.value.Data()); },
       [](Client& client, Setting&) { return std::string(client.GetLocalAddress()); }},
      {"LocalPort", [](Client& client, Setting& s) { return client.SetLocalPort(s.GetInt()); },
       [](Client& client, Setting&) { return std::to_string(client.GetLocalPort()); }},
      {"KDCOptions",
       [](Client& client, Setting& s) {
         client.login_->kdc_options = static_cast<uint32_t>(s.GetInt());
         return 0;
       },
       [](Client& client, Setting&) {
         return std::to_string(static_cast<int32_t>(client.login_->kdc_options));
       }},
      Row::Switch<&Client::encode_auth_token_>("EncodeAuthToken"),
      {"KerberosKeytabFile", kSetKeytab, kKeytab},
      {"KeytabFile", kSetKeytab, kKeytab},
      Row::Field<&Client::credentials_cache_file_>("CredentialsCacheFile"),
      {"UseTCP", [](Client& client, Setting& s) { return client.SetUseTcp(s.GetBool()); },
       [](Client& client, Setting&) { return std::to_string(int{client.use_tcp_}); }},
      Row::Field<&Client::max_auth_retry_count_>("MaxAuthRetryCount"),
      {"IncludePAC", [](Client& client, Setting& s) { return client.SetIncludePac(s.GetBool()), 0; },
       [](Client& client, Setting&) { return SettingText(client.login_->include_pac); }},
      {"Krb5Config",
       [](Client& client, Setting& s) {
         const int error = client.krb5_config_->Parse(s.value.Data());
         return error != 0 ? client.SetError(error, client.krb5_config_->LastErrorText()) : 0;
       },
       [](Client& client, Setting&) { return client.krb5_config_->file_name; }},
  };
  if (auto answer = ApplySetting(kRows, *this, *this, setting, result)) return *answer;
  if (auto answer = ApplyGssSetting(*context_, login_->keytab, *this, setting, result)) return *answer;
  return ComponentBase::Config(setting, result);  // the socket's own stay its own
}

}  // namespace tarn
