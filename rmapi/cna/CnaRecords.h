// Gathers the public records that the model of converged adapters fills. It declares none of its own.
#pragma once

#include <cstdint>

#include "RmCna.h"
#include "RmDiag.h"
