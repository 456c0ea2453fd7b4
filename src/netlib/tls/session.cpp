/*
 * Decides whether a session can still be resumed, and keeps a server's sessions under one lock.
 * Find hands out a copy, so a caller never holds a reference into the vector after the lock is
 * gone.
 */
#include "netlib/tls/session.h"

#include <algorithm>

namespace tarn::tls {

bool TlsSessionEntry::IsUsable(int64_t now) const {
  if (ticket.IsEmpty()) return !session_id.IsEmpty() && !secret.IsEmpty();
  // Times are in milliseconds, the lifetime in seconds.
  return now < created + lifetime * 1000;
}

uint32_t TlsSessionEntry::TicketAge(int64_t now) const {
  // The sum may wrap at 32 bits, as TLS 1.3 wants it.
  return age_add + static_cast<uint32_t>(now - created);
}

void SessionCache::Add(TlsSessionEntry entry, int64_t now) {
  const std::lock_guard lock(mutex_);
  entries_.push_back(std::move(entry));
  if (entries_.size() > kLimit) Evict(now);
}

std::optional<TlsSessionEntry> SessionCache::Find(ByteView session_id, int64_t now) {
  const std::lock_guard lock(mutex_);
  const auto has_id = [&](const TlsSessionEntry& entry) {
    return std::ranges::equal(ByteView(entry.session_id), session_id);
  };
  const auto found = std::ranges::find_if(entries_, has_id);
  // An empty id would match an entry that has only a ticket, so it finds nothing.
  if (session_id.empty() || found == entries_.end()) return {};
  if (found->IsUsable(now)) return *found;
  entries_.erase(found);
  return {};
}

void SessionCache::Forget(ByteView session_id) {
  const std::lock_guard lock(mutex_);
  std::erase_if(entries_, [&](const TlsSessionEntry& entry) {
    return std::ranges::equal(ByteView(entry.session_id), session_id);
  });
}

size_t SessionCache::Count() {
  const std::lock_guard lock(mutex_);
  return entries_.size();
}

void SessionCache::Evict(int64_t now) {
  const size_t stale = std::erase_if(entries_, [&](const TlsSessionEntry& it) { return !it.IsUsable(now); });
  // Add calls this just after storing an entry, so there is one to remove.
  if (stale == 0) entries_.erase(std::ranges::min_element(entries_, {}, &TlsSessionEntry::created));
}

}  // namespace tarn::tls
