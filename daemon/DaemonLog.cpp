#include "daemon/SocketLog.h"

const LogPrefixes LOG_PREFIXES = {"DD: ", "DD: ERROR:"};
