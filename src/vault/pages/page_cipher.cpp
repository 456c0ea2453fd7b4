/*
 * Encrypts and decrypts a page in place behind its header, which stays readable because both
 * directions need it to tell plain pages apart.
 */
#include "vault/pages/page_cipher.h"

#include <algorithm>

#include "vault/base/page.h"

namespace tarn::vault {

// A page that was never written has nothing to decrypt either.
bool VaultPageCipher::IsPlain(const uint8_t* page) {
  return (page[PageOffset::kType] & PageType::kPlain) != 0 ||
         std::all_of(page, page + kPageHeaderSize, [](uint8_t byte) { return byte == 0; });
}

int VaultPageCipher::Encrypt(uint32_t number, std::span<uint8_t> page) const {
  if (IsPlain(page.data())) return 0;
  // The header's first four bytes go in with the page number, so they must be unchanged when
  // Decrypt reads them.
  return key_.Encrypt(hooks_, page.subspan(kPageHeaderSize), number, LoadLittle<uint32_t>(page.data()));
}

int VaultPageCipher::Decrypt(uint32_t number, std::span<uint8_t> page) const {
  if (IsPlain(page.data())) return 0;
  return key_.Decrypt(hooks_, page.subspan(kPageHeaderSize), number, LoadLittle<uint32_t>(page.data()));
}

}  // namespace tarn::vault
