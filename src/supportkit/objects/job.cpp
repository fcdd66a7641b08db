/*
 * Answers questions about a job from its ticket and from the file or folder that the ticket names
 * as active. The name methods build on each other, from getPath() over getName() to the proper
 * name and the extension. A variable is first read from its text, then valued against this job and
 * an optional element, and last converted to the type asked for. Failing the job takes another
 * path: callJob() checks that the object belongs to the running call before anything is noted.
 */
#include "supportkit/objects/job.h"

#include "corekit/files/apple_double.h"
#include "corekit/files/file_handler.h"
#include "corekit/files/job_name.h"
#include "supportkit/base/lists.h"
#include "supportkit/base/typed_text.h"
#include "supportkit/datasets/dataset.h"
#include "supportkit/environment/framework_environment.h"
#include "supportkit/objects/job_variables.h"
#include "supportkit/objects/occurrence.h"
#include "supportkit/objects/tidewell.h"

#include <QFileInfo>

using namespace Qt::StringLiterals;

JobBasic::JobBasic(std::shared_ptr<ZECore::IJT> ticket, std::shared_ptr<BaseFrameworkEnvironment> environment)
    : FrameworkObject(std::move(environment), u"job"_s), m_ticket(std::move(ticket))
{
}

// The file

QString JobBasic::getPath() const
{
    return m_ticket->getActiveFileName();
}

QString JobBasic::getName() const
{
    return ZECore::JobName::fileNameWithoutPrefix(QFileInfo(getPath()).fileName());
}

QString JobBasic::getNameProper() const
{
    // Only the last extension goes: report.v2.pdf gives report.v2 here and pdf in getExtension().
    return QFileInfo(getName()).completeBaseName();
}

QString JobBasic::getExtension() const
{
    return QFileInfo(getName()).suffix();
}

QString JobBasic::getUniqueNamePrefix() const
{
    return m_ticket->getJobId();
}

bool JobBasic::isFile() const
{
    return QFileInfo(getPath()).isFile();
}

bool JobBasic::isFolder() const
{
    return QFileInfo(getPath()).isDir();
}

bool JobBasic::isType(const QString &extension) const
{
    // The argument must come without a point: pdf matches Plan.PDF, but .pdf doesn't. An empty
    // argument matches a name that has no extension.
    return getExtension().compare(extension, Qt::CaseInsensitive) == 0;
}

int JobBasic::getFileCount() const
{
    return ZECore::FileHandler::getFileCount(getPath());
}

double JobBasic::getByteCount() const
{
    return double(ZECore::FileHandler::getByteCount(getPath()));
}

// The Finder's information begins with the codes of type and creator. Today most files have only zeros there.
static QString macCode(const QString &path, int index)
{
    constexpr int bytesOfCode = 4;
    // One read fetches both codes, 8 bytes in all. Index 0 then takes the bytes 0 to 3, and index
    // 1 the bytes 4 to 7.
    const QByteArray codes = ZECore::AppleDouble::read(path, ZECore::AppleDouble::FinderInfo, 2 * bytesOfCode);
    // Only the pointer is passed on, so the text ends at the first zero byte. A code of four zeros
    // thus becomes an empty text and not one of four null characters.
    return QString::fromLatin1(codes.mid(index * bytesOfCode, bytesOfCode).constData());
}

QString JobBasic::getMacType() const
{
    return macCode(getPath(), 0);
}

QString JobBasic::getMacCreator() const
{
    return macCode(getPath(), 1);
}

// The ticket

QStringList JobBasic::getHierarchyPath() const
{
    // Empty parts are dropped, so a location of /A//B/ gives A and B, and an empty one gives an
    // empty list.
    return m_ticket->getLocationPath().split(u'/', Qt::SkipEmptyParts);
}

QStringList JobBasic::getEmailAddresses() const
{
    QStringList addresses;
    for (const ZECore::EmailInfo &entry : m_ticket->getEmailList())
        addresses += entry.addresses;
    // Several mail entries may name the same address. The first place of each is kept: a, b from
    // one entry and b, c from the next give a, b, c.
    addresses.removeDuplicates();
    return addresses;
}

QString JobBasic::getEmailBody() const
{
    QStringList texts;
    // Entries without a text are skipped, since joining them would add empty lines.
    for (const ZECore::EmailInfo &entry : m_ticket->getEmailList())
        if (!entry.bodyText.isEmpty())
            texts.append(entry.bodyText);
    return texts.join(u'\n');
}

QString JobBasic::getJobState() const
{
    return m_ticket->getJobState();
}

QString JobBasic::getUserName() const
{
    // Without submit info a default one steps in, so the optional is never opened while it is
    // empty.
    return m_ticket->getSubmitInfo().value_or(ZECore::IJFSubmitInfo()).userName;
}

QString JobBasic::getPrivateData(const QString &tag) const
{
    return m_ticket->getPrivateData(tag);
}

QStringList JobBasic::getPrivateDataTags() const
{
    return m_ticket->getPrivateDataTags();
}

double JobBasic::getArrivalStamp() const
{
    return double(m_ticket->getArrivalStamp());
}

int JobBasic::getPriority() const
{
    return m_ticket->getPriority();
}

ObjectList *JobBasic::getOccurrences(const QString &type) const
{
    QList<ZECore::OccurrenceFullInfo> occurrences = m_ticket->getOccurrences();
    // Removing in place keeps the rest in the order of the ticket. An empty type filters nothing.
    if (!type.isEmpty())
        occurrences.removeIf([&](const ZECore::OccurrenceFullInfo &info) { return info.type != type; });
    // The lambda holds its own copy of what environment() returns and hands it to each Occurrence
    // it makes.
    return makeObjectList(environment(), occurrences,
                          [call = environment()](const ZECore::OccurrenceFullInfo &info) { return new Occurrence(call, info); });
}

void JobBasic::log(int level, const QString &message, const QVariant &extra) const
{
    logVariant(level, message, extra);
}

CallJob *JobBasic::callJob() const
{
    // The entry belongs to the jobs of the call, so callers may change it but must not delete it.
    if (runningCall() == environment())
        return &environment()->jobs().add(m_ticket, CallJob::Origin::Arrived);
    // Raised in the running call, because the object's own call can no longer report anything to
    // the script.
    runningCall()->throwException(u"The object belongs to a call that has ended"_s);
    return nullptr;
}

void JobBasic::failVariant(const QString &text, const QVariant &arguments)
{
    // With a null entry callJob() has already raised the error in the script, so nothing is left
    // to do.
    if (CallJob *job = callJob())
        job->setFailure(CallJob::Outcome::Fail, scriptMessage(ZECore::LogType::Error, text, arguments));
}

// Metadata

Dataset *JobBasic::getDataset(const QString &tag) const
{
    // release() gives the object up to the caller; nothing here deletes it afterwards.
    return openDataset(environment(), *m_ticket, tag).release();
}

QStringList JobBasic::getDatasetTags() const
{
    QStringList names;
    for (const ZECore::DatasetEntry &entry : m_ticket->getDatasets())
        names.append(entry.name);
    return names;
}

Dataset *JobBasic::getEmbeddedDataset(bool writable) const
{
    // Works on the file at getPath() and not on the metadata stored in the ticket. The object
    // passes to the caller as in getDataset().
    return openEmbeddedDataset(environment(), getPath(), writable).release();
}

// Variables

QVariant JobBasic::getTextForVariable(const QString &text, const TidewellBasic *root) const
{
    const auto variable = readVariable(text);
    const QVariant value = variable ? variableValue(*variable, *this, root) : QVariant();
    // The arguments are touched only for a valid value, which needs a variable that could be read.
    // A text that is no variable therefore gives an invalid result, and the empty optional is not
    // opened.
    return value.isValid() ? applyArguments(value, variable->arguments) : QVariant();
}

QVariant JobBasic::getOperandForVariable(const QString &text, TidewellBasic *s) const
{
    const auto variable = readVariable(text);
    const QVariant value = variable ? variableValue(*variable, *this, s) : QVariant();
    // The arguments choose a part of a text, but give numbers and dates only their form.
    const bool isText = value.typeId() == QMetaType::QString || value.typeId() == QMetaType::QStringList;
    // An invalid value is no text either, so it is returned as it is and the arguments stay
    // untouched.
    return isText ? applyArguments(value, variable->arguments) : value;
}

QString JobBasic::getVariableAsString(const QString &variable, TidewellBasic *s) const
{
    // Builds on the text form, in which the arguments also shape numbers and dates. An invalid
    // result becomes an empty text.
    return getTextForVariable(variable, s).toString();
}

double JobBasic::getVariableAsNumber(const QString &variable, TidewellBasic *s) const
{
    // The fallback can't be told from a variable whose value really is 0.
    return readNumber(getOperandForVariable(variable, s)).value_or(0);
}

bool JobBasic::getVariableAsBoolean(const QString &variable, TidewellBasic *s) const
{
    return readTruth(getOperandForVariable(variable, s));
}

QVariant JobBasic::getVariableAsDate(const QString &variable, TidewellBasic *s) const
{
    // The operand still is the date itself, so arguments that only set its written form can't
    // disturb the conversion.
    return dateOrNull(getOperandForVariable(variable, s));
}
