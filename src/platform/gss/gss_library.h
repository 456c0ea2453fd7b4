// What is used of the machine's GSS-API (RFC 2744), which is loaded when somebody first logs in with it.
#pragma once

#include <dlfcn.h>
#include <gssapi/gssapi_ext.h>

namespace tarn::platform {

class GssLibrary {
 public:
  // Null on a machine without it.
  static const GssLibrary* Load();

 private:
  struct Symbol {
    void* address;
    template <typename Function>
    operator Function*() const {
      return reinterpret_cast<Function*>(address);
    }
  };
  Symbol Find(const char* name) {
    void* address = module_ ? dlsym(module_, name) : nullptr;
    if (address == nullptr) lacks_something_ = true;
    return {address};
  }

  void* module_ = dlopen("libgssapi_krb5.so.2", RTLD_NOW);
  bool lacks_something_ = false;

 public:
  decltype(&gss_indicate_mechs) indicate_mechs = Find("gss_indicate_mechs");
  decltype(&gss_test_oid_set_member) test_oid_set_member = Find("gss_test_oid_set_member");
  decltype(&gss_release_oid_set) release_oid_set = Find("gss_release_oid_set");
  decltype(&gss_import_name) import_name = Find("gss_import_name");
  decltype(&gss_release_name) release_name = Find("gss_release_name");
  decltype(&gss_acquire_cred) acquire_cred = Find("gss_acquire_cred");
  decltype(&gss_acquire_cred_with_password) acquire_cred_with_password =
      Find("gss_acquire_cred_with_password");
  decltype(&gss_release_cred) release_cred = Find("gss_release_cred");
  decltype(&gss_init_sec_context) init_sec_context = Find("gss_init_sec_context");
  decltype(&gss_accept_sec_context) accept_sec_context = Find("gss_accept_sec_context");
  decltype(&gss_delete_sec_context) delete_sec_context = Find("gss_delete_sec_context");
  decltype(&gss_display_status) display_status = Find("gss_display_status");
  decltype(&gss_release_buffer) release_buffer = Find("gss_release_buffer");
};

}  // namespace tarn::platform
