#pragma once

#include "common/IntelInfo.h"
#include "common/IntelReader.h"

// Parsers of what intelligent cameras found in their pictures. Each reads one record into its section and answers
// an IntelParseResult. A refused record may have changed the section; members that a record doesn't carry stay.

// Targets.
uint32_t IVS_META_DATA_sys_parse(IntelTargets* targets, const INTEL_RECORD& record);
// The region in which faces are looked for.
uint32_t IVS_FACE_DETECT_RULE_sys_parse(IntelFaceRegion* region, const INTEL_RECORD& record);
// Records with or without a header that tells how many entries there may be. One whose header names another kind
// than that of the section is refused.
uint32_t IVS_DATA_sys_parse(IntelEvent* event, const INTEL_RECORD& record);
uint32_t IVS_DATA_sys_parse(IntelRules* rules, const INTEL_RECORD& record);
uint32_t IVS_DATA_sys_parse(IntelEventList* list, const INTEL_RECORD& record);
