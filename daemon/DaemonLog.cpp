#include "daemon/SocketLog.h"

const LogBeginnings LOG_BEGINNINGS = {"DD: ", "DD: ERROR:"};
