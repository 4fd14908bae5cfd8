#pragma once

// Which sanitizer this build runs under. GCC and Clang each say it in a way of their own.

#if defined(__has_feature)
#define ZELVO_HAS_FEATURE(name) __has_feature(name)
#else
#define ZELVO_HAS_FEATURE(name) 0
#endif

#if defined(__SANITIZE_ADDRESS__) || ZELVO_HAS_FEATURE(address_sanitizer)
#define ZELVO_ADDRESS_SANITIZER 1
#else
#define ZELVO_ADDRESS_SANITIZER 0
#endif

#if defined(__SANITIZE_THREAD__) || ZELVO_HAS_FEATURE(thread_sanitizer)
#define ZELVO_THREAD_SANITIZER 1
#else
#define ZELVO_THREAD_SANITIZER 0
#endif
