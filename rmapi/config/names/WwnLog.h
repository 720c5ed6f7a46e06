// The log of the manager of names: written as that of the inventory is, under a header of its own.
#pragma once

#include "rmapi/adapters/inventory/FeatureLog.h"

class LogFile : public HBAFeatureLogFile {
public:
    using HBAFeatureLogFile::HBAFeatureLogFile;

    void writeHeader()
    {
        const std::string line(51, '~');
        entry(joinAsText(line, "\n World Wide Name Management\n Run date: ", todayDate(), "\n", line));
    }
};
