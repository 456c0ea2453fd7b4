// The settings of a component as a table, a row for each name that `Config` takes.
//
//   int Timer::Config(ConfigSetting& setting, const char** result) {
//     using Row = SettingRow<Timer>;
//     static constexpr Row kRows[] = {
//         Row::Field<&Timer::period_>("Period"),               // a bool, a number or a text as it is
//         {"Running", nullptr, [](Timer& timer, const ConfigSetting&) { return timer.StateText(); }},
//     };
//     if (auto answer = ApplySetting(kRows, *this, *this, setting, result)) return *answer;
//     return ComponentBase::Config(setting, result);
//   }
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <type_traits>

#include "netlib/base/component/component_base.h"

namespace tarn {

inline std::string SettingText(bool value) {
  return value ? "True" : "False";
}
inline std::string SettingText(const std::string& value) {
  return value;
}
template <typename Number>
requires std::is_integral_v<Number> std::string SettingText(Number value) {
  return std::to_string(value);
}

template <typename Owner>
struct SettingRow {
  std::string_view name;
  int (*set)(Owner&, const ConfigSetting&);           // null: the setting can only be asked for
  std::string (*text)(Owner&, const ConfigSetting&);  // null: it can only be set

  template <auto kField>
  static int SetField(Owner& owner, const ConfigSetting& setting) {
    auto& value = owner.*kField;
    using Value = std::remove_reference_t<decltype(value)>;
    if constexpr (std::is_same_v<Value, bool>)
      value = setting.GetBool();
    else if constexpr (std::is_same_v<Value, std::string>)
      value = setting.value.View();
    else if constexpr (sizeof(Value) == sizeof(int64_t))
      value = static_cast<Value>(setting.GetInt64());
    else
      value = static_cast<Value>(setting.GetInt());
    return 0;
  }

  template <auto kField>
  static constexpr SettingRow Field(std::string_view name) {
    return {name, SetField<kField>,
            [](Owner& owner, const ConfigSetting&) { return SettingText(owner.*kField); }};
  }
  // Answers 0 or 1.
  template <auto kField>
  static constexpr SettingRow Switch(std::string_view name) {
    return {name, SetField<kField>,
            [](Owner& owner, const ConfigSetting&) { return std::to_string(int{owner.*kField}); }};
  }
  template <auto kField>
  static constexpr SettingRow ReadOnly(std::string_view name) {
    return {name, nullptr, Field<kField>(name).text};
  }
};

// Nothing when no row has the name, or when a setting is to be changed or told that can't.
template <typename Owner, size_t kCount>
std::optional<int> ApplySetting(const SettingRow<Owner> (&rows)[kCount], Owner& owner,
                                ComponentBase& component, const ConfigSetting& setting, const char** result) {
  for (const SettingRow<Owner>& row : rows) {
    if (!setting.Is(row.name)) continue;
    if (!setting.is_query) return row.set ? std::optional(row.set(owner, setting)) : std::nullopt;
    if (row.text == nullptr) return std::nullopt;
    return component.SetConfigResult(result, row.text(owner, setting).c_str());
  }
  return std::nullopt;
}

}  // namespace tarn
