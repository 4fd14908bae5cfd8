/* Plays what surveillance cameras and recorders record or stream.
 *
 * A player is addressed by its port, a number from 0 to 499. Take a free one, open a file or a stream, play:
 *
 *   int port;
 *   Zelvo_GetPort(&port);
 *   Zelvo_OpenFile(port, "recording.mp4");
 *   Zelvo_Play(port, window);
 *   ...
 *   Zelvo_Stop(port);
 *   Zelvo_CloseFile(port);
 *   Zelvo_FreePort(port);
 *
 * Functions answer 1 when they did what their line says and 0 when not, unless the line says otherwise;
 * Zelvo_GetLastError tells why not. A function that answers a value answers -1 when it has none. Any thread may
 * call any function; calls for one port follow each other, calls for different ports run side by side. A function
 * copies what it is given, but for the buffer of Zelvo_SetDecCallBackEx.
 *
 * Windows are X11 window ids, cast to void*. Regions are the up to four windows of one picture: 0 the main
 * one, 1 to 3 further ones. Plain C99. */
#ifndef ZELVOCTL_H
#define ZELVOCTL_H

#include "ZelvoTypes.h"

#ifdef __cplusplus
extern "C" {
#endif

/* ---------------------------------------------------------------- Error numbers, as Zelvo_GetLastError has them */

enum {
  ZELVO_NOERROR = 0,
  ZELVO_PARA_OVER = 1,    /* a bad argument */
  ZELVO_ORDER_ERROR = 2,  /* not in this state: nothing open, not playing, called from inside a callback */
  ZELVO_DECODE_ERROR = 4, /* a frame did not decode */
  ZELVO_MEMORY_ERROR = 6, /* out of memory */
  ZELVO_END_OF_DATA = 7,  /* nothing left to play, or the file can't be read */
  ZELVO_BUFFER_FULL = 11, /* offer the data again later */
  ZELVO_NOT_SUPPORTED = 16,
  ZELVO_NO_PICTURE = 22, /* no picture on screen */
  ZELVO_NEED_MORE_DATA = 31,
  ZELVO_BAD_PORT = 32,
  ZELVO_NO_KEY_FRAME = 33, /* none behind the one asked about */
  ZELVO_SMALL_BUFFER = 34,
  /* To 117, for fisheye views: 101 not switched on, 102 no such view, 104 all 31 are open, 105 no such correction at
   * that place, 107 drawing failed, 108 a bad circle, 109 a value that this correction doesn't have, 111 a null
   * pointer, 112 a number outside 1 to 31, 113 a bad zoom, 114 four ports have views already, 115 switched on
   * already, 117 another place than that of the open views. */
  ZELVO_FISHEYE_ERROR = 100
};

/* ---------------------------------------------------------------- Records */

/* A date and time. */
typedef struct ZELVO_SYSTEM_TIME {
  uint32_t year;
  uint32_t month;
  uint32_t day;
  uint32_t hour;
  uint32_t minute;
  uint32_t second;
  uint32_t millisecond;
} ZELVO_SYSTEM_TIME;

typedef struct tagZRRect {
  int32_t left;
  int32_t top;
  int32_t right;
  int32_t bottom;
} tagZRRect;

/* Where a key frame lies in its file. */
typedef struct FRAME_POS {
  uint32_t file_position; /* the low 32 bits */
  uint32_t length;
  uint32_t frame_number;
  uint32_t time_stamp; /* ms */
} FRAME_POS;

typedef MP_CROP_PIC_INFO CROP_PIC_INFO;

/* A decoded frame: a YV12 picture (type 3: width x height luma samples, then the V and the U plane, each half
 * as wide and half as high) or 16-bit sound samples (type 101). */
typedef struct FRAME_INFO {
  uint32_t width;      /* sound: channels */
  uint32_t height;     /* sound: bits per sample */
  uint32_t time_stamp; /* ms */
  uint32_t type;
  uint32_t frame_rate; /* sound: samples per second */
  uint32_t frame_number;
} FRAME_INFO;

/* A picture that is being displayed. */
typedef struct DISPLAY_INFO {
  int port;
  uint8_t* buffer;
  uint32_t size;
  uint32_t width;
  uint32_t height;
  uint32_t time_stamp;
  uint32_t type;
  void* user;
} DISPLAY_INFO;

typedef struct DISPLAY_INFOEX {
  int port;
  uint8_t* buffer;
  uint32_t size;
  const uint8_t* extra; /* the analysis record that goes with the picture */
  uint32_t extra_length;
  uint32_t width;
  uint32_t height;
  uint32_t time_stamp;
  uint32_t type;
  void* user;
} DISPLAY_INFOEX;

/* Analysis data that belongs to the picture. */
typedef struct SYNCDATA_INFO {
  uint32_t kind;
  uint32_t length;
  void* data;
} SYNCDATA_INFO;

typedef struct WATERMARK_INFO {
  const uint8_t* data;
  uint32_t length;
  uint32_t frame_number;
  uint32_t found; /* 1: the picture carries a watermark */
  uint32_t reserved;
} WATERMARK_INFO;

/* How the parts of a stream are encrypted, 0 for not. */
typedef struct ENCRYPT_INFO {
  uint32_t video;
  uint32_t audio;
  uint32_t private_data;
} ENCRYPT_INFO;

typedef struct AdditionDataInfo {
  uint32_t type;
  uint32_t sub_type;
  uint32_t time_stamp;
  uint32_t length;
  const uint8_t* data;
} AdditionDataInfo;

/* Something that went wrong while playing goes on. */
typedef struct RunTimeInfo {
  uint32_t stage; /* 0 source, 1 splitter, 2 decoder, 3 renderer */
  uint32_t flag;
  uint32_t time_stamp;
  uint32_t frame_number;
  /* 0 the hardware failed, software goes on; 2 a stream without a known media header; 3 the decode engine changed;
   * 4 out of memory; 5 an encrypted frame that can't be read */
  uint32_t reason;
  uint32_t reserved[3];
} RunTimeInfo;

/* ---------------------------------------------------------------- Ports
 * Every function makes the player of a port that has none; only Zelvo_GetPort makes sure that nobody else uses
 * the port. */

/* Takes the lowest free port. 0 when all 500 are in use. */
ZELVO_API int Zelvo_GetPort(int* port);
/* Stops, closes and destroys the player of a port, and frees the port. */
ZELVO_API int Zelvo_FreePort(int port);
/* Why the last function that failed on this port did. Success doesn't clear it. */
ZELVO_API unsigned int Zelvo_GetLastError(int port);
/* Version of the library, a byte each for major, minor, revision and build. */
ZELVO_API unsigned int Zelvo_GetSdkVersion(void);
/* 511: every capability. */
ZELVO_API int Zelvo_GetCaps(void);
ZELVO_API int Zelvo_GetCapsEx(unsigned int device);

/* ---------------------------------------------------------------- Files */

/* Opens a recorded file, whatever its format. Closes what the port had open and forgets its callbacks, so
 * register them after opening; only Zelvo_SetFileRefCallBack comes before it. */
ZELVO_API int Zelvo_OpenFile(int port, const char* path);
ZELVO_API int Zelvo_CloseFile(int port);
/* Length in seconds. This and the next two answer -1 for a file without video. */
ZELVO_API int Zelvo_GetFileTime(int port);
/* First and last moment of the recording as packed times, see Zelvo_GetSpecialData. */
ZELVO_API int Zelvo_GetFileTimeEx(int port, unsigned int* start, unsigned int* end);
ZELVO_API int Zelvo_GetFileTotalFrames(int port);

/* ---------------------------------------------------------------- Streams */

/* Opens a stream that the application pushes. header is the media header of 40 bytes that begins it. A stream that
 * has none tells its format by its data: give its first 40 bytes, and push them again with the rest. Up to
 * buffer_size bytes wait between the application and the player, 51,200 to 102,400,000; 2 MiB do. Closes what the
 * port had open, as Zelvo_OpenFile. */
ZELVO_API int Zelvo_OpenStream(int port, const unsigned char* header, unsigned int length, unsigned int buffer_size);
/* Opens a stream of RTP packets that a session description (SDP) describes; protocol is 1. */
ZELVO_API int Zelvo_OpenStreamAdvanced(int port, int protocol, _ZELVO_SESSION_INFO_* session, unsigned int buffer_size);
/* Pushes data of the stream in pieces of any size, RTP packets one by one. It takes all of it or, when the buffer
 * has no room, nothing: ZELVO_BUFFER_FULL, push it again later (more than the whole buffer holds never fits). Never
 * waits for the screen. A null buffer of length 0xFFFFFFFF ends the stream, until more is pushed. A media header of 40
 * bytes, pushed by itself, that tells of another coding opens the stream again and plays it with the same window, draw
 * function of region 0, key, open mode, speed and sound; other callbacks are forgotten, and so are the number of
 * display buffers and the data that still waited. */
ZELVO_API int Zelvo_InputData(int port, const unsigned char* buffer, unsigned int length);
ZELVO_API int Zelvo_CloseStream(int port);
/* Before each opening: 0 (as after closing) a live stream, played as soon as it arrives; 1 a stream that is played
 * like a file, such as a download. */
ZELVO_API int Zelvo_SetStreamOpenMode(int port, unsigned int mode);
ZELVO_API int Zelvo_GetStreamOpenMode(int port);
/* Key of an encrypted recording or stream until it is closed: type 1, 16 bytes, length 128 (bits). Type 0 takes it
 * back. */
ZELVO_API int Zelvo_SetSecretKey(int port, unsigned int type, const unsigned char* key, unsigned int length);
/* The recorders' keys for position texts (16 bytes) and watermarks (12 bytes), for all ports. Null leaves a
 * key as it is; without them such data isn't shown. */
ZELVO_API int Zelvo_SetSystemKeys(const unsigned char* text_key, const unsigned char* watermark_key);
/* Bytes that are pushed but not played yet; -1 also once a stream that was ended is played out. */
ZELVO_API int Zelvo_GetSourceBufferRemain(int port);
/* Drops what is pushed but not shown yet, as before pushing another part of a recording. */
ZELVO_API int Zelvo_ResetSourceBuffer(int port);
/* Lets the callback of Zelvo_SetSourceBufCallBack come again. */
ZELVO_API int Zelvo_ResetSourceBufFlag(int port);
/* Decoded pictures that may wait for the screen, 1 to 50 (others: 6), set between opening and playing. Few for a
 * short delay, many for smooth play; 1 and a live stream: no clock, pictures are shown as they come. */
ZELVO_API int Zelvo_SetDisplayBuf(int port, unsigned int count);
/* 1 or 15 when that was set, else 6. */
ZELVO_API int Zelvo_GetDisplayBuf(int port);
/* Empties a buffer: 1 source, 3 pictures, 4 sound. */
ZELVO_API int Zelvo_ResetBuffer(int port, unsigned int type);
/* Size of a buffer: 1 and 2 source (bytes, of a stream), 3 pictures, 4 sound frames; 5 pictures and 6 sound frames
 * that wait. */
ZELVO_API int Zelvo_GetBufferValue(int port, unsigned int type);

/* ---------------------------------------------------------------- Play control */

/* Starts to play in a window; null plays without one. Goes on after a pause, a step or reverse play, and begins
 * again after Zelvo_Stop. */
ZELVO_API int Zelvo_Play(int port, void* window);
/* From inside a callback: playing ends, and the next call from outside tidies up. */
ZELVO_API int Zelvo_Stop(int port);
/* 1 pauses, 0 goes on. */
ZELVO_API int Zelvo_Pause(int port, unsigned int pause);
/* The next speed of 1/16, 1/8, 1/4, 1/2, 1, 2, 4, 8, 16; 0 behind the last. There is sound at speed 1 only. A live
 * stream stays at speed 1: it answers 1 and does nothing. */
ZELVO_API int Zelvo_Fast(int port);
ZELVO_API int Zelvo_Slow(int port);
ZELVO_API int Zelvo_SpeedNormal(int port);
/* One picture forward or, in an indexed file, back, which then stays. */
ZELVO_API int Zelvo_OneByOne(int port);
ZELVO_API int Zelvo_OneByOneBack(int port);
/* Plays an indexed file backwards; Zelvo_Play turns round again. */
ZELVO_API int Zelvo_ReversePlay(int port);
/* Draws the picture on screen once more, after its window was covered. */
ZELVO_API int Zelvo_RefreshPlay(int port);
ZELVO_API int Zelvo_RefreshPlayEx(int port, unsigned int region);
/* While nothing plays: 0 a steady frame rate (the recording's, times the speed), 1 (at first) the times that the
 * pictures carry. */
ZELVO_API int Zelvo_SetDisplayMode(int port, int mode);
/* 1: pictures follow the sound. */
ZELVO_API int Zelvo_SyncToAudio(int port, int on);
/* Timer of the steady frame rate, 1 or 2, before opening. */
ZELVO_API int Zelvo_SetTimerType(int port, unsigned int type);
ZELVO_API int Zelvo_GetTimerType(int port, unsigned int* type);
/* Ports of one group, 0 to 3, show at any time what was recorded at the same time; 0xFFFFFFFF leaves the group.
 * A group holds 16 ports; a stopped one stays in it. Not for MP4 and AVI files, which carry no calendar time. */
ZELVO_API int Zelvo_SetSycGroup(int port, unsigned int group);
/* Not supported: a group starts with the first picture that one of its ports shows. */
ZELVO_API int Zelvo_SetSycStartTime(int port, const ZELVO_SYSTEM_TIME* time);

/* ---------------------------------------------------------------- Position
 * Seeking works while a file plays, is paused or steps, and needs its index: register a function with
 * Zelvo_SetFileRefCallBack before opening, and wait for it to be called, or hand in the index of last time. */

/* Relative position, 0.0 to 1.0; 0.0 also when there is none. */
ZELVO_API int Zelvo_SetPlayPos(int port, float position);
ZELVO_API float Zelvo_GetPlayPos(int port);
/* Milliseconds since the start. */
ZELVO_API int Zelvo_SetPlayedTimeEx(int port, unsigned int time);
ZELVO_API int Zelvo_GetPlayedTimeEx(int port);
/* Seconds since the start. */
ZELVO_API int Zelvo_GetPlayedTime(int port);
/* Frames are counted from 0. */
ZELVO_API int Zelvo_SetCurrentFrameNum(int port, unsigned int frame);
ZELVO_API int Zelvo_GetCurrentFrameNum(int port);
/* Frames played: the current frame number plus 1. */
ZELVO_API int Zelvo_GetPlayedFrames(int port);
/* The key frame at or before a frame number (type 1) or a time in ms (type 2), and the one after it. */
ZELVO_API int Zelvo_GetKeyFramePos(int port, unsigned int value, unsigned int type, FRAME_POS* position);
ZELVO_API int Zelvo_GetNextKeyFramePos(int port, unsigned int value, unsigned int type, FRAME_POS* position);
/* Takes the file's index out, to hand it in right after the file is opened the next time. size: of the buffer, and
 * then of the index; too small a buffer, or null, answers 0 and the size it takes. */
ZELVO_API int Zelvo_GetRefValue(int port, unsigned char* buffer, unsigned int* size);
ZELVO_API int Zelvo_SetRefValue(int port, unsigned char* buffer, unsigned int size);

/* ---------------------------------------------------------------- The picture on screen */

/* Frames per second. */
ZELVO_API int Zelvo_GetCurrentFrameRate(int port);
ZELVO_API int Zelvo_GetCurrentFrameRateEx(int port, float* rate);
/* 352 x 288 as long as it isn't known. */
ZELVO_API int Zelvo_GetPictureSize(int port, int* width, int* height);
/* When it was recorded, packed: 6 bits year since 2000, 4 month, 5 day, 5 hour, 6 minute, 6 second. From 2032 on
 * that is a negative number, and -1 still means none. */
ZELVO_API int Zelvo_GetSpecialData(int port);
ZELVO_API int Zelvo_GetSystemTime(int port, ZELVO_SYSTEM_TIME* time);
/* Its number as the recording counts. */
ZELVO_API int Zelvo_GetAbsFrameNum(int port);
/* Type 1: the three numbers (double) that a recorder may add to each picture, 24 bytes. */
ZELVO_API int Zelvo_GetStreamAdditionalInfo(int port, unsigned int type, unsigned char* buffer, unsigned int* size);

/* ---------------------------------------------------------------- Sound
 * Is off until one of these functions switches it on, for what is open and has sound. */

/* Switches a port's sound on; it ends that of the port that had it. */
ZELVO_API int Zelvo_PlaySound(int port);
/* Ends it, whichever port has it; 0 when none has. */
ZELVO_API int Zelvo_StopSound(void);
/* Switches a port's sound on or off beside others. */
ZELVO_API int Zelvo_PlaySoundShare(int port);
ZELVO_API int Zelvo_StopSoundShare(int port);
/* 0 to 65535, 32767 at first. */
ZELVO_API int Zelvo_SetVolume(int port, unsigned short volume);
/* 0 also when there is none. */
ZELVO_API unsigned short Zelvo_GetVolume(int port);

/* ---------------------------------------------------------------- Decoding */

/* Leaves out pictures that no other needs, to save time: 0 none, 1 or 2 more and more. */
ZELVO_API int Zelvo_ThrowBFrameNum(int port, unsigned int number);
/* 0 all, 1 key frames only, 2 no video (and no seeking), 3 to 5 parts of smart-coded streams, 6 all of them. */
ZELVO_API int Zelvo_SetDecodeFrameType(int port, unsigned int type);
/* 1: damaged frames are not decoded. */
ZELVO_API int Zelvo_SkipErrorData(int port, int on);
/* 1: after a missing frame pictures come back with the next key frame. */
ZELVO_API int Zelvo_CheckDiscontinuousFrameNum(int port, int on);

/* ---------------------------------------------------------------- Display */

/* Flags: 1 the whole picture or 2 half its width and height, to save time; with 8 and 16 the filters of the
 * display. While playing, but 16 also before. */
ZELVO_API int Zelvo_SetDisplayType(int port, int type);
/* 0 also when nothing plays. */
ZELVO_API int Zelvo_GetDisplayType(int port);
/* Moves region 0 to another window while playing. */
ZELVO_API int Zelvo_SetVideoWindow(int port, unsigned int region, void* window);
/* Shows a part of the picture, at least 16 pixels wide and high, null for all of it. Regions 1 to 3 are windows of
 * their own, switched with enable. */
ZELVO_API int Zelvo_SetDisplayRegion(int port, unsigned int region, const tagZRRect* rect, void* window, int enable);
/* 0 a quarter turn to the left, 1 a quarter turn to the right, 2 a half turn, 0xFFFFFFFF none. */
ZELVO_API int Zelvo_SetRotateAngle(int port, unsigned int region, unsigned int angle);
/* 0 none to 6. */
ZELVO_API int Zelvo_SetImageSharpen(int port, unsigned int level);
/* Before playing: 3 draws pictures and 6 plays sound, as without this call. 1, 2, 4, 5 and 7 stand for engines of
 * other systems: they are taken, but show or play nothing here. */
ZELVO_API int Zelvo_SetDisplayEngine(int port, unsigned int engine);
/* Draws analysis data over the picture, or hides it: 1 rules and targets, 2 motion, 3 both. */
ZELVO_API int Zelvo_RenderPrivateData(int port, unsigned int kind, int on);

/* ---------------------------------------------------------------- Snapshots */

/* The picture on screen, while something plays, as a BMP of 32 bits a pixel. The buffer has width x height x 4 + 54
 * bytes or more, else ZELVO_SMALL_BUFFER. A picture of 704 x 240 or 704 x 288 counts as one field: every snapshot and
 * conversion of it has twice the height, and its BMP needs twice the room, else ZELVO_BUFFER_FULL. */
ZELVO_API int Zelvo_GetBMP(int port, unsigned char* buffer, unsigned int buffer_size, unsigned int* size);
/* The same as a JPEG, in a buffer of width x height x 3 / 2 bytes or more. */
ZELVO_API int Zelvo_GetJPEG(int port, unsigned char* buffer, unsigned int buffer_size, unsigned int* size);
/* 0 to 100 for all ports, 80 at first and for a port that is closed; others mean 80. Always 1. */
ZELVO_API int Zelvo_SetJpegQuality(int quality);
/* A part of the picture on screen; its width and height are rounded down to multiples of 16. */
ZELVO_API int Zelvo_GetCropBMP(int port, CROP_PIC_INFO* info);
ZELVO_API int Zelvo_GetCropJPEG(int port, CROP_PIC_INFO* info);

/* Converts a picture that the application holds, as callbacks give it; type 3 YV12, 1 UYVY (BMP only).
 * Sides from 32 to 6000. */
ZELVO_API int Zelvo_ConvertToJpeg(char* data, int size, int width, int height, int type, char* out, int capacity,
                                  int* length);
ZELVO_API int Zelvo_ConvertToBmp(char* data, int size, int width, int height, int type, char* out, int capacity,
                                 int* length);
/* Into a new file, which stays empty when the picture can't be converted. */
ZELVO_API int Zelvo_ConvertToJpegFile(char* data, int size, int width, int height, int type, char* path);
ZELVO_API int Zelvo_ConvertToBmpFile(char* data, int size, int width, int height, int type, char* path);
ZELVO_API int ZElvo_ConvertToBmpFile(char* data, int size, int width, int height, int type, char* path);

/* ---------------------------------------------------------------- Callbacks
 * A null function removes a callback; one that is running may still return later. Closing the port's file or stream
 * forgets them all. Buffers are valid until the callback returns.
 *
 * They come on the player's own threads: one reads and decodes, another displays. What a function does while it is
 * called, such as showing the picture of a step or a seek, calls back on the thread of its caller.
 *
 * A callback may call every function: it gets its answer, or ZELVO_ORDER_ERROR when another thread is at work on the
 * port and may be waiting for this very callback. From inside a callback open, close and free always answer that;
 * from a decode callback also what moves the position backwards or empties buffers. */

/* On the display thread, after each picture was drawn: draw on top of it. context is the drawing context of
 * the region's window. */
typedef void (*ZelvoDrawCB)(int port, void* context, void* user);
ZELVO_API int Zelvo_RegisterDrawFun(int port, ZelvoDrawCB function, void* user);
ZELVO_API int Zelvo_RigisterDrawFun(int port, ZelvoDrawCB function, void* user);
ZELVO_API int Zelvo_RegisterDrawFunEx(int port, unsigned int region, ZelvoDrawCB function, void* user);
/* The same with the analysis data of the picture; in place of a draw function of region 0. */
typedef void (*ZelvoIVSDrawCB)(int port, void* context, FRAME_INFO* frame, SYNCDATA_INFO* data, void* user);
ZELVO_API int Zelvo_RegisterIVSDrawFunCB(int port, ZelvoIVSDrawCB function, void* user);

/* The index of the file is ready: on a thread of its own, or before Zelvo_OpenFile returns. Register it while nothing
 * is open; the file gets no index otherwise. A port that has one opens no streams. */
typedef void (*ZelvoFileRefCB)(int port, void* user);
ZELVO_API int Zelvo_SetFileRefCallBack(int port, ZelvoFileRefCB function, void* user);
/* On the thread that reads: the last picture was shown and the last sound played, of a file or of a stream that
 * was ended. Comes again when playing goes on after a seek. */
typedef void (*ZelvoFileEndCB)(int port, void* user);
ZELVO_API int Zelvo_SetFileEndCallback(int port, ZelvoFileEndCB function, void* user);
/* On the thread that reads the stream: threshold bytes or fewer, at most 102,400,000, wait to be played. Comes again
 * after Zelvo_ResetSourceBufFlag. Not for files. */
typedef void (*ZelvoSourceBufCB)(int port, unsigned int waiting, void* user, void* reserved);
ZELVO_API int Zelvo_SetSourceBufCallBack(int port, unsigned int threshold, ZelvoSourceBufCB function, void* user,
                                         void* reserved);

/* On the display thread: the picture that is shown, as YV12. One of the three at a time, else ZELVO_ORDER_ERROR. */
typedef void (*ZelvoDisplayCB)(int port, char* buffer, int size, int width, int height, int time_stamp, int type,
                               int reserved);
ZELVO_API int Zelvo_SetDisplayCallBack(int port, ZelvoDisplayCB function);
typedef void (*ZelvoDisplayExCB)(DISPLAY_INFO* picture);
ZELVO_API int Zelvo_SetDisplayCallBackEx(int port, ZelvoDisplayExCB function, void* user);
typedef void (*ZelvoDisplayInnerCB)(DISPLAY_INFOEX* picture);
ZELVO_API int Zelvo_SetDisplayInnerCB(int port, ZelvoDisplayInnerCB function, void* user);

/* On the thread that decodes: every decoded picture and sound frame, in order. Nothing is shown meanwhile. */
typedef void (*ZelvoDecCB)(int port, char* buffer, int size, FRAME_INFO* frame, void* user, int reserved);
ZELVO_API int Zelvo_SetDecCallBack(int port, ZelvoDecCB function);
ZELVO_API int Zelvo_SetDecCallBackMend(int port, ZelvoDecCB function, void* user);
/* The same, but the pictures are shown too, and each frame that fits is copied into the application's buffer. */
ZELVO_API int Zelvo_SetDecCallBackEx(int port, ZelvoDecCB function, char* buffer, int size);
ZELVO_API int Zelvo_SetDecCallBackExMend(int port, ZelvoDecCB function, char* buffer, int size, void* user);
/* What the decode callback gets, set before it is registered: 1 pictures, 2 sound, 3 (at first) both. */
ZELVO_API int Zelvo_SetDecCBStream(int port, unsigned int streams);

/* On the display thread: the watermark of a picture. */
typedef void (*ZelvoWatermarkCB)(int port, WATERMARK_INFO* watermark, void* user);
ZELVO_API int Zelvo_SetCheckWatermarkCallBack(int port, ZelvoWatermarkCB function, void* user);
/* On the thread that reads: how the stream is encrypted. type 0: when that changes, 1: with every frame. Not beside
 * Zelvo_SetDisplayCallBack. */
typedef void (*ZelvoEncryptTypeCB)(int port, ENCRYPT_INFO* info, void* user, int reserved);
ZELVO_API int Zelvo_SetEncryptTypeCallBack(int port, unsigned int type, ZelvoEncryptTypeCB function, void* user);
/* On the display thread: the picture has another size, see Zelvo_GetPictureSize. */
typedef void (*ZelvoEncTypeChangeCB)(int port, void* user);
ZELVO_API int Zelvo_SetEncTypeChangeCallBack(int port, ZelvoEncTypeChangeCB function, void* user);
/* Data that the stream carries beside pictures and sound: types 6, 7, 9, 16, 17, 257 and 259, which share one
 * function, on the thread that reads, 2049 on the display thread. */
typedef void (*ZelvoAdditionDataCB)(int port, AdditionDataInfo* data, void* user);
ZELVO_API int Zelvo_SetAdditionDataCallBack(int port, unsigned int type, ZelvoAdditionDataCB function, void* user);
/* On the thread that met it: something went wrong in stage type, see RunTimeInfo. The stages share one function. */
typedef void (*ZelvoRunTimeInfoCB)(int port, RunTimeInfo* info, void* user);
ZELVO_API int Zelvo_SetRunTimeInfoCallBackEx(int port, int type, ZelvoRunTimeInfoCB function, void* user);

/* ---------------------------------------------------------------- Fisheye cameras
 * A corrected view is a sub-port, 1 to 31, with a window of its own. Up to four ports have views. Failures have the
 * numbers from ZELVO_FISHEYE_ERROR on. */

/* Comes before all others. */
ZELVO_API int Zelvo_FEC_Enable(int port);
/* Closes all views. */
ZELVO_API int Zelvo_FEC_Disable(int port);
/* Makes a view for a camera that hangs at place, the same for all views of a port. */
ZELVO_API int Zelvo_FEC_GetPort(int port, unsigned int* sub_port, tagFECPlaceType place, tagFECCorrectType correction);
ZELVO_API int Zelvo_FEC_DelPort(int port, unsigned int sub_port);
/* What param->update names is set. */
ZELVO_API int Zelvo_FEC_SetParam(int port, unsigned int sub_port, tagFECParam* param);
ZELVO_API int Zelvo_FEC_GetParam(int port, unsigned int sub_port, tagFECParam* param);
ZELVO_API int Zelvo_FEC_SetWnd(int port, unsigned int sub_port, void* window);
/* On the display thread, after the view was drawn. */
typedef void (*ZelvoFECDrawCB)(void* user, uint32_t sub_port, uint32_t reserved, void* context, uint32_t width,
                               uint32_t height);
ZELVO_API int Zelvo_FEC_SetCallBack(int port, unsigned int sub_port, ZelvoFECDrawCB function, void* user);
/* The PTZ view whose outline encloses a point of the picture. Points have coordinates from 0 to 1. */
ZELVO_API int Zelvo_FEC_GetCurrentPTZPort(int port, float x, float y, unsigned int* sub_port);
/* The PTZ view whose outline stands out. */
ZELVO_API int Zelvo_FEC_SetCurrentPTZPort(int port, unsigned int sub_port);
ZELVO_API int Zelvo_FEC_SetPTZOutLineShowMode(int port, tagFECShowMode mode);
/* Where the centre of a PTZ view at point moves when the mouse drags its picture from one place to another. */
ZELVO_API int Zelvo_FEC_PTZ2Window(int port, unsigned int sub_port, tagPTZParam point, tagPTZParam from, tagPTZParam to,
                                   float* x, float* y);
/* The same for a drag in another view. */
ZELVO_API int Zelvo_FEC_PTZ2WindowEx(int port, unsigned int sub_port, unsigned int other, tagPTZParam point,
                                     tagPTZParam from, tagPTZParam to, float* x, float* y);
/* The next position of a PTZ view that scans round. */
ZELVO_API int Zelvo_FEC_Scan(int port, unsigned int sub_port, float step, float* x, float* y, tagFECPlaceType place);
/* Not supported, or ZELVO_PARA_OVER without a path. */
ZELVO_API int Zelvo_FEC_Capture(int port, unsigned int sub_port, unsigned int format, char* path);

/* ---------------------------------------------------------------- Image enhancement */

/* Switches modules on or off, VIE_... added up. The functions below need one that is on. */
ZELVO_API int Zelvo_VIE_SetModuConfig(int port, int modules, int on);
ZELVO_API int Zelvo_VIE_GetModuConfig(int port, int* modules);
/* The part of the picture that is enhanced, null for all of it; region is 0. Width and height are multiples of 16
 * from 32 on. */
ZELVO_API int Zelvo_VIE_SetRegion(int port, int region, tagZRRect* rect);
ZELVO_API int Zelvo_VIE_SetParaConfig(int port, _ZELVO_VIE_DYNPARAM_* param);
ZELVO_API int Zelvo_VIE_GetParaConfig(int port, _ZELVO_VIE_DYNPARAM_* param);

/* ---------------------------------------------------------------- For older applications */

/* 40, the size of a media header. */
ZELVO_API int Zelvo_GetFileHeadLength(void);
/* -1, 1, and functions that do nothing and answer 0. */
ZELVO_API int Zelvo_GetSparePortNum(void);
ZELVO_API int Zelvo_GetDDrawDeviceTotalNums(void);
ZELVO_API int Zelvo_InitDDraw(void* window);
ZELVO_API int Zelvo_RealeseDDraw(void);
ZELVO_API int Zelvo_InitDDrawDevice(void);
ZELVO_API void Zelvo_ReleaseDDrawDevice(void);
ZELVO_API int Zelvo_SetDDrawDevice(int port, unsigned int device);
ZELVO_API int Zelvo_SetDDrawDeviceEx(int port, unsigned int region, unsigned int device);
/* Not supported, or ZELVO_PARA_OVER when a value is above 128. 0 in any case. */
ZELVO_API int Zelvo_SetColor(int port, unsigned int region, int brightness, int contrast, int saturation, int hue);

/* Functions that exist so that older applications link: with whatever arguments, they answer the second value
 * and ZELVO_NOT_SUPPORTED. */
#define ZELVO_UNSUPPORTED_FUNCTIONS(X)  \
  X(Zelvo_OpenStreamEx, 0)              \
  X(Zelvo_CloseStreamEx, 0)             \
  X(Zelvo_InputVideoData, 0)            \
  X(Zelvo_InputAudioData, 0)            \
  X(Zelvo_InputFileHead, 0)             \
  X(Zelvo_GetFileSpecialAttr, 0)        \
  X(Zelvo_GetOverlayMode, 0)            \
  X(Zelvo_SetOverlayFlipMode, 0)        \
  X(Zelvo_SetPicQuality, 0)             \
  X(Zelvo_GetPictureQuality, 0)         \
  X(Zelvo_AdjustWaveAudio, 0)           \
  X(Zelvo_SetPlayMode, 0)               \
  X(Zelvo_GetColor, 0)                  \
  X(Zelvo_SetDeflash, 0)                \
  X(Zelvo_SetFileEndMsg, 0)             \
  X(Zelvo_SetVerifyCallBack, 0)         \
  X(Zelvo_SetEncChangeMsg, 0)           \
  X(Zelvo_SetGetUserDataCallBack, 0)    \
  X(Zelvo_EnableIVS, 0)                 \
  X(Zelvo_SetVideoSyncBuf, 0)           \
  X(Zelvo_SetIVSSyncBuf, 0)             \
  X(Zelvo_InitLastKeyBuf, 0)            \
  X(Zelvo_ReleaseLastKeyBuf, 0)         \
  X(Zelvo_PauseDecoder, 0)              \
  X(Zelvo_GetOriginalFrameCallBack, 0)  \
  X(Zelvo_SetIFrameCallBack, 0)         \
  X(Zelvo_GetThrowBFrameCallBack, 0)    \
  X(Zelvo_SetAudioCallBack, 0)          \
  X(Zelvo_SetDisplayBufAddtionalLen, 0) \
  X(Zelvo_MotionFlow, 0)                \
  X(Zelvo_RenderPrivateDataEx, 0)       \
  X(Zelvo_SetOverlayPriInfoFlag, 0)     \
  X(Zelvo_SetDecodeEngine, 0)           \
  X(Zelvo_GetSpecialDataEx, 0)          \
  X(Zelvo_GetLastKeyDataSize, -1)       \
  X(Zelvo_LockLastKeyBuf, -1)           \
  X(Zelvo_UnlockLastKeyBuf, -1)
#define ZELVO_DECLARE(name, failure) ZELVO_API int name(int port, ...);
ZELVO_UNSUPPORTED_FUNCTIONS(ZELVO_DECLARE)
#undef ZELVO_DECLARE
/* These two don't make a player for the port either. */
ZELVO_API int Zelvo_SetPreRecordFlag(int port, ...);
ZELVO_API int Zelvo_SetPreRecordCallBack(int port, ...);

#ifdef __cplusplus
}
#endif

#endif
