// What the GSS-API hands out, given back when the holder ends. All need the library to be there.
#pragma once

#include <string>
#include <string_view>

#include "platform/gss/gss_library.h"

namespace tarn::platform {

template <typename Handle, auto kRelease>
class GssObject {
 public:
  GssObject() = default;
  ~GssObject() {
    OM_uint32 minor = 0;
    if (handle_ != nullptr) (GssLibrary::Load()->*kRelease)(&minor, &handle_);
  }
  GssObject(const GssObject&) = delete;
  GssObject& operator=(const GssObject&) = delete;

  operator Handle() const { return handle_; }
  Handle* Out() { return &handle_; }

 private:
  Handle handle_ = nullptr;
};

using GssName = GssObject<gss_name_t, &GssLibrary::release_name>;
using GssCredential = GssObject<gss_cred_id_t, &GssLibrary::release_cred>;
using GssOidSet = GssObject<gss_OID_set, &GssLibrary::release_oid_set>;

// Bytes that the library returns.
class GssOutput {
 public:
  GssOutput() = default;
  ~GssOutput() {
    OM_uint32 minor = 0;
    if (buffer.value != nullptr) GssLibrary::Load()->release_buffer(&minor, &buffer);
  }
  GssOutput(const GssOutput&) = delete;
  GssOutput& operator=(const GssOutput&) = delete;

  std::string_view View() const { return {static_cast<const char*>(buffer.value), buffer.length}; }

  gss_buffer_desc buffer{};
};

// Bytes that it only reads, though it doesn't say so.
inline gss_buffer_desc GssInput(std::string_view text) {
  return {text.size(), const_cast<char*>(text.data())};
}

}  // namespace tarn::platform
