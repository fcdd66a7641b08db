#pragma once

#include <QByteArray>
#include <QString>
#include <QStringList>

class Connection;
class Environment;
class Job;
class Tidewell;

// An element of the framework: a script package or C++. Calls come from many threads, unless the element is persistent.
// A call says through its objects what is to happen with a job; nothing moves before it has returned.
class FlowElementInterface
{
public:
    virtual ~FlowElementInterface() = default;
    virtual void jobArrived(Tidewell &s, Job &job) = 0;
    virtual void timerFired(Tidewell &s) = 0;
    virtual QByteArray getFlowElementIconByteArray() = 0;

    // An XML document: an Object with ElementFields and ConnectionFields.
    virtual QString getFlowElementDeclaration() = 0;

    // Called from another thread; makes a running entry point return soon.
    virtual void abort(Environment *environment) = 0;

    virtual bool hasEntryPoint(const QString &name) const = 0;
    virtual QStringList getLibraryForProperty(Tidewell &s, const QString &tag) = 0;
    virtual bool isPropertyValid(Tidewell &s, const QString &tag, const QString &value) = 0;
    // Returns the path, "/:External resource:/" for an application on another machine, or an empty text.
    virtual QString findApplicationPath(Environment &environment, bool atStartUp) = 0;
    virtual bool initializeProcessing(Environment &environment) = 0;
    virtual void finalizeProcessing(Environment &environment) = 0;
    virtual void cleanupAfterAbort(Environment &environment) = 0;
    virtual QStringList getLibraryForConnectionProperty(Tidewell &s, Connection &connection, const QString &tag) = 0;
    virtual bool isConnectionPropertyValid(Tidewell &s, Connection &connection, const QString &tag, const QString &value) = 0;

    // Asked while another instance of the library is busy: whether a second job may run beside it.
    virtual bool allowsConcurrentRun() const = 0;

    // The path of the icon among the Qt resources.
    virtual QString getFlowElementIconFile() const = 0;

    // The path of the declaration among the Qt resources.
    virtual QString getDeclarationName() const = 0;
};

// Does nothing, answers false or empty, and initializes successfully. A C++ element names the files of its icon and its
// declaration, and overrides the entry points that it has.
class FlowElementBase : public FlowElementInterface
{
public:
    void jobArrived(Tidewell &, Job &) override {}
    void timerFired(Tidewell &) override {}
    QByteArray getFlowElementIconByteArray() override;
    QString getFlowElementDeclaration() override;
    void abort(Environment *) override {}
    bool hasEntryPoint(const QString &) const override { return false; }
    QStringList getLibraryForProperty(Tidewell &, const QString &) override { return {}; }
    bool isPropertyValid(Tidewell &, const QString &, const QString &) override { return false; }
    QString findApplicationPath(Environment &, bool) override { return {}; }
    bool initializeProcessing(Environment &) override { return true; }
    void finalizeProcessing(Environment &) override {}
    void cleanupAfterAbort(Environment &) override {}
    QStringList getLibraryForConnectionProperty(Tidewell &, Connection &, const QString &) override { return {}; }
    bool isConnectionPropertyValid(Tidewell &, Connection &, const QString &, const QString &) override { return false; }
    bool allowsConcurrentRun() const override { return false; }
    QString getFlowElementIconFile() const override { return {}; }
    QString getDeclarationName() const override { return {}; }
};

// Marks an element whose calls all run on one thread and that keeps state between them.
class FlowElementPersistent : public virtual FlowElementBase
{
};
