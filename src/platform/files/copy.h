// Copies of files, and whole trees that go.
#pragma once

namespace tarn::platform {

// With the time of its last change, and the permissions of a new file: a private one's copy is for everybody whom its new
// folder lets in. Nothing is ever replaced: kFileExists. A copy that fails leaves nothing behind.
[[nodiscard]] int CopyFile(const char16_t* from, const char16_t* to);

// Links in the folder go, never what they lead to. kFileNotFound without the folder.
[[nodiscard]] int DeleteTree(const char16_t* folder);

// Only this user, or administrators, can look inside. kAlreadyExists for anything of that name.
[[nodiscard]] int CreatePrivateDirectory(const char16_t* name);

}  // namespace tarn::platform
