// Clients of the management service can run actions of a node, and change its settings, for example:
//
//     static const Action ping("TCPIPConfiguration", "Ping", {"Address"},
//                              [](Node& tcpIp, const Arguments& arguments) -> CallResult { ... });
//     static const Setting eto("Target", "ETO", "0..3600");
//
// Actions and settings must behave like those of a real adapter, even if the code that is tested expects something
// else.
#pragma once

#include <array>
#include <optional>
#include <string>
#include <vector>

#include "simulation/cnaservice/Changes.h"

namespace service {

// The result of a call. The client receives only `status`. It can read `code` and `text` later with getLastStatus(),
// which works like errno.
struct CallResult {
    static constexpr int32_t FIRST_BACKEND_CODE = 16;  // for this code and all higher codes, `status` is FAILED

    CallResult(int32_t code = DONE, std::string text = {})
        : code(code), text(std::move(text)), status(uint32_t(code < FIRST_BACKEND_CODE ? code : FAILED))
    {
    }

    int32_t code;
    std::string text;
    uint32_t status;
    int32_t value = 0;  // an additional result of some actions, for example the tag of a new node
};

constexpr int32_t PARAMETER_MISSING = 9, READ_ONLY = 10, ARRAY_TOO_SMALL = 11, BUSY = 14;

// The arguments of an action. An argument can be absent, which is not the same as an empty text.
using Argument = std::optional<std::string>;
using Arguments = std::array<Argument, 6>;

// Returns the number in an argument, which is decimal, or hexadecimal after "0x". If the argument contains no number,
// the function throws a CallResult, which makes the call fail with INVALID_VALUE.
uint32_t parseNumberOrThrow(const Argument& argument);
// Returns the child with this number. If there is no such child, the function throws a CallResult, which makes the call
// fail with INVALID_VALUE.
Node& getChildOrThrow(const Node& parent, const char* type, const Argument& instance);

inline constexpr char ANY_TEXT[] = "";  // allowed values of an argument or a setting: all texts are allowed
// Returns DONE if the text is one of the allowed values. They are a list ("a|b|c"), a range ("1..9") or ANY_TEXT.
StatusCode checkValue(std::string_view allowedValues, const std::string& text);

// Defines an action. The parameters have these forms:
//
//     "Address"               required: the argument must not be absent or empty
//     "[Address]"             optional
//     "Cycles=1..4096"        only these values are allowed, see checkValue()
struct Action {
    using Handler = CallResult (*)(Node& owner, const Arguments& arguments);
    struct Parameter {
        std::string name;
        bool required;
        std::string allowedValues;
    };

    Action(const char* type, const char* name, std::initializer_list<const char*> parameters, Handler handler);
    static const Action* find(const Node& owner, const std::string& name);
    CallResult run(Node& owner, const Arguments& arguments) const;

    std::vector<Parameter> parameters;
    Handler handler;
};

// Allows clients to change a property. The handler must change the property itself. Without a handler, the new value is
// stored as it is.
struct Setting {
    using Handler = CallResult (*)(Node& owner, const std::string& text);

    Setting(const char* type, const char* name, const char* allowedValues = ANY_TEXT, Handler handler = nullptr);
    static const Setting* find(const Node& owner, const std::string& name);
    CallResult write(Node& owner, const std::string& text) const;

    std::string name;
    std::string allowedValues;
    Handler handler;
};

}  // namespace service
