#pragma once

#include <stdsoap2.h>

// An empty element stands for 0 or false, which gSOAP refuses. `read` is the result of a generated reader, which has consumed the
// whole element.
template<typename Value>
Value *zeroIfEmpty(soap *context, Value *value, Value *read)
{
    if (read || !value || context->error != SOAP_EMPTY)
        return read;
    context->error = SOAP_OK;
    *value = {};
    return value;
}
