/*
 * Declares the datasets that scripts query by XPath. DatasetXML holds the parsed document and does
 * the reading; DatasetJDF adds shorter names and dates, and changes which prefixes a query knows.
 * Both answer from the file as it was at first use, so later changes to it don't show.
 */
#pragma once

#include "supportkit/datasets/dataset.h"

#include <optional>

// Nothing here writes the document back, and isWritable() stays false as in Dataset.
class DatasetXML : public Dataset
{
    Q_OBJECT
    Q_CLASSINFO("evalToString", "The text that an XPath selects; empty when there is none.")
    Q_CLASSINFO("evalToNumber", "The number that an XPath selects; 0 when there is none.")
    Q_CLASSINFO("evalToBool", "Whether an XPath is true or selects anything.")
public:
    explicit DatasetXML(std::shared_ptr<BaseFrameworkEnvironment> environment, const QString &path,
                        const QString &model = QStringLiteral("XML"));

    // Without a map, the prefixes of the document apply. A map is used for this call only and
    // isn't kept.
    Q_INVOKABLE QString evalToString(const QString &xpath, Map *map = nullptr) const;
    Q_INVOKABLE double evalToNumber(const QString &xpath, Map *map = nullptr) const;
    Q_INVOKABLE bool evalToBool(const QString &xpath, Map *map = nullptr) const;

    bool hasValidData() const override;
    Map *createDefaultMap() const override;
    QStringList valuesAt(const QString &xpath, const Map *map = nullptr) const override;
    QStringList itemsAt(const QString &xpath) const override;

protected:
    // The file is read on first use.
    const ZECore::SDocument &document() const;

    // The queries and createDefaultMap() all get their prefixes here, so an override reaches every
    // one of them. Null asks for those of the document.
    virtual ZECore::SMap prefixes(const Map *map) const;

private:
    // Mutable because const queries fill it. Once set it isn't replaced, not even after a failed
    // read.
    mutable std::optional<ZECore::SDocument> m_document;
};

// The prefix jdf stands for the default namespace of the document.
class DatasetJDF : public DatasetXML
{
    Q_OBJECT
    Q_CLASSINFO("getString", "The text that an XPath selects; empty when there is none.")
    Q_CLASSINFO("getNumber", "The number that an XPath selects; 0 when there is none.")
    Q_CLASSINFO("getBoolean", "Whether the selected text is true.")
    Q_CLASSINFO("getDate", "The selected date; null when there is none.")
public:
    DatasetJDF(std::shared_ptr<BaseFrameworkEnvironment> environment, const QString &path);

    Q_INVOKABLE QString getString(const QString &xpath, Map *map = nullptr) const { return evalToString(xpath, map); }
    Q_INVOKABLE double getNumber(const QString &xpath, Map *map = nullptr) const { return evalToNumber(xpath, map); }
    Q_INVOKABLE bool getBoolean(const QString &xpath, Map *map = nullptr) const;
    Q_INVOKABLE QVariant getDate(const QString &xpath, Map *map = nullptr) const;

protected:
    ZECore::SMap prefixes(const Map *map) const override;
};
