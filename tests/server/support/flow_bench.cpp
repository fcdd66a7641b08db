/*
 * Builds a flow around one element, runs it in a real server process and observes it through
 * folders and the designer's web service. Fields and connections have to be set with build()
 * before start() stores the flow; afterwards the tests put files into In and wait for results.
 */
#include "server/support/flow_bench.h"

#include "corekit/files/file_handler.h"
#include "server/support/designer_caller.h"
#include "support/wait.h"

#include <gtest/gtest.h>

using namespace ZECore;

FlowBench::FlowBench(const QMap<QString, QString> &preferences) : server(ServerProcess::Pace::Quick, preferences) {}

FlowObject FlowBench::build(const QString &type, const Fields &fields)
{
    const bool keepsJobs = type == "RecycleBin" || type == "ArchiveHierarchy";
    const FlowObject element = maker.element(type, type, keepsJobs ? out() : QString());
    setFields(element, fields);
    // A type whose name ends with Receive gets no folder In, and one that ends with Send gets no
    // folder Out.
    if (!type.endsWith("Receive"))
        maker.connect(maker.folder("In", in()), element);
    if (!keepsJobs && !type.endsWith("Send")) {
        const FlowObject results = maker.folder("Out", out());
        setFields(results, {{"StripUnikName", "Yes"}, {"DuplicateLogic", "Add version number"}});
        maker.connect(element, results, element.getFieldAsString("ConnectionType"));
    }
    return element;
}

void FlowBench::start()
{
    // A failed ASSERT leaves only this function, so the calling test goes on unless it checks for
    // the failure.
    ASSERT_TRUE(maker.save(server.dataFolder("flows")));
    server.reactivate("1");
    ASSERT_TRUE(server.start());
}

QStringList FlowBench::results() const
{
    return FileHandler::getFileList(out());
}

QStringList FlowBench::contents() const
{
    QStringList contents;
    for (const QString &path : results())
        contents << contentOf(out() + '/' + path);
    // Sorted by content, so the order does not depend on file names.
    contents.sort();
    return contents;
}

QStringList FlowBench::problemFiles() const
{
    return FileHandler::getFileList(server.dataFolder("ProblemFiles"));
}

void FlowBench::expectResults(const QStringList &files) const
{
    EXPECT_TRUE(waitFor([&] { return results() == files; })) << "There are: " << results().join(", ") << '\n'
                                                             << dashboard().toXml().constData();
}

XmlNode FlowBench::dashboard() const
{
    std::string xml;
    Designer{server}(ostrelservice::soap_call_ostrelservice__GetDashboardData, xml);
    // A failed call leaves the text empty and gives an empty node, so dashboardItem() simply asks
    // again.
    return XmlNode::parse(QByteArray::fromStdString(xml)).value_or(XmlNode());
}

XmlNode FlowBench::dashboardItem() const
{
    XmlNode items;
    EXPECT_TRUE(waitFor([&] {
        items = dashboard();
        return !items.children.empty();
    }));
    return items.children.empty() ? XmlNode() : items.children.front();
}

bool FlowBench::retry(const QString &itemId) const
{
    bool isKnown = false;
    // Stays false when the call itself fails.
    Designer{server}(ostrelservice::soap_call_ostrelservice__RetryDashboardItems, std::vector{itemId.toStdString()}, isKnown);
    return isKnown;
}
