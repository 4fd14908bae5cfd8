// What the address sanitizer has to know to judge our own code alone. Every program of the tests has this in such a
// build.
extern "C" {

// It guesses where the variables of a thread lie in libraries that were loaded later, the graphics driver's among them.
// Where such a block begins just behind a page's start, which is one run in 256, it guesses wrong and crashes in its
// search for leaks.
[[gnu::visibility("default")]] const char* __asan_default_options() { return "intercept_tls_get_addr=0"; }

// The driver loses the server's answer about a window that has gone. Its calls carry no names, so that only the library
// that allocated the answer can be told to the leak checker.
[[gnu::visibility("default")]] const char* __lsan_default_suppressions() { return "leak:libxcb.so"; }
}
