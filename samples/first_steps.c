// An object of each family: made, set up through `Config`, asked, and destroyed.
#include <inttypes.h>
#include <stdio.h>
#include <tarnconnect.h>

typedef int32_t (*DoFunction)(void*, int32_t, int32_t, int64_t*, int32_t*, int64_t*);

struct Family {
  const char* name;
  void* (*create)(TarnConnect_EventCallback, int64_t, void*, int32_t);
  int32_t (*destroy)(void*);
  DoFunction call;
  const char* (*last_error)(void*);
  int32_t config;
};

#define FAMILY(Name)                                                                           \
  {#Name, TarnConnect_##Name##_Create, TarnConnect_##Name##_Destroy, TarnConnect_##Name##_Do, \
   TarnConnect_##Name##_GetLastError, Name##_Method_Config}

static const struct Family families[] = {FAMILY(TARN), FAMILY(FUSE), FAMILY(TarnCache), FAMILY(NFS)};

// Sets for "Name=value", asks for "Name".
static int Config(const struct Family* family, void* object, const char* setting) {
  int64_t values[2] = {(intptr_t)setting, 0};
  int32_t lengths[2] = {0, 0};
  int error = family->call(object, family->config, 1, values, lengths, NULL);
  if (error != 0) printf("  %-16s error %d: %s\n", setting, error, family->last_error(object));
  else printf("  %-16s %s\n", setting, TarnConnect_Text(values[1]));
  return error;
}

int main(void) {
  int failures = 0;
  for (size_t i = 0; i < sizeof families / sizeof *families; ++i) {
    const struct Family* family = &families[i];
    void* object = family->create(NULL, 0, NULL, 0);
    if (object == NULL) return 1;
    printf("%s\n", family->name);
    failures += Config(family, object, "BuildInfo") != 0;
    failures += Config(family, object, "CodePage") != 0;
    failures += Config(family, object, "LogLevel=3") != 0;
    failures += Config(family, object, "LogLevel") != 0;
    failures += Config(family, object, "Colour=red") != -1;  // nobody knows it
    family->destroy(object);
  }
  return failures != 0;
}
