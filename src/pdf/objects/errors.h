#pragma once

#include "foundation/errors/exception.h"

// Every failure of the object layer.
struct GAException : GException
{
    using GException::GException;
};

// A value is of another kind than its reader expects.
struct GAExWrongObjectType : GAException
{
    GAExWrongObjectType() : GAException(GError::WrongObjectType) {}
};

// The file, its security, the identity of objects.
struct GAExLowLevel : GAException
{
    using GAException::GAException;
};

// Broken syntax, refused saves.
struct GASimpleException : GAException
{
    using GAException::GAException;
};
