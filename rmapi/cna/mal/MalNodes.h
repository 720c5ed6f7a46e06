// Finds nodes in the tree of the management service, and reads and writes their properties.
//
// After a failed step, the later steps return the same status, and do not call the service. So a caller only checks the
// last status:
//
//     return (MalNode(port) / "BaseT10G").set("NVPValue", std::to_string(nvp));
#pragma once

#include <string>
#include <vector>

#include "rmapi/cna/mal/Mal.h"

class MalNode {
public:
    explicit MalNode(int32_t tag) : m_tag(tag) {}

    RM_STATUS status() const { return m_status; }
    int32_t tag() const { return m_tag; }

    MalNode find(const char* name, MalLookup kind) const;
    MalNode operator/(const char* child) const { return find(child, MAL_CHILD); }
    // Finds a numbered child node: "LUN4", for example, if `type` is "LUN" and `number` is 4.
    MalNode findChildByNumber(const char* type, uint32_t number) const;

    // Reads a property from the service. `text` is empty if this fails. A text that does not fit into `bufferSize`
    // bytes with its final zero is cut.
    RM_STATUS get(const char* property, std::string& text, uint32_t bufferSize = MAL_TEXT_SIZE) const;
    RM_STATUS set(const char* property, const std::string& text) const;
    // Writes a property that find() has returned. With a separate call of find(), the caller can distinguish a missing
    // property from a failed write.
    RM_STATUS set(const MalNode& property, const std::string& text) const;

    // Makes the service read the properties of this node from the adapter again.
    MalNode refresh() const;
    // Returns a copy of this node. If the condition is false, the copy has the status `failureStatus`. But if this node
    // already has a failed status, the copy keeps that status.
    MalNode require(bool condition, RM_STATUS failureStatus) const;

    // These functions list the child nodes of a type. listChildNumbers() returns the numbers of all child nodes, and
    // listChildTags() returns the tags of the first `maxCount` child nodes.
    RM_STATUS listChildNumbers(const char* type, std::vector<uint32_t>& numbers) const;
    RM_STATUS listChildTags(const char* type, std::vector<int32_t>& tags, size_t maxCount = MAL_MAX_INSTANCES) const;

private:
    int32_t m_tag;
    RM_STATUS m_status = RM_STATUS_OK;
};

enum MalFunctionKind { MAL_PORT_CONFIGURATIONS = 0, MAL_NIC_FUNCTIONS = 1, MAL_ISCSI_FUNCTIONS = 2, MAL_LOGICAL = 3 };
enum MalTargetPart { MAL_TARGET_PORTALS = 0, MAL_SESSIONS = 1, MAL_LUNS = 2 };

// These functions list the tags of all nodes of one type below a node, for example all targets of an initiator. `count`
// is the capacity of `tags` before the call, and the number of tags afterwards. The functions return
// RM_STATUS_ERROR_SMALL_BUFFER for a capacity below MAL_MAX_INSTANCES. `kind` is a MalFunctionKind, and `part` a
// MalTargetPart.
RM_API RM_STATUS MAL_EnumerateBandcores(uint32_t* count, uint32_t* tags);
RM_API RM_STATUS MAL_EnumerateHbas(int32_t parent, int kind, uint32_t* count, uint32_t* tags);
RM_API RM_STATUS MAL_EnumerateTargets(int32_t initiator, uint32_t* count, uint32_t* tags);
RM_API RM_STATUS MAL_EnumerateTargetSubGroup(int32_t target, int part, uint32_t* count, uint32_t* tags);
RM_API RM_STATUS MAL_EnumerateSendTargetPortals(int32_t initiator, uint32_t* count, uint32_t* tags);
RM_API RM_STATUS MAL_EnumerateExtFatModules(int32_t controller, uint32_t* count, uint32_t* tags);
RM_API RM_STATUS MAL_EnumerateChannels(int32_t port, uint32_t* count, uint32_t* tags);
RM_API RM_STATUS MAL_EnumerateProfiles(int32_t controller, uint32_t* count, uint32_t* tags);
RM_API RM_STATUS MAL_EnumerateProtocols(int32_t profile, uint32_t* count, uint32_t* tags);
RM_API RM_STATUS MAL_EnumeratePMPorts(int32_t controller, const char* profile, uint32_t* count, uint32_t* tags);
RM_API RM_STATUS MAL_EnumeratePMPortFunctions(int32_t profilePort, uint32_t* count, uint32_t* tags);

// Finds the number of a child node: 4, for example, for the node "LUN4". Returns RM_STATUS_ERROR_PARAM_VALUE if no
// child node of this type has the tag.
RM_API RM_STATUS MAL_TagToInstance(int32_t parent, const char* type, int32_t tag, int32_t* instance);
