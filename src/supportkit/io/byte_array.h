/*
 * Gives scripts a sequence of bytes that they see as numbers from 0 to 255. Its length is fixed on
 * construction, since set replaces a byte and no method adds or removes one.
 */
#pragma once

#include "supportkit/base/framework_object.h"

class ScriptByteArray : public FrameworkObject
{
    Q_OBJECT
    Q_CLASSINFO("getLength", "The number of bytes.")
    Q_CLASSINFO("at", "The byte with that number, counted from 0; -1 beyond the end.")
    Q_CLASSINFO("set", "Sets a byte.")
    Q_CLASSINFO("toText", "The bytes as a text in this encoding; without one in that which they seem to have.")
    Q_CLASSINFO("toBase64", "The bytes in the letters of Base64.")
public:
    ScriptByteArray(std::shared_ptr<BaseFrameworkEnvironment> environment, const QByteArray &bytes);
    // The constructor for scripts; it takes a text, a size, a text and its encoding, or two byte arrays.
    static std::unique_ptr<FrameworkObject> create(const std::shared_ptr<BaseFrameworkEnvironment> &environment,
                                                   const QVariantList &arguments);

    Q_INVOKABLE int getLength() const { return int(m_bytes.size()); }
    Q_INVOKABLE int at(int index) const;
    // Raises an exception in the script, and changes nothing, when the index is outside the array
    // or the value outside 0 to 255.
    Q_INVOKABLE void set(int index, int byte);
    Q_INVOKABLE QString toText(const QString &encoding = {}) const;
    Q_INVOKABLE QString toBase64() const { return QString::fromLatin1(m_bytes.toBase64()); }

private:
    QByteArray m_bytes;
};
