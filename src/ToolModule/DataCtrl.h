#pragma once

#include <cstdint>
#include <memory>

#include "ZR_CrossPlatformLib/ZR_Memory.h"
#include "ZR_CrossPlatformLib/ZR_Thread.h"
#include "common/MediaTypes.h"

// What a queued frame is.
enum DataKind : uint32_t {
  kDataVideo = 0,
  kDataNoPicture = 1,  // never becomes the held frame
  kDataAudio = 2,
  kDataPrivate = 3,
};

// A frame in a queue, exchanged as a whole. Its buffers are 64-byte aligned, belong to the node and are used
// again for later frames.
struct DATA_NODE {
  uint8_t* data;       // or a surface of the hardware decoder, which stays the decoder's
  uint8_t* companion;  // the second stream's surface that belongs to the picture
  uint8_t* extra;      // the analysis record of the picture's time, or the frame record of a pre-record list
  uint8_t* watermark;
  uint32_t data_capacity;  // 0 while data is a surface
  uint32_t data_length;
  uint32_t extra_capacity;
  uint32_t extra_length;
  uint32_t watermark_capacity;
  uint32_t watermark_length;
  uint32_t kind;
  union {
    RENDER_PARA frame;
    _WAVE_INFO_TAG wave;  // kDataAudio
  };

  // Make room; false when memory is short, and then the node is as it was.
  bool ReserveData(uint32_t size);
  bool ReserveExtra(uint32_t size);
  bool ReserveWatermark(uint32_t size);
  // Makes data a surface of the hardware decoder.
  void SetSurface(uint8_t* surface);
  // Copies the watermark of a frame description and points the node's own description to the copy.
  bool SetFrame(const RENDER_PARA& description);
  bool HasFrame() const { return data && (data_length != 0 || data_capacity == 0); }
  // Forgets the frame and keeps the buffers.
  void Clear();
  void Release();
};

// Swaps two nodes. 0 when there is nothing to swap.
int DoExchangeNode(DATA_NODE* a, DATA_NODE* b);

// A ring of frames and, behind it, the held frame: the one that was read last, which stays on screen. Without
// a lock; CDataCtrl adds it.
class CDataList {
 public:
  CDataList(int mode, uint32_t engine, uint32_t type);
  ~CDataList() { ReleaseDataList(); }
  CDataList(const CDataList&) = delete;
  CDataList& operator=(const CDataList&) = delete;

  uint32_t InitDataList(uint32_t count, uint32_t buffer_size, uint32_t extra_size);
  void ReleaseDataList();
  // A change drops all frames: those of one engine mean nothing to the other.
  void SetDecodeEngine(uint32_t engine);

  bool IsCanWrite() const;
  bool IsCanRead(bool ignore_mark) const;
  DATA_NODE* GetSpareNode();
  DATA_NODE* GetNextSpareNode();
  int CommitWrite();
  DATA_NODE* GetNodeData();
  int CommitRead();
  DATA_NODE* GetHangDataNode();
  void ClearBufferList();
  void ClearHandNode();

  int SwitchHT();
  void ThrowHalfData();

  uint32_t GetEleCount() const { return static_cast<uint32_t>(ring_size_ - 1); }
  uint32_t GetSpareNodeCount() const;
  uint32_t GetDataNodeCount() const;
  DATA_NODE* GetHeadDataNode();
  DATA_NODE* GetNextDataNode();
  DATA_NODE* GetTailDataNode();
  // The queued frame number position, counted from the oldest.
  DATA_NODE* At(uint32_t position) { return &Node(read_ + static_cast<int>(position)); }

 private:
  int AdjustIndex(int index) const;
  int Distance(int from, int to) const { return AdjustIndex(to - from); }
  DATA_NODE& Node(int index) const { return nodes_[static_cast<size_t>(AdjustIndex(index))]; }
  DATA_NODE& Held() const { return nodes_[static_cast<size_t>(ring_size_)]; }
  // The mark of a list that collects pictures for reverse play stands where reading stops.
  int StartMark() const { return mode_ == 1 ? read_ : -1; }

  DATA_NODE* ForWriting(DATA_NODE& node);

  int write_ = 0;
  int read_ = 0;
  int ring_size_ = 10;  // one slot stays empty
  int cursor_ = 0;
  int mark_ = -1;
  bool hold_pending_ = true;            // the frame read last must still become the held frame
  const uint8_t* untouched_ = nullptr;  // the one buffer that nothing has been written to
  const int mode_;
  bool hardware_;  // nodes are built without data buffers
  std::unique_ptr<DATA_NODE[]> nodes_;
};

// A queue of frames between a writing and a reading thread, every operation atomic.
//
// Writing: GetSpareNode, fill the node, CommitWrite. Reading: GetDataNode, use the frame, CommitRead. The
// node belongs to the writer or the reader until the commit. A commit after a ClearBufferList that came between
// answers 0 and changes nothing.
class CDataCtrl {
 public:
  // mode 0: a plain queue, 1: collects pictures for reverse play. engine 0: frames are copied, 1: they are
  // surfaces of the hardware decoder, in lists of type 0 and 4 only.
  CDataCtrl(uint32_t count, uint32_t buffer_size, int mode, uint32_t engine, uint32_t type);

  // 0, MP_E_PARAMETER for a buffer size of 0, MP_E_NO_MEMORY. The first InputMainData does it otherwise.
  uint32_t Init();
  uint32_t Release();
  uint32_t SetDecodeEngine(uint32_t engine);

  // Queues a copy of a frame. MP_E_NO_ROOM when the queue is full.
  uint32_t InputMainData(uint8_t* data, uint32_t length, const uint8_t* extra, uint32_t extra_length, uint32_t kind,
                         const RENDER_PARA* description);
  uint32_t InputMainData(uint8_t* data, uint32_t length, const uint8_t* extra, uint32_t extra_length, uint32_t kind,
                         const _WAVE_INFO_TAG* description);

  DATA_NODE* GetSpareNode();
  DATA_NODE* GetNexSpareNode();  // the one behind it, for a writer that fills two
  int CommitWrite();
  DATA_NODE* GetDataNode();
  int CommitRead();
  // The frame read last, null when there is none.
  DATA_NODE* GetHangDataNode();
  uint32_t ClearBufferList();
  uint32_t ClearHandNode();

  // Reverse play: turns the frames round that were collected since the last call, and lets them be read.
  int SwitchHT();
  // Drops every second frame collected since.
  void ThrowHalfData();

  // Frames that fit, free places, queued frames; 0xFFFFFFFF before the queue is built.
  uint32_t GetEleCount();
  uint32_t GetSpareNodeCount();
  uint32_t GetDataNodeCount();

  // A walk through the queued frames, oldest first.
  DATA_NODE* GetHeadDataNode();
  DATA_NODE* GetNextDataNode();
  DATA_NODE* GetTailDataNode();
  // The frame of that time: 0, 0x80000012 when there is none, MP_E_NOT_READY before the queue is built.
  uint32_t FindDataNodeBySameTime(uint32_t time, DATA_NODE** found);
  uint32_t FindDataNodeBySameAbsTime(uint32_t time, DATA_NODE** found);
  uint32_t FindDataNodeByTime(uint32_t time, DATA_NODE** found, uint32_t tolerance);
  uint32_t FindDataNodeByAbsTime(uint32_t time, DATA_NODE** found, uint32_t tolerance);

  int ExchangeNode(DATA_NODE* a, DATA_NODE* b) { return DoExchangeNode(a, b); }

 private:
  uint32_t FindSame(uint32_t RENDER_PARA::*field, uint32_t time, DATA_NODE** found);
  uint32_t FindNearest(uint32_t RENDER_PARA::*field, uint32_t time, DATA_NODE** found, uint32_t tolerance);
  template <typename Describe>
  uint32_t Queue(uint8_t* data, bool surface, uint32_t length, const uint8_t* extra, uint32_t extra_length,
                 uint32_t kind, Describe describe);

  const uint32_t count_;
  uint32_t buffer_size_;
  const int mode_;
  uint32_t engine_;
  const uint32_t type_;
  std::unique_ptr<CDataList> list_;
  CMPMutex mutex_;
};
