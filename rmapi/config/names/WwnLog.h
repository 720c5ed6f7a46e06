// The log file wwnmgmt.log, to which CRizWWNMgmt writes. The file has the same format as the log of the inventory. Only
// its header is different.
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
