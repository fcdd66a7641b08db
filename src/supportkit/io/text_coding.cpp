#include "supportkit/io/text_coding.h"

#include "corekit/text/encode.h"

#include <QStringConverter>

QString decodeText(const QByteArray &bytes, const QString &encoding)
{
    if (encoding.isEmpty())
        return Helmfern::Encode::decode(bytes);
    QStringDecoder decoder(encoding.toLatin1().constData());
    return decoder.isValid() ? decoder(bytes) : Helmfern::Encode::decodeWith(encoding.toLatin1(), bytes);
}

std::optional<QByteArray> encodeText(const QString &text, const QString &encoding)
{
    if (encoding.isEmpty())
        return text.toUtf8();
    QStringEncoder encoder(encoding.toLatin1().constData());
    return encoder.isValid() ? std::optional<QByteArray>(encoder(text)) : std::nullopt;
}
