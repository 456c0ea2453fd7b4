// One element of an XmlDom, and the ways from it to others. It stays valid while the dom only grows.
//
//   XmlDomCursor key(dom, dom.FirstElement()), modulus;
//   if (int error = key.GetChild("Modulus", &modulus)) return error;     // kNoSuchChild
//   Use(modulus.GetText());
//
// What leads nowhere is kNothingSelected or kNoSuchChild and leaves the output alone; a cursor without an element has
// empty texts and no children. Names count their letters' case.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "netlib/formats/xml/dom.h"

namespace tarn::formats {

class XmlDomCursor {
 public:
  XmlDomCursor() = default;
  XmlDomCursor(const XmlDom& dom, uint32_t element) : dom_(&dom), element_(element) {}

  uint32_t Element() const { return element_; }
  std::string_view GetText() const;
  std::string_view GetLocalName() const;
  std::string_view GetNamespace() const;
  std::string GetQualifiedName() const;  // with its prefix: "p:a"
  std::string GetExpandedName() const;   // with its namespace directly before it
  int AttributeCount() const;
  std::string_view GetAttributeValue(int index) const;  // from 0

  int ChildCount() const;  // children that have ended; positions count from 1
  [[nodiscard]] int ChildAt(int position, XmlDomCursor* child) const;
  [[nodiscard]] int FirstChild(XmlDomCursor* child) const { return ChildAt(1, child); }
  [[nodiscard]] int NextElement(XmlDomCursor* sibling) const;
  [[nodiscard]] int GetParent(XmlDomCursor* parent) const;

  // A name may be local, qualified or expanded.
  bool HasName(std::string_view name) const;
  bool HasChild(std::string_view name) const;
  [[nodiscard]] int GetChild(std::string_view name, XmlDomCursor* child) const;
  [[nodiscard]] int SelectPath(std::string_view path, XmlDomCursor* found) const;  // "Key/Modulus"

  // The child that is the `position`-th of its name, or the first of its name with an attribute. An expanded name
  // alone decides.
  struct Step {
    std::string_view name;
    int position = 1;
    std::string_view attribute = {};
    std::optional<std::string_view> value = {};  // else any
  };
  [[nodiscard]] int SelectChild(const Step& step, XmlDomCursor* child) const;

 private:
  bool IsElement() const { return dom_ && dom_->Records().Is(element_, XmlRecord::kElement); }
  std::string_view NamespaceText(bool prefix) const;
  bool HasExpandedName(std::string_view name) const;
  bool HasAttribute(const Step& step) const;

  const XmlDom* dom_ = nullptr;
  uint32_t element_ = 0;
};

}  // namespace tarn::formats
