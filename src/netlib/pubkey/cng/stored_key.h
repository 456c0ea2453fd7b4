// Keys with names in the platform's key stores.
//
// Functions return 0, -1 when the platform lacks one of its own, or the platform's status.
#pragma once

#include "netlib/pubkey/records/key_container.h"

namespace tarn::pubkey {

struct CngStoredKey {
  const char* name;
  const char16_t* store;
  const char* migration_password = nullptr;  // none is set without one
  bool is_machines = false;                  // not the user's
};
// Puts an RSA key or one on a NIST curve there, perhaps with its certificate. The machine's chip lets it out only with the
// password.
[[nodiscard]] int CngImportKeyByName(const CngStoredKey& stored, const KeyContainer& key,
                                     ByteView certificate);
// The key as a blob of the given type.
[[nodiscard]] int CngExportKeyByName(const CngStoredKey& key, const char16_t* blob_type, ByteString& blob);

}  // namespace tarn::pubkey
