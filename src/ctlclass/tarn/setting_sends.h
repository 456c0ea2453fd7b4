// How the driver learns of a setting: after each mount, and when the setting changes while the volume is mounted.
// Functions return false with the last error set.
#pragma once

#include <cstdint>

#include "ctlclass/tarn/settings.h"

namespace tarn {

using TarnSettingSend = bool (*)(uint32_t storage, const TarnSettings& settings);

bool SendFileCacheMode(uint32_t storage, const TarnSettings& settings);
bool SendMetadataCacheEnabled(uint32_t storage, const TarnSettings& settings);
bool SendMetadataCacheSize(uint32_t storage, const TarnSettings& settings);
bool SendNonExistentFilesCacheEnabled(uint32_t storage, const TarnSettings& settings);
bool SendNonExistentFilesCacheSize(uint32_t storage, const TarnSettings& settings);
bool SendUnusedMetadataLifetime(uint32_t storage, const TarnSettings& settings);
bool SendStorageParameter64(uint32_t storage, const TarnSettings& settings);
bool SendMaxReadBlockSize(uint32_t storage, const TarnSettings& settings);
bool SendMaxWriteBlockSize(uint32_t storage, const TarnSettings& settings);
bool SendPurgeOnClose(uint32_t storage, const TarnSettings& settings);
bool SendWriteThrough(uint32_t storage, const TarnSettings& settings);
bool SendProcessRestrictions(uint32_t storage, const TarnSettings& settings);

// All that a storage has to know once it is mounted, the process rules excepted.
[[nodiscard]] bool SendSettingsAfterMount(uint32_t storage, const TarnSettings& settings);

}  // namespace tarn
