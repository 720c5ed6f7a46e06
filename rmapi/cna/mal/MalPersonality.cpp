#include "rmapi/cna/mal/MalPersonality.h"

#include "rmapi/cna/mal/MalActions.h"
#include "rmapi/cna/mal/MalRows.h"

// ---- Personalities

static MalNode findPersonalityNode(int32_t controller)
{
    return MalNode(controller) / "Personality";
}

// Copies the name, and fills the rest of the field with zeros. A name that fills the field has no final zero.
template <size_t N>
static void fillPersonalityName(char (&field)[N], std::string_view name)
{
    memset(field, 0, N);
    name.copy(field, N);
}

RM_STATUS MAL_GetAdapterPersonalityInfo(int32_t controller, PersonalityProp* personalities)
{
    // If the read fails, the service records one of these codes.
    constexpr int32_t AVAILABLE_NOT_READABLE = 176, CONFIGURED_NOT_READABLE = 177;
    if (!personalities)
        return RM_STATUS_ERROR_INVALID_ARG;
    const MalNode node = findPersonalityNode(controller);
    if (node.status())
        return node.status();
    struct {
        char CurrentPersonality[MAL_TEXT_SIZE], AvailablePersonalities[MAL_TEXT_SIZE],
            ConfiguredPersonality[MAL_TEXT_SIZE];
    } texts;
    if (const RM_STATUS failed = readProperties(
            node, {{MAL_TEXTS, {MEMBERS(&texts, CurrentPersonality, AvailablePersonalities, ConfiguredPersonality)}}}))
        return MalFailureRule{.codes = {{AVAILABLE_NOT_READABLE, RM_STATUS_ERROR_AVAILABLE_PERSONALITIES},
                                        {CONFIGURED_NOT_READABLE, RM_STATUS_ERROR_CONFIGURED_PERSONALITY}},
                              .fallbackStatus = RM_STATUS_ERROR_MAL}
            .convertToStatusForCaller(failed);

    fillPersonalityName(personalities->current, texts.CurrentPersonality);
    fillPersonalityName(personalities->configured, texts.ConfiguredPersonality);
    personalities->count = 0;
    for (const std::string& name : splitText(texts.AvailablePersonalities, "/"))
        if (personalities->count < MAL_MAX_PERSONALITIES)
            fillPersonalityName(personalities->available[personalities->count++], name);
    return RM_STATUS_OK;
}

RM_STATUS MAL_ChangeAdapterPersonality(int32_t controller, const char* name)
{
    // The service can return a failed status although it has changed the personality. Then it records the code
    // MAL_SUCCESS. The next two codes mean that the service has refused the name.
    constexpr int32_t INVALID_VALUE = 6, UNKNOWN_PERSONALITY = 151;
    if (!name)
        return RM_STATUS_ERROR_INVALID_ARG;
    return MalAction(findPersonalityNode(controller), "SetPersonality")
        .run({name}, {.codes = {{MAL_SUCCESS, RM_STATUS_OK},
                                {INVALID_VALUE, RM_STATUS_ERROR_PERSONALITY},
                                {UNKNOWN_PERSONALITY, RM_STATUS_ERROR_PERSONALITY}},
                      .fallbackStatus = RM_STATUS_ERROR_MAL});
}

// ---- Link configurations

static MalNode findLinkReconfigurationNode(int32_t controller)
{
    return MalNode(controller) / "LinkReconfiguration";
}

RM_STATUS MAL_GetPortLinkReconfigInfo(int32_t controller, MalLinkReconfigInfo* info)
{
    const MalNode node = findLinkReconfigurationNode(controller);
    std::vector<int32_t> tags;
    if (const RM_STATUS failed = node.listChildTags("LinkConfig", tags, MAL_MAX_LINK_CONFIGS))
        return failed;
    if (const RM_STATUS failed =
            readProperties(node, {{MAL_INTEGERS, {MEMBERS(info, ActiveLinkConfigID, ConfiguredLinkConfigID)}}}))
        return failed;
    info->count = 0;
    for (size_t i = 0; i < tags.size(); ++i) {
        MalLinkConfigEntry* entry = &info->entries[i];
        if (const RM_STATUS failed = readProperties(
                MalNode(tags[i]),
                {{MAL_INTEGERS, {MEMBERS(entry, linkConfigID)}}, {MAL_TEXTS, {MEMBERS(entry, LinkConfigDescription)}}}))
            return failed;
        // An entry with the ID 0 is unused. It remains in the list, so callers must look at all entries.
        if (entry->linkConfigID != 0)
            ++info->count;
    }
    return RM_STATUS_OK;
}

RM_STATUS MAL_SetPortLinkReConfigInfo(int32_t controller, uint32_t id, uint8_t factoryDefaults)
{
    // Both actions have an ID as their parameter, although the factory defaults do not depend on it.
    return MalAction(findLinkReconfigurationNode(controller),
                     factoryDefaults ? "SetLinkConfigFactoryDefaults" : "SetLinkConfigID")
        .run({int32_t(id)});
}
