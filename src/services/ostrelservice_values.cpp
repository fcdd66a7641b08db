// Reads numbers and flags as other designers write them: an empty element stands for 0 or false, and a flag's type may be called
// "xsd:bool". The generated readers refuse both.
#include "services/empty_values.h"
#include "services/ostrelserviceH.h"

namespace ostrelservice {

// The generated readers, renamed by adjust_generated.py.
int *soap_in_strict_int(soap *context, const char *tag, int *value, const char *type);
bool *soap_in_strict_bool(soap *context, const char *tag, bool *value, const char *type);

int *soap_in_int(soap *context, const char *tag, int *value, const char *type)
{
    return zeroIfEmpty(context, value, soap_in_strict_int(context, tag, value, type));
}

bool *soap_in_bool(soap *context, const char *tag, bool *value, const char *)
{
    return zeroIfEmpty(context, value, soap_in_strict_bool(context, tag, value, "xsd:bool"));
}

} // namespace ostrelservice
