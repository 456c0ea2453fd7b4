// The records of an XmlDom in one buffer, which is also what a DOM file holds. Each starts at a multiple of 4 with its
// type, a byte, and its length, a multiple of 4; numbers are little-endian, texts end with a zero byte. A record is
// named by its offset, and what points outside the buffer counts as not there: files may hold anything.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <string>
#include <string_view>

namespace tarn::formats {

struct XmlRecord {
  enum Type : char { kPrefix = 'P', kElement = 'E', kAttribute = 'A', kText = 'T' };

  enum Field : uint32_t {
    kLength = 4,
    kTextBytes = 8,  // of a text record

    kScopeEnd = 8,      // of a prefix record: behind the element that declares it; 0 while that is open
    kPrefixTexts = 12,  // the prefix and the namespace's name

    kAttributeNamespace = 8,  // as kNamespace
    kAttributeTexts = 12,     // the local name and the value

    kEnd = 8,               // of an element: behind all that belongs to it; 0 while it is open
    kChildCount = 12,       // the finished ones; -1 for an empty element
    kParent = 16,           // 0 for a top-level element
    kNamespace = 20,        // the prefix record; 0 for none
    kNamespaceCount = 24,   // in scope
    kGroupStart = 28,       // its own prefix records stand before it
    kAttributeCount = 32,   // they stand behind it
    kTextRecord = 36,       // behind its children; 0 for none
    kInputStart = 40,       // in the document: the start tag's "<",
    kInputEnd = 44,         // behind the end tag,
    kInputContent = 48,     // behind the start tag,
    kInputContentEnd = 52,  // the end tag's "<"
    kLocalName = 56,
  };
};

class XmlRecords {
 public:
  // Returns the new record. std::bad_alloc when the buffer would pass 2 GB.
  uint32_t Append(XmlRecord::Type type, std::initializer_list<uint32_t> fields,
                  std::initializer_list<std::string_view> texts);
  void Clear() { bytes_.clear(); }
  void Erase(uint32_t start, uint32_t length) { bytes_.erase(start, length); }

  uint32_t Length() const { return static_cast<uint32_t>(bytes_.size()); }
  std::string& Bytes() { return bytes_; }
  const std::string& Bytes() const { return bytes_; }

  bool Is(uint32_t record, XmlRecord::Type type) const;
  // Of records that are there.
  uint32_t Get(uint32_t record, XmlRecord::Field field) const;
  void Set(uint32_t record, XmlRecord::Field field, uint32_t value);
  uint32_t Next(uint32_t record) const { return record + Get(record, XmlRecord::kLength); }
  // The text at a field, or the one behind it.
  std::string_view Text(uint32_t record, XmlRecord::Field field) const;
  std::string_view SecondText(uint32_t record, XmlRecord::Field field) const;

  // The element at an offset or behind the prefix records there; 0 for none.
  uint32_t ElementAt(uint32_t offset) const;
  uint32_t BehindAttributes(uint32_t element) const;  // of an element that is there

 private:
  std::string bytes_;
};

}  // namespace tarn::formats
