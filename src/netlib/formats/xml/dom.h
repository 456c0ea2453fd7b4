// The elements of an XML document. The reader writes them while it reads; XmlDomCursor moves among them. They can be
// saved as a DOM file and loaded again.
#pragma once

#include <array>
#include <cstdint>
#include <string_view>

#include "netlib/base/files/local_file.h"
#include "netlib/formats/xml/records.h"

namespace tarn::formats {

constexpr int kMostXmlLevels = 256;  // of open elements, and of namespaces in scope

struct DomFileError {
  enum : int { kUnreadable = -1, kOtherFormat = -2 };
};

class XmlDom {
 public:
  XmlDom() { Clear(); }
  void Clear();

  // Writing, in the document's order. A namespace is given by its number among those in scope, from 1; 0 is none.
  struct Element {
    std::string_view local_name;
    int depth;  // from 1
    int namespace_index;
    int namespace_count;
    bool is_empty;
    int attribute_count;
    uint32_t input_start;
    uint32_t input_content;
  };
  void BeginElement() { group_start_ = records_.Length(); }
  void AppendPrefixRecord(std::string_view prefix, std::string_view namespace_name, int index);
  void AppendElementRecord(const Element& element);
  void AppendAttributeRecord(std::string_view local_name, std::string_view value, int namespace_index);
  void AppendTextRecord(int depth, std::string_view text);
  void CloseElementRecord(int depth, uint32_t input_end, uint32_t input_content_end);
  void ClosePrefixRecord(int index);

  [[nodiscard]] int SaveFile(LocalFile& file) const;
  [[nodiscard]] int LoadFile(LocalFile& file);  // a FileError or a DomFileError

  // Removes an element, or for 0 all children of the selected one. kBadRange for one that is still open.
  [[nodiscard]] int RemoveNode(uint32_t element);

  const XmlRecords& Records() const { return records_; }
  uint32_t FirstElement() const { return first_element_; }  // 0 when there is none
  int CountTopElements() const;
  uint32_t LastUnclosedElement() const;

  // The selected element: the one that ended last, until another is selected; else the first.
  uint32_t Selected() const { return selected_ ? selected_ : first_element_; }
  void Select(uint32_t element) { selected_ = element; }

 private:
  void CutOut(uint32_t start, uint32_t end);

  XmlRecords records_;
  uint32_t selected_ = 0;
  uint32_t first_element_ = 0;
  uint32_t group_start_ = 0;
  std::array<uint32_t, kMostXmlLevels + 1> elements_;    // by depth; those beyond the present one have ended
  std::array<uint32_t, kMostXmlLevels + 1> namespaces_;  // by number
};

}  // namespace tarn::formats
