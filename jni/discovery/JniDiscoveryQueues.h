// The events of the cached adapter list, kept in a slot for each client of the front end until it polls them.
#pragma once

// For the bridge's load: no slot is in use, each is for local ports only, and all are empty.
void openDiscEventQueues();
// For its unload, when the list calls back no more: no slot is in use or for local ports only, and all are empty.
void closeDiscEventQueues();
