#pragma once

#include "common/JpegTables.h"
