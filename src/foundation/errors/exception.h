#pragma once

#include "foundation/errors/error_codes.h"

#include <cerrno>
#include <exception>
#include <string>
#include <utility>
#include <vector>

// An error with a code, whose text stands in messages.txt. It captures what this thread was doing (GExceptionContext);
// copies keep that.
class GException : public std::exception
{
public:
    explicit GException(GError error, std::vector<std::string> arguments = {});

    // For families that keep an enumeration of their own codes.
    explicit GException(int code, std::vector<std::string> arguments = {});

    int GetCode() const noexcept { return code_; }
    const std::string &GetContext() const noexcept { return context_; }
    const std::string &GetDescription() const noexcept { return text_; }

    // Returns the context, ": " and the description, or the description alone when there is no context.
    std::string GetFullDescription() const;

    const char *what() const noexcept override { return text_.c_str(); }

protected:
    void SetDescription(std::string text) { text_ = std::move(text); }

private:
    int code_;
    std::string context_;
    std::string text_;
};

struct GSimpleException : GException
{
    using GException::GException;
};

struct GCustomException : GException
{
    GCustomException(GError error, std::string text);
};

// A refused system call, in the system's words.
struct GSystemException : GException
{
    explicit GSystemException(int error = errno);
    int error;
};

// The user has stopped the work.
struct GAbortException : GException
{
    GAbortException();
};

// Says what this thread is doing while it lives: a path, a text. The innermost one counts.
class GExceptionContext
{
public:
    explicit GExceptionContext(std::string text);
    ~GExceptionContext();
    GExceptionContext(const GExceptionContext &) = delete;
    GExceptionContext &operator=(const GExceptionContext &) = delete;

private:
    std::string text_;
    const GExceptionContext *outer_;
    friend class GException;
};
