#pragma once

#include "common/IntelInfo.h"
#include "common/IntelReader.h"

// Parsers of what traffic cameras found in their pictures. Each reads one record into its section and answers an
// IntelParseResult. A refused record may have changed the section.
uint32_t ITS_TARGET_LIST_sys_parse(IntelTargets* targets, const INTEL_RECORD& record);
uint32_t ITS_AID_INFO_sys_parse(IntelIncident* incident, const INTEL_RECORD& record);
uint32_t ITS_TPS_INFO_sys_parse(IntelLaneStatistics* statistics, const INTEL_RECORD& record);
uint32_t ITS_TPS_RULE_LIST_sys_parse(IntelLaneRules* rules, const INTEL_RECORD& record);
