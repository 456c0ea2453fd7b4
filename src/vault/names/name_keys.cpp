/*
 * Stores names in tree keys and compares names with them. A key holds the first inline_units units
 * of its name; the rest lies in a chain of pages whose first number the key has, 0 when there is
 * no more. VaultKeySetName writes both, VaultKeyGetName joins them and VaultKeyFreeName frees the
 * chain. VaultNameOrder returns a function that places a name against a key and reads the chain
 * only when the inline units decide nothing.
 */
#include "vault/names/name_keys.h"

#include <algorithm>
#include <cstring>

#include "vault/errors.h"

namespace tarn::vault {

namespace {

template <typename Change>
int Compare(const char16_t* first, const char16_t* second, size_t units, Change change) {
  // A zero unit in both ends the comparison, so what lies behind the end of a name never counts.
  for (size_t i = 0; i < units; ++i) {
    const int difference = change(first[i]) - change(second[i]);
    if (difference != 0 || first[i] == 0) return difference;
  }
  return 0;
}

std::vector<char16_t> LoadUnits(const uint8_t* bytes, size_t units) {
  std::vector<char16_t> text(units);
  for (size_t i = 0; i < units; ++i) text[i] = LoadLittle<uint16_t>(bytes + 2 * i);
  return text;
}

// A name against the part of another one that a key or a page of its chain has.
int CompareWithBytes(const char16_t* name, const uint8_t* bytes, size_t units, bool exact_case) {
  char16_t near[64];
  if (units > std::size(near))
    return VaultCompareNames(name, LoadUnits(bytes, units).data(), units, exact_case);
  for (size_t i = 0; i < units; ++i) near[i] = LoadLittle<uint16_t>(bytes + 2 * i);
  return VaultCompareNames(name, near, units, exact_case);
}

uint32_t ChainOf(const uint8_t* key) {
  return LoadLittle<uint32_t>(key + KeyOffset::kChain);
}

// The name is longer than what keys hold; goes on from there with the pages of the key's chain.
int CompareRest(VaultTx& tx, const std::u16string& name, size_t at, uint32_t chain, uint32_t node,
                bool exact_case, int* order) {
  uint32_t before = node;
  // Here at is the first unit not compared yet. Each comparison takes in the name's closing zero
  // if the page reaches that far, so a name that ends there sorts before a longer one.
  for (uint32_t number = chain;;) {
    PageHold page;
    if (int error = VaultChainReadPage(tx, PageType::kNameChain, before, number, &page)) return error;
    const size_t units = page->Get<uint16_t>(ChainOffset::kUsed) / 2;
    const uint8_t* bytes = page->bytes() + ChainOffset::kBytes;
    *order = CompareWithBytes(name.c_str() + at, bytes, std::min(units, name.size() - at + 1), exact_case);
    if (*order != 0) return 0;
    at += units;
    before = number;
    number = page->Get<uint32_t>(PageOffset::kNext);
    if (number == chain) return VaultError::kCorrupted;
    // Whichever goes on after the other has ended is the greater: a name with units left gives 1,
    // a chain with pages left -1, and neither 0.
    if (at >= name.size() || number == 0) {
      *order = (at < name.size() ? 1 : 0) - (number != 0 ? 1 : 0);
      return 0;
    }
  }
}

void StoreStart(const VaultTreeDescriptor& descriptor, std::u16string_view name, uint8_t* key) {
  // Clears what an earlier, longer name left, and ends a name shorter than inline_units with a
  // zero.
  std::memset(key + KeyOffset::kName, 0, descriptor.key_size - KeyOffset::kName);
  for (size_t i = 0; i < name.size() && i < descriptor.inline_units; ++i)
    StoreLittle(key + KeyOffset::kName + 2 * i, static_cast<uint16_t>(name[i]));
}

std::vector<uint8_t> RestOf(const VaultTreeDescriptor& descriptor, std::u16string_view name) {
  std::vector<uint8_t> bytes;
  if (name.size() <= descriptor.inline_units) return bytes;
  name.remove_prefix(descriptor.inline_units);
  // With 10 inline units, a name of 13 leaves 3 units, or 6 bytes.
  bytes.resize(2 * name.size());
  for (size_t i = 0; i < name.size(); ++i) StoreLittle(bytes.data() + 2 * i, static_cast<uint16_t>(name[i]));
  return bytes;
}

}  // namespace

int VaultCompareNames(const char16_t* first, const char16_t* second, size_t units, bool exact_case) {
  const int difference = Compare(first, second, units, VaultFoldCase);
  // Case only decides between names that are equal without it: "Ab" and "aB" give 0 at first, then
  // -32 from A against a when exact_case is set.
  if (difference != 0 || !exact_case) return difference;
  return Compare(first, second, units, [](char16_t unit) { return unit; });
}

TreeOrder VaultNameOrder(VaultTx& tx, const VaultTreeDescriptor& descriptor, std::u16string_view name,
                         bool exact_case) {
  // The name is copied, but tx and descriptor are held by reference and must outlive the returned
  // function.
  return [&tx, &descriptor, name = std::u16string(name), exact_case](const uint8_t* key, uint32_t node,
                                                                     int* order) {
    if (name.empty()) {
      *order = -1;
      return 0;
    }
    const size_t in_key = descriptor.inline_units;
    *order =
        CompareWithBytes(name.c_str(), key + KeyOffset::kName, std::min(name.size() + 1, in_key), exact_case);
    // A shorter name was compared with its closing zero, so 0 means equal here. One that fills the
    // inline part exactly has no zero in the key, and only the chain number tells whether the
    // key's name goes on.
    if (*order != 0 || name.size() < in_key) return 0;
    const uint32_t chain = ChainOf(key);
    if (name.size() > in_key && chain != 0)
      return CompareRest(tx, name, in_key, chain, node, exact_case, order);
    *order = (name.size() > in_key ? 1 : 0) - (chain != 0 ? 1 : 0);
    return 0;
  };
}

TreeOrder VaultPrefixOrder(const VaultTreeDescriptor& descriptor, std::u16string_view prefix) {
  // No closing zero is compared, so every key that starts with the prefix gives 0, whatever its
  // case. A prefix longer than inline_units is cut, so a 0 then says nothing about its remaining
  // units.
  return [prefix = std::u16string(prefix.substr(0, descriptor.inline_units))](const uint8_t* key, uint32_t,
                                                                              int* order) {
    *order = CompareWithBytes(prefix.c_str(), key + KeyOffset::kName, prefix.size(), false);
    return 0;
  };
}

int VaultKeyFromName(VaultTx& tx, const VaultTreeDescriptor& descriptor, std::u16string_view name,
                     uint32_t entry, TreeKey* key) {
  key->bytes.assign(descriptor.key_size, 0);
  key->node = 0;
  StoreLittle(key->bytes.data() + KeyOffset::kEntry, entry);
  return VaultKeySetName(tx, descriptor, name, key);
}

int VaultKeySetName(VaultTx& tx, const VaultTreeDescriptor& descriptor, std::u16string_view name,
                    TreeKey* key) {
  StoreStart(descriptor, name, key->bytes.data());
  PageChain chain{.type = PageType::kNameChain, .owner = key->node, .first = key->chain()};
  if (int error = VaultChainWrite(tx, &chain, RestOf(descriptor, name), 2)) return error;
  // The write gets the chain by pointer and can change its first page, so the number goes back
  // into the key.
  StoreLittle(key->bytes.data() + KeyOffset::kChain, chain.first);
  return 0;
}

int VaultKeyGetName(VaultTx& tx, const VaultTreeDescriptor& descriptor, const uint8_t* key, uint32_t node,
                    std::u16string* name) {
  const uint8_t* start = key + KeyOffset::kName;
  const auto unit = [start](size_t i) { return char16_t{LoadLittle<uint16_t>(start + 2 * i)}; };
  const uint32_t chain = ChainOf(key);
  // With a chain the inline part is full; without one the name ends at the first zero or after
  // inline_units.
  size_t units = chain != 0 ? descriptor.inline_units : 0;
  if (chain == 0)
    while (units < descriptor.inline_units && unit(units) != 0) ++units;
  std::vector<uint8_t> rest;
  if (int error = VaultChainRead(tx, {.type = PageType::kNameChain, .owner = node, .first = chain}, &rest))
    return error;
  name->resize(units + rest.size() / 2);
  for (size_t i = 0; i < units; ++i) (*name)[i] = unit(i);
  for (size_t i = 0; i < rest.size() / 2; ++i) (*name)[units + i] = LoadLittle<uint16_t>(rest.data() + 2 * i);
  return 0;
}

int VaultKeyFreeName(VaultTx& tx, const TreeKey& key) {
  // The key still has the old chain number afterwards, so the name must not be read through it
  // again.
  PageChain chain{.type = PageType::kNameChain, .owner = key.node, .first = key.chain()};
  return VaultChainFree(tx, &chain);
}

}  // namespace tarn::vault
