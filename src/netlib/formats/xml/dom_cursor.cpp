#include "netlib/formats/xml/dom_cursor.h"

#include <algorithm>

#include "netlib/formats/errors.h"

namespace tarn::formats {

using Record = XmlRecord;

namespace {

bool IsJoined(std::string_view name, std::string_view front, std::string_view separator,
              std::string_view back) {
  return !front.empty() && name.size() == front.size() + separator.size() + back.size() &&
         name.starts_with(front) && name.substr(front.size()).starts_with(separator) && name.ends_with(back);
}

}  // namespace

std::string_view XmlDomCursor::GetText() const {
  if (!IsElement()) return {};
  uint32_t text = dom_->Records().Get(element_, Record::kTextRecord);
  return dom_->Records().Is(text, Record::kText) ? dom_->Records().Text(text, Record::kTextBytes)
                                                 : std::string_view();
}

std::string_view XmlDomCursor::GetLocalName() const {
  return IsElement() ? dom_->Records().Text(element_, Record::kLocalName) : std::string_view();
}

std::string_view XmlDomCursor::NamespaceText(bool prefix) const {
  if (!IsElement()) return {};
  const XmlRecords& records = dom_->Records();
  uint32_t record = records.Get(element_, Record::kNamespace);
  if (record == 0 || !records.Is(record, Record::kPrefix)) return {};
  return prefix ? records.Text(record, Record::kPrefixTexts)
                : records.SecondText(record, Record::kPrefixTexts);
}

std::string_view XmlDomCursor::GetNamespace() const {
  return NamespaceText(false);
}

std::string XmlDomCursor::GetQualifiedName() const {
  std::string name(NamespaceText(true));
  if (!name.empty()) name += ':';
  return name.append(GetLocalName());
}

std::string XmlDomCursor::GetExpandedName() const {
  return std::string(GetNamespace()).append(GetLocalName());
}

int XmlDomCursor::AttributeCount() const {
  return IsElement() ? static_cast<int>(dom_->Records().Get(element_, Record::kAttributeCount)) : 0;
}

std::string_view XmlDomCursor::GetAttributeValue(int index) const {
  if (index < 0 || index >= AttributeCount()) return {};
  const XmlRecords& records = dom_->Records();
  uint32_t attribute = records.Next(element_);
  for (; records.Is(attribute, Record::kAttribute); attribute = records.Next(attribute))
    if (index-- == 0) return records.SecondText(attribute, Record::kAttributeTexts);
  return {};
}

int XmlDomCursor::ChildCount() const {
  int count = IsElement() ? static_cast<int>(dom_->Records().Get(element_, Record::kChildCount)) : 0;
  return count < 0 ? 0 : count;  // -1: an empty element
}

int XmlDomCursor::ChildAt(int position, XmlDomCursor* child) const {
  if (position < 1 || position > ChildCount()) return FormatError::kNothingSelected;
  const XmlRecords& records = dom_->Records();
  XmlDomCursor found(*dom_, records.ElementAt(records.BehindAttributes(element_)));
  if (found.element_ == 0 || records.Get(found.element_, Record::kParent) != element_)
    return FormatError::kNothingSelected;
  while (--position > 0)
    if (int error = found.NextElement(&found)) return error;
  *child = found;
  return 0;
}

int XmlDomCursor::NextElement(XmlDomCursor* sibling) const {
  if (!IsElement()) return FormatError::kNothingSelected;
  const XmlRecords& records = dom_->Records();
  uint32_t end = records.Get(element_, Record::kEnd);
  uint32_t next = end > element_ ? records.ElementAt(end) : 0;
  // Behind a last child may stand its parent's next sibling.
  if (next == 0 || records.Get(next, Record::kParent) != records.Get(element_, Record::kParent))
    return FormatError::kNothingSelected;
  *sibling = XmlDomCursor(*dom_, next);
  return 0;
}

int XmlDomCursor::GetParent(XmlDomCursor* parent) const {
  if (!IsElement()) return FormatError::kNothingSelected;
  if (element_ == dom_->FirstElement()) return FormatError::kNoSuchChild;
  uint32_t record = dom_->Records().Get(element_, Record::kParent);
  if (record == 0) record = dom_->FirstElement();
  if (!dom_->Records().Is(record, Record::kElement)) return FormatError::kNothingSelected;
  *parent = XmlDomCursor(*dom_, record);
  return 0;
}

bool XmlDomCursor::HasExpandedName(std::string_view name) const {
  return IsJoined(name, GetNamespace(), "", GetLocalName());
}

bool XmlDomCursor::HasName(std::string_view name) const {
  std::string_view local = GetLocalName();
  return name == local || IsJoined(name, NamespaceText(true), ":", local) || HasExpandedName(name);
}

bool XmlDomCursor::HasChild(std::string_view name) const {
  XmlDomCursor child;
  return GetChild(name, &child) == 0;
}

int XmlDomCursor::GetChild(std::string_view name, XmlDomCursor* child) const {
  return SelectChild({.name = name}, child);
}

int XmlDomCursor::SelectPath(std::string_view path, XmlDomCursor* found) const {
  XmlDomCursor at = *this;
  for (size_t start = 0, end; start <= path.size(); start = end + 1) {
    end = std::min(path.find('/', start), path.size());
    if (int error = at.GetChild(path.substr(start, end - start), &at)) return error;
  }
  *found = at;
  return 0;
}

bool XmlDomCursor::HasAttribute(const Step& step) const {
  const XmlRecords& records = dom_->Records();
  uint32_t at = records.Next(element_);
  for (int left = AttributeCount(); left > 0 && records.Is(at, Record::kAttribute); --left) {
    if (records.Text(at, Record::kAttributeTexts) == step.attribute &&
        (!step.value || records.SecondText(at, Record::kAttributeTexts) == *step.value))
      return true;
    at = records.Next(at);
  }
  return false;
}

int XmlDomCursor::SelectChild(const Step& step, XmlDomCursor* child) const {
  int matches = 0;
  XmlDomCursor at;
  int left = ChildCount();
  for (int error = FirstChild(&at); error == 0 && left > 0; error = at.NextElement(&at), --left) {
    if (!at.HasName(step.name)) continue;
    if (!at.HasExpandedName(step.name) &&
        !(step.attribute.empty() ? ++matches == step.position : at.HasAttribute(step)))
      continue;
    *child = at;
    return 0;
  }
  return FormatError::kNoSuchChild;
}

}  // namespace tarn::formats
