// The fixture of tests that access the simulated adapters through the SNIA HBA API library.
#pragma once

#include <cstring>

#include "HbaApi.h"
#include "simulation/testing/AdapterTest.h"

class HbaTest : public AdapterTest {
protected:
    HbaTest()
    {
        EXPECT_EQ(HBA_LoadLibrary(), HBA_STATUS_OK);
        HBA_GetNumberOfAdapters();  // The library does not find an adapter by its name before this call.
    }
    ~HbaTest() override
    {
        if (m_lastHandle != HBA_HANDLE_INVALID)
            HBA_CloseAdapter(m_lastHandle);
        HBA_FreeLibrary();
    }

    // Opens the adapter of the port. The destructor closes the adapter that was opened last.
    HBA_HANDLE openAdapter(const sim::Port& port)
    {
        char name[256] = "";
        EXPECT_EQ(HBA_GetAdapterName(static_cast<HBA_UINT32>(port->hbaIndex), name), HBA_STATUS_OK);
        m_lastHandle = HBA_OpenAdapter(name);
        EXPECT_NE(m_lastHandle, HBA_HANDLE_INVALID);
        return m_lastHandle;
    }

    static bool isSameName(const HBA_WWN& name, const uint8_t (&expected)[8])
    {
        return memcmp(name.wwn, expected, sizeof expected) == 0;
    }

private:
    HBA_HANDLE m_lastHandle = HBA_HANDLE_INVALID;
};
