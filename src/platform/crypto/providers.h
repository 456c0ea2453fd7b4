// What stands behind the handles of bcrypt.h: a provider for each algorithm, and the keys made from them. The
// table in bcrypt.cpp has a row for every algorithm, which names the function that opens its provider.
#pragma once

#include <cstdint>
#include <memory>
#include <string_view>

#include "platform/crypto/handles.h"

namespace tarn::platform {

struct AlgorithmProvider : CryptoObject {};
struct AlgorithmKey : CryptoObject {};  // all that BCryptDestroyKey takes

// Null when the algorithm doesn't take the flags. The name is libcrypto's.
std::shared_ptr<AlgorithmProvider> OpenDigestProvider(const char* name, uint32_t flags);
std::shared_ptr<AlgorithmProvider> OpenCipherProvider(const char* name, uint32_t flags);
std::shared_ptr<AlgorithmProvider> OpenXtsProvider(const char* name, uint32_t flags);
std::shared_ptr<AlgorithmProvider> OpenKeyPairProvider(const char* name, uint32_t flags);

bool IsFeatureHidden(std::u16string_view name);

}  // namespace tarn::platform
