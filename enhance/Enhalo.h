/* Improves pictures before they are shown. Plain C99.
 *
 * Ask for memory, allocate it, create, then set values and process pictures as often as you like. The library never
 * allocates. Every function answers 0 when it did what its line says.
 *
 * module  what it does              key   value                                               range        default
 * 0x01    colours                   1     brightness, in levels                               -255 to 255  0
 *                                   2     contrast, 256 for twice as much                     -256 to 255  0
 *                                   3     saturation, 256 for twice as much                   -256 to 255  0
 * 0x02    stretches dull pictures   257   percent of the way to the full range of levels      0 to 100     25
 *         to the full range         258   contrast, as above                                  -256 to 255  0
 *                                   259   brightness                                          -255 to 255  0
 *                                   260   saturation                                          -256 to 255  0
 * 0x04    levels                    513   the level that becomes white                        0 to 255     220
 *                                   514   lifts the levels between black and white            -255 to 255  0
 *                                   515   the level that becomes black                        0 to 255     26
 * 0x08    sharper edges             769   strength                                            0 to 255     60
 * 0x10    less noise                1281  strength                                            0 to 255     80
 *                                   1282  how far neighbours count, in pixels                 1 to 15      2
 *                                   1283  larger differences are edges and stay               0 to 255     5
 * 0x20    less haze                 1025  percent of the haze that is taken away              0 to 100     50
 * 0x40    no single wrong pixels    -
 * 0x80    tint                      1537  blue                                                -256 to 255  0
 *                                   1538  red                                                 -256 to 255  0 */
#ifndef ENHALO_H
#define ENHALO_H

#include <stddef.h>
#include <stdint.h>

#define ENHALO_API __attribute__((visibility("default")))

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
ENHALO_API int MP_VIE_GetMemSize(const MP_VIE_CREATE_PARAM* param, MP_VIE_MEMORY memory[2]);
ENHALO_API int MP_VIE_Create(const MP_VIE_CREATE_PARAM* param, const MP_VIE_MEMORY memory[2], void** instance);
/* kind: 2, values by key. length: sizeof(_IPG_KEY_PARAM_LIST_). */
ENHALO_API int MP_VIE_SetConfig(void* instance, uint32_t kind, const void* list, uint32_t length);
/* Fills in the values of the list's keys. */
ENHALO_API int MP_VIE_GetConfig(void* instance, uint32_t kind, void* list, uint32_t length);
/* Runs the modules on a picture; lengths are sizeof(MP_VIE_PICTURE). */
ENHALO_API int MP_VIE_Process(void* instance, uint32_t modules, const MP_VIE_PICTURE* source, uint32_t source_length,
                              const MP_VIE_PICTURE* destination, uint32_t destination_length);

#ifdef __cplusplus
}
#endif

#endif
