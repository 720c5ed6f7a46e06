// Actions of the service: a node, a name, up to six slots, and what the last status makes of a failure.
//
//     return MalAction(MalNode(initiator) / "Discovery", "AddSendTargetPortal")
//         .run({malAddressText(address, flags), port}, {.codes = {{PORTAL_EXISTS, RM_STATUS_ERROR_DUPLICATE}}});
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "rmapi/cna/mal/MalNodes.h"

// A text (cut to fit), a number in decimal, or nothing. A slot that is absent is not one that is empty, as are those
// behind the last one given.
struct MalArgument {
    static constexpr char ABSENT[] = "\xFF";

    MalArgument(const char* text = nullptr) : text(text ? text : ABSENT) {}
    MalArgument(std::string text) : text(std::move(text)) {}
    MalArgument(int32_t number) : text(std::to_string(number)) {}
    MalArgument(uint32_t number) = delete;  // say whether it goes with a sign

    std::string text;
};
using MalArguments = std::vector<MalArgument>;

inline MalArgument argumentIfGiven(bool isGiven, const MalArgument& argument)
{
    return isGiven ? argument : MalArgument();
}

// The status of a failed call, by the last status of this thread.
struct MalFailureRule {
    struct Code {
        int32_t code;
        RM_STATUS status;
    };
    std::initializer_list<Code> codes = {};
    std::optional<RM_STATUS> fallbackStatus;  // also when there is no last status; none: the call's own
    bool rawStatus = false;              // an action's own is the service's, not 114

    RM_STATUS apply(RM_STATUS status) const;  // 0 stays 0
};

// The last status has the last word: with the code 0 a failed action has done its work.
extern const MalFailureRule MAL_STATUS_FROM_LAST_CODE;

struct MalLastStatus {
    RM_STATUS fetchStatus;  // the service's own status of the question
    int32_t code;
    std::string text;

    bool hasCode(int32_t expected) const { return fetchStatus == MAL_SUCCESS && code == expected; }
};
MalLastStatus readMalLastStatus();

constexpr int32_t MAL_NO_CODE = -1;

// Looked up when it is made. One that was not found does not run, and answers with that failure.
class MalAction {
public:
    MalAction(const MalNode& owner, const char* name) : m_owner(owner.tag()), m_action(owner.find(name, MAL_ACTION)) {}
    MalAction(int32_t owner, int32_t action) : m_owner(owner), m_action(action) {}

    RM_STATUS status() const { return m_action.status(); }
    // A check of the caller's values: a failed lookup comes first.
    MalAction require(bool condition, RM_STATUS failureStatus = RM_STATUS_ERROR_INVALID_ARG) const;

    // value: what a successful action has to tell, such as the tag of a node that it made.
    RM_STATUS run(const MalArguments& arguments = {}, const MalFailureRule& rule = {}, int32_t* value = nullptr) const;
    // The service's own status, and the last code or MAL_NO_CODE.
    RM_STATUS runWithStatus(const MalArguments& arguments, int32_t& code) const;
    // For the actions whose data arrive as the text of the last status.
    RM_STATUS runForText(const MalArguments& arguments, std::string& text) const;
    // With the number of the owner's child that has this tag. 21: there is none of this type.
    RM_STATUS runOnChild(const char* type, int32_t tag, const MalFailureRule& rule = {}) const;

private:
    int32_t m_owner;
    MalNode m_action;
};
