// Where a reader collects the text of one token: up to 1024 bytes need no memory of their own.
#pragma once

#include "netlib/base/text/string.h"

namespace tarn {

using SmallBuffer = BasicString<1024>;

}  // namespace tarn
