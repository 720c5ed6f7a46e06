// What a test has told the agent. Each line that comes in on the control port is one order or question:
//
//     silent OPCODE [PORT]                                        carry it out, but do not answer; if it names the port
//     late OPCODE MILLISECONDS                                    answer so much later
//     refuse OPCODE REASON EXPLANATION VENDOR [POSITION WORD]     with a word at this byte of the reply
//     answer OPCODE BYTES                                         with just these bytes
//     times OPCODE NUMBER                                         forget the above after so many requests
//     after OPCODE NUMBER                                         but first serve so many as usual
//     heal OPCODE                                                 forget the above now
//     slow MILLISECONDS                                           answer every request so much later
//     hush NUMBER                                                 answer so many more requests, then none
//     surplus NUMBER                                              add it to all counts of entries
//     tight                                                       refuse lists of virtual ports, of their targets and
//                                                                 of functions that have too little room
//     ports NUMBER                                                hold so many ports, invented ones behind the real
//     routes NUMBER                                               a new multipath driver, with so many invented routes
//     crowd NUMBER                                                one with so many routes, free and exported paths
//     multipath NUMBER                                            one of this type, on ports that are as at the start
//     invalid-route NUMBER                                        its route at this place lacks the valid bit
//     invalid-path NUMBER                                         and so does the path with this number
//     reload-driver                                               as adapterctl does
//     adapterctl ARGUMENTS                                        run that tool on this host
//     chip-refuses NUMBER                                         the FCoE chip: one command, after so many others
//     cut NUMBER                                                  on the plain port: close after so many bytes
//     announce NUMBER                                             on the plain port: a wrong length in the frame
//     length NUMBER                                               cut all replies to so many bytes, or fill them up
//     target-mode PORT                                            it has the target-mode driver, and its statistics
//     lack NUMBER                                                 converged functions lack this capability
//     tag NUMBER=[VALUE]                                          their blocks have this number or text, or lack it
//     config-version NUMBER                                       of their adapters' records of ports and functions
//     forget                                                      no request received yet
//     normal                                                      none of these any more, and no request received yet
//
//     reboot                                                      what is configured on converged adapters is active
//     deliver                                                     they are as their description has them
//     set PATH=VALUE                                              a property of theirs
//     remove PATH                                                 a node of theirs
//     events NUMBER                                               their logs hold so many, invented behind the real
//     neighbours NUMBER                                           the same for the ARP tables of iSCSI functions
//     iscsi-luns NUMBER                                           and for the LUNs of their connected targets
//     sessions NUMBER                                             and for the sessions of these, by further logins
//
//     property PATH                                               its value
//     received                                                    the last 1000 requests, one a line
//     opcodes                                                     those of all requests received, one a line
//     file NAME                                                   a file of the repository
//     hosts                                                       the hosts that have registered, one a line
//     attributes PORT                                             the adapter's block as this host itself reads it
//     started                                                     the scripts that the host has started, one a line
//
// Opcodes, bytes, words and ports are hexadecimal, all else is decimal.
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
    size_t position = 0;  // 0: without a word
    uint32_t word = 0;
};

struct OpcodeOrders {
    bool isSilent = false;
    std::optional<HBA_NAME> silentPort;  // only to requests that name it
    int delayMs = 0;                     // milliseconds
    std::optional<Refusal> refusal;
    std::optional<Bytes> fixedReply;
    std::optional<int> requestsLeft;
    int normalRepliesLeft = 0;
};

struct Orders {
    std::map<uint16_t, OpcodeOrders> opcodes;
    int delayMs = 0;  // milliseconds
    std::optional<int> repliesLeft;
    uint32_t extraCount = 0;
    bool refusesShortLists = false;  // else they are accepted
    uint32_t ports = 0;
    std::optional<size_t> closeAfterBytes;
    std::optional<uint32_t> announcedLength;
    size_t length = 0;  // 0: as they are
    std::set<HBA_NAME> targetPorts;
    std::set<uint32_t> missingCapabilities;
    std::map<uint16_t, std::string> replacedTags;  // empty: it is missing
    uint32_t configVersion = 5;
    std::deque<Bytes> receivedRequests;
    std::vector<uint16_t> receivedOpcodes;
};

// To be used with the agent's lock held: in handlers and answers to questions it is.
Orders& orders();

// Answers to questions, registered where their subject is.
using QueryFunction = std::string (*)(const std::string& argument);
struct Query {
    Query(const char* word, QueryFunction function);
};

// Carries out one line. The answer to a question; "ok" for an order; "?" when it is neither.
std::string executeLine(const std::string& line);

}  // namespace agent
