#include "netlib/base/component/component_base.h"

#include <string>

#include "netlib/base/errors.h"
#include "netlib/base/process_settings.h"
#include "netlib/base/text/numbers.h"
#include "platform/text/text.h"

namespace tarn {

ComponentBase::ComponentBase() {
  ResetState();
}

void ComponentBase::ResetState() {
  ClearLastError();
  charset_mode_ = platform::GetACP() == platform::CodePage::kJapanese ? 1 : 0;
  running_ = true;
}

int ComponentBase::SetBuildNumber(const char* text) {
  return build_number_.AssignSz(text);
}

int ComponentBase::SetDebugLog(const char* file, unsigned option) {
  log_debug_option_ = option;
  return log_debug_file_.AssignSz(file);
}

struct ComponentBase::CommonSetting {
  const char* name;
  int (*set)(ComponentBase&, const ConfigSetting&);
  int (*query)(ComponentBase&, const char** result);
};

namespace {

const char* BoolText(bool value) {
  return value ? "True" : "False";
}

}  // namespace

int ComponentBase::Config(ConfigSetting& setting, const char** result) {
  using Base = ComponentBase;
  using Setting = const ConfigSetting;
  static constexpr CommonSetting kSettings[] = {
      {"AllInMainThread", [](Base& c, Setting& s) { return c.SetAllInMainThread(s.GetBool()); },
       [](Base& c, const char** r) { return c.SetConfigResultInt(r, c.GetAllInMainThread()); }},
      {"CodePage", [](Base& c, Setting& s) { return c.code_page_ = s.GetInt(), 0; },
       [](Base& c, const char** r) { return c.SetConfigResultInt(r, c.GetCodePage()); }},
      {"LogLevel", [](Base& c, Setting& s) { return c.log_level_ = s.GetInt(), 0; },
       [](Base& c, const char** r) { return c.SetConfigResultInt(r, c.log_level_); }},
      {"CharsetMode",
       [](Base& c, Setting& s) { return c.charset_mode_ = static_cast<int8_t>(s.GetInt()), 0; },
       [](Base& c, const char** r) { return c.SetConfigResultInt(r, c.charset_mode_); }},
      {"LogDebugFile", [](Base& c, Setting& s) { return c.log_debug_file_.Assign(s.value.View()); },
       [](Base& c, const char** r) { return c.SetConfigResult(r, c.log_debug_file_.Data()); }},
      {"LogDebugOption",
       [](Base& c, Setting& s) {
         bool hexadecimal = s.value.StartsWith("0x") || s.value.StartsWith("0X");
         const char* digits = s.value.Data();
         c.log_debug_option_ = hexadecimal ? ParseHexInt(digits + 2) : StrToInt(digits);
         return 0;
       },
       [](Base& c, const char** r) {
         return c.SetConfigResult(r, std::to_string(c.log_debug_option_).c_str());
       }},
      {"LastError", [](Base&, Setting&) { return 0; },
       [](Base& c, const char** r) { return c.SetConfigResult(r, c.LastErrorText()); }},
      {"ZeroMemory", [](Base&, Setting& s) { return ProcessSettings::zero_memory = s.GetBool(), 0; },
       [](Base& c, const char** r) { return c.SetConfigResult(r, BoolText(ProcessSettings::zero_memory)); }},
      {"UseFIPSCompliantAPI",
       [](Base&, Setting& s) { return ProcessSettings::use_fips_compliant_api = s.GetBool(), 0; },
       [](Base& c, const char** r) {
         return c.SetConfigResult(r, BoolText(ProcessSettings::use_fips_compliant_api));
       }},
      {"Allow3DESInFIPS",
       [](Base&, Setting& s) { return ProcessSettings::allow_3des_in_fips = s.GetBool(), 0; },
       [](Base& c, const char** r) {
         return c.SetConfigResult(r, BoolText(ProcessSettings::allow_3des_in_fips));
       }},
  };
  for (const CommonSetting& row : kSettings)
    if (setting.Is(row.name)) return setting.is_query ? row.query(*this, result) : row.set(*this, setting);
  *result = "";
  if (ThreadState* state = State()) (void)state->last_error_text.AssignSz("Unknown config setting.");
  return Error::kRefused;
}

int ComponentBase::ConfigText(const char* text, const char** result) {
  *result = "";
  ConfigSetting setting;
  if (int error = setting.Parse(text, false)) return error;
  return Config(setting, result);
}

int ComponentBase::SetConfigResult(const char** result, const char* text) {
  ThreadState* state = State();
  if (state == nullptr) return Error::kOutOfMemory;
  int error = state->config_result.AssignSz(text);
  *result = state->config_result.Data();
  return error;
}

int ComponentBase::SetConfigResultW(const char** result, const char16_t* text, int code_page) {
  String narrow;
  if (int error = narrow.AssignMultiByteFromUtf16(text, code_page)) return error;
  return SetConfigResult(result, narrow.Data());
}

int ComponentBase::SetConfigResultInt(const char** result, int value) {
  return SetConfigResult(result, std::to_string(value).c_str());
}

}  // namespace tarn
