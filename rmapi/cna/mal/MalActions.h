// Runs the actions of the management service. An action belongs to a node and has up to six parameters. If an action
// fails, a MalFailureRule converts the code that the service has recorded to a status of the library:
//
//     return MalAction(MalNode(initiator) / "Discovery", "AddSendTargetPortal")
//         .run({formatIpAddress(address, flags), port}, {.codes = {{PORTAL_EXISTS, RM_STATUS_ERROR_DUPLICATE}}});
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "rmapi/cna/mal/MalNodes.h"

// A parameter of an action: a text, or a number that is sent in decimal. A text that is too long is cut.
struct MalArgument {
    static constexpr char ABSENT[] = "\xFF";  // the text that the service receives for an omitted parameter

    MalArgument(const char* text = nullptr) : text(text ? text : ABSENT) {}
    MalArgument(std::string text) : text(std::move(text)) {}
    MalArgument(int32_t number) : text(std::to_string(number)) {}
    // A number above 0x7FFFFFFF can be sent as a negative or as a positive number. The caller must say which is right:
    // pass int32_t(number) or std::to_string(number).
    MalArgument(uint32_t number) = delete;

    std::string text;
};
using MalArguments = std::vector<MalArgument>;

// Marks a parameter as omitted. Do not simply leave out the last arguments of an action: the service would then receive
// empty texts, which can have another meaning.
inline MalArgument omittedArgument()
{
    return MalArgument();
}

inline MalArgument passArgumentIf(bool isGiven, const MalArgument& argument)
{
    return isGiven ? argument : omittedArgument();
}

// Converts the status of a failed call to a status of the library. The result depends on the code that the service has
// recorded for the last call of this thread.
struct MalFailureRule {
    struct Code {
        int32_t code;
        RM_STATUS status;
    };
    std::initializer_list<Code> codes = {};
    // The result for a code that is not in `codes`. If there is no fallback, the status of the call does not change.
    std::optional<RM_STATUS> fallbackStatus;
    // If this is true, a failed action returns the status that the service has returned, and not RM_STATUS_ERROR_MAL.
    bool keepServiceStatus = false;

    // Returns the converted status. RM_STATUS_OK remains RM_STATUS_OK.
    RM_STATUS convertToStatusForCaller(RM_STATUS status) const;
};

// With this rule, a failed action counts as a success if the service has recorded no failure code for it: the recorded
// code is MAL_SUCCESS. All other failures become RM_STATUS_ERROR_MAL.
extern const MalFailureRule MAL_IGNORE_FAILURE_WITHOUT_CODE;

// The code and the text that the service has recorded for the last call of this thread.
struct MalLastStatus {
    RM_STATUS fetchStatus;  // the result of MAL_get_last_status(): MAL_SUCCESS if `code` and `text` could be read
    int32_t code;
    std::string text;

    bool hasCode(int32_t expected) const { return fetchStatus == MAL_SUCCESS && code == expected; }
};
MalLastStatus readMalLastStatus();

// An action of a node. If the constructor cannot find the action, status() and the functions that run it return this
// failure.
class MalAction {
public:
    MalAction(const MalNode& owner, const char* name) : m_owner(owner.tag()), m_action(owner.find(name, MAL_ACTION)) {}
    MalAction(int32_t owner, int32_t action) : m_owner(owner), m_action(action) {}

    RM_STATUS status() const { return m_action.status(); }
    // Returns a copy of this action. If the condition is false, the copy fails with `failureStatus`, and cannot be run.
    // But if the action has not been found, the copy keeps that failure.
    MalAction require(bool condition, RM_STATUS failureStatus = RM_STATUS_ERROR_INVALID_ARG) const;

    // Runs the action. `value` receives the result if the action succeeds, for example the tag of a new node.
    RM_STATUS run(const MalArguments& arguments = {}, const MalFailureRule& rule = {}, int32_t* value = nullptr) const;
    // Runs the action, and reads the code that the service has recorded for it (see MAL_do_action_with_status()).
    RM_STATUS runAndReadStatusCode(const MalArguments& arguments, int32_t& code) const;
    // Runs an action whose result is a text. The service returns this text in place of a description of the status.
    RM_STATUS runAndReadResultText(const MalArguments& arguments, std::string& text) const;
    // Runs an action whose only parameter is the number in the name of a child node: 4, for example, for "LUN4". The
    // caller passes the type "LUN" and the tag of this node. Returns RM_STATUS_ERROR_PARAM_VALUE if there is no such
    // child node.
    RM_STATUS runForChildNode(const char* type, int32_t tag, const MalFailureRule& rule = {}) const;

private:
    int32_t m_owner;  // tag of the node that has the action
    MalNode m_action;
};
