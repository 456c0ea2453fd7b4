// A directory's entries, in the layout that the driver asks for. What one request returned stays with the handle, so that
// the next may go on behind any of its names without asking the application again.
#include <algorithm>
#include <atomic>
#include <utility>

#include "drvsuplib/record_text.h"
#include "tarnapi/tarnsup/record.h"
#include "tarnapi/tarnsup/thunks.h"

namespace tarn {

using platform::SystemError;

namespace {

struct DirectoryField {
  enum : size_t {
    kHandle = 8,
    kSkipped = 16,
    kClass = 20,
    kFlags = 24,
    kBufferMode = 56,
    kIsAbandoned = 136
  };
};

using Entry = TarnListing::Entry;

// Offsets of one class's fields; 0 for a field that it lacks.
struct Layout {
  uint32_t number;
  uint32_t fixed_size;  // where the name begins
  uint32_t name_length;
  uint32_t ea_size;
  uint32_t short_name;  // its length stands two bytes before it
  uint32_t file_id;
  uint32_t requested_info;
};
constexpr uint32_t kUsual = RequestedInfo::kTimes | RequestedInfo::kSizes | RequestedInfo::kAttributes;
constexpr Layout kLayouts[] = {
    {1, 64, 60, 0, 0, 0, kUsual},      {2, 68, 60, 64, 0, 0, kUsual},
    {3, 94, 60, 64, 70, 0, kUsual},    {12, 12, 8, 0, 0, 0, 0},  // names only
    {37, 104, 60, 64, 70, 96, kUsual}, {38, 80, 60, 64, 0, 72, kUsual},
};

struct Flag {
  enum : uint8_t { kRestart = 0x1, kSingleEntry = 0x2, kResume = 0x4, kOnDiskOnly = 0x8 };
};
constexpr uint16_t kLibraryBuffer = 4;

size_t AlignEntry(size_t size) {
  return (size + 7) & ~size_t{7};
}

// The entries of one answer, each linked to the next.
class Output {
 public:
  Output(const Layout& layout, uint8_t* buffer, uint32_t capacity)
      : layout_(layout), buffer_(buffer), capacity_(capacity) {}

  // What is left for a name; negative when not even the fixed part fits.
  int64_t NameRoom() const { return int64_t{capacity_} - static_cast<int64_t>(next_) - layout_.fixed_size; }
  bool IsEmpty() const { return last_ == kNowhere; }
  uint32_t Size() const { return IsEmpty() ? 0 : end_; }

  void Put(const Entry& entry) {
    uint8_t* at = buffer_ + next_;
    WriteFixedPart(entry, at);
    std::copy(entry.name.begin(), entry.name.end(), reinterpret_cast<char16_t*>(at + layout_.fixed_size));
    if (last_ != kNowhere) StoreLittle(buffer_ + last_, static_cast<uint32_t>(next_ - last_));
    last_ = next_;
    end_ = static_cast<uint32_t>(next_ + layout_.fixed_size + entry.name.size() * sizeof(char16_t));
    next_ = AlignEntry(end_);
  }

  // The first entry does not fit: the caller learns how much room it needs.
  void PutFixedPartOnly(const Entry& entry) { WriteFixedPart(entry, buffer_); }

 private:
  static constexpr size_t kNowhere = ~size_t{0};

  void WriteFixedPart(const Entry& entry, uint8_t* at) const {
    const TarnFileInformation& i = entry.information;
    std::fill_n(at, layout_.fixed_size, uint8_t{0});
    StoreLittle(at + layout_.name_length, static_cast<uint32_t>(entry.name.size() * sizeof(char16_t)));
    if (layout_.requested_info == 0) return;
    const int64_t numbers[] = {i.creation_time, i.last_access_time, i.last_write_time, i.change_time,
                               i.size,          i.allocation_size};
    for (size_t k = 0; k < std::size(numbers); ++k) StoreLittle(at + 8 + k * sizeof(int64_t), numbers[k]);
    StoreLittle(at + 56, i.attributes);
    if (layout_.ea_size != 0)
      StoreLittle(at + layout_.ea_size,
                  i.attributes & FileAttribute::kReparsePoint ? i.reparse_tag : i.ea_size);
    if (layout_.file_id != 0) StoreLittle(at + layout_.file_id, i.file_id);
    if (layout_.short_name != 0) {
      at[layout_.short_name - 2] = static_cast<uint8_t>(entry.short_name.size() * sizeof(char16_t));
      StoreText(at + layout_.short_name, entry.short_name);
    }
  }

  const Layout& layout_;
  uint8_t* buffer_;
  uint32_t capacity_;
  size_t next_ = 0, last_ = kNowhere;
  uint32_t end_ = 0;
};

// One request for entries.
class Listing {
 public:
  Listing(TarnStorage& storage, RequestRecord record, const Layout& layout)
      : storage_(storage),
        record_(record),
        layout_(layout),
        handle_(*record.Pointer<TarnHandleRecord>(DirectoryField::kHandle)),
        kept_(handle_.listing),
        flags_(record.Get<uint8_t>(DirectoryField::kFlags)) {
    if (record.Version() >= 2) text_ = record.Text(RequestField::kMoreBytes, RequestField::kMoreBuffer);
  }

  int Run() {
    Begin();
    PrepareRequest();
    uint32_t capacity = record_.Get<uint32_t>(RequestField::kBytes);
    if (record_.Get<uint16_t>(DirectoryField::kBufferMode) == kLibraryBuffer) {
      if (kept_.buffer_size < AlignEntry(capacity)) {
        kept_.buffer_size = AlignEntry(capacity);
        kept_.buffer = std::make_unique_for_overwrite<uint8_t[]>(kept_.buffer_size);
      }
      record_.SetPointer(RequestField::kBuffer, kept_.buffer.get());
    }
    Output output(layout_, record_.Pointer<uint8_t>(RequestField::kBuffer), capacity);
    int status = Fill(&output);
    record_.Set(RequestField::kBytes, status == SystemError::kMoreData ? layout_.fixed_size
                                      : status == 0                    ? output.Size()
                                                                       : 0);
    return status;
  }

 private:
  // Where to go on: behind the last entry, behind a named one, or from the start.
  void Begin() {
    bool restart = (flags_ & Flag::kRestart) != 0 || !kept_.has_mask;
    if (!restart && (flags_ & Flag::kResume)) restart = !ResumeInKept();
    if (!restart) return;
    is_restart_ = began_here_ = true;
    if ((flags_ & Flag::kRestart) || !kept_.has_mask) {
      kept_.mask = text_.empty() || (flags_ & Flag::kResume) ? std::u16string(u"*") : std::u16string(text_);
      kept_.has_mask = true;
    }
    kept_.entries.clear();
    kept_.taken = 0;
    kept_.final_status = 0;
    bool shows_dots = !handle_.file.is_root && (is_searching_ || skip_ == 0) &&
                      kept_.mask.find_first_not_of(u"*?.<>\"") == kept_.mask.npos;
    kept_.dot_pending = kept_.dot_dot_pending = shows_dots;
  }

  bool ResumeInKept() {
    skip_ = record_.Get<uint32_t>(DirectoryField::kSkipped);
    auto found = std::ranges::find(kept_.entries, text_, &Entry::name);
    const bool is_kept = found != kept_.entries.end() && kept_.entries_class == layout_.number;
    if (is_kept) kept_.taken = found - kept_.entries.begin() + 1;
    is_searching_ = !is_kept && !text_.empty();
    return is_kept;
  }

  // Entries up to the one to go on behind, and those to pass over after it.
  bool IsPassedOver(const Entry& entry) {
    if (std::exchange(is_searching_, is_searching_ && entry.name != text_)) return true;
    return skip_ > 0 && skip_-- > 0;
  }

  int Fill(Output* output) {
    if (kept_.taken == kept_.entries.size()) {
      kept_.entries.clear();
      kept_.taken = 0;
      kept_.entries_class = layout_.number;
    }
    while (output->NameRoom() > 0) {
      int status = FindNext(output->NameRoom());
      if (status == 0 && NameBytes(kept_.entries[kept_.taken]) > output->NameRoom()) {
        status = SystemError::kMoreData;
        too_long_ = kept_.entries[kept_.taken];
      }
      if (status == SystemError::kMoreData) {
        if (output->IsEmpty()) return output->PutFixedPartOnly(too_long_), SystemError::kMoreData;
        return 0;
      }
      if (status != 0) return End(status, output->IsEmpty());
      const Entry& entry = kept_.entries[kept_.taken++];
      if (entry.name.empty()) return SystemError::kInvalidData;
      if (IsPassedOver(entry)) continue;
      output->Put(entry);
      if (flags_ & Flag::kSingleEntry) break;
    }
    return output->IsEmpty() ? SystemError::kMoreData : 0;
  }

  // The driver sets a byte when nobody waits for the answer any more: a listing may never end.
  bool IsAbandoned() const {
    const auto* is_abandoned = record_.Version() >= 5
                                   ? record_.Pointer<const std::atomic<uint8_t>>(DirectoryField::kIsAbandoned)
                                   : nullptr;
    return is_abandoned != nullptr && *is_abandoned != 0;
  }

  static int64_t NameBytes(const Entry& entry) {
    return static_cast<int64_t>(entry.name.size() * sizeof(char16_t));
  }

  // The next entry that is to be shown becomes the first of the kept ones that are not taken.
  int FindNext(int64_t room) {
    if (kept_.taken < kept_.entries.size()) return 0;
    if (kept_.dot_pending || kept_.dot_dot_pending) {
      Entry& entry = kept_.entries.emplace_back();
      entry.name = kept_.dot_pending ? u"." : u"..";
      entry.information.attributes = FileAttribute::kDirectory;
      (kept_.dot_pending ? kept_.dot_pending : kept_.dot_dot_pending) = false;
      return 0;
    }
    return kept_.final_status != 0 ? kept_.final_status : Ask(room);
  }

  void PrepareRequest() {
    request_.mask = kept_.mask;
    request_.on_disk_only = (flags_ & Flag::kOnDiskOnly) != 0;
    request_.requested_info = layout_.requested_info;
    if (layout_.ea_size != 0 && (storage_.Set().capabilities & TarnCapability::kExtendedAttributes))
      request_.requested_info |= RequestedInfo::kEaSize;
    request_.wants_short_name =
        layout_.short_name != 0 && (storage_.Set().capabilities & TarnCapability::kShortNames);
  }

  int Ask(int64_t room) {
    request_.name_capacity = static_cast<uint32_t>(room);
    ServingRequest serving({&handle_.file, &handle_});
    for (;;) {
      if (IsAbandoned()) return SystemError::kOperationAborted;
      request_.restart = std::exchange(is_restart_, false);
      const int status = storage_.Callbacks().EnumerateDirectory(handle_, &request_);
      if (status == SystemError::kMoreData)
        too_long_ = {request_.name, request_.short_name, request_.information};
      if (status != 0) return status;
      if (request_.name == u"." || request_.name == u"..") continue;  // these come from here
      kept_.entries.push_back({request_.name, request_.short_name, request_.information});
      return 0;
    }
  }

  // The end of the list stays until it begins anew; another error is told once.
  int End(int status, bool is_empty) {
    bool is_end = status == SystemError::kFileNotFound || status == SystemError::kNoMoreFiles;
    bool found_nothing =
        is_end && is_empty && kept_.entries.empty() && kept_.final_status == 0 && began_here_;
    kept_.final_status = is_end ? SystemError::kNoMoreFiles : is_empty ? 0 : status;
    if (!is_empty) return 0;
    return found_nothing ? SystemError::kFileNotFound : is_end ? SystemError::kNoMoreFiles : status;
  }

  TarnStorage& storage_;
  RequestRecord record_;
  const Layout& layout_;
  TarnHandleRecord& handle_;
  TarnListing& kept_;
  const uint8_t flags_;
  std::u16string_view text_;  // the mask, or the name to go on behind
  bool is_restart_ = false;
  bool began_here_ = false;
  bool is_searching_ = false;  // for the entry to go on behind
  uint32_t skip_ = 0;
  TarnCallbacks::DirectoryRequest request_;  // keeps its memory from name to name
  Entry too_long_;
};

}  // namespace

int TarnSupEnumerateDirectory(TarnStorage& storage, uint8_t* bytes) {
  RequestRecord record(bytes);
  if (record.Pointer<TarnHandleRecord>(DirectoryField::kHandle)->is_closed_early)
    return SystemError::kOperationAborted;
  const uint32_t number = record.Get<uint32_t>(DirectoryField::kClass);
  for (const Layout& layout : kLayouts)
    if (layout.number == number) return Listing(storage, record, layout).Run();
  return SystemError::kInvalidParameter;
}

}  // namespace tarn
