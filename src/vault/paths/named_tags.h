// Values that users attach to the entries of a container, by name. Names are told apart as those of files are. Values
// without a type are kept apart from the others, so that a name can have one of each.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "vault/handle/handle.h"
#include "vault/paths/tags.h"
#include "vault/records/named_tag.h"

namespace tarn::vault {

// kTagNotFound when there is none of that name, kBadTagType when it is of another type.
[[nodiscard]] int VaultGetNamedTag(VaultHandle& handle, std::u16string_view path, std::u16string_view name,
                                   TagType type, std::vector<uint8_t>* value);

// Replaces a value of any type; kTagNotFound when an entry has no room for another name: that is after 1024 of them.
[[nodiscard]] int VaultSetNamedTag(VaultHandle& handle, std::u16string_view path, std::u16string_view name,
                                   TagType type, TagBytes value);

[[nodiscard]] int VaultDeleteNamedTag(VaultHandle& handle, std::u16string_view path,
                                      std::u16string_view name);
[[nodiscard]] int VaultDeleteRawNamedTag(VaultHandle& handle, std::u16string_view path,
                                         std::u16string_view name);

// Of a value that has a type.
[[nodiscard]] int VaultGetTagType(VaultHandle& handle, std::u16string_view path, std::u16string_view name,
                                  bool* exists, TagType* type);

// The same for values as programs have them.
[[nodiscard]] int VaultGetTagBool(VaultHandle& handle, std::u16string_view path, std::u16string_view name,
                                  bool* value);
[[nodiscard]] int VaultGetTagDateTime(VaultHandle& handle, std::u16string_view path, std::u16string_view name,
                                      uint64_t* value);
[[nodiscard]] int VaultGetTagNumber(VaultHandle& handle, std::u16string_view path, std::u16string_view name,
                                    int64_t* value);
[[nodiscard]] int VaultGetTagString(VaultHandle& handle, std::u16string_view path, std::u16string_view name,
                                    std::u16string* value);
[[nodiscard]] int VaultGetTagAnsiString(VaultHandle& handle, std::u16string_view path,
                                        std::u16string_view name, std::string* value);
[[nodiscard]] int VaultSetTagBool(VaultHandle& handle, std::u16string_view path, std::u16string_view name,
                                  bool value);
[[nodiscard]] int VaultSetTagDateTime(VaultHandle& handle, std::u16string_view path, std::u16string_view name,
                                      uint64_t value);
[[nodiscard]] int VaultSetTagNumber(VaultHandle& handle, std::u16string_view path, std::u16string_view name,
                                    int64_t value);
[[nodiscard]] int VaultSetTagString(VaultHandle& handle, std::u16string_view path, std::u16string_view name,
                                    std::u16string_view value);
[[nodiscard]] int VaultSetTagAnsiString(VaultHandle& handle, std::u16string_view path,
                                        std::u16string_view name, std::string_view value);

}  // namespace tarn::vault
