#pragma once

#include <QString>
#include <QStringList>

// Installs the stand-ins of tests/stand_ins in one NEVARO_ROOT: each gets a folder below "apps" and a record in the machine's
// installed-programs.ini. A job whose name holds "crash", "hang", "nothing", "half" or "broken" makes them behave so.
class StandIns
{
public:
    explicit StandIns(const QString &root) : m_root(root) {}

    // The folder of the application with that record name.
    QString folderOf(const QString &record) const;

    // All applications of the configurators, each in its newest version. Distiller and PDF Creator need none.
    void installApplications() const;

    void installAcrobat(int version) const;

    // `model` is a script in tests/stand_ins/models.
    void installScripted(const QString &record, const QString &model, const QString &progId) const;

    // The preflight engine of generation 9, 8, 4 or 3. The newest has the profiles "Newspaper" and "Sheetfed", and the action
    // lists "Add bleed" and "Black & white".
    void installEngine(int generation) const;

    // The command lines of the processes that run with this NEVARO_ROOT, but for this program and the server.
    QStringList runningProcesses() const;

    // The ids of those among them whose command line holds the text.
    QList<qint64> processIds(const QString &text) const;

private:
    QString installProgram(const QString &record, const QString &name, const QByteArray &content) const;
    void setValue(const QString &record, const QString &key, const QString &value) const;

    const QString m_root;
};

// A PDF with one page for each word, made by Ghostscript. Its font is embedded unless that is not wanted.
QByteArray pdfWithWords(const QStringList &words, bool embedsFont = true);

// The words of a PDF as pdftotext finds them, or what qpdf has against the file.
QString wordsInPdf(const QString &path);
