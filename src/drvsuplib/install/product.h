// How products and their modules are named.
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace tarn {

// Who claims a driver: the driver's base name, "-", the product's GUID ("tarn24-{…}"). Older versions of a product have the
// same GUID behind an older base name.
class ProductId {
 public:
  ProductId() = default;
  ProductId(std::u16string_view text, std::u16string_view base_name);

  const std::u16string& text() const { return text_; }
  bool empty() const { return text_.empty(); }

  // The same product under another base name. An identifier that doesn't begin with its own stays as it is.
  ProductId With(std::u16string_view base_name) const;

 private:
  std::u16string text_;
  std::u16string guid_;  // empty when the text doesn't begin with the base name
};

// File names of modules, or base names of services. Bit i of an installation's results belongs to name i.
using ModuleList = std::vector<std::u16string>;

std::u16string_view WithoutExtension(std::u16string_view name);

}  // namespace tarn
