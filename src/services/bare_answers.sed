# Some answers are a record alone, an element without a namespace. soapcpp2 can't say that: in <name>.h these records carry the
# service's prefix, which must show neither in the code nor on the wire.
s/@name@__(@records@)\b/\1/g
s/([^=]"|element=")@name@:(@records@)"/\1\2"/g

# The WSDL declares them in a schema of their own. It has no default namespace, which zeep would give to their names.
s/<part (.*"(@records@)")/<WSDL:part xmlns="" \1/
/<element name="(@records@)" type=/{
    s|<element (.*) type=(.*)/>|<xsd:element \1><xsd:complexType><xsd:complexContent><xsd:extension base=\2/>|
    s|$|</xsd:complexContent></xsd:complexType></xsd:element>|
    H
    d
}
/^<\/types>/{
    x
    s|.*|<xsd:schema xmlns=""><xsd:import namespace="http://tempuri.org/@name@.xsd"/>&\n</xsd:schema>\n|
    G
}
