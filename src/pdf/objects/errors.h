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

// An encryption that we cannot read. The description ends with its name or number.
struct GAExUnknownEncryption : GAExLowLevel
{
    GAExUnknownEncryption(GError error, std::string_view what) : GAExLowLevel(error)
    {
        SetDescription(GetDescription() + ": " + std::string(what));
    }
};

// Broken syntax, refused saves.
struct GASimpleException : GAException
{
    using GAException::GAException;
};
