// Records that only converged adapters use. Their layouts come with the capabilities that fill them.
#pragma once

#include <cstdint>

#include "RmCna.h"
#include "RmDiag.h"
