#pragma once

struct Namespace;

// The XML namespaces of each service, for soap_set_namespaces.
namespace ostrelservice {
extern Namespace namespaces[];
}
namespace quillon {
extern Namespace namespaces[];
}
namespace krd {
extern Namespace namespaces[];
}
namespace krp {
extern Namespace namespaces[];
}
