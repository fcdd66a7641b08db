#pragma once

#include "pdf/objects/errors.h"

// Failures of the document model: 1119000 to 1122300.
struct GOSimpleException : GAException
{
    using GAException::GAException;
};
