#include <gtest/gtest.h>
#include <linux/if.h>
#include <linux/rtnetlink.h>

#include <string>

#include "common/Bytes.h"
#include "rmapi/events/NicLinkMonitor.h"

bool operator==(const LinkChange& a, const LinkChange& b)
{
    return a.interfaceName == b.interfaceName && a.isUp == b.isUp;
}
void PrintTo(const LinkChange& change, std::ostream* out)
{
    *out << '"' << change.interfaceName << (change.isUp ? "\" is up" : "\" is down");
}

// The kernel reports changes of network interfaces by netlink messages. The functions below create such messages.
namespace {

constexpr uint32_t UP = IFF_UP | IFF_RUNNING | IFF_LOWER_UP;

template <typename T>
std::string getBytes(const T& record)
{
    return {reinterpret_cast<const char*>(&record), sizeof record};
}

std::string padToAlignment(std::string text)
{
    text.resize(NLMSG_ALIGN(text.size()));
    return text;
}

std::string formatNetlinkAttribute(uint16_t type, const std::string& value)
{
    return padToAlignment(getBytes(rtattr{uint16_t(sizeof(rtattr) + value.size()), type}) + value);
}

std::string formatNetlinkMessage(uint16_t type, uint32_t interfaceFlags, const std::string& attributes,
                                 uint16_t messageFlags = 0)
{
    const std::string content = getBytes(ifinfomsg{.ifi_flags = interfaceFlags}) + attributes;
    const nlmsghdr header = {
        .nlmsg_len = uint32_t(sizeof(nlmsghdr) + content.size()), .nlmsg_type = type, .nlmsg_flags = messageFlags};
    return getBytes(header) + content;
}

// Returns a message about a network interface that has changed. The attribute IFLA_MTU comes before the name, so that
// the tests show whether other attributes are skipped. Its value does not matter.
std::string formatLinkMessage(const std::string& name, uint32_t flags = UP)
{
    return formatNetlinkMessage(
        RTM_NEWLINK, flags,
        formatNetlinkAttribute(IFLA_MTU, "1500") + formatNetlinkAttribute(IFLA_IFNAME, name + '\0'));
}

}  // namespace

TEST(LinkMessages, ReportWhichLinksAreUp)
{
    // Each row contains messages of the kernel, and the changes that must be read from them. formatLinkMessage()
    // creates a message for an interface whose link is up, unless the row passes other flags.
    const std::string unrelatedMessage = formatNetlinkMessage(RTM_NEWADDR, 0, "");
    const std::string errorMessage = formatNetlinkMessage(NLMSG_ERROR, 0, "");
    const std::string nameAttribute = formatNetlinkAttribute(IFLA_IFNAME, "eth0");
    const struct {
        const char* title;
        std::string messages;
        std::vector<LinkChange> expectedChanges;
    } cases[] = {
        {"an interface with a link", formatLinkMessage("eth0"), {{"eth0", true}}},
        {"no link at the lower level", formatLinkMessage("eth0", IFF_UP | IFF_RUNNING), {{"eth0", false}}},
        {"the interface is not running", formatLinkMessage("eth0", IFF_UP | IFF_LOWER_UP), {{"eth0", false}}},
        {"a loopback interface never counts as up", formatLinkMessage("lo", UP | IFF_LOOPBACK), {{"lo", false}}},
        {"a removed interface", formatNetlinkMessage(RTM_DELLINK, 0, nameAttribute), {{"eth0", false}}},
        {"an unrelated message ends the list",
         formatLinkMessage("eth0") + unrelatedMessage + formatLinkMessage("eth1"),
         {{"eth0", true}}},
        {"an error message is skipped",
         formatLinkMessage("eth0") + errorMessage + formatLinkMessage("eth1", 0),
         {{"eth0", true}, {"eth1", false}}},
        {"a message in several parts is ignored",
         formatNetlinkMessage(RTM_NEWLINK, UP, nameAttribute, NLM_F_MULTI),
         {}},
        {"a message without a name does not get the name of the previous one",
         formatLinkMessage("eth0") + formatNetlinkMessage(RTM_NEWLINK, UP, ""),
         {{"eth0", true}, {"", true}}},
        {"a long name is cut", formatLinkMessage(std::string(200, 'x')), {{std::string(31, 'x'), true}}},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.title);
        EXPECT_EQ(parseLinkChanges(row.messages.data(), row.messages.size()), row.expectedChanges);
    }
}

TEST(LinkMessages, AreReadOnlyUpToInvalidLength)
{
    // Cut a buffer with two messages after each of its bytes. Only complete messages must be parsed.
    const std::string bothMessages = formatLinkMessage("eth0") + formatLinkMessage("eth1");
    const size_t messageSize = bothMessages.size() / 2;
    for (size_t size = 0; size < bothMessages.size(); ++size) {
        const std::vector<char> cut(bothMessages.begin(), bothMessages.begin() + long(size));
        EXPECT_EQ(parseLinkChanges(cut.data(), size).size(), size / messageSize) << "cut after " << size << " bytes";
    }

    // The first attribute has a wrong length. So the name of the interface, which follows after this attribute, is not
    // found. The length 0 is too small for the header of the attribute, 4 leaves out the value, and 0xFFFF is larger
    // than the message.
    constexpr size_t FIRST_ATTRIBUTE = sizeof(nlmsghdr) + sizeof(ifinfomsg);
    for (const uint16_t wrongLength : {0, 4, 0xFFFF}) {
        SCOPED_TRACE(testing::Message() << "length " << wrongLength);
        std::string changed = formatLinkMessage("eth0");
        storeLe(&changed[FIRST_ATTRIBUTE + offsetof(rtattr, rta_len)], wrongLength);
        const std::vector<LinkChange> changes = parseLinkChanges(changed.data(), changed.size());
        ASSERT_EQ(changes.size(), 1U);
        EXPECT_EQ(changes[0].interfaceName, "");
    }
}

TEST(LinkMessages, ConvertMacAddressToPortName)
{
    constexpr int VALID = 0, INVALID = 1;

    // The number of a PCI function can follow the address. The result must not contain this number. It can have 1, 2, 3
    // or 5 digits, but not 4. Nobody knows why.
    constexpr HBA_NAME EXPECTED_NAME = {{0x02, 0x1A, 0x2B, 0x3C, 0x4D, 0x5E, 0, 0}};
    for (const char* text :
         {"02-1a-2b-3c-4d-5e", "02:1A:2B:3C:4D:5E", "02:1A:2B:3C:4D:5E/3", "02-1a-2b-3c-4d-5e/123"}) {
        HBA_NAME name = {{1, 1, 1, 1, 1, 1, 1, 1}};  // all bytes must be replaced
        EXPECT_EQ(Str2HBAName(&name, text), VALID) << text;
        EXPECT_EQ(name, EXPECTED_NAME) << text;
    }

    HBA_NAME name;
    for (const char* text : {"", "02-1a-2b-3c-4d", "02-1a-2b-3c-4d-5e/", "02-1a-2b-3c-4d-5g", "021a-2b-3c-4d-5e-6",
                             "02-1a-2b-3c-4d-5e/x", "02-1a-2b-3c-4d-5e/1234"})
        EXPECT_EQ(Str2HBAName(&name, text), INVALID) << text;
    EXPECT_EQ(Str2HBAName(&name, nullptr), INVALID);
}
