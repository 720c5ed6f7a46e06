/* The management API: reads and changes adapter ports of this host and of others.
 *
 * RM_InitLib comes first, RM_ExitLib last. Before the start this host has no ports (RM_GetAllNodeAddr gives 0 and an
 * empty list, most calls for a port give 2), and other hosts are not asked (mostly 1011). A call that takes a host
 * address (RmHost.h) and a port runs here when the port is one of this host's, whatever host is named. For any other
 * port it asks the agent of the named host, or gives 1 or 2 when that is this host. It blocks until the answer is
 * there. Every call returns a status (RmStatus.h). The caller owns all buffers; sizes and counts are the room on the
 * way in and what was used, or is needed, on the way out.
 *
 * This header only gathers those of the subjects, where each call stands beside its records. */
#ifndef RM_API_H
#define RM_API_H

#include "RmAdapterInfo.h"
#include "RmAttributes.h"
#include "RmBindings.h"
#include "RmBoot.h"
#include "RmChip.h"
#include "RmCim.h"
#include "RmCna.h"
#include "RmDhchap.h"
#include "RmDiag.h"
#include "RmEncryption.h"
#include "RmFirmware.h"
#include "RmFirmwareLog.h"
#include "RmHost.h"
#include "RmIscsi.h"
#include "RmLibrary.h"
#include "RmLunAttributes.h"
#include "RmLuns.h"
#include "RmMultipath.h"
#include "RmNames.h"
#include "RmNvme.h"
#include "RmParams.h"
#include "RmPortControl.h"
#include "RmPortEvents.h"
#include "RmProductData.h"
#include "RmReport.h"
#include "RmScsi.h"
#include "RmServices.h"
#include "RmStorage.h"
#include "RmVirtualMachines.h"
#include "RmVirtualPorts.h"

#endif
