// Short texts that stay where they are while others are added: what one event passes to the application.
#pragma once

#include "netlib/base/containers/ptr_array.h"
#include "netlib/base/text/string.h"

namespace tarn {

class StringPtrArray : public PtrArray<BasicString<20>> {
 public:
  [[nodiscard]] int AddString(const char* text) {
    BasicString<20>* added = AddNew();
    return added ? added->AssignSz(text) : int{Error::kOutOfMemory};
  }
};

}  // namespace tarn
