/*
 * Fills a SessionCache to its 200 entries and checks which one goes when another is added. Times
 * are plain numbers handed in, with 1000 as the present, so no clock is involved.
 */
#include <doctest/doctest.h>

#include "netlib/tls/session.h"

using namespace tarn;
using namespace tarn::tls;

namespace {

TlsSessionEntry Session(uint8_t id, int64_t created) {
  TlsSessionEntry entry;
  REQUIRE(entry.session_id.AppendRepeated(4, static_cast<char>(id)) == 0);
  REQUIRE(entry.secret.AppendRepeated(48, 's') == 0);
  entry.created = created;
  return entry;
}

bool Has(SessionCache& cache, uint8_t id) {
  return cache.Find(Session(id, 0).session_id, 1000).has_value();
}

}  // namespace

TEST_CASE("a full cache loses what nobody can use, else its oldest session") {
  SessionCache cache;
  for (int i = 1; i <= 200; ++i) cache.Add(Session(static_cast<uint8_t>(i), i == 77 ? 5 : 500 + i), 1000);
  CHECK(cache.Count() == 200);
  cache.Add(Session(201, 900), 1000);
  CHECK(cache.Count() == 200);
  CHECK(!Has(cache, 77));
  CHECK(Has(cache, 1));
  CHECK(Has(cache, 201));

  // Ticket 202, made at 0 with lifetime 1, has run out by 1000, whereas 203, made at 900 with
  // lifetime 9, has not. Session 1 is the oldest by now.
  for (uint8_t id : {202, 203}) {
    TlsSessionEntry ticket = Session(id, id == 202 ? 0 : 900);
    REQUIRE(ticket.ticket.Append("ticket") == 0);
    ticket.lifetime = id == 202 ? 1 : 9;
    cache.Add(std::move(ticket), 1000);
  }
  CHECK(!Has(cache, 202));  // ran out
  CHECK(Has(cache, 203));
  CHECK(!Has(cache, 1));
  CHECK(Has(cache, 2));
  cache.Forget(Session(2, 0).session_id);
  CHECK(!Has(cache, 2));
  CHECK(!cache.Find({}, 1000));
}
