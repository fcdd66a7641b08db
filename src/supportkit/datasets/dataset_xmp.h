/*
 * Gives scripts read access to a job's XMP metadata and, through a derived class, a way to change
 * it and put it back into the file. Both classes work on the one packet that the base holds; the
 * readers are const, and the derived class reaches that packet through packet(). Property paths
 * carry prefixes, and a Map argument can say which namespaces these stand for. The setters return
 * nothing, while finishWriting, which comes after them, reports its outcome as a bool.
 */
#pragma once

#include "corekit/metadata/xmp_packet.h"
#include "supportkit/datasets/dataset.h"

// Each Q_CLASSINFO key has to equal the name of an invokable function, because the help for a
// script function is looked up under that name. Rename both together, or the function loses its
// help text.
class DatasetXMP : public Dataset
{
    Q_OBJECT
    Q_CLASSINFO("hasLeaf", "Whether there is a plain value at this path.")
    Q_CLASSINFO("hasStruct", "Whether there is a structure at this path.")
    Q_CLASSINFO("hasArray", "Whether there is an array at this path.")
    Q_CLASSINFO("getArrayItemCount", "The number of items in the array.")
    Q_CLASSINFO("hasAltTextArray", "Whether there is a text in several languages at this path.")
    Q_CLASSINFO("getString", "The text at this path; of an array its first item; empty when there is none.")
    Q_CLASSINFO("getNumber", "The number at this path; 0 when there is none.")
    Q_CLASSINFO("getBoolean", "Whether the value at this path is true.")
    Q_CLASSINFO("getDate", "The date at this path; null when there is none.")
    Q_CLASSINFO("getLocalizedText", "The text in the specific language, else in the generic one, else the default text.")
public:
    enum class Place { File, Embedded };
    DatasetXMP(std::shared_ptr<BaseFrameworkEnvironment> environment, const QString &path, Place place);

    Q_INVOKABLE bool hasLeaf(const QString &path, Map *map = nullptr) const;
    Q_INVOKABLE bool hasStruct(const QString &path, Map *map = nullptr) const;
    Q_INVOKABLE bool hasArray(const QString &path, Map *map = nullptr) const;
    Q_INVOKABLE int getArrayItemCount(const QString &path, Map *map = nullptr) const;
    Q_INVOKABLE bool hasAltTextArray(const QString &path, Map *map = nullptr) const;
    Q_INVOKABLE QString getString(const QString &path, Map *map = nullptr) const;
    // A result of 0 can be a stored zero as well as no number at all; hasLeaf tells whether a
    // plain value stands at the path.
    Q_INVOKABLE double getNumber(const QString &path, Map *map = nullptr) const;
    Q_INVOKABLE bool getBoolean(const QString &path, Map *map = nullptr) const;
    Q_INVOKABLE QVariant getDate(const QString &path, Map *map = nullptr) const;
    // The map has no default here because the generic language behind it must be given; a caller
    // without prefixes of its own passes null.
    Q_INVOKABLE QString getLocalizedText(const QString &path, Map *map, const QString &generic,
                                         const QString &specific = {}) const;

    // Answers from a flag fixed at construction, so later changes to the packet don't alter it.
    bool hasValidData() const override { return m_hasPacket; }
    Map *createDefaultMap() const override;
    bool isEmbedded() const override { return m_place == Place::Embedded; }
    QStringList valuesAt(const QString &path, const Map *map = nullptr) const override;

protected:
    // Gives derived classes access to the private packet. It is a reference, so changes go into
    // the very packet held here and not into a copy.
    ZECore::XmpPacket &packet() { return m_packet; }

private:
    // Takes the content as a parameter so that the constant flag and the packet can both be
    // initialized from the same bytes.
    DatasetXMP(std::shared_ptr<BaseFrameworkEnvironment> environment, const QString &path, Place place,
               const QByteArray &content);

    const Place m_place;
    // Declared before m_packet and therefore initialized before it, so its initializer must not
    // look at m_packet.
    const bool m_hasPacket;
    ZECore::XmpPacket m_packet;
};

// The packet inside a job's file, to be changed. Changes are in the file after finishWriting, else they are dropped.
class DatasetEmbeddedXMP : public DatasetXMP
{
    Q_OBJECT
    Q_CLASSINFO("setString", "Sets a text.")
    Q_CLASSINFO("setNumber", "Sets a number, with as many decimals as wanted.")
    Q_CLASSINFO("setBoolean", "Sets true or false.")
    Q_CLASSINFO("setDate", "Sets a date.")
    Q_CLASSINFO("setLocalizedText", "Sets a text in one language.")
    Q_CLASSINFO("setStruct", "Makes an empty structure.")
    Q_CLASSINFO("setUnorderedArray", "Makes an empty array whose order says nothing.")
    Q_CLASSINFO("setOrderedArray", "Makes an empty array whose order counts.")
    Q_CLASSINFO("setAlternateArray", "Makes an empty array of which one item is to be chosen.")
    Q_CLASSINFO("removeProperty", "Removes what stands at this path.")
    Q_CLASSINFO("finishWriting",
                "Writes all changes into the job's file; true when that was possible. In a PDF file they have to "
                "fit into the room beside its metadata: two kilobytes, or none, as its program has left it. "
                "Signatures in the file are no longer valid afterwards.")
public:
    DatasetEmbeddedXMP(std::shared_ptr<BaseFrameworkEnvironment> environment, const QString &path);

    Q_INVOKABLE void setString(const QString &path, Map *map, const QString &value);
    Q_INVOKABLE void setNumber(const QString &path, Map *map, double value, int precision = -1);
    Q_INVOKABLE void setBoolean(const QString &path, Map *map, bool value);
    Q_INVOKABLE void setDate(const QString &path, Map *map, const QDateTime &value);
    Q_INVOKABLE void setLocalizedText(const QString &path, Map *map, const QString &value, const QString &generic,
                                      const QString &specific = {});
    Q_INVOKABLE void setStruct(const QString &path, Map *map = nullptr);
    Q_INVOKABLE void setUnorderedArray(const QString &path, Map *map = nullptr);
    Q_INVOKABLE void setOrderedArray(const QString &path, Map *map = nullptr);
    Q_INVOKABLE void setAlternateArray(const QString &path, Map *map = nullptr);
    Q_INVOKABLE void removeProperty(const QString &path, Map *map = nullptr);
    Q_INVOKABLE bool finishWriting();

    // Stays true after finishWriting as well, since it doesn't look at m_isWritten.
    bool isWritable() const override { return true; }

private:
    // Raises an error in the script unless `done` is true.
    void require(bool done, const QString &path) const;

    bool m_isWritten = false;
};
