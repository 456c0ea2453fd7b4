#include "netlib/tls/base/wire.h"

#include <algorithm>

namespace tarn::tls {

uint32_t WireReader::Number(int width) {
  uint32_t value = 0;
  for (uint8_t byte : Bytes(static_cast<size_t>(width))) value = value << 8 | byte;
  return value;
}

ByteView WireReader::Bytes(size_t count) {
  if (count > rest_.size()) {
    has_failed_ = true;
    rest_ = {};
    return {};
  }
  const ByteView bytes = rest_.first(count);
  rest_ = rest_.subspan(count);
  return bytes;
}

void WireWriter::Number(uint32_t value, int width) {
  for (int shift = 8 * (width - 1); shift >= 0; shift -= 8)
    bytes_.push_back(static_cast<uint8_t>(value >> shift));
}

void WireWriter::SetLength(size_t start, int width) {
  const size_t length = bytes_.size() - start - static_cast<size_t>(width);
  if (length >> (8 * width) != 0) has_failed_ = true;
  for (int i = 0; i < width; ++i)
    bytes_[start + static_cast<size_t>(i)] = static_cast<uint8_t>(length >> (8 * (width - 1 - i)));
}

bool ParseIntList(ByteView data, int length_width, int item_width, std::vector<int>* items) {
  WireReader all(data);
  WireReader list(all.List(length_width));
  while (!list.IsAtEnd()) items->push_back(static_cast<int>(list.Number(item_width)));
  return all.IsWhole() && list.IsWhole();
}

bool ParseExtensionList(ByteView data, TlsExtensionList* items) {
  WireReader all(data);
  const ByteView list = all.List(2);
  return all.IsWhole() && ParseExtensionItems(list, items);
}

bool ParseExtensionItems(ByteView items_data, TlsExtensionList* items) {
  WireReader list(items_data);
  while (!list.IsAtEnd()) {
    const int type = static_cast<int>(list.Number(2));
    items->push_back({type, list.List(2)});
  }
  return list.IsWhole();
}

const TlsExtension* FindExtension(const TlsExtensionList& extensions, int type) {
  const auto found = std::ranges::find(extensions, type, &TlsExtension::type);
  return found != extensions.end() ? &*found : nullptr;
}

bool HasTwice(const TlsExtensionList& extensions) {
  std::vector<int> types;
  for (const TlsExtension& extension : extensions) types.push_back(extension.type);
  std::ranges::sort(types);
  return std::ranges::adjacent_find(types) != types.end();
}

}  // namespace tarn::tls
