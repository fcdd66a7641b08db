"""adjust_generated.py NAME [--bare RECORD,RECORD] [--own-readers] [--rpc]

Changes what soapcpp2 has made from NAME.h, in the current folder. Fails when it no longer finds something that it is to change.
"""
import argparse
import pathlib
import re
import sys

arguments = argparse.ArgumentParser()
arguments.add_argument("name")
arguments.add_argument("--bare")
arguments.add_argument("--own-readers", action="store_true")
arguments.add_argument("--rpc", action="store_true")
OPTIONS = arguments.parse_args()
NAME = OPTIONS.name
WSDL = [NAME + ".wsdl"]
READERS = [NAME + "C.cpp"]
ALL = [NAME + ending for ending in ("C.cpp", "Client.cpp", "Server.cpp", "H.h", "Stub.h", ".wsdl")]


def replace(files, pattern, replacement):
    found = 0
    for file in map(pathlib.Path, files):
        text, count = re.subn(pattern, replacement, file.read_text(), flags=re.MULTILINE)
        found += count
        if count:
            file.write_text(text)
    if not found:
        sys.exit(f"{', '.join(files)}: soapcpp2 has written nothing like {pattern}. See {__file__}")


# Some answers are a record alone, an element without a namespace. soapcpp2 can't say that: in <name>.h these records carry the
# service's prefix, which must show neither in the code nor on the wire.
def make_bare(records):
    replace(ALL, rf"{NAME}__({records})\b", r"\1")
    replace(ALL, rf'([^=\n]"|element="){NAME}:({records})"', r'\1\2"')

    # The WSDL declares them in a schema of their own. It has no default namespace, which zeep would give to their names. Their
    # types have names of their own, for wsimport puts all classes into one package when it is told to.
    replace(WSDL, rf'<part (.*"({records})")', r'<WSDL:part xmlns="" \1')
    elements = []

    def take_out(element):
        elements.append(f'<xsd:complexType name="{element[2]}Answer"><xsd:complexContent><xsd:extension base={element[3]}/>'
                        "</xsd:complexContent></xsd:complexType>\n"
                        f'<xsd:element {element[1]} type="{element[2]}Answer"/>\n')
        return ""

    replace(WSDL, rf'^.*<element (name="({records})") type=(.*)/>.*\n', take_out)
    schema = f'<xsd:schema xmlns=""><xsd:import namespace="http://tempuri.org/{NAME}.xsd"/>\n{"".join(elements)}</xsd:schema>\n\n'

    # The package "soap" of Node.js looks for them in a schema of the WSDL's own namespace, and reads no WSDL without one.
    schema += f'<xsd:schema targetNamespace="http://tempuri.org/{NAME}.xsd/{NAME}.wsdl"/>\n\n'
    replace(WSDL, "^</types>", schema + "</types>")


def use_own_readers():
    # The generated readers of numbers and flags get other names. Those in <name>_values.cpp take their place, and call them.
    replace(READERS, r"^(SOAP_FMAC3 .* SOAP_FMAC4 soap_in_)(int|LONG64|bool)\(", r"\1strict_\2(")
    # Some clients write members with a prefix. gSOAP ignores it only when the expected name begins with a colon.
    replace(READERS, r'(soap_in_\w+\(soap, ")(\w+")', r"\1:\2")
    # A missing member counts as empty. If the WSDL asked for it, zeep would refuse to send back a record with an empty text.
    replace(WSDL, r' minOccurs="1"', ' minOccurs="0"')


# For services in RPC style, soapcpp2 writes message parts that refer to things which the WSDL does not declare. zeep then drops
# their operations.
def declare_parts():
    replace(WSDL, r'(?<=<part name="outNoReturnValue") element="[^"]*"| type="KRDNoReturnValue"', ' type="xsd:int"')
    if NAME == "krp":
        replace(WSDL, r' parts="Body"', "")


if OPTIONS.bare:
    make_bare(OPTIONS.bare.replace(",", "|"))
if OPTIONS.own_readers:
    use_own_readers()
if OPTIONS.rpc:
    declare_parts()
