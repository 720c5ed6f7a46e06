// What the clients of the service can change. Actions and settings register themselves, in a file for their subject;
// adding one touches no other file.
//
//     static const Action ping("TCPIPConfiguration", "Ping", {"Address"}, [](Node& tcpIp, const Slots& slots) { ... });
//     static const Setting eto("Target", "ETO", "0..3600");
//
// Every node of the type offers the action, and every one that has the property takes the setting; all other
// properties can only be read. Write a handler from how adapters behave, never from the code that asks.
#pragma once

#include <array>
#include <optional>
#include <string>
#include <vector>

#include "simulation/cnaservice/Changes.h"

namespace service {

// How a call ended. Code and text become the last status of its thread.
struct CallResult {
    static constexpr int32_t FIRST_BACKEND_CODE = 16;  // such codes stand behind a call that just "failed"

    CallResult(int32_t code = DONE, std::string text = {})
        : code(code), text(std::move(text)), status(uint32_t(code < FIRST_BACKEND_CODE ? code : FAILED))
    {
    }

    int32_t code;
    std::string text;
    uint32_t status;    // of the call
    int32_t value = 0;  // of an action's result
};

constexpr int32_t PARAMETER_MISSING = 9, READ_ONLY = 10, ARRAY_TOO_SMALL = 11, BUSY = 14;

// A slot that is absent is not one that is empty.
using Slot = std::optional<std::string>;
using Slots = std::array<Slot, 6>;

// Both end the call with INVALID_VALUE, by throwing an Answer: for what is no number (decimal, or hexadecimal behind
// "0x"), and for a child that is not there.
uint32_t parseSlotNumber(const Slot& slot);
Node& getChild(const Node& parent, const char* type, const Slot& instance);

// What is accepted: "a|b|c", a range such as "1..9", or anything when it is empty.
StatusCode checkValue(std::string_view allowedValues, const std::string& text);

// A parameter is a name, in brackets when it may be absent, and behind "=" what it accepts. When the handler runs, the
// required slots are filled, all filled ones accepted, and those behind the parameters hold nothing.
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

// Without a handler an accepted text is stored as it is.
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
