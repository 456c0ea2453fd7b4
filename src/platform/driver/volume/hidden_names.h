// Files that were deleted or replaced while open lie beside their old place, under names that nobody sees: ".tarn-deleted-"
// and sixteen random digits, or ".tarn-replaced-": until the new file has taken the place, that is all that is left of the old one.
// They go with their last close; what a killed process left behind goes with its folder.
//
// A program may give a file such a name, too: a volume that serves this one's files again does. That file is the program's, and
// is shown as any other.
#pragma once

#include <string>
#include <string_view>

#include "platform/driver/volume/file_calls.h"

namespace tarn::platform::driver {

bool LooksHidden(std::u16string_view path);  // whoever has given the name
bool IsHidden(Volume& volume, std::u16string_view path);

enum class Hidden { kDeleted, kReplaced };

// Gives an open file such a name in the folder, one that is free. The caller holds the file's turn alone. The result is the handle, or one
// of the file that the application had there by then: that one is hidden, and the open one set aside.
Task<Outcome<HandlePtr>> Hide(HandlePtr handle, std::u16string_view folder, Hidden why = Hidden::kDeleted);

// Another file has an open one's name, or none has: somebody has changed that behind the volume. Who has the old one open keeps it,
// under such a name in the volume's root. The application knows nothing of that name: only its contexts lead there. The caller
// holds the file's turn alone. When the application has just renamed the other one, it may have opened that in place of this one: then who
// has this one open hears errors.
Task<int> SetAside(VolumePtr volume, OpenFile& file, bool is_after_rename = false);
Task<Outcome<bool>> SetAsideIfLost(VolumePtr volume, OpenFile& file);  // looks whether it has to

// Who has a file open keeps it also when it is moved behind the volume. This finds that by what the application tells of its new
// name; null when there is none.
Task<std::shared_ptr<OpenFile>> FindMoved(VolumePtr volume, std::u16string path, FileInformation known);
// From then on the name is the open file's, unless it has changed once more since `changes` were counted. Whoever calls holds no
// turn, and looks the name up again.
Task<int> MoveAlong(VolumePtr volume, std::shared_ptr<OpenFile> file, std::u16string path, uint32_t changes);

HandlePtr AnyHandle(OpenFile& file);  // one that the library knows; null when there is none

// Before a folder is deleted: hidden files in it that are still open go to a place beside it, others away.
Task<int> MoveHiddenOut(VolumePtr volume, std::u16string folder);
Task<int> RemoveLeftover(VolumePtr volume, std::u16string path);

}  // namespace tarn::platform::driver
