// The answers of an event about a file in the form that the driver gets.
#pragma once

#include "ctlclass/tarn/tarn_events.h"

namespace tarn {

TarnFileInformation InformationFromEvent(const TarnEvents::Information& from, bool with_reparse_tag);

}  // namespace tarn
