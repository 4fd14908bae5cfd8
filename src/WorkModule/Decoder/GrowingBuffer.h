#pragma once

#include "ZR_CrossPlatformLib/GrowingBuffer.h"
