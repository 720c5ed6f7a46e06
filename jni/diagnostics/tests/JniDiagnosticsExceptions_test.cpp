// run: simhost --net jni-diag-exceptions=10.121.0.1 --speed 20
#include "jni/diagnostics/tests/ChangesTest.h"

namespace {

class JniDiagnosticExceptions : public ChangesTest {
protected:
    JniDiagnosticExceptions() : ChangesTest("jni-diag-exceptions=10.121.0.2") {}
};

}  // namespace

TEST_F(JniDiagnosticExceptions, NothingIsAskedForWhenAGetterThrows)
{
    for (const Change& change : listChanges()) {
        SCOPED_TRACE(change.name);
        prepare(change);
        const auto check = [&](const std::string& failed, const Java& result) {
            EXPECT_EQ(result, failed == "ArrayList.get" ? 1003 : 1002) << failed;
            EXPECT_EQ(getRequestPayloads({change.opcode}).size(), failed.ends_with("setTestHandle") ? 1u : 0u)
                << failed;
            agent.sendOrder("forget");
        };
        EXPECT_EQ(runWithEachCallFailing([&] { return makeChange(change); }, check), 0);
        EXPECT_EQ(getRequestPayloads({change.opcode}).size(), 1u);
    }
}
