/*
 * Checks the small tree of XmlNode: parsing, writing, saving and loading. A document that was read
 * must be written back byte for byte, and a tree built in code must come back with the same texts
 * after a trip through a file. Whatever cannot be read gives an empty result, with the reason in
 * an optional error string.
 */
#include "corekit/xml/xml_node.h"

#include <gtest/gtest.h>

#include <QFile>
#include <QTemporaryDir>

using namespace ZECore;

TEST(XmlNode, KeepsOrderTextAndBlanks)
{
    const QByteArray xml =
        "<Flow z=\"1\" a=\"&lt;2&#10;\">\n <Name> two  blanks </Name>\n <Empty/>\n <Path><![CDATA[<b>]]></Path>\n</Flow>\n";
    const auto node = XmlNode::parse(xml);
    ASSERT_TRUE(node);
    EXPECT_EQ(node->attribute("a"), "<2\n");
    EXPECT_EQ(node->attribute("b", "none"), "none");
    EXPECT_EQ(node->child("Name")->text, " two  blanks ");
    EXPECT_EQ(node->child("Nothing"), nullptr);
    // This holds only if attribute order, blanks, the empty element, the CDATA section and the
    // escaped line break are all kept.
    EXPECT_EQ(node->toXml(), xml);
}

TEST(XmlNode, ReadsBackWhateverItWrote)
{
    // Among these are a carriage return, which XML parsers turn into a line feed unless it is
    // escaped, the sequence that ends a CDATA section, and a character that takes two UTF-16
    // units.
    const QString hard = u" \r\n\t]]>&amp;<\"'𝄞 "_qs;
    XmlNode root;
    root.name = "r";
    // Setting an attribute a second time replaces its value.
    root.setAttribute("a", "x").setAttribute("a", hard);
    root.add("plain", hard);
    root.add("blank", "  ");
    root.add("section", hard).cdata = true;
    XmlNode &mixed = root.add("mixed", "text");
    mixed.add("child").add("grandchild");
    // XML can hold neither the character 1 nor half a surrogate pair, so each is replaced by
    // U+FFFD when written.
    root.add("impossible", QString("a") + QChar(1) + QChar(0xD800));
    QTemporaryDir dir;
    const QString path = dir.filePath("a.xml");
    ASSERT_TRUE(root.save(path));
    const auto read = XmlNode::load(path);
    ASSERT_TRUE(read);
    EXPECT_EQ(read->attribute("a"), hard);
    EXPECT_EQ(read->child("plain")->text, hard);
    EXPECT_EQ(read->child("blank")->text, "  ");
    EXPECT_EQ(read->child("section")->text, hard);
    EXPECT_EQ(read->child("mixed")->text, "text");
    EXPECT_EQ(read->child("impossible")->text, u"a\uFFFD\uFFFD"_qs);
    EXPECT_FALSE(root.save("/no/such/folder/a.xml"));
}

TEST(XmlNode, TellsAMissingFileFromAnUnreadableOne)
{
    QTemporaryDir dir;
    QString error;
    EXPECT_FALSE(XmlNode::load(dir.filePath("a.xml"), &error));
    // A missing file leaves the error empty, which is how a caller tells it from one that exists
    // but cannot be read.
    EXPECT_EQ(error, "");
    EXPECT_FALSE(XmlNode::load(dir.path(), &error)) << "a folder is no document";
    EXPECT_NE(error, "");
}

TEST(XmlNode, RefusesBrokenAndHostileDocuments)
{
    // Besides broken syntax this covers text without an element, two roots, entities whether
    // defined or not, and 100,000 open levels. Each must give a message.
    const QByteArray documents[] = {"",
                                    "text",
                                    "<a>",
                                    "<a></b>",
                                    "<a/><b/>",
                                    "<!DOCTYPE a [<!ENTITY b 'c'>]><a>&b;</a>",
                                    "<a>&unknown;</a>",
                                    QByteArray("<a>").repeated(100000)};
    for (const QByteArray &document : documents) {
        QString error;
        EXPECT_FALSE(XmlNode::parse(document, &error)) << document.left(50).constData();
        EXPECT_FALSE(error.isEmpty());
    }
}
