#include "services/namespaces.h"

#include <stdsoap2.h>

namespace ostrelservice {
#include "services/ostrelservice.nsmap"
}
namespace quillon {
#include "services/quillon.nsmap"
}
namespace krd {
#include "services/krd.nsmap"
}
namespace krp {
#include "services/krp.nsmap"
}

// The gSOAP library asks for a table of this name; every context of ours gets one of the above.
SOAP_NMAC struct Namespace namespaces[] = {{}};
