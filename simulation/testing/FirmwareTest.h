// The fixture of tests that write firmware. A test file must begin with this comment, which CMake reads:
//
//     // CTest runs this file on a simulated host: --scenario firmware.scn --clock-speed 50
#pragma once

#include "RmAttributes.h"
#include "RmFirmware.h"
#include "RmHost.h"
#include "common/AttributeList.h"
#include "common/Settings.h"
#include "rmapi/adapters/commands/Kdl.h"
#include "simulation/driverlibrary/mailbox/Flash.h"
#include "simulation/images/Images.h"
#include "simulation/testing/LocalAdapters.h"
#include "simulation/testing/TestFolder.h"

namespace image = sim::image;

class FirmwareTest : public StartedAdapterTest {
protected:
    using enum sim::ProgramType;
    static constexpr HBA_NAME LOCAL_HOST{};
    // These releases are newer than the firmware of all SLI-3 adapters of the scenario.
    static inline const image::Release NEW_RELEASE{"3.21a5", "6.13b2"}, SIGNED_RELEASE{"3.21a5", "6.13b2", 2};

    FirmwareTest() { getRepository(clientRepository); }

    RM_STATUS downloadFirmware(const sim::Port& port, const std::string& name, const std::string& content) const
    {
        return RM_LocalDownloadFirmware(wwpnOf(port), folder.write(name, content).c_str());
    }

    static std::string readAttribute(HBA_NAME host, HBA_NAME port, uint16_t tag)
    {
        uint32_t block[1024], size = sizeof block;
        if (RM_GetHBAAttributes(host, port, reinterpret_cast<RM_AttributeBlock*>(block), &size) != RM_STATUS_OK)
            return "no attributes";
        return std::string(AttributeValues(block, size).text(tag));
    }
    static std::string readAttribute(const sim::Port& port, uint16_t tag)
    {
        return readAttribute(LOCAL_HOST, wwpnOf(port), tag);
    }

    static bool restartPort(const sim::Port& port) { return KDL_ResetAdapter(port->board, KDL_RESET_PORT) == KDL_OK; }
    static uint32_t countResets(const sim::Port& port) { return sim::callCount(port->board, "KDL_ResetAdapter"); }
    // Returns the number of commands that erase or write flash, or that change keys.
    static uint32_t countFlashChanges(const sim::Port& port)
    {
        // Codes below 0x100 are mailbox commands, the last one is a configuration command.
        constexpr int LOAD_FLASH = 0x01, UPDATE_CONFIG = 0x1B, LOAD_PROGRAM = 0x1C, DELETE_LOAD_ENTRY = 0x1D,
                      LOAD_AREA = 0x81, COPY_EXPANSION_ROM = 0x9C, SECURITY = 0xF9, WRITE_OBJECT = 0x1AC;
        uint32_t count = 0;
        for (const int command : {LOAD_FLASH, UPDATE_CONFIG, LOAD_PROGRAM, DELETE_LOAD_ENTRY, LOAD_AREA,
                                  COPY_EXPANSION_ROM, SECURITY, WRITE_OBJECT})
            count += sim::callCount(port->board, "", command);
        return count;
    }

    // ---- The flash of an SLI-3 adapter

    static sim::Flash& flashOf(const sim::Port& port) { return port.record<sim::Flash>("flash"); }
    template <typename Place>
    static std::string readStoredImage(const sim::Port& port, Place place)
    {
        std::vector<uint8_t> bytes;
        port.readBlob(sim::flashBlobNameOf(place), bytes);
        return {bytes.begin(), bytes.end()};
    }
    // Returns the versions of all programs of this type, in the order of the flash, separated by blanks.
    static std::string listProgramVersions(const sim::Port& port, sim::ProgramType type)
    {
        std::string text;
        const auto& programs = port.record<sim::Programs>("programs");
        for (uint32_t i = 0; i < programs.count; ++i) {
            if (programs.list[i].id.type() == type)
                text += (text.empty() ? "" : " ") + sim::decodeVersion(programs.list[i].id.first);
        }
        return text;
    }

    // Returns the part of an image file between its header and its checksum.
    static std::string getImageBody(const std::string& imageFile)
    {
        constexpr size_t CHECKSUM_SIZE = 4;
        return imageFile.substr(image::HEADER_SIZE, imageFile.size() - image::HEADER_SIZE - CHECKSUM_SIZE);
    }
    static std::string createPrgImage(uint16_t family, sim::ProgramType type,
                                      const image::Release& release = NEW_RELEASE)
    {
        return image::createPrgImage(image::getProgramOfFamily(family, type, release));
    }

    TestFolder folder;
};
