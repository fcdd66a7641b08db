/*
 * Provides small XMP, XML and JDF documents and a job owner that answers from them, so that
 * editors can be tried without a server. The documents pack in forms that a reader may get wrong,
 * and tests rely on their exact values and element counts. The owner hands out futures that are
 * already finished, so callers use the same interface as with a slow server.
 */
#pragma once

#include "corekit/metadata/metadata_manager.h"
#include "designer/properties/property.h"

#include <QFileInfo>

// Written in all the ways that RDF allows, with an old prefix for one schema.
inline const QByteArray sampleXmp = R"(<x:xmpmeta xmlns:x="adobe:ns:meta/">
<rdf:RDF xmlns:rdf="http://www.w3.org/1999/02/22-rdf-syntax-ns#">
<rdf:Description rdf:about="" xmlns:dc="http://purl.org/dc/elements/1.1/" xmlns:xap="http://ns.adobe.com/xap/1.0/"
  xmlns:xmpTPg="http://ns.adobe.com/xap/1.0/t/pg/" xmlns:stDim="http://ns.adobe.com/xap/1.0/sType/Dimensions#"
  xmlns:shop="http://example.com/shop/" xap:CreatorTool="Layout 7" dc:format="image/jpeg">
 <dc:creator><rdf:Seq><rdf:li>Anna</rdf:li><rdf:li>Bert &lt;b&gt;</rdf:li></rdf:Seq></dc:creator>
 <dc:title><rdf:Alt><rdf:li xml:lang="x-default">Spring</rdf:li><rdf:li xml:lang="en">Spring</rdf:li>
  <rdf:li xml:lang="de">Lenz</rdf:li></rdf:Alt></dc:title>
 <xmpTPg:MaxPageSize><rdf:Description stDim:unit="mm"><stDim:w>210</stDim:w></rdf:Description></xmpTPg:MaxPageSize>
 <shop:Inks><rdf:Bag><rdf:li rdf:parseType="Resource"><shop:Name>Cyan</shop:Name></rdf:li></rdf:Bag></shop:Inks>
 <shop:Price rdf:parseType="Resource"><rdf:value>12</rdf:value><shop:Currency>EUR</shop:Currency></shop:Price>
</rdf:Description></rdf:RDF></x:xmpmeta>)";

// It holds traps for a reader that searches the text instead of parsing it: a tag inside a
// comment, a > inside an attribute value and an entity. One element has a prefix and one brings a
// default namespace.
inline const QByteArray sampleXml = "<order id='7' xml:lang='en'><!-- <i> --><client>Ads &amp; Co</client><items><i>a</i>"
                                    "<i kind='x>y'>b</i></items><p:note xmlns:p='urn:p' p:by='me'>soon</p:note>"
                                    "<size xmlns='urn:sizes'><w>210</w></size></order>";

inline const QByteArray sampleJdf = R"(<JDF xmlns="http://www.CIP4.org/JDFSchema_1_1" JobID="J42" Type="Product">
 <ResourcePool>
  <Media ID="m1" Weight="80"/>
  <Media ID="m2" Weight="170"/>
 </ResourcePool>
</JDF>)";

// Stands in for a flow in which two jobs wait. It knows the value of Job.Name only, and takes every condition for true.
struct SampleOwner : GuiLib::IPropertyParent
{
    // The embedded dataset has no name. Log is the one whose content is no XML.
    QList<ZECore::JobDataset> datasets{{{}, QStringLiteral("Embedded"), sampleXmp, {}},
                                       {QStringLiteral("Log"), QStringLiteral("Opaque"), "...", {}},
                                       {QStringLiteral("Order"), QStringLiteral("XML"), sampleXml, {}},
                                       {QStringLiteral("Ticket"), QStringLiteral("JDF"), sampleJdf, {}}};

    QFuture<QList<GuiLib::SampleJob>> sampleJobs() const override
    {
        using namespace Qt::StringLiterals;
        const QDateTime now = QDateTime::currentDateTime();
        return QtFuture::makeReadyFuture(QList<GuiLib::SampleJob>{
            {u"/jobs/cover.jpg"_s, u"0000A3Q"_s, u"1"_s, u"2"_s, u"Incoming"_s, 2'400'000, now, false},
            {u"/jobs/poster.pdf"_s, u"0000A4R"_s, u"1"_s, u"3"_s, u"Checked"_s, 18'300'000, now, false}});
    }

    QFuture<QStringList> sampleValues(QStringList texts, GuiLib::SampleJob job, QString, bool lastIsCondition) override
    {
        // The last text is the condition then, so the list must not be empty. In the others the
        // file name replaces the variable wherever it stands: for the second job, "Got [Job.Name]"
        // becomes "Got poster.pdf".
        if (lastIsCondition)
            texts.last() = QStringLiteral("true");
        return QtFuture::makeReadyFuture(texts.replaceInStrings(QStringLiteral("[Job.Name]"), QFileInfo(job.path).fileName()));
    }

    QFuture<QList<ZECore::JobDataset>> jobDatasets(GuiLib::SampleJob) override { return QtFuture::makeReadyFuture(datasets); }
};
