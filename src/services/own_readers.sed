# The generated readers of numbers and flags get other names. Those in <name>_values.cpp take their place, and call them.
s/^(SOAP_FMAC3 .* SOAP_FMAC4 soap_in_)(int|LONG64|bool)\(/\1strict_\2(/

# Some clients write members with a prefix. gSOAP ignores it only when the expected name begins with a colon.
s/(soap_in_\w+\(soap, ")(\w+")/\1:\2/
