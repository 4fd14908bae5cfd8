/* The player by handle: what the port functions of Zelvoctl.h call, one function an operation. Plain C99.
 *
 * Every function answers 0 or a result code from 0x80000000 up (MP_E_...). Channels are 0 video, 1 sound,
 * 2 analysis data, 3 a second video stream; regions are the up to four windows of a picture, 0 to 3. */
#ifndef ZELVO_PLAYER_H
#define ZELVO_PLAYER_H

#include "ZelvoTypes.h"

#ifdef __cplusplus
extern "C" {
#endif

/* Result codes. */
#define MP_OK 0u
/* The codes have their top bit set, so they turn negative when kept in a signed int, and a test
   for "greater than 0" would then miss them. Compare with MP_OK instead. */
#define MP_E_HANDLE 0x80000001u
#define MP_E_END_OF_DATA 0x80000002u
#define MP_E_NO_MEMORY 0x80000003u
#define MP_E_NOT_SUPPORTED 0x80000004u
#define MP_E_ORDER 0x80000005u          /* not in this state, or not from inside a callback */
#define MP_E_NEED_MORE_DATA 0x80000006u /* or the next stage is full */
#define MP_E_NO_ROOM 0x80000007u        /* a buffer is full or too small: offer it again */
#define MP_E_PARAMETER 0x80000008u
#define MP_E_DECODE 0x8000000Au
#define MP_E_NO_PICTURE 0x8000000Bu
#define MP_E_SOUND_OUTPUT 0x8000000Cu
#define MP_E_NOT_READY 0x8000000Du     /* the module doesn't exist yet */
#define MP_E_VIDEO_PENDING 0x8000000Eu /* the decoder holds pictures that the renderer did not take */
#define MP_E_SOUND_PENDING 0x8000000Fu
#define MP_E_DATA_USED_UP 0x80000010u
#define MP_E_PRIVATE_PENDING 0x80000011u
#define MP_E_NOT_FOUND 0x80000012u
#define MP_E_NO_KEY_FRAME 0x80000013u
#define MP_E_MORE_OUTPUT 0x80000014u
#define MP_E_SMALL_BUFFER 0x80000015u
#define MP_E_SPLIT 0x80000016u
#define MP_E_FILE_INDEX_CB 0x80000017u

/* A fixed 32-bit type with separate constants, as C leaves the size of an enum type to the
   compiler. The other kinds below are made the same way, which keeps the layout of the records
   that contain them. */
typedef uint32_t MP_STATUS;
enum {
  MP_STATUS_OPENED = 0,
  MP_STATUS_CLOSED = 1,
  MP_STATUS_PLAY = 2,
  MP_STATUS_PAUSE = 3,
  MP_STATUS_STOP = 4,
  MP_STATUS_STEP_FORWARD = 5,
  MP_STATUS_STEP_BACK = 6,
  MP_STATUS_REVERSE = 7
};

/* Numbered apart from the states above: pause is 1 here but 3 as MP_STATUS_PAUSE, so the two must
   not be mixed. */
typedef uint32_t MP_PLAY_CONTROL;
enum { MP_CONTROL_PLAY = 0, MP_CONTROL_PAUSE = 1, MP_CONTROL_STOP = 2, MP_CONTROL_RESUME = 5 };

/* Goes along with each position and tells which member of _MP_POS_INFO_ counts. */
typedef uint32_t _MP_POS_TYPE_;
enum { MP_POS_RATIO = 0, MP_POS_TIME = 1, MP_POS_FRAME = 2 };

/* The kind also sets the unit of the value beside it: 2 means two pictures for MP_BUFFER_VIDEO but
   two bytes for MP_BUFFER_SOURCE. */
typedef uint32_t _MP_BUFFER_;
enum {
  MP_BUFFER_SOURCE = 0, /* bytes */
  MP_BUFFER_SOURCE_WAITING = 1,
  MP_BUFFER_VIDEO = 2, /* pictures */
  MP_BUFFER_VIDEO_WAITING = 3,
  MP_BUFFER_AUDIO = 4,
  MP_BUFFER_AUDIO_WAITING = 5
};

/* These are numbers, not bits to be joined: 1 | 2 would give 3, which is private data.
   MP_SetSkipType takes one kind a call, with its own switch. */
typedef uint32_t _MP_SKIP_TYPE_;
enum { MP_SKIP_NOTHING = 0, MP_SKIP_VIDEO = 1, MP_SKIP_AUDIO = 2, MP_SKIP_PRIVATE = 3, MP_SKIP_DAMAGED = 5 };

typedef uint32_t _MP_TIMER_; /* 1 ordinary, 2 high precision */
typedef uint32_t _MP_PICTURE_;
enum { MP_PICTURE_BMP = 0, MP_PICTURE_JPEG = 1 };
typedef uint32_t _MP_VIDEO_EFFECT_;
enum {
  MP_EFFECT_BRIGHTNESS = 0,
  MP_EFFECT_SATURATION = 1,
  MP_EFFECT_CONTRAST = 2,
  MP_EFFECT_HUE = 3,
  MP_EFFECT_SHARPEN = 4,
  MP_EFFECT_PICTURE_SIZE = 5,
  MP_EFFECT_DISPLAY_FILTER = 6,
  MP_EFFECT_DISPLAY_FILTER_8 = 7,
  MP_EFFECT_DISPLAY_FILTER_16 = 8
};
typedef uint32_t _MP_DECODE_TYPE_; /* 0 to 18 */
typedef uint32_t _VIDEO_ENGINE_;
typedef uint32_t _AUDIO_ENGINE_;
/* Given to MP_CreateHandle, and no function here changes it later. So it must be known at creation
   whether several threads will call without a lock of their own. */
typedef uint32_t _THREAD_STATUS_; /* 0: the player locks itself; 1: the caller serialises its calls */

/* Pushed data. A null buffer of length 0xFFFFFFFF says that no more will come. */
typedef struct _MP_STREAM_DATA_ {
  uint32_t kind; /* 0 media header, 1 data */
  uint32_t length;
  /* Not const, although the functions take the record as const: that protects only the record's
     own members, not the bytes that this points to. */
  uint8_t* data;
} _MP_STREAM_DATA_;

typedef struct _MP_STREAM_PARA_ {
  uint32_t threads;   /* that read the stream, 1 */
  uint32_t open_mode; /* 0 real-time stream, 1 stream that is read like a file */
} _MP_STREAM_PARA_;

typedef struct _MP_DECRYPT_KEY_ {
  uint32_t type;
  /* A key of 16 bytes therefore has length 128, not 16. */
  uint32_t length; /* in bits, 8 to 128 */
  const uint8_t* key;
} _MP_DECRYPT_KEY_;

/* Both members share the same four bytes, so writing one and naming the type of the other gives a
   wild position: a ratio of 0.5 read as a number is 1056964608. */
typedef union _MP_POS_INFO_ {
  float ratio;     /* type 0: 0.0 to 1.0 */
  /* As milliseconds, 32 bits reach up to about 49.7 days. */
  uint32_t number; /* types 1 and 2: milliseconds, frame number */
} _MP_POS_INFO_;

typedef struct _MP_PICDATA_INFO_ {
  _MP_PICTURE_ format;
  uint32_t depth_or_quality; /* JPEG: quality 1 to 100; a BMP has 32 bits */
  /* With 32 bits a pixel, a BMP of 1920 by 1080 needs 8294400 bytes for its pixels alone, and its
     headers come on top. */
  uint8_t* buffer;
  /* Set the capacity again before each use. If a picture of 3000 bytes was written, the variable
     says 3000 afterwards, and the next call would take that for the size of the whole buffer. */
  uint32_t* size; /* in: capacity, out: bytes written */
} _MP_PICDATA_INFO_;

typedef struct _MP_PICFILE_INFO_ {
  _MP_PICTURE_ format;
  uint32_t depth_or_quality;
  const char* path;
} _MP_PICFILE_INFO_;

/* What a file or stream holds. */
typedef struct _MP_VIDEO_DESC_ {
  uint32_t format;
  /* Frame numbers and times have 64 bits here but 32 in _MP_POS_INFO_. A value above 0xFFFFFFFF
     loses its upper half when it is copied there to seek. */
  uint64_t first_frame;
  uint64_t last_frame;
  uint64_t start_time; /* ms */
  uint64_t end_time;
  uint32_t flags;
  /* Test both for null before reading a calendar time; start_time and end_time are plain
     milliseconds and need no such test. */
  const _MP_SYSTEM_TIME_* absolute_start; /* null when not known */
  const _MP_SYSTEM_TIME_* absolute_end;
} _MP_VIDEO_DESC_;

typedef struct _MP_AUDIO_DESC_ {
  uint16_t format;
  uint8_t channels;
  uint8_t bits_per_sample;
  uint32_t sample_rate;
  uint32_t bit_rate;
} _MP_AUDIO_DESC_;

typedef struct _MP_MEDIA_INFO_ {
  uint32_t kind;
  uint32_t system_format;
  uint32_t video_count;
  uint32_t audio_count;
  uint32_t private_count;
  uint32_t reserved[3];
  /* There are eight places for each kind, so a loop over the counts above must also stop at 8. */
  const _MP_VIDEO_DESC_* video[8];
  const _MP_AUDIO_DESC_* audio[8];
} _MP_MEDIA_INFO_;

/* A decoded frame as callbacks get it. */
typedef struct _MP_FRAME_INFO_ {
  /* Look at this first, since it decides what data, width and height mean. A YV12 picture has a
     full plane of Y, then V and U at a quarter of its size: 640 by 480 without row padding makes
     460800 bytes. */
  uint32_t type; /* 3 YV12 picture, 101 16-bit samples */
  uint32_t key_frame;
  uint32_t data_length;
  uint32_t frame_number;
  uint32_t absolute_frame_number; /* as the container counts */
  uint32_t b_picture_count;
  uint32_t time_stamp; /* ms */
  uint32_t absolute_time_stamp;
  /* Whole milliseconds only: 25 pictures a second give exactly 40, but 30 would need 33.3. Adding
     up 33 loses 10 ms each second, so take times from time_stamp instead. */
  uint32_t time_per_frame; /* ms */
  uint32_t container_time_stamp;
  uint32_t width;  /* sound: channels */
  /* With 16-bit samples, channels * rate * 2 gives the bytes a second: 2 channels at 8000 make
     32000. */
  uint32_t height; /* sound: samples per second */
  uint32_t bits_per_sample;
  /* Copying the record copies only the address here, as with second_data, sync_data and watermark.
     Whoever wants to keep the content must copy the bytes too; system_time is held by value and
     comes along. */
  uint8_t* data;
  uint8_t* second_data;
  _MP_SYSTEM_TIME_ system_time;
  /* Check this and sync_length before casting sync_data, as a void pointer tells nothing about
     what lies behind it. */
  uint32_t sync_kind; /* analysis data that belongs to the picture, see ZelvoAnalysis.h */
  uint32_t sync_length;
  void* sync_data;
  uint32_t watermark_length;
  uint32_t watermark_present;
  const uint8_t* watermark;
  float play_speed; /* at which the player ran when it decoded the frame: 2.0 twice as fast, 0.5 half */
} _MP_FRAME_INFO_;

typedef struct MP_FRAME_POS {
  /* 64 bits, so that positions beyond 4 GiB in a file can be told. */
  uint64_t file_position;
  uint32_t frame_number;
  uint32_t time_stamp; /* ms */
} MP_FRAME_POS;

typedef struct FILEINDEX_INFO {
  _MP_POS_TYPE_ type; /* 1 time, 2 frame number */
  uint32_t key_value; /* of the key frame that the index gives */
  /* In the unit that type names. If 10500 ms is asked for and the key frame lies at 10000,
     key_value is 10000 and this is 500. */
  uint32_t distance;  /* from there to the value asked for */
} FILEINDEX_INFO;

typedef struct MP_ADDITION_DATA {
  uint32_t type;
  uint32_t sub_type;
  uint32_t time_stamp;
  uint32_t length;
  const uint8_t* data;
} MP_ADDITION_DATA;

typedef struct MP_RUNTIME_INFO {
  uint32_t stage; /* 1 splitter, 2 decoder, 3 renderer */
  uint32_t flag;
  uint32_t time_stamp;
  uint32_t frame_number;
  uint32_t reason;
} MP_RUNTIME_INFO;

typedef struct MP_RECORD_DATA_INFO {
  uint32_t type;
  uint32_t time_stamp;
  uint32_t frame_number;
  uint32_t length;
  const uint8_t* data;
  _MP_SYSTEM_TIME_ time;
} MP_RECORD_DATA_INFO;

typedef struct _MP_ENCRYPT_INFO_ {
  uint32_t video;
  uint32_t audio;
  uint32_t has_key;
} _MP_ENCRYPT_INFO_;

/* Callbacks: the player's handle first, the user value as it was registered. */
typedef void (*MP_FileIndexCB)(void* player, int result, void* user);
/* The user pointer comes before the int here, but behind it in MP_FileIndexCB, so one function
   can't serve both. */
typedef void (*MP_PlayEndCB)(void* player, void* user, int reserved);
/* Some player functions answer MP_E_ORDER when they are called from inside a callback. Note down
   what is to be done and call them after it has returned. */
typedef void (*MP_DecodeCB)(void* player, const _MP_FRAME_INFO_* frame, void* user, int channel);
typedef void (*MP_DisplayCB)(void* player, const _MP_FRAME_INFO_* frame, void* user, int region, int channel);
/* Write the handler with unsigned long too. That type has 32 bits on 64-bit Windows but 64 on most
   other 64-bit systems, so uint32_t would not match everywhere. */
typedef void (*MP_SourceBufCB)(void* player, unsigned long waiting, void* user);
typedef void (*MP_DisplayInnerCB)(void* player, const _MP_FRAME_INFO_* frame, const uint8_t* extra,
                                  uint32_t extra_length, void* user, int region, int channel);
typedef void (*MP_WatermarkCB)(void* player, const _MP_FRAME_INFO_* frame, void* user, int channel);
typedef void (*MP_EncryptTypeCB)(void* player, const _MP_ENCRYPT_INFO_* info, void* user, int channel);
/* These two get the user pointer also in the place where others get the player. */
typedef void (*MP_DrawCB)(void* user_too, void* context, void* user, int region, int channel);
/* The frame comes beside the drawing context, so a handler can draw the analysis data in sync_data
   over the picture that they belong to. MP_DrawCB gets the context without a frame. */
typedef void (*MP_IVSDrawCB)(void* user_too, void* context, const _MP_FRAME_INFO_* frame, void* user, int region,
                             int channel);
typedef void (*MP_VideoDimensionCB)(void* player, void* user, uint32_t width, uint32_t height, int channel);
typedef void (*MP_PreRecordCB)(void* player, const MP_RECORD_DATA_INFO* data, void* user, int channel);
/* For type 0x801, which comes with the picture that is shown, player is null. */
typedef void (*MP_AdditionDataCB)(void* player, const MP_ADDITION_DATA* data, void* user, int channel);
typedef void (*MP_RunTimeInfoCB)(void* player, const MP_RUNTIME_INFO* info, void* user, int channel);
/* The user pointer is first here and no player comes with it. sub_port tells the views apart when
   they share one function. */
typedef void (*MP_FECDrawCB)(void* user, uint32_t sub_port, uint32_t reserved, void* context, uint32_t width,
                             uint32_t height);

/* Life of a player */
ZELVO_API unsigned int MP_CreateHandle(void** handle, _THREAD_STATUS_ mode, int port);
/* Takes the handle by value, so the caller's variable still has the old address afterwards. Set it
   to null there, to keep it from being used again. */
ZELVO_API unsigned int MP_DestroyHandle(void* handle);
/* Having neither a handle nor an output parameter, it can tell the version only through its return
   value, so don't test that as a result code. */
ZELVO_API unsigned int MP_GetSdkVersion(void);

/* Engines and timer */
ZELVO_API unsigned int MP_SetVideoEngine(void* handle, _VIDEO_ENGINE_ engine);
ZELVO_API unsigned int MP_GetVideoEngine(void* handle, _VIDEO_ENGINE_* engine);
ZELVO_API unsigned int MP_SetAudioEngine(void* handle, _AUDIO_ENGINE_ engine);
ZELVO_API unsigned int MP_GetAudioEngine(void* handle, _AUDIO_ENGINE_* engine);
ZELVO_API unsigned int MP_SetTimerType(void* handle, _MP_TIMER_ type);
ZELVO_API unsigned int MP_GetTimerType(void* handle, _MP_TIMER_* type);
ZELVO_API unsigned int MP_SetDecodeEngine(void* handle, uint32_t engine);
ZELVO_API unsigned int MP_GetDecodeEngine(void* handle, uint32_t* engine);

/* Buffers */
ZELVO_API unsigned int MP_SetBufferValue(void* handle, _MP_BUFFER_ kind, uint32_t value, int channel);
ZELVO_API unsigned int MP_GetBufferValue(void* handle, _MP_BUFFER_ kind, uint32_t* value, int channel);
ZELVO_API unsigned int MP_ResetBuffer(void* handle, _MP_BUFFER_ kind, int channel);
ZELVO_API unsigned int MP_ResetSourceBufFlag(void* handle, int channel);
ZELVO_API unsigned int MP_GetPreBufSize(void* handle, uint32_t* size);

/* Opening and input */
ZELVO_API unsigned int MP_OpenFile(void* handle, const char* path);
/* For data that the caller pushes: the media header goes in here, and what follows it through
   MP_InputData in records of kind 1. */
ZELVO_API unsigned int MP_OpenStream(void* handle, const _MP_STREAM_DATA_* header);
ZELVO_API unsigned int MP_OpenStreamAdvanced(void* handle, int mode, _ZELVO_SESSION_INFO_* session);
ZELVO_API unsigned int MP_OpenURL(void* handle, const char* url); /* not supported */
/* After MP_E_NO_ROOM keep the block and offer the same one again. Going on with the next would
   leave a gap in the stream. */
ZELVO_API unsigned int MP_InputData(void* handle, const _MP_STREAM_DATA_* data, int channel);
ZELVO_API unsigned int MP_SetStreamMode(void* handle, const _MP_STREAM_PARA_* para);
ZELVO_API unsigned int MP_GetStreamMode(void* handle, _MP_STREAM_PARA_* para);
ZELVO_API unsigned int MP_Close(void* handle);
/* There are two answers: the return value tells whether the comparison could be made, and same
   tells how it came out. Read same only after MP_OK. */
ZELVO_API unsigned int MP_CompareMediaHeader(void* handle, uint8_t* header, uint32_t length, uint32_t* same);

/* Play control */
ZELVO_API unsigned int MP_Play(void* handle);
ZELVO_API unsigned int MP_Stop(void* handle);
ZELVO_API unsigned int MP_Pause(void* handle, int pause);
/* Not the plain factor that play_speed has in _MP_FRAME_INFO_: half speed is 0.5 there, which an
   int can't hold. */
ZELVO_API unsigned int MP_SetPlaySpeed(void* handle, int speed);
ZELVO_API unsigned int MP_GetPlaySpeed(void* handle, int* speed);
ZELVO_API unsigned int MP_FrameForward(void* handle);
ZELVO_API unsigned int MP_FrameBackward(void* handle);
ZELVO_API unsigned int MP_BackPlay(void* handle);
ZELVO_API unsigned int MP_RefreshPlay(void* handle, int region);
ZELVO_API unsigned int MP_SetDisplayMode(void* handle, int mode);
ZELVO_API unsigned int MP_SyncToAudio(void* handle, int on);
ZELVO_API unsigned int MP_SetSyncGroup(void* handle, uint32_t group);
ZELVO_API unsigned int MP_SetSyncStartTime(void* handle, _MP_SYSTEM_TIME_* time);

/* Position and information */
ZELVO_API unsigned int MP_SetPlayPosition(void* handle, _MP_POS_TYPE_ type, _MP_POS_INFO_ position);
ZELVO_API unsigned int MP_GetPlayPosition(void* handle, _MP_POS_TYPE_ type, _MP_POS_INFO_* position);
ZELVO_API unsigned int MP_GetMediaInfo(void* handle, _MP_MEDIA_INFO_* info);
ZELVO_API unsigned int MP_GetCurrentFrameInfo(void* handle, _MP_FRAME_INFO_* info, int channel);
/* value is an integer, in milliseconds or as a frame number depending on type; a ratio such as 0.5
   would be cut to 0. The position that comes back has both the time and the frame number. */
ZELVO_API unsigned int MP_GetKeyFramePos(void* handle, _MP_POS_TYPE_ type, uint32_t value, MP_FRAME_POS* position,
                                         int channel);
ZELVO_API unsigned int MP_GetNextKeyFramePos(void* handle, _MP_POS_TYPE_ type, uint32_t value, MP_FRAME_POS* position,
                                             int channel);
ZELVO_API unsigned int MP_GetStreamAdditionalInfo(void* handle, uint32_t type, uint8_t* buffer, uint32_t* size,
                                                  int channel);
ZELVO_API unsigned int MP_GetSystemTime(void* handle, _MP_SYSTEM_TIME_* time);
ZELVO_API unsigned int MP_GetRefValue(void* handle, uint8_t* data, uint32_t* size);
ZELVO_API unsigned int MP_GetRefValueEx(void* handle, uint8_t* data, uint32_t* size);
/* The length goes in by value here, while the two getters above use a pointer for it. Keep the
   size together with the bytes if they are to be handed back later. */
ZELVO_API unsigned int MP_SetRefValue(void* handle, uint8_t* data, int length);
/* Milliseconds from start to time, not a result code. */
ZELVO_API unsigned int MP_CalculateFiletimeByGolbeTime(void* handle, _MP_SYSTEM_TIME_* start, _MP_SYSTEM_TIME_* time);

/* Sound */
ZELVO_API unsigned int MP_SetVolume(void* handle, uint16_t volume);
ZELVO_API unsigned int MP_GetVolume(void* handle, uint16_t* volume);
ZELVO_API unsigned int MP_AdjustWaveAudio(void* handle, long adjustment);

/* Decode and display options */
ZELVO_API unsigned int MP_SetSkipType(void* handle, _MP_SKIP_TYPE_ type, int on);
ZELVO_API unsigned int MP_SetDecodeType(void* handle, _MP_DECODE_TYPE_ type, int channel);
ZELVO_API unsigned int MP_SetDecryptKey(void* handle, const _MP_DECRYPT_KEY_* key, int channel);
ZELVO_API unsigned int MP_GetDecryptKey(void* handle, _MP_DECRYPT_KEY_* key, int channel);
ZELVO_API unsigned int MP_SetVideoWindow(void* handle, void* window, int region, int channel);
ZELVO_API unsigned int MP_SetVideoDisplayRegion(void* handle, const _MP_RECT_* rect, int region, int channel);
/* Changes nothing about where the picture appears: checks its arguments and draws it again. */
ZELVO_API unsigned int MP_SetVideoDisplayRegionOnWnd(void* handle, const _MP_RECT_* rect, int region, int channel);
ZELVO_API unsigned int MP_SetVideoEffect(void* handle, _MP_VIDEO_EFFECT_ effect, int value, int region, int channel);
ZELVO_API unsigned int MP_GetVideoEffect(void* handle, _MP_VIDEO_EFFECT_ effect, int* value, int region, int channel);
ZELVO_API unsigned int MP_SetDisplayType(void* handle, long flags);
ZELVO_API unsigned int MP_GetDisplayType(void* handle, long* flags);
/* Region and angle have the same type, so the compiler accepts them the wrong way round. The
   region comes first, unlike in most functions here that take one. */
ZELVO_API unsigned int MP_SetRotateAngle(void* handle, uint32_t region, uint32_t angle);
ZELVO_API unsigned int MP_RenderPrivateData(void* handle, int kind, int on);
/* sub_kind stands between kind and the switch. A call that is changed over from
   MP_RenderPrivateData must move its switch to the fourth place. */
ZELVO_API unsigned int MP_RenderPrivateDataEx(void* handle, int kind, int sub_kind, int on);
ZELVO_API unsigned int MP_SetOverlayPriInfoFlag(void* handle, int kind, int on);
ZELVO_API unsigned int MP_SetPreRecordFlag(void* handle, int on);
ZELVO_API unsigned int MP_MotionFlow(void* handle, uint32_t mode);

/* Snapshots */
ZELVO_API unsigned int MP_GetPictureData(void* handle, _MP_PICTURE_ format, int depth_or_quality, uint8_t* buffer,
                                         uint32_t* size, int region, int channel);
ZELVO_API unsigned int MP_GetPictureFile(void* handle, _MP_PICTURE_ format, int depth_or_quality, const char* path,
                                         int region, int channel);
ZELVO_API unsigned int MP_GetCropPictureData(void* handle, _MP_PICTURE_ format, int quality, MP_CROP_PIC_INFO* info);

/* Callbacks; a null function removes one */
ZELVO_API unsigned int MP_RegisterFileIndexCB(void* handle, MP_FileIndexCB function, void* user);
/* The user value is handed back as it was given, so what it points to must live as long as the
   registration. Register a null function before freeing it. */
ZELVO_API unsigned int MP_RegisterPlayEndCB(void* handle, MP_PlayEndCB function, void* user);
ZELVO_API unsigned int MP_RegisterDecodeCB(void* handle, MP_DecodeCB function, void* user, int channel);
/* The callback is told region and channel, so one function can serve several registrations. */
ZELVO_API unsigned int MP_RegisterDisplayCB(void* handle, MP_DisplayCB function, void* user, int region, int channel);
ZELVO_API unsigned int MP_RegisterSourceBufCB(void* handle, int threshold, MP_SourceBufCB function, void* user,
                                              int reserved, int channel);
ZELVO_API unsigned int MP_RegisterDisplayInnerCB(void* handle, MP_DisplayInnerCB function, void* user, int region,
                                                 int channel);
ZELVO_API unsigned int MP_RegisterWatermarkCB(void* handle, MP_WatermarkCB function, void* user, int channel);
ZELVO_API unsigned int MP_RegisterEncryptTypeCB(void* handle, uint32_t type, MP_EncryptTypeCB function, void* user,
                                                int channel);
/* The callback gets the user pointer twice and the player not at all. A handler that needs the
   handle must find it through user. */
ZELVO_API unsigned int MP_RegisterDrawCB(void* handle, MP_DrawCB function, void* user, int region, int channel);
ZELVO_API unsigned int MP_RegisterIVSDrawFunCB(void* handle, MP_IVSDrawCB function, void* user, int region,
                                               int channel);
ZELVO_API unsigned int MP_RegisterVideoDimensionCB(void* handle, MP_VideoDimensionCB function, void* user, int channel);
ZELVO_API unsigned int MP_RegisterPreRecordCB(void* handle, MP_PreRecordCB function, void* user, int channel);
/* One handler for several types must not rely on its player argument, which is null for type
   0x801. Let user lead to the player. */
ZELVO_API unsigned int MP_RegisterAdditionDataCB(void* handle, uint32_t type, MP_AdditionDataCB function, void* user,
                                                 int channel);
ZELVO_API unsigned int MP_RegisterRunTimeInfoCB(void* handle, MP_RunTimeInfoCB function, void* user, int channel);
ZELVO_API unsigned int MP_RegisterRunTimeInfoCBEx(void* handle, int stage, MP_RunTimeInfoCB function, void* user,
                                                  int channel);

/* Fisheye views; they answer 0x501 to 0x517 when they fail */
ZELVO_API unsigned int MP_FEC_Enable(void* handle);
/* Test the answers of this group against 0. A failure such as 0x501 lies far below 0x80000000, so
   a check of the top bit would take it for success. */
ZELVO_API unsigned int MP_FEC_Disable(void* handle);
ZELVO_API unsigned int MP_FEC_SetConfig(void* handle, uint32_t config);
ZELVO_API unsigned int MP_FEC_GetCurrentPTZPort(void* handle, float x, float y, uint32_t* sub_port);
ZELVO_API unsigned int MP_FEC_SetCurrentPTZPort(void* handle, uint32_t sub_port);
ZELVO_API unsigned int MP_FEC_SetPTZOutLineShowMode(void* handle, tagFECShowMode mode);
/* The number stored in sub_port names the view in later calls, from MP_FEC_SetParam and
   MP_FEC_SetWnd to MP_FEC_DelPort, which ends it. It is an int here but a uint32_t in MP_FEC_Scan
   and MP_FEC_PTZ2Window. */
ZELVO_API unsigned int MP_FEC_GetPort(void* handle, tagFECPlaceType place, tagFECCorrectType correction, int* sub_port);
ZELVO_API unsigned int MP_FEC_DelPort(void* handle, int sub_port);
ZELVO_API unsigned int MP_FEC_SetParam(void* handle, int sub_port, tagFECParam* param);
ZELVO_API unsigned int MP_FEC_GetParam(void* handle, int sub_port, tagFECParam* param);
ZELVO_API unsigned int MP_FEC_SetWnd(void* handle, int sub_port, void* window);
ZELVO_API unsigned int MP_FEC_SetCallBack(void* handle, int sub_port, MP_FECDrawCB function, void* user);
ZELVO_API unsigned int MP_FEC_Scan(void* handle, uint32_t sub_port, float step, float* x, float* y,
                                   tagFECPlaceType place);
/* The three points go by value and have one type, so the compiler doesn't notice a wrong order.
   The result comes through x and y. */
ZELVO_API unsigned int MP_FEC_PTZ2Window(void* handle, uint32_t sub_port, tagPTZParam point, tagPTZParam from,
                                         tagPTZParam to, float* x, float* y);
ZELVO_API unsigned int MP_FEC_PTZ2WindowEx(void* handle, uint32_t sub_port, uint32_t other, tagPTZParam point,
                                           tagPTZParam from, tagPTZParam to, float* x, float* y);
/* The path stands before the quality here, but behind it in MP_GetPictureFile. */
ZELVO_API unsigned int MP_GetFECCaptureData(void* handle, uint32_t sub_port, uint32_t format, char* path, int quality,
                                            int channel);

/* Image enhancement */
ZELVO_API unsigned int MP_VIE_SetModuConfig(void* handle, int modules, int on);
ZELVO_API unsigned int MP_VIE_SetRegion(void* handle, int region, _MP_RECT_* rect);
ZELVO_API unsigned int MP_VIE_GetModuConfig(void* handle, int* modules);
ZELVO_API unsigned int MP_VIE_SetParaConfig(void* handle, _ZELVO_VIE_DYNPARAM_* param);
ZELVO_API unsigned int MP_VIE_GetParaConfig(void* handle, _ZELVO_VIE_DYNPARAM_* param);

/* Render library */
ZELVO_API unsigned int MP_SR_SetConfig(void* handle, int kind, void* value);
ZELVO_API unsigned int MP_SR_Rotate(void* handle, tagZELVOSRTransformParam* param);
/* Neither format nor quality can be given, unlike in MP_GetFECCaptureData. The path is not const,
   so C++ needs a writable array or a cast for a literal. */
ZELVO_API unsigned int MP_SR_Capture(void* handle, uint32_t sub_port, char* path);

#ifdef __cplusplus
}
#endif

#endif
