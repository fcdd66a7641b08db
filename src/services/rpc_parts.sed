# For services in RPC style, soapcpp2 writes message parts that refer to things which the WSDL does not declare. zeep then drops
# their operations.
s/(<part name="outNoReturnValue") element="[^"]*"/\1 type="xsd:int"/
s/type="KRDNoReturnValue"/type="xsd:int"/
s/ parts="Body"//
