// The Huffman code of HPACK (RFC 7541, 5.2 and Appendix B).
#pragma once

#include <string>
#include <string_view>

namespace tarn {

size_t HpackHuffmanSize(std::string_view text);  // in bytes, encoded
void HpackHuffmanEncode(std::string_view text, std::string* out);
// Appends the text. False when the bytes are no code, or end inside a character.
[[nodiscard]] bool HpackHuffmanDecode(std::string_view bytes, std::string* out);

}  // namespace tarn
