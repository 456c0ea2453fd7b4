// How a client of NTLM proves that it knows a password without showing it (MS-NLMP, 3.3). Names are in UTF-16, challenges
// have 8 bytes. Outputs are replaced; codes are those of the algorithms.
#pragma once

#include "netlib/base/bytes/byte_view.h"
#include "netlib/base/text/string.h"

namespace tarn {

struct NtlmResponses {
  String lm, nt;
};

[[nodiscard]] int NtlmNtHash(ByteView password, ByteString& hash);
// Of the first 14 characters in upper case, as bytes.
[[nodiscard]] int NtlmLmHash(std::string_view password, ByteString& hash);

// Version 1. Without a password for the LM response that one repeats the other.
[[nodiscard]] int NtlmV1Responses(ByteView nt_hash, const char* password, ByteView server_challenge,
                                  NtlmResponses& responses);
// The same with a challenge of the client's mixed in, which extended session security brings.
[[nodiscard]] int NtlmV1SessionResponses(ByteView nt_hash, ByteView server_challenge,
                                         ByteView client_challenge, NtlmResponses& responses);

// Version 2: its key, and a response, which is a hash and the client's data behind it.
[[nodiscard]] int NtlmV2Key(ByteView nt_hash, ByteView user, ByteView domain, ByteString& key);
[[nodiscard]] int NtlmV2Response(ByteView key, ByteView server_challenge, ByteView client_data,
                                 ByteString& response);
// The data for the NT response: the time, the client's challenge, and what the server has told of itself, with the
// hash of the channel binding unless that is empty.
[[nodiscard]] int NtlmV2Blob(ByteView client_challenge, ByteView target_info, ByteView binding_hash,
                             ByteString& blob);
[[nodiscard]] int NtlmBindingHash(std::string_view channel_binding, ByteString& hash);

}  // namespace tarn
