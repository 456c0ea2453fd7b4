// Steps that several file calls share. Whoever takes one holds the file's turn. References are the caller's, who waits.
#pragma once

#include "platform/driver/volume/file_calls.h"

namespace tarn::platform::driver {

constexpr uint64_t kUnchanged = ~uint64_t{0};

// Why a request can't go through a handle: it is closed, or the library knows nothing of it. Asked with the file's turn, as
// another one may close it until then.
int CheckHandle(const OpenHandle& handle);

// Looks a name up even while it is being moved, or is hidden.
Task<Outcome<NamedInformation>> LookUp(const VolumePtr& volume, const std::u16string& path);

// Asks for the size again after the application has said that it changed behind our back.
Task<int> Refresh(OpenFile& file, Volume& volume);
// … which nobody tells of a file that has lost its name: it ends where nothing more can be read.
Task<int> FindEnd(OpenFile& file);

// As Ask().
Task<Outcome<Answer>> AskInTurn(HandlePtr handle, Query query);

// As Write(). What was written before an error counts, and the error is told beside it.
Task<Outcome<uint32_t>> WriteBytes(const HandlePtr& handle, uint64_t position, std::span<const uint8_t> data);

Task<int> SendSize(OpenHandle& handle, uint64_t size, uint64_t allocation_size);

// For who has closed the gate to the file's name and holds its turn alone.
Task<Outcome<HandlePtr>> OpenForMove(VolumePtr volume, std::shared_ptr<OpenFile> file, FileInformation known);

struct RenameRequest {
  enum : uint16_t { kInEventsAlone = 1, kIsAnother = 2, kToFreeName = 3 };  // subtypes
  enum : uint32_t { kIsClosed = 24 };
};

// The file's name changes, and with a folder's those of the open files below it, whose turns the caller holds as well. Nobody
// else may mean the new one. Without `replace` the application is told to refuse what has just come there behind the volume.
Task<int> SendRename(OpenHandle& handle, const std::u16string& path, std::vector<OpenFile*> below = {},
                     bool replace = true);

// An entry in the library's own memory, for as long as it is shown.
struct ListedEntry {
  std::u16string_view name;
  std::u16string_view short_name;
  FileInformation information;  // without links
};
// Shows each entry but "." and ".." until `take` answers false. The result are the hidden names that were passed. It
// stops, with kOperationAborted, once the byte is set: some folders have no end.
Task<Outcome<std::vector<std::u16string>>> ListFolder(HandlePtr handle, std::u16string mask,
                                                      std::function<bool(const ListedEntry&)> take,
                                                      std::atomic<uint8_t>* is_abandoned = nullptr);

Task<int> UnlockAll(HandlePtr handle);

// Whether the application lets the file go; a folder has to be empty.
Task<int> CheckDeletion(HandlePtr handle);

}  // namespace tarn::platform::driver
