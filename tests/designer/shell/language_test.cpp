#include "corekit/log/languages.h"
#include "corekit/log/localize_manager.h"
#include "designer/shell/designer.h"
#include "designer/stand_in/stand_in.h"
#include "designer/widgets/languages.h"

#include <gtest/gtest.h>

#include <QDataStream>
#include <QDir>

using namespace Qt::StringLiterals;

namespace {

struct Translation
{
    QByteArray context, source;
    QString text;
};

quint32 hashOf(const QByteArray &source)
{
    quint32 hash = 0;
    for (const char letter : source) {
        hash = (hash << 4) + uchar(letter);
        const quint32 high = hash & 0xf0000000;
        hash = (hash ^ (high >> 24)) & ~high;
    }
    return hash;
}

// A .qm file, as translators' tools make it: the texts, and where each stands by the hash of its source.
void writeCatalogue(const QString &path, const QList<Translation> &translations)
{
    enum : quint8 { Hashes = 0x42, Messages = 0x69, End = 1, Text = 3, Source = 6, Context = 7 };
    QByteArray messages, places;
    QDataStream message(&messages, QIODevice::WriteOnly), place(&places, QIODevice::WriteOnly);
    QMap<quint32, quint32> offsets;
    for (const Translation &translation : translations) {
        offsets.insert(hashOf(translation.source), quint32(messages.size()));
        message << quint8(Text) << translation.text << quint8(Source) << translation.source << quint8(Context)
                << translation.context << quint8(End);
    }
    for (auto offset = offsets.cbegin(); offset != offsets.cend(); ++offset)
        place << offset.key() << offset.value();
    QFile file(path);
    ASSERT_TRUE(file.open(QIODevice::WriteOnly));
    file.write(QByteArray::fromHex("3cb86418caef9c95cd211cbf60a1bddd"));
    QDataStream(&file) << quint8(Hashes) << places << quint8(Messages) << messages;
}

} // namespace

TEST(Language, AFolderWithCataloguesIsOfferedAndUsed)
{
    EXPECT_EQ(ZECore::installedLanguages(), QStringList(u"English"_s));
    const QString strings = ZECore::languagesFolder() + u"/deDE/Strings"_s;
    ASSERT_TRUE(QDir().mkpath(strings));
    writeCatalogue(strings + u"/Common_deDE.qm"_s,
                   {{"LangSupport", "language", u"Deutsch"_s}, {"Logging", "Info", u"Hinweis"_s}});
    writeCatalogue(strings + u"/Designer_deDE.qm"_s,
                   {{"Pictora::WorkspaceActions", "&Design", u"E&ntwurf"_s}, {"ElementName", "Folder", u"Ordner"_s}});
    EXPECT_EQ(ZECore::installedLanguages(), (QStringList{u"English"_s, u"Deutsch"_s}));

    GuiLib::installLanguage(u"Deutsch"_s);
    StandIn server;
    Designer designer(server.port(), server.watchdogPort());
    EXPECT_EQ(designer.core().actions().action(u"designViewAction"_s)->text(), u"E&ntwurf"_s);
    EXPECT_EQ(GuiLib::translateWithContext("ElementName", u"Folder\r"_s), u"Ordner"_s);
    EXPECT_EQ(ZECore::LocalizeManager::instance().translate(u"Info"_s, u"Logging"_s), u"Hinweis"_s);
}
