// Includes the public headers whose records the model of converged adapters fills.
#pragma once

#include <cstdint>

#include "RmCna.h"
#include "RmDiag.h"
