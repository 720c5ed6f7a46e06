// The actions and settings that clients of the management service can use. They are registered in the file of their
// subject:
//
//     static const Action ping("TCPIPConfiguration", "Ping", {"Address"}, [](Node& tcpIp, const Slots& slots) { ... });
//     static const Setting eto("Target", "ETO", "0..3600");
//
// All nodes of a type have its actions. A setting allows clients to write a property; all other properties are
// read-only. Handlers must behave like a real adapter. Do not derive them from the code that calls the service.
#pragma once

#include <array>
#include <optional>
#include <string>
#include <vector>

#include "simulation/cnaservice/Changes.h"

namespace service {

// The result of a call. The code and the text are stored as the last status of the thread.
struct CallResult {
    static constexpr int32_t FIRST_BACKEND_CODE = 16;  // calls with such a code return FAILED

    CallResult(int32_t code = DONE, std::string text = {})
        : code(code), text(std::move(text)), status(uint32_t(code < FIRST_BACKEND_CODE ? code : FAILED))
    {
    }

    int32_t code;
    std::string text;
    uint32_t status;    // return value of the call
    int32_t value = 0;  // additional result of an action
};

constexpr int32_t PARAMETER_MISSING = 9, READ_ONLY = 10, ARRAY_TOO_SMALL = 11, BUSY = 14;

// A parameter of an action. An absent parameter is not the same as an empty one.
using Slot = std::optional<std::string>;
using Slots = std::array<Slot, 6>;

// Both functions end the call with INVALID_VALUE by throwing a CallResult: parseSlotNumber() if the parameter is not a
// number (decimal, or hexadecimal after "0x"), getChild() if there is no such child.
uint32_t parseSlotNumber(const Slot& slot);
Node& getChild(const Node& parent, const char* type, const Slot& instance);

// Checks a text against a list ("a|b|c") or a range ("1..9") of allowed values. An empty list allows all texts.
StatusCode checkValue(std::string_view allowedValues, const std::string& text);

// Describes an action. Each parameter is written as its name, in brackets if it is optional, and optionally "=" and
// the allowed values. Before the handler is called, all parameters have been checked: required ones are not empty,
// values are allowed, and there are no surplus parameters.
struct Action {
    using Handler = CallResult (*)(Node& owner, const Slots& slots);
    struct Parameter {
        std::string name;
        bool required;
        std::string allowedValues;
    };

    Action(const char* type, const char* name, std::initializer_list<const char*> parameters, Handler handler);
    static const Action* find(const Node& owner, const std::string& name);
    CallResult run(Node& owner, const Slots& slots) const;

    std::vector<Parameter> parameters;
    Handler handler;
};

// Allows clients to write a property. Without a handler, an allowed value is stored unchanged.
struct Setting {
    using Handler = CallResult (*)(Node& owner, const std::string& text);

    Setting(const char* type, const char* name, const char* allowedValues = "", Handler handler = nullptr);
    static const Setting* find(const Node& owner, const std::string& name);
    CallResult write(Node& owner, const std::string& text) const;

    std::string name;
    std::string allowedValues;
    Handler handler;
};

}  // namespace service
