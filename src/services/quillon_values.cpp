// Reads numbers and flags as remote clients write them: an empty element stands for 0 or false, and the types may be called
// "xsd:bool" and "xsd:int64". The generated readers refuse both.
#include "services/empty_values.h"
#include "services/quillonH.h"

namespace quillon {

// The generated readers, renamed by adjust_generated.py.
int *soap_in_strict_int(soap *context, const char *tag, int *value, const char *type);
bool *soap_in_strict_bool(soap *context, const char *tag, bool *value, const char *type);
LONG64 *soap_in_strict_LONG64(soap *context, const char *tag, LONG64 *value, const char *type);

int *soap_in_int(soap *context, const char *tag, int *value, const char *type)
{
    return zeroIfEmpty(context, value, soap_in_strict_int(context, tag, value, type));
}

bool *soap_in_bool(soap *context, const char *tag, bool *value, const char *)
{
    return zeroIfEmpty(context, value, soap_in_strict_bool(context, tag, value, "xsd:bool"));
}

LONG64 *soap_in_LONG64(soap *context, const char *tag, LONG64 *value, const char *)
{
    return soap_in_strict_LONG64(context, tag, value, "xsd:int64");
}

} // namespace quillon
