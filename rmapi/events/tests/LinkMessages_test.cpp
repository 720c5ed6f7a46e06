#include <gtest/gtest.h>
#include <linux/if.h>
#include <linux/rtnetlink.h>

#include <string>

#include "rmapi/events/NicLinkMonitor.h"

bool operator==(const LinkChange& a, const LinkChange& b)
{
    return a.interfaceName == b.interfaceName && a.isUp == b.isUp;
}

namespace {

constexpr uint32_t UP = IFF_UP | IFF_RUNNING | IFF_LOWER_UP;

template <typename T>
std::string bytes(const T& record)
{
    return {reinterpret_cast<const char*>(&record), sizeof record};
}

std::string padded(std::string text)
{
    text.resize(NLMSG_ALIGN(text.size()));
    return text;
}

std::string attribute(uint16_t type, const std::string& value)
{
    return padded(bytes(rtattr{uint16_t(sizeof(rtattr) + value.size()), type}) + value);
}

std::string message(uint16_t type, uint32_t flags, const std::string& attributes, uint16_t messageFlags = 0)
{
    const std::string content = bytes(ifinfomsg{.ifi_flags = flags}) + attributes;
    return bytes(nlmsghdr{uint32_t(sizeof(nlmsghdr) + content.size()), type, messageFlags, 0, 0}) + content;
}

std::string linkMessage(const std::string& name, uint32_t flags = UP)
{
    return message(RTM_NEWLINK, flags, attribute(IFLA_MTU, "1500") + attribute(IFLA_IFNAME, name + '\0'));
}

}  // namespace

TEST(LinkMessages, ReportWhichLinksAreUp)
{
    const std::string unrelated = message(RTM_NEWADDR, 0, "");
    const struct {
        std::string buffer;
        std::vector<LinkChange> changes;
    } CASES[] = {
        {linkMessage("eth0"), {{"eth0", true}}},
        {linkMessage("eth0", IFF_UP | IFF_RUNNING), {{"eth0", false}}},
        {linkMessage("eth0", IFF_UP | IFF_LOWER_UP), {{"eth0", false}}},
        {linkMessage("lo", UP | IFF_LOOPBACK), {{"lo", false}}},
        {message(RTM_DELLINK, 0, attribute(IFLA_IFNAME, "eth0")), {{"eth0", false}}},
        {linkMessage("eth0") + unrelated + linkMessage("eth1"), {{"eth0", true}}},
        {linkMessage("eth0") + message(NLMSG_ERROR, 0, "") + linkMessage("eth1", 0), {{"eth0", true}, {"eth1", false}}},
        {message(RTM_NEWLINK, UP, attribute(IFLA_IFNAME, "eth0"), NLM_F_MULTI), {}},
        // A message without a name does not get the name of the previous one. Long names are cut.
        {linkMessage("eth0") + message(RTM_NEWLINK, UP, ""), {{"eth0", true}, {"", true}}},
        {linkMessage(std::string(200, 'x')), {{std::string(31, 'x'), true}}},
    };
    for (const auto& each : CASES)
        EXPECT_EQ(parseLinkChanges(each.buffer.data(), each.buffer.size()), each.changes) << &each - CASES;
}

TEST(LinkMessages, EndAtInvalidLength)
{
    const std::string whole = linkMessage("eth0") + linkMessage("eth1");
    for (size_t size = 0; size < whole.size(); ++size) {
        const std::vector<char> cut(whole.begin(), whole.begin() + long(size));
        EXPECT_EQ(parseLinkChanges(cut.data(), size).size(), size / (whole.size() / 2)) << size;
    }
    for (size_t length : {size_t{0}, size_t{4}, size_t{0xFFFF}}) {
        std::string changed = linkMessage("eth0");
        changed[sizeof(nlmsghdr) + sizeof(ifinfomsg)] = char(length);  // the length of the first attribute
        changed[sizeof(nlmsghdr) + sizeof(ifinfomsg) + 1] = char(length >> 8);
        const std::vector<LinkChange> changes = parseLinkChanges(changed.data(), changed.size());
        ASSERT_EQ(changes.size(), 1U);
        EXPECT_EQ(changes[0].interfaceName, "");
    }
}

TEST(LinkMessages, ConvertMacAddressToPortName)
{
    constexpr HBA_NAME NAME = {{0x02, 0x1A, 0x2B, 0x3C, 0x4D, 0x5E, 0, 0}};
    for (const char* text :
         {"02-1a-2b-3c-4d-5e", "02:1A:2B:3C:4D:5E", "02:1A:2B:3C:4D:5E/3", "02-1a-2b-3c-4d-5e/123"}) {
        HBA_NAME name = {{1, 1, 1, 1, 1, 1, 1, 1}};
        EXPECT_EQ(Str2HBAName(&name, text), 0) << text;
        EXPECT_EQ(name, NAME) << text;
    }
    HBA_NAME name;
    for (const char* text : {"", "02-1a-2b-3c-4d", "02-1a-2b-3c-4d-5e/", "02-1a-2b-3c-4d-5g", "021a-2b-3c-4d-5e-6",
                             "02-1a-2b-3c-4d-5e/x", "02-1a-2b-3c-4d-5e/1234"})
        EXPECT_EQ(Str2HBAName(&name, text), 1) << text;
    EXPECT_EQ(Str2HBAName(&name, nullptr), 1);
}
