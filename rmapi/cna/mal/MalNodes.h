// The way to a node or a property of the service's tree, and the lists of nodes.
//
// A step that fails is carried along, and nothing more is asked of the service: whoever uses the end of the way gets
// the first failure.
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
    MalNode findInstance(const char* type, uint32_t number) const;

    // Lookup and access in one. A text that was not read is empty; room counts its end.
    RM_STATUS get(const char* property, std::string& text, uint32_t bufferSize = MAL_TEXT_SIZE) const;
    RM_STATUS set(const char* property, const std::string& text) const;
    RM_STATUS set(const MalNode& property, const std::string& text) const;  // where the two failures differ
    MalNode refresh() const;
    MalNode require(bool condition, RM_STATUS failureStatus) const;  // a step that asks the service nothing

    // The children of a type: their numbers, or the tags of the first so many.
    RM_STATUS listChildNumbers(const char* type, std::vector<uint32_t>& numbers) const;
    RM_STATUS listChildTags(const char* type, std::vector<int32_t>& tags, size_t maxCount = MAL_MAX_INSTANCES) const;

private:
    int32_t m_tag;
    RM_STATUS m_status = RM_STATUS_OK;
};

enum MalFunctionKind { MAL_PORT_CONFIGURATIONS = 0, MAL_NIC_FUNCTIONS = 1, MAL_ISCSI_FUNCTIONS = 2, MAL_LOGICAL = 3 };
enum MalTargetPart { MAL_TARGET_PORTALS = 0, MAL_SESSIONS = 1, MAL_LUNS = 2 };

// The tags of all nodes of a type. count is the room, at least MAL_MAX_INSTANCES (else 29), then how many there are.
// 21 for an unknown kind or part.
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

// The number in the name of a child. 21: no child of the type has the tag.
RM_API RM_STATUS MAL_TagToInstance(int32_t parent, const char* type, int32_t tag, int32_t* instance);
