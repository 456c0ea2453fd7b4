#include "drvsuplib/install/product.h"

#include "platform/text/ascii.h"

namespace tarn {

ProductId::ProductId(std::u16string_view text, std::u16string_view base_name) : text_(text) {
  const std::u16string start = std::u16string(base_name) + u"-";
  if (platform::StartsWithIgnoreCase(text, start)) guid_ = text.substr(start.size());
}

ProductId ProductId::With(std::u16string_view base_name) const {
  if (guid_.empty()) return *this;
  return ProductId(std::u16string(base_name) + u"-" + guid_, base_name);
}

std::u16string_view WithoutExtension(std::u16string_view name) {
  return name.substr(0, name.rfind(u'.'));
}

}  // namespace tarn
