#include "rmapi/cna/mal/MalActions.h"

#include "common/Bytes.h"
#include "rmapi/cna/mal/MalTexts.h"

const MalFailureRule MAL_LAST_CODE_DECIDES = {.codes = {{MAL_SUCCESS, RM_STATUS_OK}}, .otherwise = RM_STATUS_ERROR_MAL};

MalLastStatus malLastStatus()
{
    int32_t code = MAL_NO_CODE;
    char text[MAL_STATUS_TEXT] = "";
    const RM_STATUS fetched = MAL_get_last_status(&code, text);
    return {fetched, code, malTextIn(text)};
}

RM_STATUS MalFailureRule::apply(RM_STATUS status) const
{
    if (status == RM_STATUS_OK)
        return status;
    if (codes.size()) {
        const MalLastStatus last = malLastStatus();
        for (const Code& known : codes)
            if (last.is(known.code))
                return known.status;
    }
    return otherwise.value_or(status);
}

static MAL_ActionParams blockOf(const MalSlots& slots)
{
    MAL_ActionParams params{};
    for (size_t i = 0; i < slots.size() && i < MAL_MAX_PARAMETERS; ++i)
        copyText(params.texts[i], slots[i].text);
    return params;
}

MalAction MalAction::provided(bool condition, RM_STATUS otherwise) const
{
    MalAction action = *this;
    action.m_action = m_action.provided(condition, otherwise);
    return action;
}

RM_STATUS MalAction::run(const MalSlots& slots, const MalFailureRule& rule, int32_t* value) const
{
    if (status())
        return status();
    const MAL_ActionParams params = blockOf(slots);
    MAL_ActionResult result{};
    const RM_STATUS outcome = MAL_do_action(m_owner, m_action.tag(), &params, &result, rule.rawStatus);
    if (value && outcome == RM_STATUS_OK)
        *value = result.value;
    return rule.apply(outcome);
}

RM_STATUS MalAction::runWithStatus(const MalSlots& slots, int32_t& code) const
{
    code = MAL_NO_CODE;
    if (status())
        return status();
    const MAL_ActionParams params = blockOf(slots);
    MAL_ActionResult result{};
    char text[MAL_STATUS_TEXT] = "";
    return MAL_do_action_with_status(m_owner, m_action.tag(), &params, &result, &code, text);
}

RM_STATUS MalAction::runForText(const MalSlots& slots, std::string& text) const
{
    if (const RM_STATUS failed = run(slots))
        return failed;
    MalLastStatus last = malLastStatus();
    text = std::move(last.text);
    return last.fetched;
}

RM_STATUS MalAction::runOnChild(const char* type, int32_t tag, const MalFailureRule& rule) const
{
    int32_t instance = 0;
    if (const RM_STATUS failed = status() ? status() : MAL_TagToInstance(m_owner, type, tag, &instance))
        return failed;
    return run({instance}, rule);
}
