// Records that only converged adapters use. Their layouts come with the capabilities that fill them.
#pragma once

#include <cstdint>

#include "RmCna.h"

struct _RM_CNA_EVENT_LOG;
struct RM_BEACON_STATE;
struct rm_diag_results;
struct _RM_TDR_RESULTS;
struct RM_PersonalityInfo;
struct rmvntagconfigInfo;

enum RM_DIAG_TEST : int;
enum RM_PHY_SPEED_MODE : int { PHY_SPEED_DEFAULT = 1, PHY_SPEED_AUTO = 2, PHY_SPEED_FORCE = 3 };
