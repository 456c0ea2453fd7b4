// What there is to say of a failure beside its number, as another program's words. The calling thread's next ErrorMessage for
// the code adds it to its own text.
#pragma once

#include <string>

namespace tarn::platform {

// Makes the failure the thread's last error and hands it back, as FailWith in platform/errors.h does.
int FailWithWords(int code, std::string words);

}  // namespace tarn::platform
