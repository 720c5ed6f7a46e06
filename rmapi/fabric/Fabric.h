// Sends requests to the fabric through a local port. Also finds the local port that can reach a remote port.
#pragma once

#include "RmDiag.h"
#include "RmParams.h"

// The functions below send a CT request. CT_Prep creates the buffers. The preamble of the request and of the reply is
// in host byte order, and the rest is in network byte order. The request is not modified. If the fabric rejects a
// request, this also counts as a reply.

// Sends the request through each online port in turn, until the fabric accepts it. Returns RM_STATUS_OK, or
// RM_STATUS_ERROR_LINK_UNAVAILABLE if the fabric accepts it from no port.
int IssueCtPassthruV2(HBA_NAME unused, const void* request, uint32_t size, void* reply, uint32_t replySize);
// Sends the request through the local port with this port name or node name. replySize contains the size of the buffer
// before the call, and the length of the reply after it. Returns:
// - RM_STATUS_OK if a reply was received
// - RM_STATUS_ERROR_INVALID_HANDLE if the name is unknown
// - RM_STATUS_ERROR_NOT_DOVOVE_PORT if the HBA API does not contain the port
// - RM_STATUS_ERROR_HBA_BUSY if another process holds the port
// - RM_STATUS_ERROR_LINK_DOWN if the port is not connected to a fabric
// - RM_STATUS_ERROR_LINK_UNAVAILABLE if the port cannot be opened
// - a result of the HBA API or of the driver library for all other failures
int IssueCtPassthruV3(HBA_NAME port, const void* request, uint32_t size, void* reply, uint32_t* replySize);
// Send the request through the given port. The first function uses the HBA API, the second one the driver library.
int IssueCtPassthruV2Low(HBA_NAME unused, const void* request, uint32_t size, void* reply, uint32_t replySize,
                         int hbaIndex, int board);
int IssueCtPassthruV3Low(HBA_NAME unused, const void* request, uint32_t size, void* reply, uint32_t* replySize,
                         int hbaIndex, int board);

// Reads the symbolic name that a node has registered with the name server. Returns RM_STATUS_ERROR if it has none, and
// RM_STATUS_ERROR_LINK_UNAVAILABLE if the name server accepts the request from no port.
int GetSymbolicNodeName(HBA_NAME unused, HBA_NAME node, char name[256]);
// Returns RM_STATUS_OK if the node was made by the maker of our adapters, and otherwise
// RM_STATUS_ERROR_NOT_DOVOVE_PORT. Checks the company id in the node name, and then the symbolic name.
int IsDovoveNodeName(HBA_NAME host, HBA_NAME node);
// Reads the priority levels that the fabric offers to the port. The list is empty if the fabric reports that it does
// not support them. Returns:
// - RM_STATUS_ERROR_LEVEL_PRIORITY_BY_SWITCH if the fabric does not support the request
// - RM_STATUS_ERROR if the fabric rejects the request for another reason, or if its reply is invalid
// - the failures of IssueCtPassthruV3
int GetFabricObject(HBA_NAME port, _RM_PRIORITY_LEVEL_LIST* list);

// Results of FCTraceRoute. The results from 33 to 39 also represent a status that the fabric has returned.
enum TraceRouteResult : int {
    TRACE_ROUTE_DONE = 0,
    TRACE_ROUTE_INCOMPLETE = 1,  // not all hops were received, or the fabric rejected the request for an unknown reason
    TRACE_ROUTE_FAILED = 27,
    TRACE_ROUTE_BUSY = 28,
    TRACE_ROUTE_NO_PORT = 31,
    TRACE_ROUTE_NOT_IN_HBA_API = 32,
    TRACE_ROUTE_NOT_SUPPORTED = 33,
    TRACE_ROUTE_REFUSED = 40,
    TRACE_ROUTE_NO_ROUTE = 41,  // the fabric explained its refusal: there is no route
};
// Traces the route from a local port to another port of the fabric. The fabric includes the token in later messages
// about this route.
int FCTraceRoute(HBA_NAME source, HBA_NAME destination, uint32_t token, _RM_DiagResultsFTR* results);

// Return the board number of a local port that can reach a remote port, or -1 if there is none. If a local port is
// found, it is stored, and later calls of MapRemoteToLocalHba return it again. RemapRemoteToLocalHba looks for another
// local port than the stored one, and returns the stored one if no other port can reach the remote port.
RM_API int MapRemoteToLocalHba(const uint8_t port[8]);
RM_API int RemapRemoteToLocalHba(const uint8_t port[8]);
