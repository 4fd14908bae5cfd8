/* Records that both interfaces of the library use. Plain C99. */
#ifndef ZELVO_TYPES_H
#define ZELVO_TYPES_H

#include <stddef.h>
#include <stdint.h>

#if defined(__GNUC__)
#define ZELVO_API __attribute__((visibility("default")))
#else
#define ZELVO_API
#endif

#ifdef __cplusplus
extern "C" {
#endif

/* Eight fields as a calendar has them; the year 2100 marks a time that is not set. */
typedef struct _MP_SYSTEM_TIME_ {
  uint16_t year;
  uint16_t month;
  uint16_t day_of_week;
  uint16_t day;
  uint16_t hour;
  uint16_t minute;
  uint16_t second;
  uint16_t millisecond;
} _MP_SYSTEM_TIME_;

typedef struct _MP_RECT_ {
  int32_t left;
  int32_t top;
  int32_t right;
  int32_t bottom;
} _MP_RECT_;

/* A session description in place of a media header: protocol 1 is SDP. */
typedef struct _ZELVO_SESSION_INFO_ {
  uint32_t protocol; /* 1 */
  uint32_t length;   /* of the text, in bytes */
  const char* sdp;
} _ZELVO_SESSION_INFO_;

/* A snapshot of the whole picture or of a part of it. */
typedef struct MP_CROP_PIC_INFO {
  uint8_t* buffer;
  uint32_t size;        /* out: bytes written */
  uint32_t buffer_size; /* in: capacity of the buffer; out: as size, so set it before every call */
  uint32_t width;       /* out */
  uint32_t height;      /* out */
  uint32_t reserved;
  const _MP_RECT_* crop; /* in pixels of the picture, right and bottom included; null: all of it */
} MP_CROP_PIC_INFO;

/* Fisheye views. */
typedef uint32_t tagFECPlaceType; /* where the camera hangs; with 0 nothing is corrected */
enum { FEC_PLACE_WALL = 1, FEC_PLACE_FLOOR = 2, FEC_PLACE_CEILING = 3 };

typedef uint32_t tagFECCorrectType;
enum {
  FEC_CORRECT_NONE = 0,
  FEC_CORRECT_PTZ = 0x100,        /* a part, as a camera that pans, tilts and zooms would see it */
  FEC_CORRECT_ROUND = 0x200,      /* all round in one strip; not on a wall */
  FEC_CORRECT_TWO_HALVES = 0x300, /* the same in two strips; on a wall as the next */
  FEC_CORRECT_WIDE = 0x400
};

typedef uint32_t tagFECShowMode; /* how the other views show where the PTZ views look */
enum { FEC_OUTLINE_NONE = 0, FEC_OUTLINE_MARK = 1, FEC_OUTLINE_BORDER = 2 };

enum {
  FEC_UPDATE_CIRCLE = 1,
  FEC_UPDATE_ZOOM = 2,
  FEC_UPDATE_WIDE_SCAN = 4,
  FEC_UPDATE_PTZ = 8,
  FEC_UPDATE_COLOUR = 0x10
};

typedef struct tagFECParam {
  uint32_t update; /* which of the fields below are meant, FEC_UPDATE_... */
  uint32_t type;   /* correction type plus mounting place */
  float x;         /* PTZ position, 0 to 1 */
  float y;
  float left; /* the circle in the picture, 0 to 1 */
  float right;
  float top;
  float bottom;
  float zoom;            /* of a PTZ view: from 0, a right angle from side to side, to 1, a tenth of that */
  float wide_scan_angle; /* by which a view all round is turned */
  uint8_t colour[4];     /* of the outline: red, green, blue, alpha */
} tagFECParam;

typedef struct tagPTZParam {
  float x;
  float y;
} tagPTZParam;

/* Image enhancement modules, and the places of their values below: what they mean, range, default. */
enum {
  VIE_COLOURS = 0x01, /* 0 brightness -255 to 255, 0; 1 contrast, 2 saturation -256 to 255, 0 */
  VIE_STRETCH = 0x02, /* 3 percent of the way to the full range of levels 0 to 100, 25; 4 contrast -256 to 255, 0;
                       * 5 brightness -255 to 255, 0; 6 saturation -256 to 255, 0 */
  VIE_LEVELS = 0x04,  /* 7 becomes white 0 to 255, 220; 8 becomes black 0 to 255, 26; 9 lifts the levels between
                       * them -255 to 255, 0 */
  VIE_SHARPEN = 0x08, /* 10 strength 0 to 255, 60 */
  VIE_DENOISE = 0x10, /* 11 strength 0 to 255, 80; 12 distance of neighbours that count 1 to 15, 2; 13 larger
                       * differences are edges and stay 0 to 255, 5 */
  VIE_DEHAZE = 0x20,  /* 14 percent of the haze 0 to 100, 50 */
  VIE_DESPECKLE = 0x40,
  VIE_TINT = 0x80 /* 15 blue, 16 red -256 to 255, 0 */
};

typedef struct _ZELVO_VIE_DYNPARAM_ {
  uint32_t modules; /* that the values are for */
  int32_t value[17];
} _ZELVO_VIE_DYNPARAM_;

typedef struct tagZELVOSRTransformParam {
  float x;
  float y;
  float z;
  float angle;
} tagZELVOSRTransformParam;

#ifdef __cplusplus
}
#endif

#endif
