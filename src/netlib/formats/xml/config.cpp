// XmlComponent: its settings.
#include "netlib/formats/xml/component.h"

namespace tarn::formats {

namespace {

using Options = XmlReader::Options;

// The member pointer ties a setting's name to its option, so that one loop can serve both queries
// and changes. `reads_as_number` affects queries alone, which then give "1" or "0".
struct Switch {
  const char* name;
  bool Options::*option;
  bool reads_as_number = false;
};
// CacheContent and KeepOriginalText are two names of one option, so a change through either shows
// in both. Rows change their option directly and, unlike SetBuildDOM, bring no others along.
constexpr Switch kSwitches[] = {
    {"IgnoreBadAttributePrefixes", &Options::ignore_bad_attribute_prefixes},
    {"IgnoreBadElementPrefixes", &Options::ignore_bad_element_prefixes},
    {"IncludeUnknownPrefixes", &Options::include_unknown_prefixes},
    {"AllowMoreThanOneRoot", &Options::allow_more_than_one_root},
    {"AllowTextOutsideRoot", &Options::allow_text_outside_root},
    {"CacheContent", &Options::keep_original_text, true},
    {"KeepOriginalText", &Options::keep_original_text, true},
    {"DisableEvalEntityEvent", &Options::disable_eval_entity_event},
    {"HTMLComments", &Options::html_comments, true},
    {"PreserveWhitespace", &Options::preserve_whitespace},
    {"ErrorOnEmptyAttr", &Options::error_on_empty_attribute},
    {"ValidateLessThanSign", &Options::validate_less_than_sign},
    {"AllowReservedCharacters", &Options::allow_reserved_characters},
};

const char* Show(bool value, bool as_number) {
  return as_number ? (value ? "1" : "0") : (value ? "True" : "False");
}

}  // namespace

int XmlComponent::Config(ConfigSetting& setting, const char** result) {
  for (const Switch& row : kSwitches) {
    if (!setting.Is(row.name)) continue;
    bool& value = reader_.options.*row.option;
    if (setting.is_query) return SetConfigResult(result, Show(value, row.reads_as_number));
    value = setting.GetBool();
    return 0;
  }
  // This one lives in the character table and not in the options. Asking about "0" is enough,
  // since AllowLeadingDigit changes the ten digits together.
  if (setting.Is("AllowLeadingDigit")) {
    XmlCharacters& characters = reader_.Characters();
    if (setting.is_query) return SetConfigResult(result, Show(characters.AllowsLeadingDigit(), false));
    characters.AllowLeadingDigit(setting.GetBool());
    return 0;
  }
  if (setting.Is("UseEncoding")) {
    if (setting.is_query) return SetConfigResult(result, reader_.GetInputEncoding());
    reader_.SetInputEncoding(setting.value.View());
    return 0;
  }
  const bool is_contents = setting.Is("XContents");
  if (is_contents || setting.Is("XSubTree")) {
    if (!setting.is_query) return 0;
    std::string_view text;
    (void)(is_contents ? GetXContents(&text) : GetXSubTree(&text));
    // An error leaves `text` empty, so the query then gives an empty string and the error is kept
    // by Report. The copy supplies the closing zero that a view into the document lacks.
    return SetConfigResult(result, std::string(text).c_str());
  }
  // Falls through on purpose: the reader needs the code page for entities, and the base class
  // handles the setting as well.
  if (setting.Is("CodePage") && !setting.is_query) reader_.options.code_page = setting.GetInt();
  return ComponentBase::Config(setting, result);
}

}  // namespace tarn::formats
