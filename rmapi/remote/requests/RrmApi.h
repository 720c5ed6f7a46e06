// Builders of the requests to the agents of other hosts: the remote side of the management API. Each builds one CT
// request, sends it, checks the reply and fills the caller's record in host order. They keep no state.
//
// This header only gathers those of the subjects.
#pragma once

#include "rmapi/remote/requests/IscsiRequests.h"
#include "rmapi/remote/requests/RrmApiAttributes.h"
#include "rmapi/remote/requests/RrmApiBindings.h"
#include "rmapi/remote/requests/RrmApiNames.h"
#include "rmapi/remote/requests/RrmApiNodeInfo.h"
#include "rmapi/remote/requests/RrmApiParams.h"
#include "rmapi/remote/requests/RrmApiPortControl.h"
#include "rmapi/remote/requests/RrmApiPorts.h"
#include "rmapi/remote/requests/RrmApiServices.h"
#include "rmapi/remote/requests/RrmApiVirtualPorts.h"
#include "rmapi/remote/requests/SpecialRequests.h"
