"""Uses the services as a client that zeep generates: zeep_client.py WSDL_FOLDER PORT PASSWORD FLOW_FILE PACKAGE_TO_WRITE"""
import glob
import os
import re
import subprocess
import sys
import warnings

import requests
import zeep

wsdl_folder, port, password, flow_file, package = sys.argv[1:]
warnings.simplefilter("ignore")


class LocalTransport(zeep.Transport):
    """The descriptions import the SOAP encoding schema without using it, and tests reach no network."""

    def load(self, url):
        if url.startswith("http://schemas.xmlsoap.org/"):
            return f'<schema xmlns="http://www.w3.org/2001/XMLSchema" targetNamespace="{url}"/>'.encode()
        return super().load(url)


session = requests.Session()
session.trust_env = False
session.auth = ("RootDesigner;Nevaro", password)
clients = {}
for wsdl in glob.glob(wsdl_folder + "/*.wsdl"):
    with open(wsdl) as file:
        declared = set(re.findall(r'<operation name="(\w+)"', file.read()))
    client = clients[os.path.basename(wsdl)] = zeep.Client(wsdl, transport=LocalTransport(session=session))
    found = {name for binding in client.wsdl.bindings.values() for name in binding.all()}
    assert found == declared, (wsdl, "zeep", declared - found)
    header = subprocess.run(["wsdl2h", "-o", "/dev/stdout", wsdl], capture_output=True, text=True).stdout
    missing = {name for name in declared if not re.search(rf"^int \w+__{name.replace('_', '_USCORE')}_*\(", header, re.M)}
    assert not missing, (wsdl, "wsdl2h", missing)

designer = clients["ostrelservice.wsdl"]
service = designer.create_service(next(iter(designer.wsdl.bindings)), f"http://127.0.0.1:{port}")
with open(flow_file) as file:
    answer = service.SubmitFlow(file.read(), True)
assert "AutomanagedPath" in answer.outputFlowXml and not answer.resultXml, answer
assert service.StartFlow("1")
assert not service.ExportFlow("1", package)
assert "Zeep (1)" in service.ImportFlow(package).outputFlowXml
