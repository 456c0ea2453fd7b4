#include "netlib/auth/ntlm_responses.h"

#include "netlib/auth/ntlm_messages.h"
#include "netlib/base/containers/byte_writer.h"
#include "netlib/crypto/algorithm_ids.h"
#include "netlib/crypto/kerberos_ntlm.h"
#include "netlib/crypto/one_shot.h"
#include "platform/clock/times.h"
#include "platform/text/letter_case.h"

namespace tarn {

namespace {

int AppendPair(ByteWriter& writer, uint16_t id, ByteView value) {
  if (int error = writer.WriteInt(id, 2)) return error;
  if (int error = writer.WriteInt(static_cast<uint32_t>(value.size()), 2)) return error;
  return writer.AppendBytes(value);
}

}  // namespace

int NtlmNtHash(ByteView password, ByteString& hash) {
  return crypto::HashBufferById(crypto::AlgorithmId::kMd4, password, hash);
}

int NtlmLmHash(std::string_view password, ByteString& hash) {
  constexpr std::string_view kConstant = "KGS!@#$%";
  constexpr int kHalf = 7;
  String key, halves;
  key.MakeSecure();
  if (int error = key.Assign(password.substr(0, 2 * kHalf))) return error;
  StrToUpperAscii(key);
  if (int error = key.SetLength(2 * kHalf)) return error;
  for (size_t half : {0, kHalf})
    if (int error =
            crypto::DesEcbEncrypt7ByteKey(ByteView(key).subspan(half, kHalf), BytesOf(kConstant), halves))
      return error;
  return halves.CopyTo(hash);
}

int NtlmV1Responses(ByteView nt_hash, const char* password, ByteView server_challenge,
                    NtlmResponses& responses) {
  String lm_hash;
  lm_hash.MakeSecure();
  responses = {};
  if (int error = crypto::NtlmDesResponse(nt_hash, server_challenge, responses.nt)) return error;
  if (password == nullptr) return responses.nt.CopyTo(responses.lm);
  if (int error = NtlmLmHash(password, lm_hash)) return error;
  return crypto::NtlmDesResponse(lm_hash, server_challenge, responses.lm);
}

int NtlmV1SessionResponses(ByteView nt_hash, ByteView server_challenge, ByteView client_challenge,
                           NtlmResponses& responses) {
  constexpr int kLmResponse = 24;
  String both, digest;
  responses = {};
  if (int error = both.Assign(server_challenge)) return error;
  if (int error = both.AppendBytes(client_challenge)) return error;
  if (int error = crypto::HashBufferById(crypto::AlgorithmId::kMd5, both, digest)) return error;
  if (int error = crypto::NtlmDesResponse(nt_hash, ByteView(digest).first(8), responses.nt)) return error;
  if (int error = responses.lm.Assign(client_challenge)) return error;
  return responses.lm.SetLength(kLmResponse);
}

int NtlmV2Key(ByteView nt_hash, ByteView user, ByteView domain, ByteString& key) {
  String name;
  const std::u16string upper =
      platform::ToUpperCase({reinterpret_cast<const char16_t*>(user.data()), user.size() / 2});
  if (int error = name.Assign(static_cast<int>(user.size()), upper.data())) return error;
  if (int error = name.AppendBytes(domain)) return error;
  return crypto::HmacBufferById(crypto::AlgorithmId::kHmacMd5, nt_hash, name, key);
}

int NtlmV2Response(ByteView key, ByteView server_challenge, ByteView client_data, ByteString& response) {
  String data;
  if (int error = data.Assign(server_challenge)) return error;
  if (int error = data.AppendBytes(client_data)) return error;
  if (int error = crypto::HmacBufferById(crypto::AlgorithmId::kHmacMd5, key, data, response)) return error;
  return response.AppendBytes(client_data);
}

int NtlmV2Blob(ByteView client_challenge, ByteView target_info, ByteView binding_hash, ByteString& blob) {
  constexpr uint32_t kVersions = 0x0101;  // of the response, and the highest one known
  const platform::FileTime now = platform::GetSystemTimeAsFileTime();
  ByteWriter writer;
  if (int error = writer.WriteInt(kVersions, 8)) return error;
  if (int error = writer.AppendUInt64LE(now - now % platform::kFileTimePerMillisecond)) return error;
  if (int error = writer.AppendBytes(client_challenge)) return error;
  if (int error = writer.WriteInt(0, 4)) return error;
  for (NtlmPair pair; TakeNtlmPair(&target_info, &pair);)
    if (int error = AppendPair(writer, pair.id, pair.value)) return error;
  if (!binding_hash.empty())
    if (int error = AppendPair(writer, NtlmPair::kChannelBindings, binding_hash)) return error;
  if (int error = AppendPair(writer, NtlmPair::kEnd, {})) return error;
  if (int error = writer.WriteInt(0, 4)) return error;
  return writer.CopyTo(blob);
}

int NtlmBindingHash(std::string_view channel_binding, ByteString& hash) {
  constexpr int kNoAddresses = 16;  // four zeros: types and lengths of both ends' addresses
  ByteWriter bindings;
  if (int error = bindings.WriteInt(0, kNoAddresses)) return error;
  if (int error = bindings.WriteInt(static_cast<uint32_t>(channel_binding.size()), 4)) return error;
  if (int error = bindings.Append(channel_binding)) return error;
  return crypto::HashBufferById(crypto::AlgorithmId::kMd5, bindings, hash);
}

}  // namespace tarn
