// Builders of the requests to the agents of other hosts: the remote side of the management API. Each builds one CT
// request, sends it, checks the reply and fills the caller's record in host order. They keep no state.
//
// This header only gathers those of the subjects.
#pragma once

#include "rmapi/remote/requests/RrmApiAttributes.h"
#include "rmapi/remote/requests/RrmApiDiagReads.h"
#include "rmapi/remote/requests/RrmApiDiagTests.h"
#include "rmapi/remote/requests/RrmApiBoot.h"
#include "rmapi/remote/requests/RrmApiLinks.h"
#include "rmapi/remote/requests/RrmApiFirmware.h"
#include "rmapi/remote/requests/RrmApiNames.h"
#include "rmapi/remote/requests/RrmApiNodeInfo.h"
#include "rmapi/remote/requests/RrmApiParams.h"
#include "rmapi/remote/requests/RrmApiPortControl.h"
#include "rmapi/remote/requests/RrmApiPorts.h"
#include "rmapi/remote/requests/RrmApiServices.h"
#include "rmapi/remote/requests/RrmApiVirtualPorts.h"
#include "rmapi/remote/requests/SpecialRequests.h"
#include "rmapi/remote/requests/cna/ChannelRequests.h"
#include "rmapi/remote/requests/cna/DcbRequests.h"
#include "rmapi/remote/requests/cna/EventLogRequests.h"
#include "rmapi/remote/requests/cna/FcoeRequests.h"
#include "rmapi/remote/requests/cna/IscsiRequests.h"
#include "rmapi/remote/requests/cna/NetworkRequests.h"
#include "rmapi/remote/requests/cna/NicRequests.h"
#include "rmapi/remote/requests/cna/ProfileRequests.h"
#include "rmapi/remote/requests/storage/RrmApiBindings.h"
#include "rmapi/remote/requests/storage/RrmApiDhchap.h"
#include "rmapi/remote/requests/storage/RrmApiLuns.h"
#include "rmapi/remote/requests/storage/RrmApiMultipath.h"
#include "rmapi/remote/requests/storage/RrmApiPortServices.h"
#include "rmapi/remote/requests/storage/RrmApiScsi.h"
