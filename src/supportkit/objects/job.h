/*
 * Splits the script view of a job in two: JobBasic answers questions, and Job adds requests to
 * send, fail or change it. Both work on one shared ticket that is fixed when the object is made.
 * What a call wants for the job is noted in a CallJob, which callJob() finds through the running
 * call, and it takes effect after the entry point has returned. An object that a script has kept
 * from an earlier call can still answer questions, but callJob() refuses it.
 */
#pragma once

#include "corekit/flow/flow_object.h"
#include "corekit/tickets/ijt.h"
#include "supportkit/base/framework_object.h"

#include <QDateTime>
#include <QStringList>

// Forward declarations are enough here, because the methods use these types only by pointer or
// reference. The Q_MOC_INCLUDE lines in the classes give the generated meta-object code the full
// types it needs.
class Connection;
class Dataset;
struct CallJob;
struct JobOutput;
class ObjectList;
class TidewellBasic;

// A job, as expressions may ask about it.
class JobBasic : public FrameworkObject
{
    Q_OBJECT
    Q_MOC_INCLUDE("supportkit/datasets/dataset.h")
    Q_MOC_INCLUDE("supportkit/base/lists.h")
    Q_MOC_INCLUDE("supportkit/objects/tidewell.h")
    Q_CLASSINFO("getPath", "The path of the job: a file or a folder.")
    Q_CLASSINFO("getName", "The name of the job without its unique prefix.")
    Q_CLASSINFO("getNameProper", "The name without prefix and extension.")
    Q_CLASSINFO("getExtension", "The extension without its point.")
    Q_CLASSINFO("getUniqueNamePrefix", "What tells the job from all others; it stands between two underscores in the file name.")
    Q_CLASSINFO("isFile", "Whether the job is a single file.")
    Q_CLASSINFO("isFolder", "Whether the job is a folder.")
    Q_CLASSINFO("isType", "Whether the job has this extension, in any letter case.")
    Q_CLASSINFO("getFileCount", "The number of files in the job, hidden ones included.")
    Q_CLASSINFO("getByteCount", "The size of all its files.")
    Q_CLASSINFO("getMacType", "The type that a Macintosh has noted beside the file; else empty.")
    Q_CLASSINFO("getMacCreator", "The application that a Macintosh has noted beside the file; else empty.")
    Q_CLASSINFO("getHierarchyPath", "The folders of the job's location, from the top.")
    Q_CLASSINFO("getEmailAddresses", "The addresses that mails about the job go to.")
    Q_CLASSINFO("getEmailBody", "The text of mails about the job.")
    Q_CLASSINFO("getJobState", "The state that an element has given the job.")
    Q_CLASSINFO("getUserName", "Who submitted the job.")
    Q_CLASSINFO("getPrivateData", "A text that a script has attached to the job; empty when there is none.")
    Q_CLASSINFO("getPrivateDataTags", "The tags of all texts that scripts have attached.")
    Q_CLASSINFO("getDataset",
                "The metadata stored under this name, as an object of the class of its model; null when there is none.")
    Q_CLASSINFO("getDatasetTags", "The names of all metadata stored for the job.")
    Q_CLASSINFO("getEmbeddedDataset", "The XMP packet inside the job file; with writable true one that can be changed.")
    Q_CLASSINFO("getVariableAsString",
                "The text of a variable for this job, written with or without its square brackets. Element.Name needs s.")
    Q_CLASSINFO("getVariableAsNumber", "The variable as a number; 0 when it is none.")
    Q_CLASSINFO("getVariableAsBoolean", "The variable as true or false.")
    Q_CLASSINFO("getVariableAsDate", "The variable as a date; null when it is none.")
    Q_CLASSINFO("getOperandForVariable", "The value that conditions compare.")
    Q_CLASSINFO("getArrivalStamp", "A number that is higher for every job that arrives later.")
    Q_CLASSINFO("getPriority", "The priority; higher ones come first.")
    Q_CLASSINFO("getOccurrences", "What happened to the job, in order; all of it or one type.")
    Q_CLASSINFO("log", "Writes to the log of the job, as Environment.log does.")
public:
    // The ticket must not be null, since the methods use it without a check. The environment
    // should be that of the call the job is for, because callJob() compares it with the running
    // one.
    JobBasic(std::shared_ptr<ZECore::IJT> ticket, std::shared_ptr<BaseFrameworkEnvironment> environment);

    // Asked from the ticket at each call and not remembered. When the active file of the ticket
    // changes, the name, the kind, the count and the size follow.
    Q_INVOKABLE QString getPath() const;
    // The base of getNameProper(), getExtension() and isType(), so the prefix doesn't show in
    // those either.
    Q_INVOKABLE QString getName() const;
    Q_INVOKABLE QString getNameProper() const;
    Q_INVOKABLE QString getExtension() const;
    // This is the job id of the ticket; the file name isn't taken apart for it.
    Q_INVOKABLE QString getUniqueNamePrefix() const;
    // Looks at the disk at each call. When nothing exists at the path, both this and isFolder()
    // are false, so one being false doesn't prove the other.
    Q_INVOKABLE bool isFile() const;
    Q_INVOKABLE bool isFolder() const;
    Q_INVOKABLE bool isType(const QString &extension) const;
    Q_INVOKABLE int getFileCount() const;
    // A double, since an int ends at 2147483647 bytes, about 2 GB. Whole numbers stay exact up to
    // 2^53.
    Q_INVOKABLE double getByteCount() const;
    // A file without codes and one whose codes are all zeros look the same: both give an empty
    // text. The same holds for getMacCreator().
    Q_INVOKABLE QString getMacType() const;
    Q_INVOKABLE QString getMacCreator() const;
    Q_INVOKABLE QStringList getHierarchyPath() const;
    Q_INVOKABLE QStringList getEmailAddresses() const;
    // The texts of all mail entries of the ticket, one after the other with a line break between
    // them.
    Q_INVOKABLE QString getEmailBody() const;
    Q_INVOKABLE QString getJobState() const;
    Q_INVOKABLE QString getUserName() const;
    Q_INVOKABLE QString getPrivateData(const QString &tag) const;
    Q_INVOKABLE QStringList getPrivateDataTags() const;
    // The object passes to the caller. The result must be tested for null before use, as a job
    // need not have metadata of this name.
    Q_INVOKABLE Dataset *getDataset(const QString &tag) const;
    // The names that getDataset() accepts as its tag.
    Q_INVOKABLE QStringList getDatasetTags() const;
    // Looks inside the job file, while getDataset() looks at what is stored for the job beside it.
    // Unless writable is true, the packet is only for reading.
    Q_INVOKABLE Dataset *getEmbeddedDataset(bool writable = false) const;
    // The arguments of the variable are applied to any kind of value, so a number or date comes
    // out in the form they ask for. An unknown variable gives an empty text.
    Q_INVOKABLE QString getVariableAsString(const QString &variable, TidewellBasic *s = nullptr) const;
    // Starts from getOperandForVariable(), as the boolean and date forms do, so a number is taken
    // as it is and not read back from its formatted text.
    Q_INVOKABLE double getVariableAsNumber(const QString &variable, TidewellBasic *s = nullptr) const;
    Q_INVOKABLE bool getVariableAsBoolean(const QString &variable, TidewellBasic *s = nullptr) const;
    Q_INVOKABLE QVariant getVariableAsDate(const QString &variable, TidewellBasic *s = nullptr) const;
    // Keeps numbers and dates in their own type, so that they compare as such and not as texts.
    // The result is invalid for an unknown variable.
    Q_INVOKABLE QVariant getOperandForVariable(const QString &variable, TidewellBasic *s = nullptr) const;
    // Useful for comparing jobs with each other. The ticket's number is converted to a double,
    // which is exact up to 2^53.
    Q_INVOKABLE double getArrivalStamp() const;
    Q_INVOKABLE int getPriority() const;
    // Without a type the list holds everything. A type must match exactly, letter case included.
    Q_INVOKABLE ObjectList *getOccurrences(const QString &type = {}) const;
    Q_INVOKABLE void log(int level, const QString &message, const QVariant &extra = {}) const;

    // The result is invalid for an unknown variable.
    QVariant getTextForVariable(const QString &variable, const TidewellBasic *root) const;

    // Fails the job from C++. The arguments are one text or a list of texts.
    void failVariant(const QString &text, const QVariant &arguments = {});

    // For C++ code that needs the ticket itself. A copy of the pointer keeps the ticket alive
    // beyond this object.
    const std::shared_ptr<ZECore::IJT> &ticket() const { return m_ticket; }

protected:
    // What the call wants for the job. Null, and an error in the script, when a persistent one has kept the job from an earlier
    // call.
    CallJob *callJob() const;

private:
    // The pointer is const, so an object never moves to another ticket; the ticket behind it can
    // still change.
    const std::shared_ptr<ZECore::IJT> m_ticket;
};

// A job that an element works on. What is asked for it happens when the entry point has returned, all of it or nothing.
class Job : public JobBasic
{
    Q_OBJECT
    Q_MOC_INCLUDE("supportkit/objects/connection.h")
    Q_CLASSINFO("sendToSingle", "Sends a file or folder over the only outgoing connection.")
    Q_CLASSINFO("sendTo", "Sends it over this connection.")
    Q_CLASSINFO("sendToData", "Sends it over every connection that carries data of the level: 1 success, 2 warning, 3 error.")
    Q_CLASSINFO("sendToLog",
                "Sends a report, under a name such as report.txt, over every connection that carries logs of the level. A "
                "connection for data with log attaches it to the data, as metadata of the model XML, JDF, XMP or Opaque.")
    Q_CLASSINFO("sendToFilter", "Sends it over the connections whose masks accept it, as arriving files are routed.")
    Q_CLASSINFO("sendToFolderFilter", "Sends it over the connections that lead to one of these folders.")
    Q_CLASSINFO("sendToNull", "Ends here: nothing travels on, and the file is removed, as is a folder that the script has sent.")
    Q_CLASSINFO("fail", "Sends the job to the problem jobs with this message. Nothing that was sent for it is delivered.")
    Q_CLASSINFO("failAndRetry", "Lets the job be tried once more, a minute later; a second failure is final.")
    Q_CLASSINFO(
        "failProcess",
        "Reports a problem of the element; the job stays until that is retried, by hand or as the preferences say, and in "
        "a timer until its next call.")
    Q_CLASSINFO("setAutoComplete", "With false, a job that is neither sent nor failed waits at the element.")
    Q_CLASSINFO("createPathWithName", "A path of that name in a new temporary folder, which is removed after the call.")
    Q_CLASSINFO("createPathWithExtension", "The same with the name of the job and this extension.")
    Q_CLASSINFO("setHierarchyPath", "Sets the location of the job: one folder name for each level.")
    Q_CLASSINFO("addTopHierarchySegment", "Puts a folder above all others of the location.")
    Q_CLASSINFO("addBottomHierarchySegment", "Puts a folder below all others of the location.")
    Q_CLASSINFO("setEmailAddresses", "Sets the addresses that mails about the job go to.")
    Q_CLASSINFO("addEmailAddress", "Adds an address.")
    Q_CLASSINFO("setEmailBody", "Sets the text of mails about the job.")
    Q_CLASSINFO("appendEmailBody", "Adds a line to the text of mails.")
    Q_CLASSINFO("setJobState", "Sets the state of the job.")
    Q_CLASSINFO("setUserName", "Sets who submitted the job.")
    Q_CLASSINFO("setPriority", "Sets the priority; higher ones come first.")
    Q_CLASSINFO("setPrivateData", "Attaches a text to the job.")
    Q_CLASSINFO("createDataset", "New metadata of the model XML, JDF, XMP or Opaque. Its getPath names the file to write.")
    Q_CLASSINFO("setDataset", "Stores metadata for the job under this name.")
    Q_CLASSINFO("refreshArrivalStamp", "Makes the job the one that arrived last.")
    Q_CLASSINFO("startNewFamily", "Ends the relation to the jobs that came from the same file.")
    Q_CLASSINFO("activateFonts", "Copies the fonts of a job folder there, and lets all programs use them until the call ends. "
                                 "Jobs that run at the same time need folders of their own.")
    Q_CLASSINFO("deactivateFonts", "Takes these fonts away again.")
public:
    // Takes the same two things as JobBasic. Requests make sense only with the environment of the
    // call that works on the job.
    Job(std::shared_ptr<ZECore::IJT> ticket, std::shared_ptr<BaseFrameworkEnvironment> environment);

    // Fits an element with one outgoing connection. With several, the script has to choose by
    // connection, level, mask or folder through the methods that follow.
    Q_INVOKABLE void sendToSingle(const QString &path, const QString &name = {});
    Q_INVOKABLE void sendTo(Connection *connection, const QString &path, const QString &name = {});
    // The levels are those that allowsSuccess(), allowsWarning() and allowsError() of Connection
    // tell about, so a script can find out beforehand which connections will take the file.
    Q_INVOKABLE void sendToData(int level, const QString &path, const QString &name = {});
    // The name has no default here, unlike in sendToData(), because a report needs one that tells
    // it from the data.
    Q_INVOKABLE void sendToLog(int level, const QString &path, const QString &name, const QString &model = {});
    Q_INVOKABLE void sendToFilter(const QString &path, const QString &name = {});
    // A QVariant can hold a single text as well as a list, so the folders can be passed in either
    // form.
    Q_INVOKABLE void sendToFolderFilter(const QVariant &folders, const QString &path, const QString &name = {});
    // Takes no name, as nothing travels on that could bear it.
    Q_INVOKABLE void sendToNull(const QString &path);
    // This and the next two differ in what becomes of the job: it goes to the problem jobs, gets
    // one more try, or stays at the element.
    Q_INVOKABLE void fail(const QString &message, const QVariant &extra = {});
    Q_INVOKABLE void failAndRetry(const QString &message, const QVariant &extra = {});
    Q_INVOKABLE void failProcess(const QString &message, const QVariant &extra = {});
    // Pass false before returning without a send or a failure if the job is meant to wait.
    Q_INVOKABLE void setAutoComplete(bool flag);
    // Const, because a path alone asks nothing for the job: the script still has to write the file
    // there and send it.
    Q_INVOKABLE QString createPathWithName(const QString &name, bool createFolder = false) const;
    Q_INVOKABLE QString createPathWithExtension(const QString &extension, bool createFolder = false) const;
    // Replaces the whole location, while the two methods after it keep the present one and add a
    // level at its top or bottom.
    Q_INVOKABLE void setHierarchyPath(const QVariant &segments);
    Q_INVOKABLE void addTopHierarchySegment(const QString &segment);
    Q_INVOKABLE void addBottomHierarchySegment(const QString &segment);
    // Replaces the addresses that are there; addEmailAddress() keeps them. setEmailBody() and
    // appendEmailBody() differ in the same way.
    Q_INVOKABLE void setEmailAddresses(const QVariant &addresses);
    Q_INVOKABLE void addEmailAddress(const QString &address);
    Q_INVOKABLE void setEmailBody(const QString &text);
    Q_INVOKABLE void appendEmailBody(const QString &text);
    Q_INVOKABLE void setJobState(const QString &state);
    Q_INVOKABLE void setUserName(const QString &name);
    Q_INVOKABLE void setPriority(double priority);
    // The text can be read back with getPrivateData() under the same tag.
    Q_INVOKABLE void setPrivateData(const QString &tag, const QString &value);
    // The first of three steps: the script then writes the file that getPath of the new object
    // names, and at last stores it with setDataset(). Until that last step the metadata isn't
    // stored for the job.
    Q_INVOKABLE Dataset *createDataset(const QString &model) const;
    Q_INVOKABLE void setDataset(const QString &tag, Dataset *dataset);
    Q_INVOKABLE void refreshArrivalStamp();
    Q_INVOKABLE void startNewFamily();
    Q_INVOKABLE void activateFonts(const QString &targetPath);
    // Needed only when the fonts should go before the call ends, since they don't outlast it
    // anyway.
    Q_INVOKABLE void deactivateFonts();

private:
    // Takes a list, so that one request can cover several connections. The default level 1 is the
    // one that sendToData() calls success.
    void send(const QList<ZECore::FlowObject> &connections, const JobOutput &output, int level = 1);
    // Takes addresses and text together, so a caller that changes only one of them has to hand in
    // the present value of the other.
    void setEmail(const QStringList &addresses, const QString &body);
    QList<ZECore::FlowObject> outgoing() const;
};
