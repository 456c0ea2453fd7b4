#include "netlib/asn1/asn1_element.h"

#include "netlib/asn1/errors.h"

namespace tarn::pki {

namespace {

constexpr size_t kHeader = 2, kEndOfContents = 2;
constexpr int kMaxDepth = 64;

bool EndsContents(ByteView bytes) {
  return bytes.size() >= kEndOfContents && bytes[0] == 0 && bytes[1] == 0;
}

bool ParseTlv(ByteView bytes, int depth_left, DerElementPlace* place);

// Nested elements up to the one that ends the contents.
bool FindEndOfElements(ByteView bytes, int depth_left, size_t* contents_end) {
  for (size_t at = *contents_end;;) {
    if (at >= bytes.size()) return false;
    if (EndsContents(bytes.subspan(at))) {
      *contents_end = at;
      return true;
    }
    DerElementPlace nested;
    if (!ParseTlv(bytes.subspan(at), depth_left - 1, &nested)) return false;
    at += nested.end;
  }
}

// Writers that forgot the form of such elements end them with blanks too.
bool FindEndOfBytes(ByteView bytes, size_t* contents_end) {
  auto ends = [&](size_t at) { return bytes[at] == 0 || bytes[at] == ' '; };
  for (size_t at = *contents_end; at + 1 < bytes.size(); ++at)
    if (ends(at) && ends(at + 1)) {
      *contents_end = at;
      return true;
    }
  return false;
}

bool ParseTlv(ByteView bytes, int depth_left, DerElementPlace* place) {
  if (bytes.size() < kHeader || depth_left <= 0) return false;
  const uint8_t tag = bytes[0], first = bytes[1];
  const size_t more = first >= 0x80 ? first & 0x7F : 0;
  if (more > 4 || bytes.size() - kHeader < more) return false;
  place->contents_start = place->contents_end = kHeader + more;
  if (first == 0x80) {
    const bool found = tag & DerTag::kConstructed ? FindEndOfElements(bytes, depth_left, &place->contents_end)
                                                  : FindEndOfBytes(bytes, &place->contents_end);
    place->end = place->contents_end + kEndOfContents;
    return found;
  }
  uint32_t length = first & 0x7F;
  if (more > 0) length = 0;
  for (size_t i = 0; i < more; ++i) length = length << 8 | bytes[kHeader + i];
  if (length > INT32_MAX || length > bytes.size() - place->contents_start) return false;
  place->contents_end = place->end = place->contents_start + length;
  return true;
}

}  // namespace

bool DerParseTlv(ByteView bytes, DerElementPlace* place) {
  return ParseTlv(bytes, kMaxDepth, place);
}

ByteView Asn1Element::Contents() const {
  DerElementPlace place;
  if (!DerParseTlv(der_, &place)) return {};
  return der_.subspan(place.contents_start, place.contents_end - place.contents_start);
}

Asn1Element Asn1Element::Child(int index) const {
  return index >= 0 && index < ChildCount() ? Asn1Element(children_[static_cast<size_t>(index)])
                                            : Asn1Element();
}

int Asn1Element::ParseChildren() {
  children_.clear();
  DerElementPlace place;
  if (!DerParseTlv(der_, &place)) return Asn1Error::kMalformed;
  ByteView rest = der_.subspan(place.contents_start, place.contents_end - place.contents_start);
  while (!rest.empty()) {
    if (!DerParseTlv(rest, &place)) return children_.empty() ? Asn1Error::kMalformed : Asn1Error::kBadElement;
    children_.push_back(rest.first(place.end));
    rest = rest.subspan(place.end);
  }
  return 0;
}

}  // namespace tarn::pki
