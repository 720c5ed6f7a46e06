// The log file of CRizWWNMgmt, wwnmgmt.log. It has the format of the inventory's log, but another header.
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
