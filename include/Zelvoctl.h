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
 * Answers. Functions answer 1 when they did what their line says and 0 when not, unless the line says otherwise;
 * Zelvo_GetLastError tells why not. A function that answers a value answers -1 when it has none. Three refusals
 * hold everywhere and aren't repeated below: a null pointer or a value that the line doesn't name gives
 * ZELVO_PARA_OVER, a state that it doesn't name ZELVO_ORDER_ERROR, and asking a file for what only streams have, or
 * the reverse, ZELVO_NOT_SUPPORTED.
 *
 * States. A port is closed, open (after Zelvo_OpenFile or Zelvo_OpenStream), playing (from Zelvo_Play to Zelvo_Stop,
 * also while it pauses, steps or has reached the end) or stopped. A function whose line and section name no state
 * works in all of them. Closing forgets settings and callbacks, and opening first closes what is open: so make them
 * after opening, unless the line says "while closed".
 *
 * Threads. Any thread may call any function; calls for one port follow each other, calls for different ports run side
 * by side. A function copies what it is given, but for the buffer of Zelvo_SetDecCallBackEx.
 *
 * Windows are X11 window ids of the display that DISPLAY names, cast to void*; the picture fills them. The library puts
 * a window of its own inside, which covers what the application draws there: draw in a callback. Keys and the mouse
 * still reach the application's window. Regions are the up to four windows of one picture: 0 the main one, 1 to 3
 * further ones.
 *
 * Some troubles are also printed to standard output. Plain C99. */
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
  ZELVO_ORDER_ERROR = 2,  /* not in this state, no index, or not from inside this callback */
  ZELVO_DECODE_ERROR = 4, /* a frame did not decode */
  ZELVO_MEMORY_ERROR = 6, /* out of memory */
  ZELVO_END_OF_DATA = 7,  /* nothing left to play, or the file can't be read */
  ZELVO_BUFFER_FULL = 11, /* offer the data again later; a cropped snapshot doesn't fit */
  ZELVO_NOT_SUPPORTED = 16,
  ZELVO_NO_PICTURE = 22,     /* no picture on screen, or the library cannot draw */
  ZELVO_NEED_MORE_DATA = 31, /* push more of the stream first */
  ZELVO_BAD_PORT = 32,       /* not 0 to 499 */
  ZELVO_NO_KEY_FRAME = 33,   /* none behind the one asked about */
  ZELVO_SMALL_BUFFER = 34,   /* for a snapshot */
  /* To 117, for fisheye views: 101 not switched on, 102 no such view, 104 all 31 are open, 105 no such correction at
   * that place, 107 drawing failed, 108 a bad circle, 109 a value that this correction doesn't have, 111 a null
   * pointer, 112 a number outside 1 to 31, 113 a bad zoom, 114 four ports have views already, 115 switched on
   * already, 117 another place than that of the open views. */
  ZELVO_FISHEYE_ERROR = 100
};

/* ---------------------------------------------------------------- Records */

/* A date and time, as the recorder's clock had it. */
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
  uint32_t file_position; /* in bytes: the low and the high 32 bits; 0 in MP4 and AVI files */
  uint32_t file_position_high;
  uint32_t frame_number; /* as the index counts: from 1 in MP4 files and transport streams */
  uint32_t time_stamp;   /* ms */
} FRAME_POS;

typedef MP_CROP_PIC_INFO CROP_PIC_INFO;

/* What a frame holds. */
enum {
  ZELVO_TYPE_UYVY = 1,   /* only to be converted */
  ZELVO_TYPE_YV12 = 3,   /* width x height luma samples, then the V and the U plane, each half as wide and as high */
  ZELVO_TYPE_SOUND = 101 /* signed 16-bit samples, the channels in turn */
};

/* A decoded frame. */
typedef struct FRAME_INFO {
  uint32_t width;      /* sound: channels */
  uint32_t height;     /* sound: bits per sample */
  uint32_t time_stamp; /* ms */
  uint32_t type;       /* ZELVO_TYPE_... */
  uint32_t frame_rate; /* sound: samples per second */
  uint32_t frame_number;
} FRAME_INFO;

/* A picture that is being displayed; buffer holds size bytes of YV12. */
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
  const uint8_t* extra; /* the analysis record that goes with the picture, see SYNCDATA_INFO */
  uint32_t extra_length;
  uint32_t width;
  uint32_t height;
  uint32_t time_stamp;
  uint32_t type;
  void* user;
} DISPLAY_INFOEX;

/* Analysis data that belongs to the picture: kind 2 and a record of 95,944 bytes, the _INTEL_INFO of
 * ZelvoAnalysis.h; all 0 when there is none. */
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

/* How pictures and sound are encrypted, 0 for not. The top bit is set while there is no key for them. */
typedef struct ENCRYPT_INFO {
  uint32_t video;
  uint32_t audio;
  uint32_t has_key; /* 1: Zelvo_SetSecretKey gave one, be it right or wrong */
} ENCRYPT_INFO;

/* What cameras send beside pictures and sound. */
enum {
  ZELVO_DATA_MOTION_STATISTICS = 6,
  ZELVO_DATA_POSITION_TEXT = 7, /* of cash registers and vehicles */
  ZELVO_DATA_MOTION_POSITION = 9,
  ZELVO_DATA_AUTOME = 16,
  ZELVO_DATA_UAV = 17,
  ZELVO_DATA_THERMAL = 257,
  ZELVO_DATA_THERMAL_RAW = 259,
  ZELVO_DATA_OF_PICTURE = 2049 /* further data of the picture that is drawn */
};

typedef struct AdditionDataInfo {
  uint32_t type; /* ZELVO_DATA_...; motion statistics and thermal data have their sub-type here */
  uint32_t sub_type;
  uint32_t time_stamp;
  uint32_t length;
  const uint8_t* data;
} AdditionDataInfo;

enum { ZELVO_STAGE_SOURCE = 0, ZELVO_STAGE_SPLITTER = 1, ZELVO_STAGE_DECODER = 2, ZELVO_STAGE_RENDERER = 3 };
enum {
  ZELVO_REASON_HARDWARE_FAILED = 0, /* software goes on */
  ZELVO_REASON_UNDECODABLE = 1,     /* damaged or unknown video; told once until pictures come again */
  ZELVO_REASON_UNKNOWN_HEADER = 2,  /* a stream without a known media header */
  ZELVO_REASON_ENGINE_CHANGED = 3,
  ZELVO_REASON_NO_MEMORY = 4, /* pictures or sound are lost; the decoder stage tells it for all */
  ZELVO_REASON_ENCRYPTED = 5  /* a frame that can't be read */
};

/* Something that went wrong while playing goes on. */
typedef struct RunTimeInfo {
  uint32_t stage; /* ZELVO_STAGE_... */
  uint32_t flag;  /* 1 */
  uint32_t time_stamp;
  uint32_t frame_number;
  uint32_t reason; /* ZELVO_REASON_... */
  uint32_t reserved[3];
} RunTimeInfo;

/* ---------------------------------------------------------------- Ports
 * Every function makes the player of a port that has none, and the port is in use from then on: also
 * Zelvo_GetLastError after Zelvo_FreePort. Only Zelvo_GetPort makes sure that nobody else uses the port. */

/* Takes the lowest free port. 0 when all 500 are in use; no port keeps that reason. */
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

/* Opens a recording: MP4, MOV, AVI, a transport or program stream, or the recorders' own format. ZELVO_END_OF_DATA
 * when there is no such file, ZELVO_NOT_SUPPORTED for another format. Video that can't be decoded opens all the same,
 * and is told as ZELVO_REASON_UNDECODABLE while it plays. To seek in it, call Zelvo_SetFileRefCallBack first. */
ZELVO_API int Zelvo_OpenFile(int port, const char* path);
/* Stops and closes. A stream is closed too, but the answer is ZELVO_ORDER_ERROR. */
ZELVO_API int Zelvo_CloseFile(int port);
/* Length, to the nearest second. This and the next two need an open file, else -1 and ZELVO_ORDER_ERROR, and
 * tell nothing of one without video. */
ZELVO_API int Zelvo_GetFileTime(int port);
/* First and last moment of the recording as packed times, see Zelvo_GetSpecialData. 1, or -1. */
ZELVO_API int Zelvo_GetFileTimeEx(int port, unsigned int* start, unsigned int* end);
/* How many pictures it has. Transport streams and other makers' program streams don't say: -1 before there is an
 * index. */
ZELVO_API int Zelvo_GetFileTotalFrames(int port);

/* ---------------------------------------------------------------- Streams */

enum { ZELVO_MEDIA_HEADER_SIZE = 40 };
#define ZELVO_END_OF_STREAM 0xFFFFFFFFu

/* Opens a stream that the application pushes. header is the media header that begins it. A stream that has none
 * tells its format by its data: give its first 40 bytes, or null, and push it from its first byte. It starts to play
 * by itself once its format is known; AVI is refused then, and MP4 must have its index in front. Up to buffer_size
 * bytes wait between the application and the player, 51,200 to 102,400,000; 2 MiB do. */
ZELVO_API int Zelvo_OpenStream(int port, const unsigned char* header, unsigned int length, unsigned int buffer_size);
/* Opens a stream of RTP packets that a session description (SDP) describes; protocol is 1. Payload types, the
 * parameter sets of H.264 and H.265, the layer of MPEG-4 and the rate and channels of AAC are taken from it. The
 * other codecs must send their headers in the packets. */
ZELVO_API int Zelvo_OpenStreamAdvanced(int port, int protocol, _ZELVO_SESSION_INFO_* session, unsigned int buffer_size);
/* Pushes data of the stream in pieces of any size, RTP packets one by one and in their order: where the network mixes
 * them up, the application sorts them by their numbers. It takes all of it or, when the buffer has no room, nothing:
 * ZELVO_BUFFER_FULL, push it again later (more than the whole buffer holds never fits). While a live stream is paused
 * or stepped, its oldest data makes room, unless it was pushed again or asked for: that is a recording. Never waits
 * for the screen. A null buffer of length ZELVO_END_OF_STREAM ends the stream, until more is pushed. A media header,
 * pushed by itself, that tells of another coding opens the stream again and plays it with the same window, draw
 * function of region 0, key, open mode, speed and sound; other callbacks are forgotten, and so are the number of
 * display buffers and the data that still waited. ZELVO_ORDER_ERROR without an open stream. */
ZELVO_API int Zelvo_InputData(int port, const unsigned char* buffer, unsigned int length);
/* Stops and closes. A file is closed too, but the answer is ZELVO_ORDER_ERROR. */
ZELVO_API int Zelvo_CloseStream(int port);

enum {
  ZELVO_STREAM_LIVE = 0,     /* played as soon as it arrives; so after every closing */
  ZELVO_STREAM_LIKE_FILE = 1 /* played by its times and at any speed, such as a download */
};
/* While closed, before each opening. */
ZELVO_API int Zelvo_SetStreamOpenMode(int port, unsigned int mode);
ZELVO_API int Zelvo_GetStreamOpenMode(int port);
/* Key of an encrypted recording or stream until it is closed: type 1, and its length in bits, 8 to 128. Type 0
 * takes it back. A wrong key is taken too. */
ZELVO_API int Zelvo_SetSecretKey(int port, unsigned int type, const unsigned char* key, unsigned int length);
/* The recorders' keys for position texts (16 bytes) and watermarks (12 bytes), for all ports. Null leaves a
 * key as it is; without them such data isn't told. Always 1. */
ZELVO_API int Zelvo_SetSystemKeys(const unsigned char* text_key, const unsigned char* watermark_key);
/* Bytes that are pushed but not played yet, of a stream that isn't stopped; -1 also once it was ended and is played
 * out. */
ZELVO_API int Zelvo_GetSourceBufferRemain(int port);
/* Drops what is pushed but not shown yet, as before pushing another part of a recording. After this, a seek or a stop
 * an MP4 begins again with its first byte or, when it has fragments, with any of them. */
ZELVO_API int Zelvo_ResetSourceBuffer(int port);
/* Lets the callback of Zelvo_SetSourceBufCallBack come again. */
ZELVO_API int Zelvo_ResetSourceBufFlag(int port);
/* Decoded pictures that may wait for the screen, 1, 6 or 15 (others mean 6), set between opening and playing. 15 is for
 * a live stream that arrives unevenly; with 1 a live stream has no clock, and pictures are shown as they come. */
ZELVO_API int Zelvo_SetDisplayBuf(int port, unsigned int count);
/* 1 or 15 when that was set, else 6. */
ZELVO_API int Zelvo_GetDisplayBuf(int port);

enum {
  ZELVO_BUFFER_SOURCE = 1,   /* of a stream, in bytes */
  ZELVO_BUFFER_PICTURES = 3, /* decoded frames */
  ZELVO_BUFFER_SOUND = 4,
  ZELVO_BUFFER_PICTURES_WAITING = 5,
  ZELVO_BUFFER_SOUND_WAITING = 6
};
/* Empties one of the first three; pictures and sound once they have played. */
ZELVO_API int Zelvo_ResetBuffer(int port, unsigned int type);
/* How much one of the first three holds when it is full, or how many frames are waiting. 2 is the same as 1. */
ZELVO_API int Zelvo_GetBufferValue(int port, unsigned int type);

/* ---------------------------------------------------------------- Play control
 * From Zelvo_Stop to Zelvo_RefreshPlayEx they need a port that is playing. */

/* Plays what is open, forwards and at speed 1: from where it is after a pause, a step or reverse play, from the start
 * after Zelvo_Stop. At the end of a file it answers 1 and nothing moves: seek or stop first. Give the window every
 * time; null plays without one, and so does an id that is no window. */
ZELVO_API int Zelvo_Play(int port, void* window);
/* Switches the sound off and drops what waits; the window keeps the last picture. From inside a callback: playing
 * ends, and the next call from outside tidies up. */
ZELVO_API int Zelvo_Stop(int port);
/* 1 pauses, 0 goes on at the same speed and in the same direction, live with the newest pictures if any have come.
 * Twice the same is ZELVO_ORDER_ERROR, and so are both behind a step: only Zelvo_Play or a speed goes on from there.
 * Paused before anything was on screen, a port still shows its first picture. */
ZELVO_API int Zelvo_Pause(int port, unsigned int pause);
/* The next speed of 1/16, 1/8, 1/4, 1/2, 1, 2, 4, 8, 16; a pause or a step ends. They keep the speed, so at the last
 * one a picture that stands stays: ZELVO_ORDER_ERROR. There is sound at speed 1 only, and see ZELVO_DECODE_ALL. A live
 * stream stays at speed 1: it answers 1 and does nothing. */
ZELVO_API int Zelvo_Fast(int port);
ZELVO_API int Zelvo_Slow(int port);
ZELVO_API int Zelvo_SpeedNormal(int port);
/* One picture forward or, in a file with an index, back, which then stays; in reverse play the two change places.
 * ZELVO_ORDER_ERROR at the file's ends, ZELVO_NEED_MORE_DATA when a stream has no picture ready. */
ZELVO_API int Zelvo_OneByOne(int port);
ZELVO_API int Zelvo_OneByOneBack(int port);
/* Plays a file with an index backwards, without sound; Zelvo_Play turns round again. Of a stream the application then
 * pushes the groups of pictures, from the last to the first, and behind Zelvo_Play forwards again. Of the group on
 * screen only what follows in that direction is shown; behind a seek, Zelvo_ResetSourceBuffer or the end everything is.
 * A group of more than 400 pictures is thinned out; above 352 x 288 of more than 100, and from 1280 x 960 on of more
 * than 25. */
ZELVO_API int Zelvo_ReversePlay(int port);
/* Draws the picture on screen once more, after its window was covered. */
ZELVO_API int Zelvo_RefreshPlay(int port);
ZELVO_API int Zelvo_RefreshPlayEx(int port, unsigned int region);
/* While nothing plays: 0 a steady frame rate (the recording's, times the speed), 1 (at first) the times that the
 * pictures carry. */
ZELVO_API int Zelvo_SetDisplayMode(int port, int mode);
/* 1 (at first): the sound keeps step with the pictures. 0: it plays as it is decoded. */
ZELVO_API int Zelvo_SyncToAudio(int port, int on);
/* Timer of the steady frame rate, 1 (at first) or 2, while closed. */
ZELVO_API int Zelvo_SetTimerType(int port, unsigned int type);
ZELVO_API int Zelvo_GetTimerType(int port, unsigned int* type);
#define ZELVO_NO_GROUP 0xFFFFFFFFu
/* Ports of one group, 0 to 3, show at any time what was recorded at the same time. After opening; ZELVO_NO_GROUP, or
 * closing, leaves the group, stopping doesn't. ZELVO_NOT_SUPPORTED for MP4 and AVI files, which carry no calendar time,
 * and when the group has 16 ports. */
ZELVO_API int Zelvo_SetSycGroup(int port, unsigned int group);
/* Not supported: a group starts with the first picture that one of its ports shows. */
ZELVO_API int Zelvo_SetSycStartTime(int port, const ZELVO_SYSTEM_TIME* time);

/* ---------------------------------------------------------------- Position
 * While playing. A seek has shown its picture when it returns, and a paused port stays paused. To be exact it needs the
 * file's index: call Zelvo_SetFileRefCallBack before opening and wait for the callback, or hand in the index of last
 * time. Without one MP4 and AVI files answer ZELVO_NOT_SUPPORTED, and others go to about that place. A seek that finds
 * no picture answers 0. Where its picture is damaged it shows a good one near it, whose time is then told. In a file
 * whose clock is set back a time names no place: what needs one is refused, and a relative position leads to about that
 * place.
 *
 * In a stream that is played like a file, a seek by time or number drops what waits; the application then pushes the
 * data of the new place. */

/* Relative position in a file, 0.0 to 1.0. It is told in hundredths, and as 0.0 when there is none. */
ZELVO_API int Zelvo_SetPlayPos(int port, float position);
ZELVO_API float Zelvo_GetPlayPos(int port);
/* Milliseconds since the start; of a stream since the first picture that was pushed, and negative before it. */
ZELVO_API int Zelvo_SetPlayedTimeEx(int port, unsigned int time);
ZELVO_API int Zelvo_GetPlayedTimeEx(int port);
/* Seconds since the start, for positions that aren't in front of it. */
ZELVO_API int Zelvo_GetPlayedTime(int port);
/* Frames are counted from 0. Transport streams and other makers' program streams don't number theirs: pushed, they
 * tell 0. */
ZELVO_API int Zelvo_SetCurrentFrameNum(int port, unsigned int frame);
ZELVO_API int Zelvo_GetCurrentFrameNum(int port);
/* Frames played: the current frame number plus 1. */
ZELVO_API int Zelvo_GetPlayedFrames(int port);
enum { ZELVO_BY_FRAME = 1, ZELVO_BY_TIME = 2 };
/* The key frame at or before a frame number or a time in ms, and the one after it (ZELVO_NO_KEY_FRAME behind the
 * last). The file has an index, and need not play. */
ZELVO_API int Zelvo_GetKeyFramePos(int port, unsigned int value, unsigned int type, FRAME_POS* position);
ZELVO_API int Zelvo_GetNextKeyFramePos(int port, unsigned int value, unsigned int type, FRAME_POS* position);
/* Takes the file's index out, to hand it in right after the file is opened the next time. size: of the buffer, and
 * then of the index; too small a buffer, or null, answers 0 and the size it takes. A file that has an index takes no
 * other. */
ZELVO_API int Zelvo_GetRefValue(int port, unsigned char* buffer, unsigned int* size);
ZELVO_API int Zelvo_SetRefValue(int port, unsigned char* buffer, unsigned int size);

/* ---------------------------------------------------------------- The picture on screen
 * While playing, with or without a window. */

/* Frames per second as recorded, 25 when the recording doesn't tell. The second counts them by whole ms from one to the
 * next: 62.5 for 60 a second. */
ZELVO_API int Zelvo_GetCurrentFrameRate(int port);
ZELVO_API int Zelvo_GetCurrentFrameRateEx(int port, float* rate);
/* Answers 1 in any state, with 352 x 288 as long as the size isn't known: always before Zelvo_Play. */
ZELVO_API int Zelvo_GetPictureSize(int port, int* width, int* height);
/* When it was recorded, packed: 6 bits year since 2000, 4 month, 5 day, 5 hour, 6 minute, 6 second. From 2032 on
 * that is a negative number, and -1 still means none. Recordings without a calendar time, such as MP4 files, give
 * month and day 0, here and in the next. */
ZELVO_API int Zelvo_GetSpecialData(int port);
ZELVO_API int Zelvo_GetSystemTime(int port, ZELVO_SYSTEM_TIME* time);
/* Its number as the recording counts. */
ZELVO_API int Zelvo_GetAbsFrameNum(int port);
/* Type 1: the three numbers (double) that a recorder may add to each picture, 24 bytes, all 0 when it doesn't.
 * size: of the buffer, and then 24. Other types: ZELVO_NOT_SUPPORTED. */
ZELVO_API int Zelvo_GetStreamAdditionalInfo(int port, unsigned int type, unsigned char* buffer, unsigned int* size);

/* ---------------------------------------------------------------- Sound
 * Is off until one of these functions switches it on for what is open, and again after Zelvo_Stop. It comes out of
 * OpenAL's default device; without one, playing goes on in silence. */

/* Switches a port's sound on; it ends that of the port that had it. */
ZELVO_API int Zelvo_PlaySound(int port);
/* Ends it, whichever port has it; 0 when none has. */
ZELVO_API int Zelvo_StopSound(void);
/* Switch a port's sound on and off beside others. Off twice is ZELVO_ORDER_ERROR. */
ZELVO_API int Zelvo_PlaySoundShare(int port);
ZELVO_API int Zelvo_StopSoundShare(int port);
/* 0 to 65535, 32767 at first. */
ZELVO_API int Zelvo_SetVolume(int port, unsigned short volume);
/* 0 also when there is none. */
ZELVO_API unsigned short Zelvo_GetVolume(int port);

/* ---------------------------------------------------------------- Decoding */

/* Leaves out 0, 1 or 2 of the B pictures that older recorders pack into one frame of the private profile. */
ZELVO_API int Zelvo_ThrowBFrameNum(int port, unsigned int number);
enum {
  ZELVO_DECODE_ALL = 0, /* at first; but pictures of over 2,000,000 pixels at speed 8 and 16: key frames only */
  ZELVO_DECODE_KEY_FRAMES = 1,
  ZELVO_DECODE_NO_VIDEO = 2,      /* seeks and steps answer ZELVO_NOT_SUPPORTED */
  ZELVO_DECODE_FEWER_LAYERS = 3,  /* of a stream coded in layers; others are decoded whole */
  ZELVO_DECODE_FEWEST_LAYERS = 4, /* and 5 */
  ZELVO_DECODE_ALL_AT_ANY_SPEED = 6
};
ZELVO_API int Zelvo_SetDecodeFrameType(int port, unsigned int type);
/* Is accepted and changes nothing: what can't be taken apart or decoded is always passed over. */
ZELVO_API int Zelvo_SkipErrorData(int port, int on);
/* 1 (as after opening a stream): after a frame that didn't decode, pictures come back with the next key frame. */
ZELVO_API int Zelvo_CheckDiscontinuousFrameNum(int port, int on);

/* ---------------------------------------------------------------- Display */

enum {
  ZELVO_DISPLAY_WHOLE = 1,
  ZELVO_DISPLAY_HALF = 2,         /* half the width and height are drawn, to save time */
  ZELVO_DISPLAY_VERTICAL_SYNC = 8 /* added to either */
};
/* While playing in a window. 16, by itself, is taken before that too and changes nothing here. */
ZELVO_API int Zelvo_SetDisplayType(int port, int type);
/* 0 also when nothing plays. */
ZELVO_API int Zelvo_GetDisplayType(int port);
/* Moves region 0, and no other, to another window while playing; it shows the whole picture again. */
ZELVO_API int Zelvo_SetVideoWindow(int port, unsigned int region, void* window);
/* Shows a part of the picture, at least 16 pixels wide and high, null for all of it. Regions 1 to 3 are windows of
 * their own, switched with enable; a draw function that runs when its region is switched off may still return later.
 * Region 0 ignores window and enable. From Zelvo_Play until a picture was drawn, every part gives ZELVO_PARA_OVER. */
ZELVO_API int Zelvo_SetDisplayRegion(int port, unsigned int region, const tagZRRect* rect, void* window, int enable);
enum { ZELVO_ROTATE_LEFT = 0, ZELVO_ROTATE_RIGHT = 1, ZELVO_ROTATE_HALF = 2 };
#define ZELVO_ROTATE_NONE 0xFFFFFFFFu
/* Turns what a region shows by a quarter or a half. */
ZELVO_API int Zelvo_SetRotateAngle(int port, unsigned int region, unsigned int angle);
/* Sharpens what the windows show: 0 (at first) not, to 6. */
ZELVO_API int Zelvo_SetImageSharpen(int port, unsigned int level);
/* Before playing: 3 draws pictures and 6 plays sound, as without this call. 1, 2, 4, 5 and 7 stand for engines of
 * other systems: they are taken, but Zelvo_Play then answers ZELVO_NOT_SUPPORTED (1, 2) or nothing is heard. The choice
 * outlasts closing. */
ZELVO_API int Zelvo_SetDisplayEngine(int port, unsigned int engine);
enum { ZELVO_DRAW_ANALYSIS = 1 /* rules and targets */, ZELVO_DRAW_MOTION = 2 };
/* Draws what the camera found over the picture, or hides it: either kind or their sum, else ZELVO_NOT_SUPPORTED. */
ZELVO_API int Zelvo_RenderPrivateData(int port, unsigned int kind, int on);

/* ---------------------------------------------------------------- Snapshots */

/* The picture on screen, while something plays, as a BMP of 32 bits a pixel. The buffer has width x height x 4 + 54
 * bytes or more, else ZELVO_SMALL_BUFFER; size tells how many were written. Nothing that the windows add is in it: no
 * turn, no part, no analysis data. A picture of 704 x 288 or 704 x 240 is one field: every snapshot and conversion of
 * it is twice as high, and its BMP needs twice the room, else ZELVO_BUFFER_FULL. Snapshots keep the picture's
 * samples: those in video range, 16 to 235, are paler than the window. */
ZELVO_API int Zelvo_GetBMP(int port, unsigned char* buffer, unsigned int buffer_size, unsigned int* size);
/* The same as a JPEG, in a buffer of width x height x 3 / 2 bytes or more. */
ZELVO_API int Zelvo_GetJPEG(int port, unsigned char* buffer, unsigned int buffer_size, unsigned int* size);
/* 0 to 100 for all ports, 80 at first and for a port that is closed; others mean 80. Always 1. */
ZELVO_API int Zelvo_SetJpegQuality(int quality);
/* A part of the picture on screen; its width and height, 32 or more, are rounded down to multiples of 16.
 * ZELVO_BUFFER_FULL when it doesn't fit. */
ZELVO_API int Zelvo_GetCropBMP(int port, CROP_PIC_INFO* info);
ZELVO_API int Zelvo_GetCropJPEG(int port, CROP_PIC_INFO* info);

/* Converts a picture that the application holds, as callbacks give it: ZELVO_TYPE_YV12 with sides from 32 to 6000,
 * or, into a BMP only, ZELVO_TYPE_UYVY from 96 x 64 to 3840 x 3072. length tells how many bytes of out were written.
 * These have no port, and leave no reason. */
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
 * forgets them all, and none is running once that or Zelvo_FreePort has returned. Buffers are valid until the callback
 * returns, and the player waits for that.
 *
 * They come on the player's own threads: one reads and decodes (very large pictures on several), another displays.
 * What a function does while it is called, such as showing the picture of a step or a seek, calls back on the thread of
 * its caller.
 * What stops, closes, seeks, steps or turns round waits for a callback that is running: don't call it with a lock that
 * the callback needs.
 *
 * A callback may call every function: it gets its answer, or ZELVO_ORDER_ERROR when another thread is at work on the
 * port and may be waiting for this very callback. From inside a callback open, close and free always answer that;
 * from one on the thread that reads or decodes, the end callback aside, also what seeks, steps, turns round or empties
 * buffers. */

/* On the display thread, after each picture was drawn into the region's window: draw on top of it. The window's
 * OpenGL ES 2 context is current on the thread, and context is null. The viewport is the whole window, so
 * glGetIntegerv(GL_VIEWPORT) tells its size; blending, all tests and masks are off, and no buffer is bound. What is set
 * there needn't be set back. A picture that stands still is drawn again twice a second. */
typedef void (*ZelvoDrawCB)(int port, void* context, void* user);
ZELVO_API int Zelvo_RegisterDrawFun(int port, ZelvoDrawCB function, void* user);
ZELVO_API int Zelvo_RigisterDrawFun(int port, ZelvoDrawCB function, void* user);
ZELVO_API int Zelvo_RegisterDrawFunEx(int port, unsigned int region, ZelvoDrawCB function, void* user);
/* The same for region 0 with the analysis data of the picture, which the library then doesn't draw. This or the
 * functions above, else ZELVO_ORDER_ERROR. */
typedef void (*ZelvoIVSDrawCB)(int port, void* context, FRAME_INFO* frame, SYNCDATA_INFO* data, void* user);
ZELVO_API int Zelvo_RegisterIVSDrawFunCB(int port, ZelvoIVSDrawCB function, void* user);

/* The index of the file is ready: for MP4 before Zelvo_OpenFile returns; for all others, AVI too, on a thread of its
 * own when the whole file was read. Register it while closed, anew for each file; the file gets no index otherwise. A
 * port that has one opens no streams. */
typedef void (*ZelvoFileRefCB)(int port, void* user);
ZELVO_API int Zelvo_SetFileRefCallBack(int port, ZelvoFileRefCB function, void* user);
/* On the thread that reads: the last picture was shown and the last sound played, of a file or of a stream that
 * was ended. Comes again when playing goes on after a seek. */
typedef void (*ZelvoFileEndCB)(int port, void* user);
ZELVO_API int Zelvo_SetFileEndCallback(int port, ZelvoFileEndCB function, void* user);
/* On the thread that reads the stream: threshold bytes or fewer, at most 102,400,000, wait to be played, or only the
 * beginning of a picture. Comes again after Zelvo_ResetSourceBufFlag. Not for files. */
typedef void (*ZelvoSourceBufCB)(int port, unsigned int waiting, void* user, void* reserved);
ZELVO_API int Zelvo_SetSourceBufCallBack(int port, unsigned int threshold, ZelvoSourceBufCB function, void* user,
                                         void* reserved);

/* On the display thread: the picture that is shown, as YV12, also without a window. One of the three at a time, else
 * ZELVO_ORDER_ERROR. With the third the library leaves the drawing of analysis data to the application. */
typedef void (*ZelvoDisplayCB)(int port, char* buffer, int size, int width, int height, int time_stamp, int type,
                               int reserved);
ZELVO_API int Zelvo_SetDisplayCallBack(int port, ZelvoDisplayCB function);
typedef void (*ZelvoDisplayExCB)(DISPLAY_INFO* picture);
ZELVO_API int Zelvo_SetDisplayCallBackEx(int port, ZelvoDisplayExCB function, void* user);
typedef void (*ZelvoDisplayInnerCB)(DISPLAY_INFOEX* picture);
ZELVO_API int Zelvo_SetDisplayInnerCB(int port, ZelvoDisplayInnerCB function, void* user);

/* On the thread that decodes: every picture in the order of display and, while the port's sound is on, every sound
 * frame; ahead of their time by what the buffers hold. Not the picture of a seek or a step back. The window and the
 * loudspeaker get nothing meanwhile, but the player keeps its pace. What the function writes to a picture may show in
 * snapshots. */
typedef void (*ZelvoDecCB)(int port, char* buffer, int size, FRAME_INFO* frame, void* user, int reserved);
ZELVO_API int Zelvo_SetDecCallBack(int port, ZelvoDecCB function);
ZELVO_API int Zelvo_SetDecCallBackMend(int port, ZelvoDecCB function, void* user);
/* The same, but pictures are shown and sound is heard too. Each frame that fits is copied into the application's
 * buffer, which may be null and else must live until the callback is replaced or forgotten. */
ZELVO_API int Zelvo_SetDecCallBackEx(int port, ZelvoDecCB function, char* buffer, int size);
ZELVO_API int Zelvo_SetDecCallBackExMend(int port, ZelvoDecCB function, char* buffer, int size, void* user);
enum { ZELVO_CALLBACK_PICTURES = 1, ZELVO_CALLBACK_SOUND = 2, ZELVO_CALLBACK_BOTH = 3 };
/* What the decode callback gets, both at first. Set before it is registered. */
ZELVO_API int Zelvo_SetDecCBStream(int port, unsigned int streams);

/* On the display thread: the watermark of a picture. One that comes in a frame of its own is told on the thread that
 * reads as well, with found 0; without the recorder's key of Zelvo_SetSystemKeys, or with a wrong one, never: the
 * recording looks as if it had no such watermarks. */
typedef void (*ZelvoWatermarkCB)(int port, WATERMARK_INFO* watermark, void* user);
ZELVO_API int Zelvo_SetCheckWatermarkCallBack(int port, ZelvoWatermarkCB function, void* user);
enum { ZELVO_ENCRYPT_EVERY_CHANGE = 0, ZELVO_ENCRYPT_FIRST = 1 /* the first encrypted frame only */ };
/* On the thread that reads: how the stream is encrypted; never for one that isn't. ZELVO_ORDER_ERROR while
 * Zelvo_SetDisplayCallBack has a function, ZELVO_NOT_SUPPORTED once the recorders' own format plays. */
typedef void (*ZelvoEncryptTypeCB)(int port, ENCRYPT_INFO* info, void* user, int reserved);
ZELVO_API int Zelvo_SetEncryptTypeCallBack(int port, unsigned int type, ZelvoEncryptTypeCB function, void* user);
/* On the display thread: the first picture was shown, or one of another size, see Zelvo_GetPictureSize. */
typedef void (*ZelvoEncTypeChangeCB)(int port, void* user);
ZELVO_API int Zelvo_SetEncTypeChangeCallBack(int port, ZelvoEncTypeChangeCB function, void* user);
/* Data of one type, ZELVO_DATA_..., on the thread that reads; the last registration holds. ZELVO_DATA_OF_PICTURE has a
 * function of its own beside that, on the display thread. Other types: ZELVO_NOT_SUPPORTED. */
typedef void (*ZelvoAdditionDataCB)(int port, AdditionDataInfo* data, void* user);
ZELVO_API int Zelvo_SetAdditionDataCallBack(int port, unsigned int type, ZelvoAdditionDataCB function, void* user);
/* On the thread that met it: something went wrong in stage type, ZELVO_STAGE_... The stages share one function. The
 * splitters of MP4, AVI and the own format tell nothing, and answer ZELVO_NOT_SUPPORTED once they play. */
typedef void (*ZelvoRunTimeInfoCB)(int port, RunTimeInfo* info, void* user);
ZELVO_API int Zelvo_SetRunTimeInfoCallBackEx(int port, int type, ZelvoRunTimeInfoCB function, void* user);

/* ---------------------------------------------------------------- Fisheye cameras
 * A corrected view is a sub-port, 1 to 31, with a window of its own. Up to four ports have views. Failures have the
 * numbers from ZELVO_FISHEYE_ERROR on. */

/* Comes before all others. */
ZELVO_API int Zelvo_FEC_Enable(int port);
/* Closes all views. */
ZELVO_API int Zelvo_FEC_Disable(int port);
/* Makes a view for a camera that hangs at place, the same for all views of a port. ZELVO_NOT_SUPPORTED for a place or
 * a correction that doesn't exist. */
ZELVO_API int Zelvo_FEC_GetPort(int port, unsigned int* sub_port, tagFECPlaceType place, tagFECCorrectType correction);
/* Closes a view. */
ZELVO_API int Zelvo_FEC_DelPort(int port, unsigned int sub_port);
/* What param->update names is set. */
ZELVO_API int Zelvo_FEC_SetParam(int port, unsigned int sub_port, tagFECParam* param);
/* Fills in all of it; update names what the view has. */
ZELVO_API int Zelvo_FEC_GetParam(int port, unsigned int sub_port, tagFECParam* param);
/* The window that shows the view, null for none. */
ZELVO_API int Zelvo_FEC_SetWnd(int port, unsigned int sub_port, void* window);
/* On the display thread, after the view was drawn. */
typedef void (*ZelvoFECDrawCB)(void* user, uint32_t sub_port, uint32_t reserved, void* context, uint32_t width,
                               uint32_t height);
ZELVO_API int Zelvo_FEC_SetCallBack(int port, unsigned int sub_port, ZelvoFECDrawCB function, void* user);
/* The PTZ view whose outline encloses a point of the picture. Points have coordinates from 0 to 1. */
ZELVO_API int Zelvo_FEC_GetCurrentPTZPort(int port, float x, float y, unsigned int* sub_port);
/* The PTZ view whose outline stands out. */
ZELVO_API int Zelvo_FEC_SetCurrentPTZPort(int port, unsigned int sub_port);
/* FEC_OUTLINE_BORDER at first. */
ZELVO_API int Zelvo_FEC_SetPTZOutLineShowMode(int port, tagFECShowMode mode);
/* Where the centre of a PTZ view at point moves when the mouse drags its picture from one place to another. */
ZELVO_API int Zelvo_FEC_PTZ2Window(int port, unsigned int sub_port, tagPTZParam point, tagPTZParam from, tagPTZParam to,
                                   float* x, float* y);
/* The same for a drag in another view. */
ZELVO_API int Zelvo_FEC_PTZ2WindowEx(int port, unsigned int sub_port, unsigned int other, tagPTZParam point,
                                     tagPTZParam from, tagPTZParam to, float* x, float* y);
/* The next position of a PTZ view that scans: step radians round the centre or, on a wall, step to and fro. Like the
 * two above it only calculates; Zelvo_FEC_SetParam moves the view. */
ZELVO_API int Zelvo_FEC_Scan(int port, unsigned int sub_port, float step, float* x, float* y, tagFECPlaceType place);
/* Not supported, or ZELVO_PARA_OVER without a path. */
ZELVO_API int Zelvo_FEC_Capture(int port, unsigned int sub_port, unsigned int format, char* path);

/* ---------------------------------------------------------------- Image enhancement */

/* Switches modules on or off, VIE_... added up. They work from the next picture on, also for snapshots, when
 * there is a window or a display callback. The functions below need one that is on. */
ZELVO_API int Zelvo_VIE_SetModuConfig(int port, int modules, int on);
ZELVO_API int Zelvo_VIE_GetModuConfig(int port, int* modules);
/* The part of the picture that is enhanced, null for all of it; region is 0. Width and height are multiples of 16
 * from 32 on. */
ZELVO_API int Zelvo_VIE_SetRegion(int port, int region, tagZRRect* rect);
/* The values of the modules that param->modules names; all are set, or none. */
ZELVO_API int Zelvo_VIE_SetParaConfig(int port, _ZELVO_VIE_DYNPARAM_* param);
ZELVO_API int Zelvo_VIE_GetParaConfig(int port, _ZELVO_VIE_DYNPARAM_* param);

/* ---------------------------------------------------------------- For older applications */

/* ZELVO_MEDIA_HEADER_SIZE. */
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
