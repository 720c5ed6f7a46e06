// Includes the public headers that define the records of converged adapters.
#pragma once

#include <cstdint>

#include "RmCna.h"
#include "RmDiag.h"
