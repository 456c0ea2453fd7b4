// A KDC that answers as a test wants it to: rightly, unless it is told otherwise.
//
//   TestKdc kdc;
//   kdc.fault.nonce_offset = 1;
//   client.TakeReply(kdc.Answer(request));
#pragma once

#include <doctest/doctest.h>

#include <functional>
#include <string>

#include "netlib/asn1/der_reader.h"
#include "netlib/base/encoding/dates.h"
#include "netlib/kerberos/base/messages.h"
#include "netlib/kerberos/kdc/login.h"

namespace tarn::test {

struct TestKdc {
  static constexpr char kRealm[] = "TEST";
  static constexpr char kPassword[] = "secret";

  // What is wrong with the next answers.
  struct Fault {
    int nonce_offset = 0;
    const char* service = nullptr;                     // another one than was asked for
    std::function<void(KrbWriter&)> padata = nullptr;  // in a ticket's reply
    std::function<void(KrbWriter&)> hints = nullptr;   // in an error that wants the password shown
    bool always_wants_proof = false;
    std::string_view ticket_client = "ann";
    std::string_view ticket_end = "20991231235959Z";
  };
  Fault fault;

  int enctype = KrbEnctype::kRc4;
  std::string salt = "TESTann";
  KrbKey service_key = RandomKey(KrbEnctype::kAes256Sha1);
  int requests = 0;

  std::string Answer(ByteView request) {
    ++requests;
    const bool is_first = request[0] == KrbTag::kAsRequest;
    KrbFields fields, body;
    ByteView element;
    REQUIRE(fields.Parse(request, request[0]) == 0);
    REQUIRE(fields.GetElement(4, &element) == 0);
    REQUIRE(body.Parse(element) == 0);
    if (fault.always_wants_proof || (fault.hints && requests == 1)) return WantProof();
    return is_first ? Reply(body, UserKey(), KrbUsage::kAsReply, true)
                    : Reply(body, session_key_, KrbUsage::kTgsReply, false);
  }

  // Whom it knows.
  static void SetUser(KrbLogin* login) {
    login->user = "ann";
    login->realm = kRealm;
    login->service = "service";
    login->enctypes = {KrbEnctype::kAes256Sha1, KrbEnctype::kRc4};
    REQUIRE(login->password.AssignSz(kPassword) == 0);
  }
  // The key that a client has to find by itself.
  KrbKey UserKey() {
    KrbKey key;
    REQUIRE(KrbStringToKey(enctype, kPassword, salt, {}, &key, owner_) == 0);
    return key;
  }

  static KrbKey RandomKey(int type) {
    ComponentBase owner;
    KrbKey key;
    REQUIRE(KrbMakeRandomKey(type, &key, owner) == 0);
    return key;
  }

  static void AppendPaData(KrbWriter& writer, int type, ByteView value) {
    writer.Sequence([&] {
      writer.Int(1, type);
      writer.Octets(2, value);
    });
  }

 private:
  std::string WantProof() const {
    constexpr int kPreauthRequired = 25;
    KrbWriter list, error;
    list.Sequence([&] {
      if (fault.hints) fault.hints(list);
    });
    error.Message(KrbTag::kError, [&] {
      error.Int(0, kKrbVersion);
      error.Int(1, KrbMessageType(KrbTag::kError));
      error.Time(4, KerberosTimeNow());
      error.Int(5, 0);
      error.Int(6, kPreauthRequired);
      error.Text(9, kRealm);
      error.PrincipalName(10, "krbtgt/TEST", KrbNameType::kService);
      error.Octets(12, list.Bytes());
    });
    return Text(error);
  }

  std::string Reply(const KrbFields& request, const KrbKey key, int usage, bool is_first) {
    int32_t nonce = 0;
    KrbPrincipalName service;
    REQUIRE(request.GetInt(7, &nonce) == 0);
    REQUIRE(service.Parse(request, 3, owner_) == 0);
    const std::string name = fault.service != nullptr ? fault.service : service.Text();
    session_key_ = RandomKey(is_first ? KrbEnctype::kAes128Sha1 : KrbEnctype::kAes256Sha1);
    KrbWriter part, reply;
    part.Message(is_first ? KrbTag::kAsReplyPart : KrbTag::kTgsReplyPart, [&] {
      part.Key(0, session_key_);
      part.Field(1, [&] { part.Sequence([] {}); });
      part.Int(2, nonce + fault.nonce_offset);
      part.Options(4, 0);
      part.Time(5, KerberosTimeNow());
      part.Time(7, "20991231235959Z");
      part.Text(9, kRealm);
      part.PrincipalName(10, name, KrbNameType::kService);
    });
    const uint8_t tag = is_first ? KrbTag::kAsReply : KrbTag::kTgsReply;
    reply.Message(tag, [&] {
      reply.Int(0, kKrbVersion);
      reply.Int(1, KrbMessageType(tag));
      if (fault.padata) reply.Field(2, [&] { reply.Sequence([&] { fault.padata(reply); }); });
      reply.Text(3, kRealm);
      reply.PrincipalName(4, "ann", KrbNameType::kPrincipal);
      reply.Field(5, [&] { reply.AppendEncoded(BytesOf(Ticket(name))); });
      reply.EncryptedData(6, key.enctype, BytesOf(Encrypted(key, usage, part)));
    });
    return Text(reply);
  }

  std::string Ticket(const std::string& service) {
    KrbWriter part, ticket;
    part.Message(KrbTag::kTicketPart, [&] {
      part.Options(0, 0);
      part.Key(1, session_key_);
      part.Text(2, kRealm);
      part.PrincipalName(3, fault.ticket_client, KrbNameType::kPrincipal);
      part.Field(4, [&] { part.Sequence([&] { part.Int(0, 1), part.Octets(1, {}); }); });
      part.Time(5, KerberosTimeNow());
      part.Time(7, fault.ticket_end);
    });
    ticket.Message(KrbTag::kTicket, [&] {
      ticket.Int(0, kKrbVersion);
      ticket.Text(1, kRealm);
      ticket.PrincipalName(2, service, KrbNameType::kService);
      ticket.EncryptedData(3, service_key.enctype, BytesOf(Encrypted(service_key, KrbUsage::kTicket, part)));
    });
    return Text(ticket);
  }

  std::string Encrypted(const KrbKey& key, int usage, const KrbWriter& plaintext) {
    String ciphertext;
    REQUIRE(KrbEncrypt(key, usage, plaintext.Bytes(), ciphertext, owner_) == 0);
    return std::string(ciphertext.View());
  }
  static std::string Text(const KrbWriter& writer) {
    REQUIRE(writer.Error() == 0);
    return {writer.Bytes().begin(), writer.Bytes().end()};
  }

  ComponentBase owner_;
  KrbKey session_key_;
};

}  // namespace tarn::test
