"""A client of the service for remote users, written by hand from docs/remote-service.md."""
import gzip
import http.client
import io
import struct
import xml.etree.ElementTree as ET
import zipfile
from base64 import b64encode
from xml.sax.saxutils import escape

ENVELOPE = "http://schemas.xmlsoap.org/soap/envelope/"
SERVICE = "http://tempuri.org/quillon.xsd"
FAULTS = {"prohibited attribute present": 43, "nil not allowed": 23, "End of file or no input": -1, "DIME format error": 32}
FIRST, LAST, CONTINUED = 4, 2, 1
UNCHANGED_TYPE, MEDIA_TYPE, URI_TYPE = 0x00, 0x10, 0x20


class Fault(Exception):
    """`code` is the fault's number, or else its text or the HTTP status."""

    def __init__(self, text):
        super().__init__(text)
        self.code = next((code for words, code in FAULTS.items() if words in str(text)), text)


def members(values):
    xml = ""
    for name, value in values.items():
        for item in value if isinstance(value, list) else [value]:
            xml += f"<{name}>{members(item) if isinstance(item, dict) else escape(str(item))}</{name}>"
    return xml


def envelope(operation, content, after=""):
    return (f'<e:Envelope xmlns:e="{ENVELOPE}" xmlns:q="{SERVICE}"><e:Body><q:{operation}>{content}</q:{operation}>{after}'
            "</e:Body></e:Envelope>").encode()


def padded(data):
    return data + bytes(-len(data) % 4)


def record_head(flags, type_format, record_id, record_type, size):
    return (struct.pack(">BBHHHI", 0x08 | flags, type_format, 0, len(record_id), len(record_type), size)
            + padded(record_id) + padded(record_type))


def record(flags, type_format, record_id, record_type, data):
    return record_head(flags, type_format, record_id, record_type, len(data)) + padded(data)


def envelope_record(operation, values):
    xml = envelope(operation, members(values) + '<inSubmitData href="cid:job"/>')
    return record(FIRST, URI_TYPE, b"cid:id0", ENVELOPE.encode(), xml)


def records(message):
    """Yields options, id, type and data of each DIME record."""
    while message:
        fields, position = [], 12
        for size in struct.unpack(">HHHI", message[2:12]):
            fields.append(message[position:position + size])
            position += size + -size % 4
        yield fields
        message = message[position:]


def stream_entry(name, size):
    kind = 1 if size is None else 2
    return struct.pack(">BH", kind, len(name.encode())) + name.encode() + struct.pack(">Q", size or 0)


def stream(files):
    """`files` maps names to contents. The content of a folder is None."""
    entries = (stream_entry(name, None if data is None else len(data)) + (data or b"") for name, data in files.items())
    return b"ZEFILES1" + b"".join(entries) + b"\0"


def unstream(data):
    source, files = io.BytesIO(data), {}
    assert source.read(8) == b"ZEFILES1"
    while kind := source.read(1)[0]:
        name = source.read(struct.unpack(">H", source.read(2))[0]).decode()
        content = source.read(struct.unpack(">Q", source.read(8))[0])
        files[name] = content if kind == 2 else None
    return files


def zipped(files):
    buffer = io.BytesIO()
    with zipfile.ZipFile(buffer, "w", zipfile.ZIP_DEFLATED) as archive:
        for name, data in files.items():
            archive.writestr(name, data)
    return buffer.getvalue()


def unzipped(data):
    with zipfile.ZipFile(io.BytesIO(data)) as archive:
        return {name: archive.read(name) for name in archive.namelist() if not name.endswith("/")}


class Client:
    def __init__(self, port, user, password, host="127.0.0.1"):
        self.host, self.port = host, port
        self.login = "Basic " + b64encode(f"{user};Test:{password}".encode()).decode()

    def request(self, body, content_type="text/xml", **headers):
        connection = http.client.HTTPConnection(self.host, self.port, timeout=120)
        try:
            connection.request("POST", "/", body, {"Authorization": self.login, "Content-Type": content_type, **headers})
        except OSError:
            connection.close()
            raise
        return connection.getresponse()

    def post(self, body, content_type="text/xml", **headers):
        """Returns the element in the answer's body, and the fields of its attachment."""
        with self.request(body, content_type, **headers) as response:
            data, attachment = response.read(), None
        if response.status not in (200, 500):
            raise Fault(response.status)
        if response.getheader("Content-Encoding") == "gzip":
            data = gzip.decompress(data)
        if response.getheader("Content-Type", "").startswith("application/dime"):
            (_, _, _, data), attachment = records(data)
        answer = ET.fromstring(data).find(f"{{{ENVELOPE}}}Body")[0]
        if answer.tag == f"{{{ENVELOPE}}}Fault":
            raise Fault(answer.findtext("faultstring"))
        return answer, attachment

    def call(self, operation, **values):
        return self.post(envelope(operation, members(values)))[0]

    def text(self, operation, **values):
        return self.call(operation, **values)[0].text or ""

    def upload(self, operation, dime_type, data, **values):
        attachment = record(LAST, MEDIA_TYPE, b"job", dime_type.encode(), data)
        return self.post(envelope_record(operation, values) + attachment, "application/dime")[0]

    def download(self, operation, **values):
        options, _, dime_type, data = self.post(envelope(operation, members(values)))[1]
        assert options == b"\0\0\0\x09My Submit"
        return dime_type.decode(), data
