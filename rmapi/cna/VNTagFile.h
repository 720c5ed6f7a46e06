// The file from which a converged adapter takes its VN-Tag configuration.
#pragma once

#include "RmDiag.h"

// Ends the path inside its field. 4 for a request without a file, 200 when that cannot be opened, 428 for one whose
// length no configuration has.
RM_STATUS checkVNTagFile(rmvntagconfigInfo* info);
