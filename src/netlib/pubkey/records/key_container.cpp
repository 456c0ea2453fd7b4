#include "netlib/pubkey/records/key_container.h"

#include <utility>

#include "netlib/base/errors.h"
#include "netlib/pubkey/keys.h"

namespace tarn::pubkey {

void KeyContainer::Assign(const KeyContainer& source) {
  PackedStringList saved = std::move(attribute_pairs);
  *this = source;
  attribute_pairs = std::move(saved);
}

int KeyContainer::CopyEcKey(EcKeyData& key, bool public_only) const {
  if (kind != kEllipticCurve && kind != kEdwards) return Error::kRefused;
  EcKeyData complete = kind == kEdwards ? edwards : ec;
  if (int error = EccKeyComplete(complete)) return error;
  key.Clear();
  key.Assign(complete, !public_only);
  return 0;
}

int KeyContainer::CopyDsaKey(DsaKeyData& key, bool public_only) const {
  if (kind != kDsa) return Error::kRefused;
  DsaKeyData complete = dsa;
  if (int error = complete.CompletePublicKey()) return error;
  if (public_only) complete.x.Clear();
  key = std::move(complete);
  return 0;
}

const char* KeyContainer::GetAttribute(std::string_view name) const {
  return attribute_values.GetAt(attribute_names.IndexOf(name));
}

int KeyContainer::SetAttribute(std::string_view name, std::string_view value) {
  const int index = attribute_names.IndexOf(name);
  if (index >= 0) return attribute_values.SetAt(index, value);
  if (int error = attribute_values.Append(value)) return error;
  return attribute_names.Append(name);
}

int KeyContainer::PackAttributes() {
  attribute_pairs.Clear();
  for (int i = 0; i < attribute_names.Count(); ++i)
    for (const PackedStringList* list : {&attribute_names, &attribute_values}) {
      const std::string_view entry(list->GetAt(i), static_cast<size_t>(list->GetLengthAt(i)));
      if (int error = attribute_pairs.Append(entry)) return error;
    }
  return 0;
}

int KeyContainer::UnpackAttributes() {
  attribute_names.Clear();
  attribute_values.Clear();
  bool is_name = true;
  for (const auto& entry : attribute_pairs) {
    if (int error = (is_name ? attribute_names : attribute_values).Append(entry.View())) return error;
    is_name = !is_name;
  }
  attribute_pairs.Clear();
  return 0;
}

}  // namespace tarn::pubkey
