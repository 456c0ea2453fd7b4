#include "platform/gss/gss_library.h"

namespace tarn::platform {

const GssLibrary* GssLibrary::Load() {
  static const GssLibrary library;
  return library.lacks_something_ ? nullptr : &library;
}

}  // namespace tarn::platform
