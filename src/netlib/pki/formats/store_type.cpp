/*
 * Answers two questions about the numbers of store types: whether one names a file, and whether a
 * store detected as one type may be loaded as another. Both are decided by tables, as the numbers
 * follow no rule throughout: P7B has 11 for the file and 12 for the bytes.
 */
#include "netlib/pki/formats/store_type.h"

#include <algorithm>
#include <iterator>

namespace tarn::pki {

namespace {

constexpr int kUnreadFiles[] = {4, 21};  // of formats that aren't supported; their bytes are the next number
// kAuto counts as a file; the security key types don't.
constexpr int kFiles[] = {StoreType::kPfxFile, StoreType::kPemFile,          StoreType::kPublicKeyFile,
                          StoreType::kP7bFile, StoreType::kSshPublicKeyFile, StoreType::kPpkFile,
                          StoreType::kXmlFile, StoreType::kJwkFile,          StoreType::kAuto};

// Types that are as good as each other; those in none of the groups are refused.
constexpr int kNone = -1;
// kNone only fills up the rows and is no type's number.
constexpr int kGroups[][3] = {
    {StoreType::kPfxFile, kNone, kNone},
    {StoreType::kPfxBytes, kNone, kNone},
    {StoreType::kP7bFile, kNone, kNone},
    {StoreType::kP7bBytes, kNone, kNone},
    {StoreType::kPpkFile, kNone, kNone},
    {StoreType::kPpkBytes, kNone, kNone},
    {StoreType::kXmlFile, kNone, kNone},
    {StoreType::kXmlBytes, kNone, kNone},
    {StoreType::kJwkFile, kNone, kNone},
    {StoreType::kJwkBytes, kNone, kNone},
    {StoreType::kPemFile, StoreType::kPublicKeyFile, StoreType::kSshPublicKeyFile},
    {StoreType::kPemBytes, StoreType::kPublicKeyBytes, StoreType::kSshPublicKeyBytes},
    {StoreType::kSecurityKey, StoreType::kSecurityKeyOld, kNone},
};

}  // namespace

bool StoreType::IsFile(int type) {
  return std::ranges::find(kFiles, type) != std::end(kFiles) ||
         std::ranges::find(kUnreadFiles, type) != std::end(kUnreadFiles);
}

// Both types must stand in the same row: kPemFile fits kSshPublicKeyFile, but not kPemBytes. A
// requested system store fits whatever was detected, while a requested kAuto is in no row and
// gives false.
bool StoreType::Fits(int requested, int detected) {
  if (IsSystemStore(requested)) return true;
  return std::ranges::any_of(kGroups, [&](const auto& group) {
    return std::ranges::find(group, requested) != std::end(group) &&
           std::ranges::find(group, detected) != std::end(group);
  });
}

}  // namespace tarn::pki
