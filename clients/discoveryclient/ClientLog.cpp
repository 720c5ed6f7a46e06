#include "daemon/SocketLog.h"

const LogPrefixes LOG_PREFIXES = {"HCD: ", "HCD: ERROR: "};
