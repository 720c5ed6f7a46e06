// The commands that a test can send to the agent: orders change the behaviour of the agent, and queries read something
// from the agent. Each connection to the control port sends one command, as a line of text. Opcodes, bytes, words and
// ports are hexadecimal, all other numbers are decimal.
//
// Orders for requests with one opcode:
//
//     silent OPCODE [PORT]             carry out the request, but do not reply. PORT: only if the request contains it
//     late OPCODE MILLISECONDS         delay the reply
//     refuse OPCODE REASON EXPLANATION VENDOR [POSITION WORD]
//                                      refuse the request. WORD is written to byte POSITION of the reply
//     reply OPCODE BYTES               reply with exactly these bytes
//     times OPCODE NUMBER              cancel the orders above after this number of requests
//     after OPCODE NUMBER              reply normally to this number of requests first
//     heal OPCODE                      cancel the orders above now
//
// Orders for all requests:
//
//     slow MILLISECONDS                delay all replies
//     hush NUMBER                      reply only to this number of requests
//     surplus NUMBER                   report this many entries more than each list has
//     tight                            refuse requests for virtual ports, their targets, or virtual functions if the
//                                      caller's list is too small
//     length NUMBER                    cut or extend all replies to this number of bytes
//     cut NUMBER                       on the plain port (see Agent.h), close connections after this number of bytes
//     announce NUMBER                  on the plain port, send this length instead of the real length
//     forget                           clear the lists of received requests
//     normal                           like "forget", and cancel all orders. Changes to adapters and drivers remain
//
// Orders that change the ports of the host:
//
//     ports NUMBER                     report this number of ports. Invented ports follow the real ones
//     target-mode PORT                 the port has a target-mode driver with its own statistics
//     adapterctl ARGUMENTS             run the program adapterctl on this host
//     reload-driver                    reload the driver, so that its new settings take effect
//     chip-refuses NUMBER              the FCoE chip carries out this number of commands, and refuses the next one
//
// Orders for the multipath driver:
//
//     routes NUMBER                    restart the driver with this number of invented routes
//     crowd NUMBER                     like "routes", but each route has a path, and its device has a free path and an
//                                      exported path
//     multipath NUMBER                 reset all ports, and restart the driver as one of this type
//     invalid-route NUMBER             clear the valid bit of the route with this index
//     invalid-path NUMBER              clear the valid bit of the path with this index
//
// Orders for converged adapters:
//
//     lack NUMBER                      the functions do not have this capability
//     tag NUMBER=[VALUE]               attribute blocks contain this value for the tag; or, without VALUE, no such tag
//     config-version NUMBER            version of the records of ports and functions
//     reboot                           the configured settings become active
//     deliver                          reset the adapters to their initial state
//     set PATH=VALUE                   set a property
//     remove PATH                      remove a node
//     events NUMBER                    add invented events until each event log has this number
//     neighbours NUMBER                add invented entries until each ARP table has this number
//     iscsi-luns NUMBER                add invented LUNs until each connected iSCSI target has this number
//     sessions NUMBER                  log in to connected iSCSI targets until each has this number of sessions
//
// Queries (lists have one entry in a line):
//
//     property PATH                    value of a property of converged adapters
//     received                         the last 1000 requests
//     opcodes                          opcodes of all received requests
//     file NAME                        content of a file that another host has sent
//     hosts                            hosts that have registered for management
//     attributes PORT                  attribute block of the adapter, as this host itself reads it
//     started                          scripts that this host has started
#pragma once

#include <deque>
#include <map>
#include <optional>
#include <set>
#include <string>

#include "simulation/testagent/Message.h"

namespace agent {

struct Refusal {
    uint8_t reason, explanation, vendor;
    size_t position = 0;  // where to write `word` in the reply; 0 if there is no word
    uint32_t word = 0;
};

// How the agent treats requests with one opcode. A test defines this by the orders at the beginning of this file.
struct OpcodeOrders {
    bool isSilent = false;
    std::optional<HBA_NAME> silentPort;  // if set, the agent is silent only if the request contains this port
    int delayMs = 0;
    std::optional<Refusal> refusal;
    std::optional<Bytes> fixedReply;
    std::optional<int> requestsLeft;  // these orders end after so many requests; set by the order "times"
    int normalRepliesLeft = 0;        // these orders begin after so many requests; set by the order "after"
};

// All orders that the test has sent to the agent, and the requests that the agent has received.
struct Orders {
    std::map<uint16_t, OpcodeOrders> opcodes;
    int delayMs = 0;
    std::optional<int> repliesLeft;
    uint32_t extraCount = 0;
    bool refusesShortLists = false;
    uint32_t ports = 0;
    std::optional<size_t> closeAfterBytes;
    std::optional<uint32_t> announcedLength;
    size_t replyLength = 0;  // all replies are cut or extended to this length; 0 for their real length
    std::set<HBA_NAME> targetPorts;
    std::set<uint32_t> missingCapabilities;
    std::map<uint16_t, std::string> replacedTags;  // new values of attributes; an empty value removes the attribute
    uint32_t configVersion = 5;
    std::deque<Bytes> receivedRequests;
    std::vector<uint16_t> receivedOpcodes;
};

// Returns the orders that the test has sent. The caller must hold mutexOfTestAgent(). The agent already holds this lock
// while it calls a Handler or the function of a ControlCommand.
Orders& getTestOrders();

inline constexpr char DONE_REPLY[] = "ok";   // the order was carried out
inline constexpr char FAILED_REPLY[] = "?";  // the order or query is not valid, or has failed

// Registers the function that carries out a command. `word` is the first word of the command, and `argument` is the
// rest. The function returns the reply: for an order, DONE_REPLY or FAILED_REPLY. Orders that only change a member of
// Orders need no such function.
using ControlFunction = std::string (*)(const std::string& argument);
struct ControlCommand {
    ControlCommand(const char* word, ControlFunction function);
};

// Carries out a command, which is one line of text. Returns the reply to a query, DONE_REPLY for an order, or
// FAILED_REPLY if the line is not valid.
std::string executeTestCommand(const std::string& line);

}  // namespace agent
