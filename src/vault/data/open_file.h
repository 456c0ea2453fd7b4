// The data of an open entry, which all its handles share. It works in a transaction of its own from the first change
// until it is written back; that one has pages of the data only, so nobody who needs the tree ever waits for it.
#pragma once

#include "vault/data/file_data.h"
#include "vault/entries/entry_table.h"

namespace tarn::vault {

// What else changes of an entry when its data is written back.
struct EntryChanges {
  TreeWork others = {};                                // of other entries, also those that it has names for
  std::function<int(EntryRecords* records)> own = {};  // of its records
};

class OpenFile : public OpenData {
 public:
  // An awaited file has no records yet, so there is nothing to load.
  OpenFile(VaultEntryNode& node, const FileDataSettings& settings, bool is_awaited = false)
      : node_(node),
        transactions_(*node.table->settings.transactions),
        data_(settings),
        is_loaded_(is_awaited),
        is_awaited_(is_awaited) {}
  ~OpenFile() override { VaultTxRollback(std::move(tx_)); }

  // Of the entry with this reference, made when there is none yet. The data is locked and as the records say.
  [[nodiscard]] static int Enter(const EntryRef& entry, const FileDataSettings& settings,
                                 std::unique_lock<std::recursive_mutex>* lock, OpenFile** file);

  // Changes begin the transaction; for the others a short one will do. kPagesMoved, before any work was done, when the
  // data has to be entered again.
  using Work = std::function<int(FileData& data, VaultTx& tx)>;
  [[nodiscard]] int Change(const Work& work);
  [[nodiscard]] int Look(const Work& work);
  // Without a transaction, and so beside many others: what was read before and has not changed. False for all else.
  bool TryRead(uint64_t offset, std::span<uint8_t> out, size_t* count);
  FileData& data() { return data_; }
  bool IsChanged() const { return tx_ != nullptr || is_awaited_ || round_ != 0; }
  bool IsAwaited() const { return is_awaited_; }

  // In two steps: the first wants the tree, the second only the data. When one fails, everything stays in memory, and
  // both can be tried again. kPagesMoved also when somebody else has written the data back.
  [[nodiscard]] int WriteRecords(const EntryChanges& more);
  [[nodiscard]] int Commit();

  int FlushAndUnbind() override;
  void ShowIn(EntryRecords* records) const override;
  void KeepTimes(const KeptTimes& times) override { data_.KeepTimes(times); }

  uint32_t handles = 0;
  uint32_t closing = 0;       // that were the last one, and have the data written back
  uint32_t deny_reading = 0;  // handles that do
  uint32_t deny_writing = 0;
  int damage = 0;  // kCorrupted once any handle met it
  bool asks_password = false;

 private:
  bool IsCurrent() const;
  [[nodiscard]] int Begin(TxOwner* tx, bool internal = false);
  [[nodiscard]] int JoinRound(const EntryChanges& more);
  [[nodiscard]] int ChangeRecords(const EntryChanges& more);
  [[nodiscard]] int TakeBack(int error);

  VaultEntryNode& node_;  // owns this
  VaultTxManager& transactions_;
  FileData data_;
  bool is_loaded_ = false;
  bool is_awaited_ = false;
  uint64_t moved_pages_ = 0;  // of the table, when its own numbers were right
  TxOwner tx_;
  uint64_t round_ = 0;  // with which the data is being committed
  TxMark mark_;         // behind it the transaction has pages of records
  AwaitedFile made_;    // by the transaction, if the file was awaited
};

// Has the data written back together with other changes, all or nothing. They are on the disk when this returns 0;
// else nothing is lost, and the call can be made again. The caller holds no lock.
[[nodiscard]] int VaultFileFlush(const EntryRef& entry, const FileDataSettings& settings,
                                 const EntryChanges* more = nullptr);

}  // namespace tarn::vault
