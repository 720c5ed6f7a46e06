// Each request of a report gets a bad reply in turn. That takes its time, so each kind of reply has a file of its own.
#pragma once

#include "rmapi/reports/tests/ReportTest.h"

class BadRepliesTest : public PlainReportTest {
protected:
    // order(opcode) is for the agent. Every file has to parse, and most sections have to stay as they are.
    void spoilEachRequest(const std::string& network, std::string (*order)(const std::string& opcode))
    {
        const sim::TestAgent agent(network, "", "converged_site.scn");
        listHosts(network.substr(network.find('=') + 1) + " # five\n");
        const Texts whole = sectionsOf(report(CSV).text);
        std::istringstream received(agent.ask("opcodes"));
        const std::set<std::string> opcodes{std::istream_iterator<std::string>(received), {}};
        ASSERT_GT(opcodes.size(), 30u);

        Texts files;
        for (const std::string& opcode : opcodes) {
            agent.tell("normal");
            agent.tell(order(opcode));
            ASSERT_EQ(RM_GenerateSANReport(files.emplace_back(folder.path(opcode)).c_str(), CSV), 0u);
            Texts changed;
            for (const std::string& section : sectionsOf(folder.read(opcode)))
                if (!std::ranges::count(whole, section))
                    changed.push_back(section.substr(0, section.find('\n')));
            EXPECT_TRUE(changed.size() <= MOST_SECTIONS || OF_ALL_SECTIONS.contains(opcode))
                << opcode << testing::PrintToString(changed);
        }
        EXPECT_TRUE(readReports(CSV, files));
    }

private:
    static Texts sectionsOf(const std::string& csv)
    {
        Texts sections;
        for (size_t begin = 0, end; begin < csv.size(); begin = end + 2) {
            end = std::min(csv.find("\n\n,\"", begin), csv.size());
            sections.push_back(csv.substr(begin, end - begin));
        }
        return sections;
    }

    // The target mapping fills the most: targets, LUNs, DH-CHAP and two summaries.
    static constexpr size_t MOST_SECTIONS = 5;
    // Without these there are no ports, or nothing to call them by.
    const std::set<std::string> OF_ALL_SECTIONS = {"182", "1b6", "102", "103"};
};
