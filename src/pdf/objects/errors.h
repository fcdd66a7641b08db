#pragma once

#include "foundation/errors/exception.h"

// Every failure of the object layer.
struct GAException : GException
{
    using GException::GException;
};

// 1000000: a value is of another kind than its reader expects.
struct GAExWrongObjectType : GAException
{
    GAExWrongObjectType() : GAException(1000000) {}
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
