// Reads and writes login options and CHAP settings. Initiators, discovery portals and targets all have them.
#include "rmapi/cna/iscsi/MalInitiator.h"
#include "rmapi/cna/mal/MalActions.h"

// `prefix` is the first part of the node's name, for example "Target" for the node "TargetLoginOptions".
static MalNode findLoginOptionsNode(int32_t owner, const char* prefix)
{
    return MalNode(owner) / (prefix + std::string("LoginOptions")).c_str();
}

// ---- Login options

RM_STATUS MAL_GetGroup_LoginOptions(int32_t owner, const char* prefix, MAL_LoginOptions* options)
{
    // Each member receives the property that has the same name.
    return readProperties(findLoginOptionsNode(owner, prefix),
                          {{MAL_TEXTS, {MEMBERS(options, DataDigest, HeaderDigest, ImmediateData, InitialR2T)}}});
}

// Writes all options that are not empty. A refusal of InitialR2T is not reported. The reason for this exception is not
// known.
static RM_STATUS writeLoginOptions(int32_t owner, const char* prefix, const MAL_LoginOptions& options)
{
    const struct {
        const char* name;
        std::string text;
        bool mayBeRefused = false;  // if true, the caller does not learn that the service has refused the value
    } values[] = {{"DataDigest", copyFieldText(options.DataDigest)},
                  {"HeaderDigest", copyFieldText(options.HeaderDigest)},
                  {"ImmediateData", copyFieldText(options.ImmediateData)},
                  {"InitialR2T", copyFieldText(options.InitialR2T), /* mayBeRefused */ true}};
    const MalNode node = findLoginOptionsNode(owner, prefix);
    if (node.status())
        return node.status();
    RM_STATUS firstFailure = RM_STATUS_OK;
    for (const auto& [name, text, mayBeRefused] : values) {
        if (text.empty())
            continue;
        // If the service does not even have the property, stop here. If it only refuses the new value, it can still
        // accept the other options, so continue.
        const MalNode property = node.find(name, MAL_PROPERTY);
        if (property.status())
            return property.status();
        const RM_STATUS status = node.set(property, text);
        if (!firstFailure && !mayBeRefused)
            firstFailure = status;
    }
    return firstFailure;
}

RM_STATUS MAL_SetiSCSILoginOptions(int32_t initiator, const MAL_LoginOptions* options)
{
    return writeLoginOptions(initiator, "Initiator", *options);
}

RM_STATUS MAL_SetSendTargetPortalLoginOptions(int32_t portal, const MAL_LoginOptions* options)
{
    return writeLoginOptions(portal, "SendTargetPortal", *options);
}

RM_STATUS MAL_SetTargetLoginOptions(int32_t target, const MAL_LoginOptions* options)
{
    return writeLoginOptions(target, "Target", *options);
}

// ---- Authentication

RM_STATUS MAL_GetGroup_Authentication(int32_t authentication, MAL_AuthOptions* options)
{
    return readProperties(
        MalNode(authentication),
        {{MAL_TEXTS,
          {MEMBERS(options, AuthenticationMethod, InitiatorCHAPName, InitiatorSecret, TargetCHAPName, TargetSecret)}}});
}

// Reads the CHAP settings of `owner`. `prefix` is the first part of the node's name, for example "Target" for the node
// "TargetLoginOptions".
RM_STATUS readAuthentication(int32_t owner, const char* prefix, MAL_AuthOptions& options)
{
    const MalNode node = findLoginOptionsNode(owner, prefix) / "Authentication";
    return node.status() ? node.status() : MAL_GetGroup_Authentication(node.tag(), &options);
}

static bool isValidOrEmptySecret(const char (&secret)[20])
{
    constexpr size_t MIN_LENGTH = 12, MAX_LENGTH = 16;
    const size_t length = strnlen(secret, sizeof secret);
    return length == 0 || (length >= MIN_LENGTH && length <= MAX_LENGTH);
}

// One-way CHAP only uses TargetSecret, and mutual CHAP uses both secrets (see MAL_AuthOptions). The method "None" is
// not valid, because MAL_DeleteCHAP() is called for it.
static bool areChapOptionsValid(const MAL_AuthOptions& options)
{
    const std::string method = copyFieldText(options.AuthenticationMethod);
    if (!isValidOrEmptySecret(options.TargetSecret))
        return false;
    return equalsAnyIgnoringCase(method, {"One-Way CHAP"}) ||
           (equalsAnyIgnoringCase(method, {"Mutual CHAP"}) && isValidOrEmptySecret(options.InitiatorSecret));
}

// Returns the new text, or the present text if the new text is empty. Omits the argument if both texts are empty.
template <size_t N>
static MalArgument chooseNewOrPresentText(const char (&newText)[N], const char (&presentText)[N])
{
    const std::string text = copyFieldText(newText[0] ? newText : presentText);
    return passArgumentIf(!text.empty(), text);
}

// The action ConfigureCHAP always sets all five options. So for each option that the caller leaves empty, this function
// sends the present value.
RM_STATUS MAL_ConfigureCHAP(int32_t authentication, const MAL_AuthOptions* options)
{
    if (!areChapOptionsValid(*options))
        return RM_STATUS_ERROR_PARAM_VALUE;
    MAL_AuthOptions present{};
    if (const RM_STATUS failed = MAL_GetGroup_Authentication(authentication, &present))
        return failed;
    return MalAction(MalNode(authentication), "ConfigureCHAP")
        .run({chooseNewOrPresentText(options->AuthenticationMethod, present.AuthenticationMethod),
              chooseNewOrPresentText(options->InitiatorCHAPName, present.InitiatorCHAPName),
              chooseNewOrPresentText(options->InitiatorSecret, present.InitiatorSecret),
              chooseNewOrPresentText(options->TargetCHAPName, present.TargetCHAPName),
              chooseNewOrPresentText(options->TargetSecret, present.TargetSecret)});
}

RM_STATUS MAL_DeleteCHAP(int32_t authentication)
{
    // The action does not need its parameter. But the parameter must be marked as omitted, and not be an empty text.
    return MalAction(MalNode(authentication), "DeleteCHAP").run({omittedArgument()});
}

static RM_STATUS writeAuthentication(int32_t owner, const char* prefix, const MAL_AuthOptions* options)
{
    const MalNode node = findLoginOptionsNode(owner, prefix) / "Authentication";
    if (node.status())
        return node.status();
    if (equalsAnyIgnoringCase(copyFieldText(options->AuthenticationMethod), {"None"}))
        return MAL_DeleteCHAP(node.tag());
    return MAL_ConfigureCHAP(node.tag(), options);
}

RM_STATUS MAL_SetiSCSIAuthOptions(int32_t initiator, const MAL_AuthOptions* options)
{
    return writeAuthentication(initiator, "Initiator", options);
}

RM_STATUS MAL_SetSendTargetPortalAuthOptions(int32_t portal, const MAL_AuthOptions* options)
{
    return writeAuthentication(portal, "SendTargetPortal", options);
}

RM_STATUS MAL_SetTargetAuthOptions(int32_t target, const MAL_AuthOptions* options)
{
    return writeAuthentication(target, "Target", options);
}
