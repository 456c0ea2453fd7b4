#include "vault/data/open_file.h"

#include "vault/errors.h"

namespace tarn::vault {

namespace {

struct FileDamage {
  enum : uint8_t { kModule = 19 };
  enum : uint16_t { kSize = 302, kTwoPlaces = 318 };
};

int ReportDamage(VaultTx& tx, const EntryRecords& records) {
  const bool is_small = records.Find(RecordTag::kInlineData).has_value();
  const bool is_paged = records.FindPage(RecordTag::kDataRoot) != 0;
  return VaultTxReportDamage(tx, FileDamage::kModule,
                             is_small && is_paged ? FileDamage::kTwoPlaces : FileDamage::kSize,
                             records.entry());
}

// What is half done because memory ran out stays in the transaction, and nobody may commit it.
template <typename Work>
int TryChange(VaultTxManager& transactions, const Work& work) {
  const int error = WithoutThrowing(work);
  return error == VaultError::kOutOfMemory ? VaultTxManagerFail(transactions, error) : error;
}

}  // namespace

bool OpenFile::IsCurrent() const {
  return is_awaited_ || tx_ != nullptr || (is_loaded_ && moved_pages_ == node_.table->moved_pages);
}

int OpenFile::Enter(const EntryRef& entry, const FileDataSettings& settings,
                    std::unique_lock<std::recursive_mutex>* lock, OpenFile** file) {
  for (;;) {
    *lock = std::unique_lock(entry->data_lock);
    *file = static_cast<OpenFile*>(entry->data.get());
    if (*file != nullptr && (*file)->IsCurrent()) return (*file)->damage;
    lock->unlock();
    // The tree's lock goes before the data's.
    const int error = VaultReadTree(*entry->table, [&](VaultTx& tx) {
      EntryRecords records;
      if (int failed = EntryRecords::Load(tx, entry->entry, &records)) return failed;
      std::lock_guard data(entry->data_lock);
      if (entry->data == nullptr) entry->data = std::make_unique<OpenFile>(*entry, settings);
      OpenFile& opened = static_cast<OpenFile&>(*entry->data);
      if (opened.IsCurrent()) return 0;
      const int failed = opened.data_.Load(records);
      if (failed == VaultError::kCorrupted) return ReportDamage(tx, records);
      if (failed != 0) return failed;
      opened.is_loaded_ = true;
      opened.moved_pages_ = entry->table->moved_pages;
      return 0;
    });
    if (error != 0) return error;
  }
}

// No page moves while a transaction runs, but one may have moved before it began.
int OpenFile::Begin(TxOwner* tx, bool internal) {
  TxOwner begun;
  if (int error = VaultTxBegin(transactions_, &begun, internal)) return error;
  if (!IsCurrent()) return VaultError::kPagesMoved;
  moved_pages_ = node_.table->moved_pages;
  *tx = std::move(begun);
  return 0;
}

int OpenFile::Change(const Work& work) {
  data_.ForgetPlaces();
  if (tx_ == nullptr)
    if (int error = Begin(&tx_)) return error;
  return TryChange(transactions_, [&] { return work(data_, *tx_); });
}

int OpenFile::Look(const Work& work) {
  if (tx_ != nullptr) return work(data_, *tx_);
  TxOwner tx;
  if (int error = Begin(&tx, true)) return error;
  return work(data_, *tx);
}

bool OpenFile::TryRead(uint64_t offset, std::span<uint8_t> out, size_t* count) {
  if (IsChanged() || damage != 0) return false;
  const StillPages pages(transactions_);
  if (!pages || !IsCurrent() || !data_.ReadKnown(pages, offset, out, count)) return false;
  node_.table->access_times.Note(node_.entry);  // which keeps its number as long as no page moves
  return true;
}

void OpenFile::ShowIn(EntryRecords* records) const {
  if (tx_ != nullptr) data_.ShowIn(records);
}

int OpenFile::WriteRecords(const EntryChanges& more) {
  data_.ForgetPlaces();
  if (tx_ == nullptr)
    if (int error = Begin(&tx_)) return error;
  return TryChange(transactions_, [&] { return JoinRound(more); });
}

int OpenFile::JoinRound(const EntryChanges& more) {
  VaultTxBuildOnJoined(*tx_);
  EntryRecords records = EntryRecords::New(VaultTxPageSize(*tx_));
  if (!is_awaited_)
    if (int error = EntryRecords::Load(*tx_, node_.entry, &records)) return error;
  if (int error = data_.Settle(*tx_, records)) return error;
  mark_ = VaultTxSetMark(*tx_);
  int error = ChangeRecords(more);
  if (error == 0) error = VaultTxJoin(&tx_, &round_);
  return error != 0 ? TakeBack(error) : 0;
}

int OpenFile::ChangeRecords(const EntryChanges& more) {
  made_ = {};
  if (is_awaited_) {
    if (int error = VaultEntryMakeAwaited(node_, *tx_, &made_)) return error;
    is_awaited_ = false;
  }
  if (more.others)
    if (int error = more.others(*tx_)) return error;
  EntryRecords records;
  if (int error = EntryRecords::Load(*tx_, node_.entry, &records)) return error;
  if (int error = data_.Store(&records)) return error;
  if (more.own)
    if (int error = more.own(&records)) return error;
  if (int error = records.Save(*tx_)) return error;
  // The first page may have had another owner meanwhile: an index page that is gone, or one of an attempt that was
  // taken back.
  return data_.SetOwner(*tx_, records);
}

int OpenFile::TakeBack(int error) {
  if (tx_ != nullptr)
    if (int failed = VaultTxReturnTo(*tx_, mark_)) error = failed;
  if (made_.folder != 0 && !is_awaited_) {
    VaultEntryAwaitAgain(node_, std::move(made_));
    is_awaited_ = true;
  }
  return error;
}

int OpenFile::Commit() {
  if (int error = VaultTxManagerAwaitRound(transactions_, round_)) return error;
  round_ = 0;
  data_.ForgetChanges();
  data_.ForgetPlaces();  // somebody may have read what was being committed
  return 0;
}

// Whoever has the tree may change the records from now on.
int OpenFile::FlushAndUnbind() {
  if (IsChanged()) {
    if (int error = WriteRecords({})) return error;
    if (int error = Commit()) return error;
  }
  is_loaded_ = false;
  return 0;
}

int VaultFileFlush(const EntryRef& entry, const FileDataSettings& settings, const EntryChanges* more) {
  EntryOperation operation(*entry->table);
  if (int error = operation.error()) return error;
  for (;;) {
    OpenFile* file = nullptr;
    bool has_changes = more != nullptr;
    {
      std::unique_lock<std::recursive_mutex> lock;
      if (int error = OpenFile::Enter(entry, settings, &lock, &file)) return error;
      has_changes |= file->IsChanged();
    }
    // The entry itself may be new, and nobody has waited for that.
    if (!has_changes) return VaultTxManagerAwaitPage(*entry->table->settings.transactions, entry->entry);
    EntryLock lock;
    const int error = VaultChangeEntry(
        entry,
        [&] {
          file = static_cast<OpenFile*>(entry->data.get());
          return file != nullptr ? file->WriteRecords(more != nullptr ? *more : EntryChanges{})
                                 : int{VaultError::kPagesMoved};
        },
        &lock);
    if (error == 0) return file->Commit();
    if (error != VaultError::kPagesMoved) return error;
  }
}

}  // namespace tarn::vault
