#pragma once

#include "FileOperator/IFileOpSource.h"

// Paths of more characters are refused.
constexpr size_t kLongestPath = 256;

// Finds out a file's format and describes it. Null when there is no playing it; throws std::bad_alloc.
std::shared_ptr<IFileOpSource> AnalyzeFile(const char* path);
