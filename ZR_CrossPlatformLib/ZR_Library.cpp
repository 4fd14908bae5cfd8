#include "ZR_CrossPlatformLib/ZR_Library.h"

#include <dlfcn.h>

#include <cstdlib>
#include <string>

namespace {

// Found out when this library is loaded: its path may be relative to the directory that the process was in
// then. Never freed, since players may run until the very end of the process.
const char* const kOwnPath = [] {
  Dl_info self{};
  static const char anchor = 0;
  return dladdr(&anchor, &self) && self.dli_fname ? realpath(self.dli_fname, nullptr) : nullptr;
}();

}  // namespace

int ZR_LoadLibrary(void** library, const char* file_name) {
  if (!library || !file_name) return 0;
  if (*library) return 1;
  if (!kOwnPath) return 0;
  std::string path = kOwnPath;
  path.resize(path.rfind('/') + 1);
  *library = dlopen((path + file_name).c_str(), RTLD_LAZY | RTLD_LOCAL);
  return *library ? 1 : 0;
}

void* ZR_GetFunction(void* library, const char* name) {
  return library && name ? dlsym(library, name) : nullptr;
}

int ZR_FreeLibrary(void* library) {
  if (library) dlclose(library);
  return 1;
}
