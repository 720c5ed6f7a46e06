// Parses netlink messages and MAC addresses for the link monitor.
#include <linux/if.h>
#include <linux/rtnetlink.h>

#include <algorithm>
#include <cstdio>
#include <regex>

#include "common/Bytes.h"
#include "common/Log.h"
#include "rmapi/events/NicLinkMonitor.h"

// ---- Netlink messages

// Reads the state and the name of an interface. The name is one of the attributes at the end of the message.
static LinkChange readLinkChange(ByteReader& message)
{
    constexpr uint32_t HAS_CARRIER = IFF_RUNNING | IFF_LOWER_UP;
    constexpr size_t MAX_NAME_LENGTH = 31;  // real names have at most 15 characters; only a damaged name is cut
    const uint32_t flags = message.raw<ifinfomsg>().ifi_flags;
    // A loopback interface never counts as up.
    LinkChange change{"", (flags & (HAS_CARRIER | IFF_LOOPBACK)) == HAS_CARRIER};
    while (message.remaining() >= sizeof(rtattr)) {
        const auto attribute = message.raw<rtattr>();
        if (attribute.rta_len < sizeof attribute || attribute.rta_len - sizeof attribute > message.remaining())
            break;
        const size_t length = attribute.rta_len - sizeof attribute;
        // The next attribute. Calculate its position now, because reading the name changes message.position().
        const size_t next = message.position() + std::min<size_t>(RTA_ALIGN(length), message.remaining());
        if (attribute.rta_type == IFLA_IFNAME)
            change.interfaceName = message.text(std::min(length, MAX_NAME_LENGTH));
        message.seek(next);
    }
    return change;
}

std::vector<LinkChange> parseLinkChanges(const void* buffer, size_t size)
{
    std::vector<LinkChange> changes;
    ByteReader in(buffer, size);
    while (in.remaining() >= sizeof(nlmsghdr)) {
        const auto header = in.raw<nlmsghdr>();
        const size_t length = header.nlmsg_len - sizeof header;
        // An incomplete message ends the list, and so does a message that is a part of a longer reply.
        if (header.nlmsg_len < sizeof header || length > in.remaining() || header.nlmsg_flags & NLM_F_MULTI)
            break;
        // Bytes can follow a message, so that the next one is aligned. Skip them, but do not parse them.
        const size_t padded = std::min<size_t>(NLMSG_ALIGN(length), in.remaining());
        ByteReader message(in.take(padded), length);
        if (header.nlmsg_type == RTM_NEWLINK || header.nlmsg_type == RTM_DELLINK)
            changes.push_back(readLinkChange(message));
        else if (header.nlmsg_type != NLMSG_ERROR && header.nlmsg_type != NLMSG_DONE)
            break;  // the socket never receives other types, so the rest of the buffer is not trusted
    }
    return changes;
}

// ---- Texts

// Converts the text of a MAC address into a name. The address becomes the first 6 bytes of the name.
int Str2HBAName(HBA_NAME* name, const char* text)
{
    // A function number can follow the address, for example "/3". For unknown reasons, a digit is also allowed in place
    // of the slash, and 4 digits are not allowed.
    static const std::regex FORM(
        "([[:xdigit:]]{2}[-:]){5}[[:xdigit:]]{2}([/[:digit:]]([[:digit:]]{1,3}|[[:digit:]]{5}))?");
    if (!text || !std::regex_match(text, FORM))
        return 1;
    *name = {};
    for (int i = 0; i < 6; ++i)
        sscanf(text + 3 * i, "%2hhx", &name->wwn[i]);
    return 0;
}

// Prints the names of the flags of a network interface ("if").
void print_if_flags(uint32_t flags)
{
    static constexpr const char* NAMES[] = {
        "IFF_UP",         "IFF_BROADCAST", "IFF_DEBUG",     "IFF_LOOPBACK", "IFF_POINTOPOINT",
        "IFF_NOTRAILERS", "IFF_RUNNING",   "IFF_NOARP",     "IFF_PROMISC",  "IFF_ALLMULTI",
        "IFF_MASTER",     "IFF_SLAVE",     "IFF_MULTICAST", "IFF_PORTSEL",  "IFF_AUTOMEDIA",
    };
    for (size_t i = 0; i < std::size(NAMES); ++i)
        if (flags >> i & 1)
            rm_printf(" %s", NAMES[i]);
}
