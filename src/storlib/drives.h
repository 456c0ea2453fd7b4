// Drive letters, and telling the machine's programs that one came or went.
#pragma once

#include <string>
#include <string_view>

namespace tarn {

constexpr bool kStorLibBroadcasts = true;  // nothing switches them off

bool StorLibIsDriveName(std::u16string_view name);  // exactly a letter and a colon

// Strict: a drive name, or a name without one of : * ? " < > |. Otherwise a path may follow the drive.
bool StorLibIsValidMountingPointName(std::u16string_view name, bool strict);

[[nodiscard]] bool StorLibFindFreeDriveLetter(std::u16string* drive);  // from D: on

void StorLibShellNotifyDrive(char16_t letter, bool arrival);
// Returns when the programs know, or after twelve seconds.
void StorLibSendSymLinkBroadcastNotification(char16_t letter, bool arrival, bool asynchronous);

}  // namespace tarn
