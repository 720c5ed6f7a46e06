/**
 * @file
 * The management API: reads and changes the adapter ports of this host and of remote hosts.
 *
 * This header only includes the others. Each of them declares the functions and records of one subject.
 *
 * How to use the library:
 * - Call RM_InitLib() first and RM_ExitLib() last (see RmLibrary.h). The program must run as root, unless secure
 *   management is enabled.
 * - RM_GetAllNodeAddr() lists the ports of a host (see RmStorage.h). Most other functions take a host and one of its
 *   ports.
 * - Each function blocks until its result is available. Only diagnostic tests run in the background (see RmDiag.h).
 *   Several threads can call functions at the same time.
 * - Most functions return a status code (see RmStatus.h). RmHost.h explains the failures that they share, how to make
 *   the address of a remote host, and what an "older" and a "newer" adapter is.
 * - The caller allocates and frees all buffers. Most sizes and counts are in-out parameters: the caller passes the
 *   capacity of the buffer, and receives the size that was used or that is needed.
 */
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
