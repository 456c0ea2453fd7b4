// Whether the library reports its failures to the machine's event log: a setting of the machine's registry, named
// after the product.
#pragma once

#include <string>

namespace tarn {

// Both take at most 29 characters; a component names the source when it is made.
bool EvtLogSetSourceName(const char16_t* name);  // the switch's state

bool EvtLogIsEnabled();
[[nodiscard]] int EvtLogSetEnabled(bool enable);
void EvtLogForgetSwitch();  // it is read again when next asked for

// The module of the system's folder that has the texts of the log's entries.
[[nodiscard]] bool EvtLogRegisterMsgDll(const std::u16string& module);

}  // namespace tarn
