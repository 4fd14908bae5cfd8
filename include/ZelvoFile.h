/* Recorded files: their description, the index of their key frames, clips and merging; and which format a
 * file or a sample of a stream has. Plain C99. Functions answer 0, or a code that tells why not. */
#ifndef ZELVO_FILE_H
#define ZELVO_FILE_H

#include "ZelvoTypes.h"

#ifdef __cplusplus
extern "C" {
#endif

/* Result codes of the FILEOP_ functions. */
#define FILEOP_OK 0u
#define FILEOP_E_FAILED 0x80000000u    /* not found, no more data, no index yet, or no recording */
#define FILEOP_E_NOT_READY 0x80000001u /* nothing is analysed or waits to be merged, or files are being merged */
#define FILEOP_E_ARGUMENT 0x80000002u
#define FILEOP_E_FILE 0x80000003u /* can't be opened, read or written */
#define FILEOP_E_NO_MEMORY 0x80000004u
#define FILEOP_E_NO_ROOM 0x80000005u       /* 100 files wait already */
#define FILEOP_E_NOT_SUPPORTED 0x80000006u /* for such a file, or with those that wait */
#define FILEOP_E_HANDLE 0x80000007u

/* What inspection recognised. Codecs, here and below: 1 H.264 in the recorders' private profile, 2 MPEG-2, 3 MPEG-4,
 * 4 JPEG, 5 H.265, 6 SVAC, 0x100 H.264, 0x200 WMV; 0x2000 MPEG audio, 0x2001 AAC, 0x3000 AMR, 0x7110 and 0x7111 G.711
 * by mu-law and by A-law, 0x7221 G.722.1, 0x7260 to 0x7262 G.726, 0x1000, 0x7000 and 0x7001 PCM. */
typedef struct MULTIMEDIA_INFO {
  uint8_t reserved[2];
  uint16_t system_format; /* 1 own format, 2 program stream, 3 transport stream, 4 RTP, 5 MP4, 7 AVI, 0 none */
  uint16_t video_codec;
  uint16_t format_value;
  uint16_t audio_codec;
  uint8_t channels;
  uint8_t bits_per_sample;
  uint32_t sample_rate;
  uint32_t bit_rate;
  uint16_t private_codec;
  uint16_t reserved2;
} MULTIMEDIA_INFO;

typedef _MP_SYSTEM_TIME_ MEDIA_SYSTEM_TIME;

typedef struct FILEANA_VIDEO_INFO {
  uint32_t codec;
  uint64_t first_frame; /* low word 0xFFFFFFFF: not counted yet */
  uint64_t last_frame;
  uint64_t start_time; /* of the first key frame, ms */
  uint64_t end_time;   /* of the last frame */
  uint32_t flags;      /* 4: smart-coded */
  MEDIA_SYSTEM_TIME* absolute_start;
  MEDIA_SYSTEM_TIME* absolute_end;
} FILEANA_VIDEO_INFO;

typedef struct FILEANA_AUDIO_INFO {
  uint32_t codec; /* 0: no sound */
  uint32_t channels;
  uint32_t bits_per_sample;
  uint32_t sample_rate;
  uint32_t bit_rate;
  uint32_t reserved;
  MEDIA_SYSTEM_TIME* absolute_start;
  MEDIA_SYSTEM_TIME* absolute_end;
} FILEANA_AUDIO_INFO;

typedef struct FILEANA_PRIVATE_INFO {
  uint32_t kind;
  MEDIA_SYSTEM_TIME* absolute_start;
  MEDIA_SYSTEM_TIME* absolute_end;
} FILEANA_PRIVATE_INFO;

/* An analysed file. The stream records belong to the handle: copy them before it analyses another file. */
typedef struct FILEANA_INFO {
  uint32_t filled;
  uint32_t system_format;
  uint32_t video_count;
  uint32_t audio_count;
  uint32_t private_count;
  uint32_t width;
  uint32_t height;
  uint32_t data_start; /* offset of the unit with the first key frame */
  FILEANA_VIDEO_INFO* video[8];
  FILEANA_AUDIO_INFO* audio[4];
  FILEANA_PRIVATE_INFO* private_data[4];
} FILEANA_INFO;

/* A key frame; the links lead through the handle's list. */
typedef struct FILEANA_KEYFRAME_NODE {
  struct FILEANA_KEYFRAME_NODE* previous;
  struct FILEANA_KEYFRAME_NODE* next;
  uint64_t file_position;
  uint64_t time_stamp;   /* ms since the first key frame */
  uint64_t frame_number; /* since the first frame */
  uint32_t length;
  MEDIA_SYSTEM_TIME* time;
  uint32_t reference;          /* low 8 bits: needs an earlier frame; upper 24: its length in bytes */
  uint32_t reference_distance; /* from that frame to this one, bytes */
  uint64_t analysis_position;  /* of the last analysis data that were read before it, 0: none */
} FILEANA_KEYFRAME_NODE;

/* A part of a file, which stays valid until the next call on the handle. */
typedef struct PACKET_INFO_EX {
  uint32_t type; /* 0 media header, 0x1000 I picture, 0x1001 B, 0x1002 P, 0x2000 sound, 0x3000 other data */
  uint8_t* data;
  uint32_t length;
  uint32_t year; /* 0xFFFFFFFF, as the next five: not known */
  uint32_t month;
  uint32_t day;
  uint32_t hour;
  uint32_t minute;
  uint32_t second;
  uint32_t time_stamp;   /* ms */
  uint32_t frame_number; /* 0xFFFFFFFF: has none */
  float frame_rate;      /* -1 for other data */
  uint16_t width;
  uint16_t height;
  uint32_t time_stamp_high;
  uint32_t reserved[6];
} PACKET_INFO_EX;

/* ms since the first key frame */
typedef struct CLIP_INFO {
  uint64_t start;
  uint64_t end;
} CLIP_INFO;

/* "Index createdone!!", "Index revise!!" or "Merge Files Done!!", on the library's own thread. */
typedef void (*FILEOP_CALLBACK)(void* handle, const char* text, void* user);

ZELVO_API unsigned int FILEOP_Create(void** handle);
ZELVO_API unsigned int FILEOP_Release(void* handle);
ZELVO_API unsigned int FILEOP_AnalzyeFile(void* handle, const char* path, FILEANA_INFO* info);
/* type: 1 index, which is made from this call on of the file that was analysed before (never called for MP4 and MOV,
 * whose index is there at once); 2 merge; 3 revise */
ZELVO_API unsigned int FILEOP_RegisterCallBack(void* handle, int type, FILEOP_CALLBACK callback, void* user);
ZELVO_API unsigned int FILEOP_GetFileIndex(void* handle, FILEANA_KEYFRAME_NODE* first, uint32_t* count);
/* Finds the key frame at or before a frame number (type 0), a time in ms (1) or a calendar time (2). A frame number
 * past the last key frame's fails with 0x80000000; a time past it finds that key frame. */
ZELVO_API unsigned int FILEOP_GetFilePosBy(void* handle, int type, MEDIA_SYSTEM_TIME* time, uint32_t frame_high,
                                           uint32_t frame_low, uint32_t stamp_high, uint32_t stamp_low,
                                           FILEANA_KEYFRAME_NODE* found);
/* How far the index (type 1 or 3) or a merge (2) has got. */
ZELVO_API unsigned int FILEOP_GetProgress(void* handle, int type, float* percent);
ZELVO_API unsigned int FILEOP_GetFrameNum(void* handle, uint32_t* first_low, uint32_t* first_high, uint32_t* last_low,
                                          uint32_t* last_high);
/* The media header first, then the file's packets in their order; 0x80000000 behind the last. FILEOP_GetFilePosBy
 * makes it go on with the key frame that it found. Not for MP4, AVI and enciphered transport streams, as all of the
 * following. */
ZELVO_API unsigned int FILEOP_GetPacket(void* handle, PACKET_INFO_EX* packet);
/* Writes a part of a recording, from the key frame at or before its start on. Where a picture behind its end is needed
 * for those in front of it, the part goes on up to that one. */
ZELVO_API unsigned int FILEOP_GetClip(void* handle, const char* source, const CLIP_INFO* clip, const char* output);
/* Up to 100 files of one kind wait to be merged, whole (clip is null) or a part of them. */
ZELVO_API unsigned int FILEOP_AddToFilePool(void* handle, const char* path, const CLIP_INFO* clip);
ZELVO_API unsigned int FILEOP_ClearFilePool(void* handle);
/* Joins the waiting files on a thread of its own, which needs a callback of type 2 to tell that it is done. Numbers and
 * times go on from file to file, but not in transport streams: these stay as they are, so that what they are joined to
 * plays through, but tells the length of one and refuses most seeks. */
ZELVO_API unsigned int FILEOP_MergeFiles(void* handle, const char* output);
/* Ends merging behind the file that is being copied. */
ZELVO_API unsigned int FILEOP_Stop(void* handle);

/* The same for everything that is recognised; the first entry of each kind is filled. */
typedef struct VIDEO_INFO_V10 {
  uint32_t codec;
  uint32_t duration; /* ms */
  uint32_t frame_count;
  uint32_t width;
  uint32_t height;
  uint32_t frame_rate;
  uint32_t reserved;
} VIDEO_INFO_V10;

typedef struct AUDIO_INFO_V10 {
  uint16_t codec;
  uint8_t channels;
  uint8_t bits_per_sample;
  uint32_t sample_rate;
  uint32_t bit_rate;
  uint32_t duration; /* MP4: ms, MP3: seconds */
  uint32_t reserved;
} AUDIO_INFO_V10;

typedef struct PRIVATE_INFO_V10 {
  uint16_t codec;
  uint16_t reserved;
} PRIVATE_INFO_V10;

typedef struct MULTIMEDIA_INFO_V10 {
  uint8_t reserved0[2];
  uint16_t system_format; /* also 8 JPEG picture, 9 MP3, 11 ASF */
  uint32_t producer;      /* 1 the maker's own equipment */
  uint32_t video_count;
  uint32_t audio_count;
  uint32_t private_count;
  VIDEO_INFO_V10 video[8];
  AUDIO_INFO_V10 audio[8];
  PRIVATE_INFO_V10 private_data[8];
  uint8_t reserved[16];
} MULTIMEDIA_INFO_V10;

/* 0 recognised, 1 not recognised, 0x80000001 bad arguments, 0x80000002 the file can't be opened. work is a buffer
 * for the library, of 1 MiB for every format to be tried. */
ZELVO_API int File_Inspect(const char* path, MULTIMEDIA_INFO* info, uint8_t* work, uint32_t work_size);
ZELVO_API int File_Inspect_v10(const char* path, MULTIMEDIA_INFO_V10* info, uint8_t* work, uint32_t work_size);
/* From the first bytes of a stream. */
ZELVO_API int Stream_Inspect(const uint8_t* data, uint32_t length, MULTIMEDIA_INFO* info);
ZELVO_API int Stream_Inspect_v10(const uint8_t* data, uint32_t length, MULTIMEDIA_INFO_V10* info);

#ifdef __cplusplus
}
#endif

#endif
