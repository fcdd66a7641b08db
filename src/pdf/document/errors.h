#pragma once

#include "pdf/objects/errors.h"

// Failures of the document model.
struct GOSimpleException : GAException
{
    using GAException::GAException;
};
