#include "daemon/SocketLog.h"

const LogBeginnings LOG_BEGINNINGS = {"HCD: ", "HCD: ERROR: "};
