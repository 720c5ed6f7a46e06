// Records that only converged adapters use. Their layouts come with the capabilities that fill them.
#pragma once

#include <cstdint>

#include "RmCna.h"

struct RM_BEACON_STATE;
struct rm_diag_results;
struct _RM_TDR_RESULTS;
struct rmvntagconfigInfo;

enum RM_DIAG_TEST : int;
