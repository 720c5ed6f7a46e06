#include "rmapi/cna/mal/MalNodes.h"

#include <algorithm>
#include <cstring>
#include <span>

// ---- One node

// Finds a child node, a property or an action of this node. If this fails, or if this node has not been found itself,
// the result has the status of the failure.
MalNode MalNode::find(const char* name, MalLookup kind) const
{
    MalNode found(0);
    found.m_status = m_status ? m_status : MAL_get_node_tag(m_tag, name, &found.m_tag, kind);
    return found;
}

// Finds a numbered child node, for example "LUN4".
MalNode MalNode::findChildByNumber(const char* type, uint32_t number) const
{
    return *this / (type + std::to_string(number)).c_str();
}

// Reads the text of a property.
RM_STATUS MalNode::get(const char* name, std::string& text, uint32_t bufferSize) const
{
    text.clear();
    const MalNode property = find(name, MAL_PROPERTY);
    if (property.m_status)
        return property.m_status;
    char value[MAL_TEXT_SIZE] = "";
    bufferSize = std::min(bufferSize, MAL_TEXT_SIZE);
    if (const RM_STATUS failed = MAL_get_property_val(m_tag, property.m_tag, value, bufferSize))
        return failed;
    text.assign(value, strnlen(value, bufferSize - 1));
    return RM_STATUS_OK;
}

// Writes the text of a property.
RM_STATUS MalNode::set(const char* name, const std::string& text) const
{
    return set(find(name, MAL_PROPERTY), text);
}

// Writes the text of a property that find() has returned. A text that is too long is cut.
RM_STATUS MalNode::set(const MalNode& property, const std::string& text) const
{
    if (property.m_status)
        return property.m_status;
    const std::string value = text.substr(0, MAL_TEXT_SIZE - 1);
    return MAL_set_property_val(m_tag, property.m_tag, value.c_str(), uint32_t(value.size()));
}

// Makes the service read this node from the adapter again. Returns a copy of the node, whose status shows whether this
// has succeeded.
MalNode MalNode::refresh() const
{
    MalNode node = *this;
    if (!m_status)
        node.m_status = MAL_refresh_group(m_tag);
    return node;
}

// Returns a copy of this node, which has the status `failureStatus` if the condition is false.
MalNode MalNode::require(bool condition, RM_STATUS failureStatus) const
{
    MalNode node = *this;
    if (!m_status && !condition)
        node.m_status = failureStatus;
    return node;
}

// Lists the numbers in the names of the child nodes, for example 0 and 4 for "LUN0" and "LUN4".
RM_STATUS MalNode::listChildNumbers(const char* type, std::vector<uint32_t>& numbers) const
{
    numbers.clear();
    uint32_t listed[MAL_MAX_INSTANCES];
    uint32_t count = MAL_MAX_INSTANCES;
    if (const RM_STATUS failed = m_status ? m_status : MAL_get_valid_instances(m_tag, type, listed, &count))
        return failed;
    numbers.assign(listed, listed + std::min(count, MAL_MAX_INSTANCES));
    return RM_STATUS_OK;
}

RM_STATUS MalNode::listChildTags(const char* type, std::vector<int32_t>& tags, size_t maxCount) const
{
    tags.clear();
    std::vector<uint32_t> numbers;
    if (const RM_STATUS failed = listChildNumbers(type, numbers))
        return failed;
    numbers.resize(std::min(numbers.size(), maxCount));
    for (const uint32_t number : numbers) {
        const MalNode child = findChildByNumber(type, number);
        if (child.m_status)
            return child.m_status;
        tags.push_back(child.m_tag);
    }
    return RM_STATUS_OK;
}

// ---- Lists of nodes

namespace {
// Describes which nodes listTagsOfChildNodes() lists.
struct ListedNodes {
    const char* type;                              // for example "LUN"; null if the caller has selected an unknown type
    std::initializer_list<const char*> path = {};  // the names of the nodes between `parent` and the listed nodes
    bool refreshFirst = false;
};
}  // namespace

static RM_STATUS listTagsOfChildNodes(int32_t parent, const ListedNodes& listed, uint32_t* count, uint32_t* tags)
{
    if (*count < MAL_MAX_INSTANCES)
        return RM_STATUS_ERROR_SMALL_BUFFER;
    if (!listed.type)
        return RM_STATUS_ERROR_PARAM_VALUE;
    MalNode node(parent);
    for (const char* name : listed.path)
        node = node / name;
    if (listed.refreshFirst)
        node = node.refresh();
    if (node.status())
        return node.status();

    const uint32_t capacity = *count;
    if (const RM_STATUS failed = MAL_get_valid_instances(node.tag(), listed.type, tags, count))
        return failed;
    *count = std::min(*count, capacity);  // never read after the end of `tags`, even if the service reports more nodes
    // `tags` contains the numbers of the nodes now. Replace each number by the tag of its node.
    for (uint32_t& numberOrTag : std::span(tags, *count)) {
        const MalNode child = node.findChildByNumber(listed.type, numberOrTag);
        if (child.status())
            return child.status();
        numberOrTag = uint32_t(child.tag());
    }
    return RM_STATUS_OK;
}

// Returns null if there is no type with this index.
static const char* findNodeTypeByIndex(int index, std::initializer_list<const char*> types)
{
    return size_t(index) < types.size() ? types.begin()[index] : nullptr;
}

// "Bandcore" is the service's name for a controller.
RM_STATUS MAL_EnumerateBandcores(uint32_t* count, uint32_t* tags)
{
    return listTagsOfChildNodes(MAL_ROOT, {"Bandcore"}, count, tags);
}

RM_STATUS MAL_EnumerateHbas(int32_t parent, int kind, uint32_t* count, uint32_t* tags)
{
    // MalFunctionKind numbers the types in this order.
    const char* type = findNodeTypeByIndex(
        kind, {"PortDiscoveryAndConfiguration", "NICPhysicalHBA", "iSCSIPhysicalHBA", "LogicalHBA"});
    return listTagsOfChildNodes(parent, {type}, count, tags);
}

RM_STATUS MAL_EnumerateTargets(int32_t initiator, uint32_t* count, uint32_t* tags)
{
    return listTagsOfChildNodes(initiator, {"Target"}, count, tags);
}

RM_STATUS MAL_EnumerateTargetSubGroup(int32_t target, int part, uint32_t* count, uint32_t* tags)
{
    // MalTargetPart numbers the types in this order.
    return listTagsOfChildNodes(target, {findNodeTypeByIndex(part, {"TargetPortal", "Session", "LUN"})}, count, tags);
}

RM_STATUS MAL_EnumerateSendTargetPortals(int32_t initiator, uint32_t* count, uint32_t* tags)
{
    return listTagsOfChildNodes(initiator, {.type = "SendTargetPortal", .path = {"Discovery"}}, count, tags);
}

RM_STATUS MAL_EnumerateExtFatModules(int32_t controller, uint32_t* count, uint32_t* tags)
{
    return listTagsOfChildNodes(controller, {.type = "ExtFATModule", .path = {"ExtFATData"}}, count, tags);
}

RM_STATUS MAL_EnumerateChannels(int32_t port, uint32_t* count, uint32_t* tags)
{
    return listTagsOfChildNodes(port, {.type = "Channel", .path = {"ChannelManagement"}, .refreshFirst = true}, count,
                                tags);
}

RM_STATUS MAL_EnumerateProfiles(int32_t controller, uint32_t* count, uint32_t* tags)
{
    return listTagsOfChildNodes(controller, {.type = "Profile", .path = {"ProfileManagement"}}, count, tags);
}

RM_STATUS MAL_EnumerateProtocols(int32_t profile, uint32_t* count, uint32_t* tags)
{
    return listTagsOfChildNodes(profile, {"Protocol"}, count, tags);
}

// Lists the ports in a profile. "PM" stands for profile management.
RM_STATUS MAL_EnumeratePMPorts(int32_t controller, const char* profile, uint32_t* count, uint32_t* tags)
{
    return listTagsOfChildNodes(controller, {.type = "Port", .path = {"ProfileManagement", profile}}, count, tags);
}

RM_STATUS MAL_EnumeratePMPortFunctions(int32_t profilePort, uint32_t* count, uint32_t* tags)
{
    return listTagsOfChildNodes(profilePort, {"Function"}, count, tags);
}

RM_STATUS MAL_TagToInstance(int32_t parent, const char* type, int32_t tag, int32_t* instance)
{
    const MalNode node(parent);
    std::vector<uint32_t> numbers;
    if (const RM_STATUS failed = node.listChildNumbers(type, numbers))
        return failed;
    for (const uint32_t number : numbers) {
        const MalNode child = node.findChildByNumber(type, number);
        if (child.status())
            return child.status();
        if (child.tag() == tag) {
            *instance = int32_t(number);
            return RM_STATUS_OK;
        }
    }
    return RM_STATUS_ERROR_PARAM_VALUE;
}
