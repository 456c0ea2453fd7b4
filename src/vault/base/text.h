// Names and paths inside a container, in UTF-16. A container has one separator of its own, but the backslash, the
// slash and the end of the text separate too. A colon begins the name of an alternate stream: file:stream.
// Pure functions, for any thread.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

namespace tarn::vault {

bool VaultIsPathSeparator(char16_t separator, char16_t unit);

// Move an index over separators, or up to the next one; going back, they look at the unit before it.
void VaultScanForwardWhile(char16_t separator, std::u16string_view text, size_t* index);
void VaultScanForwardUntil(char16_t separator, std::u16string_view text, size_t* index,
                           bool colon_allowed = false);
void VaultScanBackWhile(char16_t separator, std::u16string_view text, size_t* index);
void VaultScanBackUntil(char16_t separator, std::u16string_view text, size_t* index);

struct PathComponent {
  std::u16string_view name;
  bool is_stream = false;
  bool is_last = false;
};
// The component at the index, which moves behind it.
PathComponent VaultPathNextComponent(char16_t separator, std::u16string_view path, size_t* index);

// Where the separator before the last component stands; npos when there is none, 0 for an empty text.
size_t VaultLastSeparator(std::u16string_view text, char16_t separator);

// `prefix_length` is the number of units before the first "?" or "*".
bool VaultHasWildcards(std::u16string_view text, size_t* prefix_length = nullptr);

// Appends the path's components to the buffer, each behind one separator. "." and ".." are followed. Returns
// kInvalidName for a colon out of place, and `path_error` for an empty component or a ".." above the top.
[[nodiscard]] int VaultNormalizePath(char16_t separator, std::u16string* buffer, std::u16string_view path,
                                     int path_error);

// The whole path of a stream of something below `base`, or of an absolute path.
struct PathParts {
  std::u16string_view base;
  std::u16string_view path;
  std::u16string_view stream;
  bool stream_with_colon = true;
};
[[nodiscard]] int VaultJoinPath(char16_t separator, const PathParts& parts, int path_error,
                                std::u16string* joined);

std::u16string VaultUnifySeparators(std::u16string_view text, char16_t separator);

// A name against the mask of a search, with "*" and "?". "*.*" matches names without a dot too.
bool VaultMatchMask(std::u16string_view name, std::u16string_view mask, bool case_sensitive);

// UTF-8 as RFC 2279 has it, with up to 6 bytes; half of a surrogate pair is a character like any other. Bytes that
// should go on a character are not checked, and a zero byte ends the text.
std::string VaultWideToUtf8(std::u16string_view text);
std::u16string VaultUtf8ToWide(std::string_view text);

// The same into a caller's buffer of `*size` bytes; without a buffer, `*size` becomes what it takes, terminator
// included. Where that is too much, the buffer gets the whole characters that fit, and no terminator.
[[nodiscard]] int VaultWideToUtf8(std::u16string_view text, char* buffer, size_t* size);
[[nodiscard]] int VaultUtf8ToWide(std::string_view text, char16_t* buffer, size_t* size);

// In the system's ANSI code page, cut to the buffer and always terminated.
[[nodiscard]] int VaultWideToAnsi(const char16_t* text, char* buffer, size_t* size);
[[nodiscard]] int VaultWideToAnsi(const std::u16string& text, std::string* narrow);  // the whole text
std::u16string VaultAnsiToWide(std::string_view text);                               // up to a zero byte

}  // namespace tarn::vault
