# Some answers are a record alone, an element without a namespace. soapcpp2 can't say that: in <name>.h these records carry the
# service's prefix, which must show neither in the code nor on the wire.
s/@name@__(@records@)\b/\1/g
s/([^=]"|element=")@name@:(@records@)"/\1\2"/g

# The WSDL declares them in a schema of their own.
s/<part (.*"(@records@)")/<WSDL:part xmlns="" \1/
/<element name="(@records@)" type=/{
    s| type=(.*)/>|><complexType><complexContent><extension base=\1/></complexContent></complexType></element>|
    H
    d
}
/^<\/types>/{
    x
    s|.*|<schema xmlns="http://www.w3.org/2001/XMLSchema"><import namespace="http://tempuri.org/@name@.xsd"/>&\n</schema>\n|
    G
}
