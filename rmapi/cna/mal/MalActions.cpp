#include "rmapi/cna/mal/MalActions.h"

#include "common/Bytes.h"
#include "rmapi/cna/mal/MalTexts.h"

const MalFailureRule MAL_IGNORE_FAILURE_WITHOUT_CODE = {.codes = {{MAL_SUCCESS, RM_STATUS_OK}},
                                                        .fallbackStatus = RM_STATUS_ERROR_MAL};

MalLastStatus readMalLastStatus()
{
    int32_t code = MAL_NO_CODE;
    char text[MAL_STATUS_TEXT_SIZE] = "";
    const RM_STATUS fetchStatus = MAL_get_last_status(&code, text);
    return {fetchStatus, code, copyFieldText(text)};
}

RM_STATUS MalFailureRule::convertToStatusForCaller(RM_STATUS status) const
{
    if (status == RM_STATUS_OK)
        return status;
    if (codes.size()) {
        const MalLastStatus last = readMalLastStatus();
        for (const Code& entry : codes)
            if (last.hasCode(entry.code))
                return entry.status;
    }
    return fallbackStatus.value_or(status);
}

// Copies the arguments into the parameters of an action. The remaining parameters are empty texts.
static MAL_ActionParams makeParameters(const MalArguments& arguments)
{
    MAL_ActionParams params{};
    for (size_t i = 0; i < arguments.size() && i < MAL_MAX_PARAMETERS; ++i)
        copyText(params.texts[i], arguments[i].text);
    return params;
}

// Returns a copy of this action. If the condition is false, the copy cannot be run, and fails with `failureStatus`.
MalAction MalAction::require(bool condition, RM_STATUS failureStatus) const
{
    MalAction action = *this;
    action.m_action = m_action.require(condition, failureStatus);
    return action;
}

RM_STATUS MalAction::run(const MalArguments& arguments, const MalFailureRule& rule, int32_t* value) const
{
    if (status())
        return status();
    const MAL_ActionParams params = makeParameters(arguments);
    MAL_ActionResult result{};
    const RM_STATUS outcome = MAL_do_action(m_owner, m_action.tag(), &params, &result, rule.keepServiceStatus);
    if (value && outcome == RM_STATUS_OK)
        *value = result.value;
    return rule.convertToStatusForCaller(outcome);
}

RM_STATUS MalAction::runAndReadStatusCode(const MalArguments& arguments, int32_t& code) const
{
    code = MAL_NO_CODE;
    if (status())
        return status();
    const MAL_ActionParams params = makeParameters(arguments);
    MAL_ActionResult result{};
    char text[MAL_STATUS_TEXT_SIZE] = "";  // receives a description of the code, which is not used
    return MAL_do_action_with_status(m_owner, m_action.tag(), &params, &result, &code, text);
}

RM_STATUS MalAction::runAndReadResultText(const MalArguments& arguments, std::string& text) const
{
    if (const RM_STATUS failed = run(arguments))
        return failed;
    // If the result of an action is a text, the service returns it in place of the text that describes the status.
    MalLastStatus last = readMalLastStatus();
    text = std::move(last.text);
    return last.fetchStatus;
}

// Passes the number of a child node to the action, for example 4 for the node "LUN4". `tag` is the tag of this child
// node.
RM_STATUS MalAction::runForChildNode(const char* type, int32_t tag, const MalFailureRule& rule) const
{
    int32_t number = 0;
    if (const RM_STATUS failed = status() ? status() : MAL_TagToInstance(m_owner, type, tag, &number))
        return failed;
    return run({number}, rule);
}
