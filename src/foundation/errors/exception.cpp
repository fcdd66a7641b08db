/*
 * Builds the exceptions and keeps for each thread a chain of contexts, linked through outer_. An
 * exception copies the innermost text when it is made, because unwinding destroys the contexts
 * before the handler runs.
 */
#include "foundation/errors/exception.h"

#include "foundation/text/messages.h"

#include <system_error>

static thread_local const GExceptionContext *innermost = nullptr;

GExceptionContext::GExceptionContext(std::string text) : text_(std::move(text)), outer_(innermost)
{
    innermost = this;
}

GExceptionContext::~GExceptionContext()
{
    // This is right only if contexts end in the reverse order of their creation, on the same
    // thread.
    innermost = outer_;
}

GException::GException(GError error, std::vector<std::string> arguments)
    : GException(static_cast<int>(error), std::move(arguments))
{
}

GException::GException(int code, std::vector<std::string> arguments)
    : code_(code), context_(innermost ? innermost->text_ : std::string()), text_(Substitute(GetMessage(code), arguments))
{
}

std::string GException::GetFullDescription() const
{
    return context_.empty() ? text_ : context_ + ": " + text_;
}

GCustomException::GCustomException(GError error, std::string text) : GException(error)
{
    if (!text.empty())
        SetDescription(std::move(text));
}

GSystemException::GSystemException(int error) : GException(GError::System), error(error)
{
    // With 0, the text for GError::System stays.
    if (error != 0)
        SetDescription(std::generic_category().message(error));
}

GAbortException::GAbortException() : GException(GError::Canceled) {}
