#include <gtest/gtest.h>

#include <string>

#include "rmapi/cna/mal/Mal.h"
#include "rmapi/cna/mal/MalPhy.h"

static constexpr int32_t PORT = 6, PHY = 60, NVP = 61;
static constexpr uint32_t FAILED = 1;
static std::string written;

static constexpr MalService SERVICE = {
    .nodeTag = [](int32_t parent, const char* name, int32_t* tag, int kind) -> uint32_t {
        const std::string asked = std::to_string(parent) + "/" + name + "/" + std::to_string(kind);
        *tag = asked == "6/BaseT10G/1" ? PHY : asked == "60/NVPValue/2" ? NVP : 0;
        return *tag ? 0 : FAILED;
    },
    .setProperty = [](int32_t parent, int32_t property, const char* value, uint32_t length) -> uint32_t {
        if (parent != PHY || property != NVP)
            return FAILED;
        written.assign(value, length);
        return written == "0" ? MAL_ADAPTER_BUSY : MAL_SUCCESS;
    },
    .lastStatus = [](int32_t*, char*) -> uint32_t { return FAILED; },
};

TEST(MalPhy, VelocityOfPropagationInTheCable)
{
    EXPECT_EQ(MAL_10GBaseT_SetCableNVP(PORT, 70), 114u);  // no service

    setMalService(&SERVICE);
    EXPECT_EQ(MAL_10GBaseT_SetCableNVP(PORT, 70), 0u);
    EXPECT_EQ(written, "70");
    EXPECT_EQ(MAL_10GBaseT_SetCableNVP(PORT, 0), 64u);
    EXPECT_EQ(MAL_10GBaseT_SetCableNVP(PORT + 1, 80), 114u);  // has no such interface
    EXPECT_EQ(written, "0");
    setMalService(nullptr);
}
