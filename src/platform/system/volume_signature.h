// With this a volume of the product's answers who asks whose it is. The driver and the library share it.
#pragma once

namespace tarn::platform {

inline constexpr char kVolumeSignature[] = "{0C7E3D4A-91B5-4F6E-8A2D-5B7C1E90F324}";

}  // namespace tarn::platform
