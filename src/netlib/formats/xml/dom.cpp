/*
 * Keeps a document as one run of records that refer to each other by byte offset. As elements open
 * and close, elements_ remembers the latest record at each depth and namespaces_ the one for each
 * index, so that new records can point to their parent and prefix. Offset 0 stands for "none".
 * Because the links are offsets and not pointers, the bytes can be saved and loaded unchanged, but
 * removing a node means correcting the links behind it, which CutOut does.
 */
#include "netlib/formats/xml/dom.h"

#include "netlib/base/bytes/endian.h"
#include "netlib/base/errors.h"
#include "netlib/formats/xml/dom_cursor.h"

namespace tarn::formats {

using Record = XmlRecord;

namespace {

constexpr char kFileStart[] = {7, 1};
constexpr int kFileHeader = 6;  // and the first element's offset

// Reading a record's text ends at a zero byte, so what lies behind one must not be written.
std::string_view UpToZero(std::string_view text) {
  return text.substr(0, text.find('\0'));
}

}  // namespace

void XmlDom::Clear() {
  records_.Clear();
  selected_ = first_element_ = group_start_ = 0;
  elements_.fill(0);
  namespaces_.fill(0);
  // This record takes offset 0, so no element can ever have the offset that means "none".
  AppendPrefixRecord("", "", 0);
}

void XmlDom::AppendPrefixRecord(std::string_view prefix, std::string_view namespace_name, int index) {
  uint32_t record = records_.Append(Record::kPrefix, {0}, {UpToZero(prefix), UpToZero(namespace_name)});
  if (index != 0) namespaces_[index] = record;
}

void XmlDom::AppendElementRecord(const Element& element) {
  uint32_t parent = element.depth > 1 ? elements_[element.depth - 1] : 0;
  // An element marked is_empty gets 0xFFFFFFFF, which keeps it apart from one that has no children
  // yet.
  uint32_t child_count = element.is_empty ? -1 : 0;
  // The zeros hold the places of the text record, the record end and the two input ends, which
  // AppendTextRecord and CloseElementRecord fill in later.
  uint32_t record = records_.Append(
      Record::kElement,
      {0, child_count, parent, element.namespace_index ? namespaces_[element.namespace_index] : 0,
       static_cast<uint32_t>(element.namespace_count), group_start_,
       static_cast<uint32_t>(element.attribute_count), 0, element.input_start, 0, element.input_content, 0},
      {UpToZero(element.local_name)});
  if (first_element_ == 0) first_element_ = record;
  elements_[element.depth] = record;
}

void XmlDom::AppendAttributeRecord(std::string_view local_name, std::string_view value, int namespace_index) {
  records_.Append(Record::kAttribute, {namespace_index ? namespaces_[namespace_index] : 0},
                  {UpToZero(local_name), UpToZero(value)});
}

void XmlDom::AppendTextRecord(int depth, std::string_view text) {
  uint32_t record = records_.Append(Record::kText, {}, {text});
  if (elements_[depth] != 0) records_.Set(elements_[depth], Record::kTextRecord, record);
}

// Has to run after the element's descendants are written, since the present length becomes its
// end. The element closed last stays selected, which is the root once a document with one root is
// complete.
void XmlDom::CloseElementRecord(int depth, uint32_t input_end, uint32_t input_content_end) {
  if (elements_[depth] == 0) return;
  selected_ = elements_[depth];
  records_.Set(selected_, Record::kEnd, records_.Length());
  records_.Set(selected_, Record::kInputEnd, input_end);
  records_.Set(selected_, Record::kInputContentEnd, input_content_end);
  uint32_t parent = elements_[depth - 1];
  // Children are counted as they close, so one still open is not in its parent's count.
  if (parent != 0) records_.Set(parent, Record::kChildCount, records_.Get(parent, Record::kChildCount) + 1);
}

void XmlDom::ClosePrefixRecord(int index) {
  if (namespaces_[index] != 0) records_.Set(namespaces_[index], Record::kScopeEnd, records_.Length());
}

int XmlDom::SaveFile(LocalFile& file) const {
  char header[kFileHeader] = {kFileStart[0], kFileStart[1]};
  StoreLittle(header + 2, first_element_);
  if (int error = file.Write(header, sizeof header)) return error;
  return file.Write(records_.Bytes().data(), static_cast<int>(records_.Length()));
}

int XmlDom::LoadFile(LocalFile& file) {
  int64_t length = file.Length() - kFileHeader;
  if (length < 0) return DomFileError::kUnreadable;
  if (length > INT32_MAX) return Error::kOutOfMemory;
  // A file too short or too long is turned down before this and leaves the present tree alone.
  // Later failures leave an empty or cleared one.
  Clear();
  char header[kFileHeader];
  if (int error = file.Read(header, sizeof header)) return error;
  if (header[0] != kFileStart[0] || header[1] != kFileStart[1]) return DomFileError::kOtherFormat;
  std::string& bytes = records_.Bytes();
  bytes.resize(length);
  if (int error = file.Read(bytes.data(), static_cast<int>(length))) {
    Clear();
    return error;
  }
  uint32_t first = LoadLittle<uint32_t>(header + 2);
  // The offset comes from the file, so it is used just when an element record is found there;
  // otherwise the tree has no first element.
  if (records_.Is(first, Record::kElement)) first_element_ = first;
  return 0;
}

int XmlDom::CountTopElements() const {
  int count = 0;
  for (uint32_t element = first_element_; element != 0;) {
    ++count;
    uint32_t end = records_.Get(element, Record::kEnd);
    // An element's end is where its next sibling's records begin. An open element has end 0, and
    // requiring a larger offset also keeps the loop from running in a circle.
    element = end > element ? records_.ElementAt(end) : 0;
  }
  return count;
}

uint32_t XmlDom::LastUnclosedElement() const {
  uint32_t last = elements_[1];
  // Goes down the depths and lets a deeper open element replace a higher one. Closed elements left
  // in the array have an input end and are passed over. If none is open, the result is the latest
  // element at depth 1.
  for (size_t depth = 1; depth < elements_.size() && elements_[depth] != 0; ++depth)
    if (records_.Get(elements_[depth], Record::kInputEnd) == 0) last = elements_[depth];
  return last;
}

// Removes the given element, or for 0 all children of the selected one. For a single element the
// cut starts at kGroupStart rather than at the element, so what was recorded as its group goes
// too. For children it starts behind the parent's attributes, which stay.
int XmlDom::RemoveNode(uint32_t element) {
  uint32_t parent = 0, start = 0;
  int removed = 1;
  XmlDomCursor last(*this, element);
  if (element != 0) {
    if (!records_.Is(element, Record::kElement)) return Error::kBadRange;
    parent = records_.Get(element, Record::kParent);
    start = records_.Get(element, Record::kGroupStart);
  } else {
    const XmlDomCursor selected(*this, parent = Selected());
    removed = selected.ChildCount();
    if (removed == 0) return 0;
    if (selected.ChildAt(removed, &last) != 0) return Error::kBadRange;
    start = records_.BehindAttributes(parent);
  }
  uint32_t end = records_.Get(last.Element(), Record::kEnd);
  // Tested before anything is changed, so a refusal leaves the tree whole. An element still open
  // has end 0 and is refused here.
  if (end <= start || end > records_.Length()) return Error::kBadRange;
  if (records_.Is(parent, Record::kElement))
    records_.Set(parent, Record::kChildCount, records_.Get(parent, Record::kChildCount) - removed);
  CutOut(start, end);
  return 0;
}

// What points behind the cut moves with what it points at.
void XmlDom::CutOut(uint32_t start, uint32_t end) {
  // With a cut from 100 to 160, offset 200 becomes 140, 160 becomes 100 and 40 stays.
  auto moved = [=](uint32_t offset) { return offset >= end ? offset - (end - start) : offset; };
  auto moved_or_gone = [=](uint32_t offset) { return offset >= start && offset < end ? 0 : moved(offset); };
  auto move_fields = [&](uint32_t record, std::initializer_list<XmlRecord::Field> fields) {
    for (XmlRecord::Field field : fields) records_.Set(record, field, moved(records_.Get(record, field)));
  };
  records_.Erase(start, end - start);
  // The bytes are already gone, so the walk uses new positions while the fields it reads still
  // hold old offsets.
  for (uint32_t at = 0; at < records_.Length(); at = records_.Next(at)) {
    if (records_.Is(at, Record::kElement))
      move_fields(
          at, {Record::kEnd, Record::kParent, Record::kNamespace, Record::kGroupStart, Record::kTextRecord});
    else if (records_.Is(at, Record::kPrefix))
      move_fields(at, {Record::kScopeEnd});
    else if (records_.Is(at, Record::kAttribute))
      move_fields(at, {Record::kAttributeNamespace});
    else if (!records_.Is(at, Record::kText))
      break;
  }
  // These may point into the cut itself, and then become 0 instead of naming whatever record has
  // moved there.
  for (uint32_t& element : elements_) element = moved_or_gone(element);
  for (uint32_t& record : namespaces_) record = moved_or_gone(record);
  group_start_ = moved(group_start_);
  selected_ = moved_or_gone(selected_);
  first_element_ = moved_or_gone(first_element_);
  // If the first element was removed, the one that followed the cut has moved to `start` and takes
  // its place.
  if (first_element_ == 0) first_element_ = records_.ElementAt(start);
}

}  // namespace tarn::formats
