/*
 * Checks reading, querying, building and writing XML through SDocument and the SNode handles it
 * gives out. Most tests parse a small text with setContent and then ask for strings or nodes by
 * XPath, since the results show how blanks, entities and encodings were treated. Others pass in
 * documents or expressions whose cost grows out of proportion to their size and expect them to be
 * refused or cut short. Apart from one constant sample, each test has its own document.
 */
#include "corekit/xml/sdocument.h"

#include "support/files.h"

#include <gtest/gtest.h>

#include <QFile>
#include <QStringConverter>
#include <QTemporaryDir>

using namespace ZECore;
using namespace Qt::StringLiterals;

namespace {

// A function that returns a value cannot use ASSERT, so a failed parse is reported here and the
// test goes on with whatever setContent left behind.
SDocument documentOf(const QByteArray &xml, bool formatted = false)
{
    SDocument document;
    EXPECT_TRUE(document.setContent(xml, formatted)) << xml.constData();
    return document;
}

// The JDF elements stand in a default namespace, which XPath 1.0 cannot address without a prefix;
// the note has a namespace and prefix of its own.
const QByteArray jdf = "<JDF xmlns=\"http://www.CIP4.org/JDFSchema_1_1\" xmlns:x=\"urn:x\" Type=\"Product\">"
                       "<Pool><Item n=\"1\">a</Item><Item n=\"2\">b</Item></Pool><x:Note>n</x:Note></JDF>";

} // namespace

TEST(SDocument, SelectsByXPath)
{
    const SDocument document = documentOf(jdf);
    // The prefix jdf works although the sample declares none, and x comes from the document. A
    // name without a prefix means no namespace, so /JDF finds nothing. An expression that is not
    // finished gives an empty string as well.
    EXPECT_EQ(document.evalToString("/jdf:JDF/@Type"), "Product");
    EXPECT_EQ(document.evalToString("//x:Note"), "n");
    EXPECT_EQ(document.evalToString("/JDF"), "");
    EXPECT_EQ(document.evalToString("//[ half typed"), "");
    // The union names the second item first, but the nodes come back in document order.
    const QList<SNode> items = document.evalToNodes("//jdf:Item[@n='2'] | //jdf:Item[1]");
    ASSERT_EQ(items.size(), 2);
    EXPECT_EQ(items[0].nodeValue(), "a");
    EXPECT_EQ(items[1].evalToString("@n"), "2");
    // Asked from a node, a path that starts at the root finds nothing.
    EXPECT_EQ(items[1].evalToNodes("//jdf:Item").size(), 0);
    SMap map;
    // A map passed to the query lets the caller choose the prefix, here p for the same namespace.
    map.put("p", "http://www.CIP4.org/JDFSchema_1_1");
    EXPECT_EQ(document.evalToString("count(//p:Item)", &map), "2");
    EXPECT_EQ(documentOf("<\u00e4><\u00f6 n='/\u00fc'/></\u00e4>").evalToString(u"/\u00e4/\u00f6[@n='/\u00fc']/@n"_s),
              u"/\u00fc");
    SNode::Result type;
    EXPECT_EQ(document.evalXPathToSpecString("count(//jdf:Item) > 1", type), "true");
    EXPECT_EQ(type, SNode::Result::Boolean);
}

TEST(SDocument, ABlankBetweenWordsIsNoLayout)
{
    // The line breaks and indentation around the elements are dropped as layout, but the single
    // blank between the two names is text and stays.
    const SDocument names = documentOf("<names>\n <name><a>Anna</a> <b>Huber</b></name>\n</names>");
    EXPECT_EQ(names.evalToString("string(/names)"), "Anna Huber");
    // With xml:space set to preserve, even a line break between elements is kept.
    const SDocument lines = documentOf("<lines>\n <text xml:space='preserve'><l>one</l>\n<l>two</l></text>\n</lines>");
    EXPECT_EQ(lines.evalToString("string(/lines)"), "one\ntwo");
}

TEST(SDocument, TextThatStandsTogetherIsOne)
{
    // An entity that stands for plain characters is replaced by them, while one whose definition
    // contains markup stays as the reference &no;. Replaced text, CDATA sections and their
    // neighbours join to one text node, so text() yields all of it.
    const SDocument order = documentOf("<!DOCTYPE a [<!ENTITY uuml '&#252;'><!ENTITY no '<b/>'>]>"
                                       "<a n='M&uuml;ller'><b>M&uuml;ller&no;</b><c> <![CDATA[Huber & ]]>Co</c></a>");
    EXPECT_EQ(order.evalToString("/a/@n"), u"M\u00fcller");
    EXPECT_EQ(order.evalToString("/a/b/text()"), u"M\u00fcller&no;");
    EXPECT_EQ(order.evalToString("/a/c/text()"), " Huber & Co");
}

TEST(SDocument, HoldsWholeFilesAsText)
{
    constexpr int size = 11'000'000;
    const SDocument order = documentOf("<order><pdf><![CDATA[" + QByteArray(size, 'x') + "]]></pdf></order>");
    // Comparing sizes keeps a failure from printing eleven million characters.
    EXPECT_EQ(order.evalToString("/order/pdf").size(), size);
}

TEST(SDocument, ReadsOtherEncodings)
{
    constexpr char16_t text[] = u"<?xml version='1.0' encoding='%1'?><a>\u00fc</a>";
    for (const char *encoding : {"UTF-16", "ISO-8859-1", "utf-8", "windows-1252"}) {
        // With this flag the Unicode encodings begin with a byte order mark. The single-byte ones
        // have none and are recognised by their declaration alone.
        QStringEncoder encoder(encoding, QStringEncoder::Flag::WriteBom);
        const QByteArray bytes = encoder.encode(QString::fromUtf16(text).arg(QLatin1String(encoding)));
        EXPECT_EQ(documentOf(bytes).evalToString("/a"), u"\u00fc") << encoding;
    }
    // The bytes C3 BC are one letter in UTF-8. The declaration claims UTF-16, and the bytes must
    // win over it.
    EXPECT_EQ(documentOf("<?xml version='1.0' encoding='utf-16'?><a>\xC3\xBC</a>").evalToString("/a"), u"\u00fc")
        << "it is UTF-8";
}

TEST(SDocument, RefusesWhatWouldTakeHoursOrAllMemory)
{
    QByteArray attributes;
    QByteArray definitions;
    // Each value is a closing angle bracket, so whoever looks for the end of the tag at the first
    // such character sees one attribute instead of 200,000.
    for (int i = 0; i < 200'000; ++i)
        attributes += " a" + QByteArray::number(i) + "='>'";
    for (int i = 0; i < 1000; ++i)
        definitions += " xmlns:a" + QByteArray::number(i) + " CDATA 'x'";
    QByteArray nested = "<!ENTITY % e0 '<!--x-->'>";
    // Each entity names the one before it ten times, so %e9; stands for a billion comments. The
    // percent sign is written as &#37; because a parameter entity reference may not stand inside a
    // declaration here.
    for (int i = 1; i < 10; ++i)
        nested +=
            "<!ENTITY % e" + QByteArray::number(i) + " '" + ("&#37;e" + QByteArray::number(i - 1) + ';').repeated(10) + "'>";
    const QString utf16 = u"<a b='\u2200'"_s + QString::fromLatin1(attributes) + u"/>"_s; // Its first byte is that of a quote.
    // Small inputs multiply in the later rows: 1,000 default attributes on 5,000 elements make
    // five million, a default of 100,000 characters on 100,000 elements makes ten billion
    // characters, and 2,000 comments repeated 5,000 times make ten million.
    const std::pair<const char *, QByteArray> rows[]{
        {"plain", "<a" + attributes + "/>"},
        {"UTF-16", QByteArray(reinterpret_cast<const char *>(utf16.utf16()), utf16.size() * 2)},
        {"UTF-7", "<?xml version='1.0'" + QByteArray(2000, ' ') + "encoding='UTF-7'?>+ADw-a" + attributes + "/>"},
        {"entity", "<!DOCTYPE a [<!ENTITY e \"&#60;b" + attributes + "/>\">]><a>&e;</a>"},
        {"definitions", "<!DOCTYPE a [<!ATTLIST b" + definitions + ">]><a>" + QByteArray("<b/>").repeated(5000) + "</a>"},
        {"long default", "<!DOCTYPE a [<!ATTLIST b c CDATA '" + QByteArray(100'000, 'x') + "'>]><a>" +
                             QByteArray("<b/>").repeated(100'000) + "</a>"},
        {"nested definitions", "<!DOCTYPE a [" + nested + "%e9;]><a/>"},
        {"repeated definitions", "<!DOCTYPE a [<!ENTITY % e '" + QByteArray("<!--x-->").repeated(2000) + "'>" +
                                     QByteArray("%e;").repeated(5000) + "]><a/>"},
    };
    SDocument document;
    for (const auto &[name, bytes] : rows)
        EXPECT_FALSE(document.setContent(bytes)) << name;
    // Without quotes and angle brackets the same text is one value of over a million characters.
    // The number of attributes is what gets a document refused, not the length of one.
    EXPECT_TRUE(document.setContent("<a b='" + attributes.replace('\'', "").replace('>', "") + "'/>")) << "one long attribute";
}

TEST(SDocument, EndsAnXPathThatWouldRunForHours)
{
    SDocument document = documentOf("<a>" + QByteArray("<i>x</i>").repeated(20'000) + "</a>");
    // The limit leaves room for a pass over 20,000 items but not for three passes nested in each
    // other, which would be 20,000 cubed. A query that exceeds it yields an empty list.
    document.limitXPath(1'000'000);
    EXPECT_EQ(document.evalToNodes("//i[last()]").size(), 1);
    EXPECT_TRUE(document.evalToNodes("//i[count(//i[count(//i) > 1]) > 1]").isEmpty());
}

TEST(SDocument, ANodeKnowsItsPlace)
{
    const SDocument document = documentOf(jdf, true);
    const SNode item = document.evalToNodes("//jdf:Item")[1];
    // The path counts elements instead of naming them, so it can be evaluated again without any
    // prefix: the root, its first child, that child's second.
    EXPECT_EQ(item.nodePath(), "/*/*[1]/*[2]");
    EXPECT_EQ(item.nodeAncestry().size(), 3);
    EXPECT_EQ(item.previousSiblingElement("Item").value(), "a");
    EXPECT_EQ(document.evalToNodes(item.nodePath()), QList<SNode>{item});
    // Line numbers start at 1 and refer to the formatted text, while the list of lines starts at
    // 0.
    EXPECT_TRUE(document.getFormattedDoc().split('\n').value(item.lineNumber() - 1).contains("n=\"2\""));
    EXPECT_TRUE(document.createDefaultMap().contains("default_tidewell_ns"));
}

TEST(SDocument, IsBuiltFromNothing)
{
    SDocument document;
    SNode envelope = document.appendElement("s:Envelope");
    envelope.setAttribute("xmlns:s", "urn:soap");
    SNode body = envelope.appendElement("s:Body");
    body.setText("a & b");
    body.setAttribute("id", "<1>");
    SNode old = envelope.appendElement("old");
    old.remove();
    // The handle of a removed node can still be read.
    EXPECT_EQ(old.nodeName(), "old");
    // Text and attributes are set as plain characters; escaping happens only when the document is
    // written, as the next check shows.
    EXPECT_EQ(document.evalToString("/s:Envelope/s:Body[@id='<1>']"), "a & b");
    EXPECT_EQ(document.getFormattedDoc(), "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n<s:Envelope xmlns:s=\"urn:soap\">\n"
                                          "  <s:Body id=\"&lt;1&gt;\">a &amp; b</s:Body>\n</s:Envelope>\n");
}

TEST(SDocument, LoadsAndExpandsNothing)
{
    QTemporaryDir dir;
    const QString secret = dir.filePath("secret");
    writeFile(secret, "secret");
    // The entity points to a file that exists, so the test would see its content if it were read.
    // The reference stays in the text instead.
    const QByteArray external = "<!DOCTYPE a [<!ENTITY e SYSTEM \"file://" + secret.toUtf8() + "\">]><a>x&e;</a>";
    EXPECT_EQ(documentOf(external).evalToString("/a"), "x&e;");
    const SDocument order = documentOf("<!DOCTYPE a SYSTEM 'shop.dtd'><a name='M&uuml;ller'>K&ouml;ln</a>");
    EXPECT_EQ(order.evalToString("/a/@name") + ", " + order.evalToString("/a"), "M&uuml;ller, K&ouml;ln");
    // Each entity repeats the one before it ten times: e0 has 10 characters, e1 has 100, and e11
    // would have a million million.
    QByteArray bomb = "<!DOCTYPE a [<!ENTITY e0 \"aaaaaaaaaa\">";
    for (int i = 1; i < 12; ++i) {
        const QByteArray inner = "&e" + QByteArray::number(i - 1) + ';';
        bomb += "<!ENTITY e" + QByteArray::number(i) + " \"" + inner.repeated(10) + "\">";
    }
    const QByteArray longText = "<!DOCTYPE a [<!ENTITY e '" + QByteArray(1000, 'x') + "'>]>";
    // Expanded, this would be ten million characters. The references stay as they are, 10,000
    // times the three characters of &e;.
    EXPECT_EQ(documentOf(longText + "<a>" + QByteArray("&e;").repeated(10'000) + "</a>").evalToString("/a").size(), 30'000);
    SDocument document;
    // Both refusing the document and reading it without expansion are acceptable; only a long text
    // is not.
    if (document.setContent(bomb + "]><a>&e11;</a>")) {
        EXPECT_LT(document.evalToString("/a").size(), 1000);
    }
    QString error;
    EXPECT_FALSE(document.setContent("no document", false, &error));
    EXPECT_EQ(error, "line 1: Start tag expected, '<' not found");
    // After a refusal the document has no nodes.
    EXPECT_TRUE(document.childNodes().isEmpty());
}
