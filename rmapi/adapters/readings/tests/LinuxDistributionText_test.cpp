// CTest runs this file on a simulated host.
#include <gmock/gmock.h>
#include <sys/utsname.h>

#include "rmapi/adapters/readings/LinuxDistribution.h"
#include "simulation/testing/LocalAdapters.h"

class SystemText : public StartedAdapterTest {};

TEST_F(SystemText, DescribesOperatingSystem)
{
    // The text begins with the name of the operating system, and also contains the type of the machine.
    constexpr uint32_t OS_TYPE_LINUX = 0x40000;  // the result of CRM_GetOsVersionStr() on all hosts
    utsname kernel;
    ASSERT_EQ(uname(&kernel), 0);
    char text[64];
    EXPECT_EQ(CRM_GetOsVersionStr(text, sizeof text), OS_TYPE_LINUX);
    EXPECT_THAT(text, testing::StartsWith("Linux "));
    EXPECT_THAT(text, testing::HasSubstr(std::string(" ") + kernel.machine));

    // Buffers that are too small for the whole text
    char shortText[6] = "?????";
    CRM_GetOsVersionStr(shortText, sizeof shortText);
    EXPECT_STREQ(shortText, "Linux");
    CRM_GetOsVersionStr(shortText, 3);
    EXPECT_STREQ(shortText, "Li");
}
