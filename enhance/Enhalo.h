/* Improves pictures before they are shown: sharper, brighter, less noise. Plain C99.
 *
 * Ask for memory, allocate it, create, then set values and process pictures as often as you like. The library never
 * allocates. Every function answers 0 when it did what its line says. */
#ifndef ENHALO_H
#define ENHALO_H

#include <stddef.h>
#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

typedef struct MP_VIE_CREATE_PARAM {
  uint32_t width; /* of the largest picture, in pixels */
  uint32_t height;
  uint32_t modules; /* a bit each, 255 for all */
} MP_VIE_CREATE_PARAM;

typedef struct MP_VIE_MEMORY {
  size_t size;
  size_t alignment;
  void* data; /* the caller's block */
} MP_VIE_MEMORY;

/* Values by their keys. */
typedef struct _IPG_KEY_PARAM_LIST_ {
  uint32_t count;
  struct {
    uint32_t key;
    int32_t value;
  } param[256];
} _IPG_KEY_PARAM_LIST_;

typedef struct MP_VIE_PICTURE {
  uint32_t format; /* 2: three planes, the second and the third of half the width and height */
  uint32_t width;
  uint32_t height;
  uint32_t pitch[3];
  uint8_t* plane[3];
  uint32_t reserved[2];
} MP_VIE_PICTURE;

/* How large the two blocks of memory must be, and how aligned. */
int MP_VIE_GetMemSize(const MP_VIE_CREATE_PARAM* param, MP_VIE_MEMORY memory[2]);
int MP_VIE_Create(const MP_VIE_CREATE_PARAM* param, const MP_VIE_MEMORY memory[2], void** instance);
/* kind: 2, values by key. length: sizeof(_IPG_KEY_PARAM_LIST_). */
int MP_VIE_SetConfig(void* instance, uint32_t kind, const void* list, uint32_t length);
/* Fills in the values of the list's keys. */
int MP_VIE_GetConfig(void* instance, uint32_t kind, void* list, uint32_t length);
/* Runs the modules on a picture; lengths are sizeof(MP_VIE_PICTURE). */
int MP_VIE_Process(void* instance, uint32_t modules, const MP_VIE_PICTURE* source, uint32_t source_length,
                   const MP_VIE_PICTURE* destination, uint32_t destination_length);

#ifdef __cplusplus
}
#endif

#endif
