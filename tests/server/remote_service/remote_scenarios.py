"""What remote users do, and what strangers try. remote_service_test.cpp starts a server for each scenario and runs it."""
import gzip
import os
import random
import socket
import sqlite3
import subprocess
import time
import unicodedata
import unittest
from concurrent.futures import ProcessPoolExecutor, ThreadPoolExecutor
from datetime import datetime, timedelta
from pathlib import Path

from remote_client import *

PORT = int(os.environ["CLIENT_PORT"])
ROOT = Path(os.environ["TEST_ROOT"])
DATA = Path(os.environ["SERVER_DATA"])
FLOW = "7"
MEGABYTE = 1 << 20
anna, ben, carl = (Client(PORT, name, name + "'s sécret") for name in ("anna", "ben", "carl"))
stranger = Client(PORT, "anna", "wrong")


def wait_for(condition):
    deadline = time.monotonic() + 60
    while not (result := condition()):
        assert time.monotonic() < deadline, "waited in vain"
        time.sleep(0.02)
    return result


def jobs_in(folder):
    """The jobs by their names without prefix: the content of a file, or the files of a folder."""
    def content(path):
        return path.read_bytes() if path.is_file() else {item.name: content(item) for item in path.iterdir()}
    return {path.name.split("_", 2)[2]: content(path) for path in (ROOT / folder).glob("_*")}


def holds_jobs(folder):
    """Looks at names only, so jobs may leave meanwhile. Ask for folders in the order in which jobs pass them."""
    return any(name.startswith("_") for name in os.listdir(ROOT / folder))


def peak_memory():
    status = Path(f"/proc/{os.environ['SERVER_PID']}/status").read_text()
    return int(status.split("VmHWM:")[1].split()[0]) * 1024


class Scenario(unittest.TestCase):
    def setUp(self):
        points = anna.call("GetSubmitPoints07", flowIds=FLOW)[0].findall("submitPoints")
        self.points = {point.findtext("spData/name"): point.findtext("spId") for point in points}
        checkpoints = anna.call("GetCheckPoints07", flowIds=FLOW, withJobs=0)[0].findall("checkPoints")
        self.points.update({point.findtext("cpName"): point.findtext("cpId") for point in checkpoints})

    def at(self, checkpoint="Proof", **more):
        return {"flowId": FLOW, "checkPointId": self.points[checkpoint], **more}

    def entry(self, name, point="Ads"):
        return {"flowId": FLOW, "submitPointId": self.points[point], "jobName": name, "jobOrigin": "desk"}

    def submit(self, name, files, client=anna, point="Ads", **more):
        data = stream(files)
        return client.upload("SubmitFile08", "streamer", data, inEntry=self.entry(name, point), fullSubmitSize=len(data), **more)

    def waiting(self, checkpoint="Proof"):
        jobs = anna.call("GetCheckpointJobsInfo", **self.at(checkpoint))
        return {job.findtext("jobInfo/jobName"): job.findtext("jobId") for job in jobs}

    def job(self, name, content=b"first", point="Ads", checkpoint="Proof", **more):
        """Submits a file and returns the members that name it at its checkpoint."""
        self.submit(name, {name: content}, point=point, **more)
        return self.arrived(name, checkpoint)

    def arrived(self, name, checkpoint="Proof"):
        return self.at(checkpoint, jobId=wait_for(lambda: self.waiting(checkpoint).get(name)))

    def decision(self, job, *ways):
        connections = anna.call("GetCheckpointJobInfo", **job).iter("connections")
        return {"connectionIds": [way.findtext("connectionId") for way in connections if way.findtext("connectionName") in ways]}

    def push(self, job, decision, client=anna):
        return int(client.text("PushCheckpointJob", **job, jobInfo=decision))

    def replace(self, job, name, files, decision, client=anna):
        data = stream(files)
        return client.upload("ReplaceFile08", "streamer", data, inEntry={**job, "fileName": name}, jobInfo=decision,
                             fullSubmitSize=len(data))

    def submit_blanks(self, name, megabytes):
        """Submits a large file in DIME continuations, without ever holding it in memory."""
        chunk, count = b" " * (MEGABYTE // 32), 32 * megabytes
        first = b"ZEFILES1" + stream_entry(name, len(chunk) * count)
        values = {"inEntry": self.entry(name), "fullSubmitSize": len(first) + len(chunk) * count + 1}
        body = [envelope_record("SubmitFile08", values), record(CONTINUED, MEDIA_TYPE, b"job", b"streamer", first),
                *[record(CONTINUED, UNCHANGED_TYPE, b"", b"", chunk)] * count, record(LAST, UNCHANGED_TYPE, b"", b"", b"\0")]
        anna.post(iter(body), "application/dime")
        return self.arrived(name)

    def download_size(self, operation, job):
        with anna.request(envelope(operation, members(job))) as response:
            self.assertEqual(response.status, 200)
            return sum(map(len, iter(lambda: response.read(MEGABYTE // 32), b"")))

    def assertFault(self, code, function, *arguments, **named):
        with self.assertRaises(Fault) as caught:
            function(*arguments, **named)
        self.assertEqual(caught.exception.code, code)

    def assertNothingTemporary(self):
        wait_for(lambda: not list((DATA / "temp").iterdir()))


class TheWholeWay(Scenario):
    def discover(self):
        """Asks again and again, as a client does: a datagram may get lost. Another user's server may have the port."""
        with socket.socket(type=socket.SOCK_DGRAM) as udp:
            udp.setsockopt(socket.SOL_SOCKET, socket.SO_BROADCAST, 1)
            udp.settimeout(1)
            udp.bind(("127.0.0.1", 0))
            request = f'<ClientRequestList><DiscoverRequest PortNumber="{udp.getsockname()[1]}"/></ClientRequestList>'

            def reply():
                if any(b"can't discover" in log.read_bytes() for log in (DATA / "logs").iterdir()):
                    return "port is taken"
                udp.sendto(request.encode(), ("127.255.255.255", 50380))
                try:
                    while (answer := ET.fromstring(udp.recv(4096))[0].attrib)["PortNumber"] != str(PORT):
                        pass  # the server of another test
                    return answer["ServerAddress"], answer["isUseSSL"]
                except TimeoutError:
                    return None
            return wait_for(reply)

    def finished(self, job):
        """None while the server still has the job in hand, which may be a moment after it lies in its last folder."""
        try:
            return anna.download("DownloadFile09", jobId=job["jobId"])[1]
        except Fault:
            return None

    def runTest(self):
        self.assertIn(self.discover(), [("127.0.0.1", "false"), "port is taken"])
        status = anna.call("GetStatus")
        self.assertEqual(status.findtext("res/mStatus"), "Connected")
        self.assertEqual(anna.call("GetFlowList07").findtext("flowList/flowName"), "Prepress")
        point = anna.call("GetSubmitPointName", flowId=FLOW, submitPointId=self.points["Ads"])[0]
        self.assertEqual(point.findtext("displayName"), f"Ads ({status.findtext('res/mServerName')}), Prepress")
        self.assertEqual([point.findtext("metadata/" + name) for name in ("mtfLabel", "mtfValue")], ["Copies", "100"])

        job = self.job("Köln 😀.pdf", metadata={"mtfLabel": "Copies", "mtfValue": "250 <&>"})
        info = ben.call("GetCheckpointJobInfo", **job)[0]
        self.assertEqual([info.findtext(name) for name in ("fullUserName", "jobSize", "jobMetadata/mtdValue")],
                         ["Full anna", "5", "Köln 😀.pdf"])
        report = unstream(ben.download("DownloadFile08", **job, downloadType=1)[1])[info.findtext("jobReportName")]
        self.assertEqual(ET.fromstring(report).findtext("Field"), "250 <&>")
        self.assertEqual(anna.call("GetProgressData", lastHours=0).findtext("logs/checkpoint"), "Proof")
        self.assertEqual(ben.download("DownloadFile", **job), ("data/bin", b"first"))

        ben.call("SetJobLockStatus", **job, lockStatus=1)
        self.assertEqual(anna.text("GetJobLockStatus", **job), "ben (127.0.0.1)")
        self.assertFault(23, anna.call, "SetJobLockStatus", **job, lockStatus=3)
        ben.call("SetJobLockStatus", **job, lockStatus=3)
        self.assertFault(23, anna.call, "SetJobLockStatus", **job, lockStatus=1)
        decision = self.decision(job, "Approved", "Rejected")
        self.assertEqual(self.replace(job, "new.tif", {"new.tif": b"second"}, decision, ben).findtext("isReplaced"), "1")
        self.assertFault(23, self.replace, job, "new.tif", {"new.tif": b"third"}, decision, ben)
        wait_for(lambda: jobs_in("Approved") == jobs_in("Rejected") == {"Köln 😀.tif": b"second"})

        self.assertEqual(anna.call("GetProgressData", lastHours=1).findtext("logs/jobName"), "Köln 😀.tif")
        wait_for(lambda: not len(anna.call("GetProgressData", lastHours=0)))
        self.assertEqual(list(unstream(wait_for(lambda: self.finished(job))).values()), [b"second"])
        self.assertEqual(os.listdir(ROOT / "Proof"), [])
        self.assertNothingTemporary()


class FoldersAndArchives(Scenario):
    def runTest(self):
        self.submit("a/b:c", {"x": None, "x/in": None, "x/in/page": b"1", "x/empty": b""})
        job = self.arrived("a_b_c")
        top = f"_{job['jobId']}_a_b_c"
        self.assertEqual(unzipped(anna.download("DownloadFile", **job)[1]), {"in/page": b"1", "empty": b""})
        self.assertEqual(unzipped(anna.download("DownloadFile07", **job, downloadType=0)[1])[top + "/in/page"], b"1")
        self.assertEqual(unstream(anna.download("DownloadFile08", **job, downloadType=0)[1]),
                         {top: None, top + "/in": None, top + "/in/page": b"1", top + "/empty": b""})
        (ROOT / "Proof" / top / "link").symlink_to("empty")
        self.assertFault(23, anna.call, "DownloadFile", **job)
        self.assertIn("can't be packed", "".join(anna.call("GetLogData07", lastTime="").itertext()))
        anna.upload("ReplaceFile", "data/bin", zipped({"y/other": b"2"}), inEntry={**job, "fileName": "y"},
                    jobInfo=self.decision(job, "Approved"))
        wait_for(lambda: jobs_in("Approved") == {"a_b_c": {"other": b"2"}})

        korean = "각" * 40
        names = (("Ko\u0308ln.pdf", "Köln.pdf"), ("What?.pdf", "What_.pdf"), (unicodedata.normalize("NFD", korean), korean))
        for name, stored in names:  # as a Mac writes them
            anna.upload("SubmitFile", "data/bin", zipped({name: b"3"}), inEntry=self.entry(name))
            job = self.arrived(stored)
            self.assertEqual(self.push(job, self.decision(job, "Rejected")), 0)

        # lxml writes an emoji as a number, and other clients refer to values behind the operation.
        name = "Karte 😀.pdf"
        entry = members(self.entry(name)).replace("😀", "&#128512;")
        xml = envelope("SubmitFile", '<inEntry href="#e"/><inSubmitData href="cid:job"/>', f'<v id="e">{entry}</v>')
        anna.post(record(FIRST, URI_TYPE, b"cid:id0", ENVELOPE.encode(), xml)
                  + record(LAST, MEDIA_TYPE, b"job", b"data/bin", zipped({name: b"4"})), "application/dime")
        self.assertEqual(self.push(job := self.arrived(name), self.decision(job, "Rejected")), 0)

        fork = bytes.fromhex("00051607 00020000" + 16 * "00" + "0001 00000002 00000026 0000012c") + bytes(300)
        anna.upload("SubmitFile", "data/bin", zipped({"mac": b"", "__MACOSX/._mac": fork}), inEntry=self.entry("mac"))
        job = self.arrived("mac")
        name = f"_{job['jobId']}_mac"
        for operation in ("DownloadFile", "DownloadFile08", "DownloadFile09"):  # these bring the file alone, which is empty
            self.assertFault(23, anna.call, operation, **job, downloadType=0)
        self.assertEqual(unzipped(anna.download("DownloadFile07", **job, downloadType=0)[1]),
                         {name: b"", "__MACOSX/._" + name: fork})
        self.assertEqual(self.push(job, {"connectionIds": "none of them"}), 0)
        self.assertEqual(len(list(DATA.glob("ProblemFiles/*/" + name))), 1)

        job = self.job("cut off", os.urandom(30 * MEGABYTE))
        with anna.request(envelope("DownloadFile08", members(job))) as answer:
            answer.read(1000)
            os.truncate(next((ROOT / "Proof").glob("*cut off")), 0)
            self.assertRaises((http.client.IncompleteRead, OSError), answer.read)
        self.assertNothingTemporary()


class DetailsOfJobs(Scenario):
    def runTest(self):
        job_id = self.job("a.pdf", (ROOT / "sample.pdf").read_bytes())["jobId"]
        row = wait_for(lambda: ben.call("GetUserJobs", hours=0, flags=0).findall(
            "userJobs[additionalDataComplete='true'][metadataComplete='true']"))[0]
        self.assertEqual([row.findtext(name) for name in ("prefix", "jobType", "pages", "userName", "dispMetadata/mtdValue")],
                         [job_id, "1", "2", "anna", "a.pdf"])
        with next((ROOT / "Proof").glob("*a.pdf")).open("ab") as job:  # somebody corrects it where it waits
            job.write(b"\n")
            size = str(job.tell())
        wait_for(lambda: size in [field.text for field in ben.call("GetJobsMetadataInfo", jobsId={"jobId": job_id}).iter("mtdValue")])
        question = {"jobId": job_id, "retrieveThumbnail": "true", "thumbnailSize": 32}
        self.assertTrue(wait_for(lambda: anna.call("GetJobsHeavyInfo", jobsId=question).findtext("jobsInfo/thumbnailBase64")))
        for operation in ("GetJobsHeavyInfo", "GetJobsAdditionalInfo", "GetJobsMetadataInfo"):
            self.assertEqual(carl.call(operation, jobsId={"jobId": job_id}).findtext("jobsInfo/status"), "3")
            self.assertEqual(anna.call(operation, jobsId={"jobId": "../" + job_id}).findtext("jobsInfo/status"), "3")

        drawing = b'<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"><image href="/another/job.png"/></svg>'
        question["jobId"] = self.job("a.svg", drawing)["jobId"]
        self.assertEqual(wait_for(lambda: anna.call("GetJobsHeavyInfo", jobsId=question).findtext("jobsInfo/status").strip("2")), "1")

        requests = (f'<RequestList><Request Type="102" Id="1"><Data><JobPrefix>{job_id}</JobPrefix></Data></Request>'
                    f'<Request Type="30" Id="2"><Request Type="52" Id="3"><Data><FlowId>{FLOW}</FlowId></Data></Request></Request>'
                    "</RequestList>")
        ids = [{"requestId": 1}, {"requestId": 2}]
        for client, pages in ((anna, "2"), (carl, "0")):
            self.assertEqual(client.text("CheckClientRequestStatus", inRequestInfoList=ids), "")
            self.assertIn("Success", client.text("SendClientRequest", requestStr=requests))

            def finished():
                status = ET.fromstring(client.text("CheckClientRequestStatus", inRequestInfoList=ids))
                return [state.get("State") for state in status.iter("Status") if state.get("State")] == ["4", "4", "7"] and [status]
            self.assertEqual(wait_for(finished)[0].findtext(".//HeavyInfoPages"), pages)
        flood = "<RequestList>" + "".join(f'<Request Type="100" Id="{i}"/>' for i in range(2000)) + "</RequestList>"
        self.assertIn("Error", anna.text("SendClientRequest", requestStr=flood))

        held = self.job("held")
        decided = datetime.now().isoformat(timespec="milliseconds")
        self.assertEqual(self.push(held, self.decision(held, "Later")), 0)
        row = anna.call("GetUserJobs", hours=0, flags=1).find("userJobs[name='held']")
        self.assertEqual(row.findtext("holdConnection/connName"), "Later")
        self.assertGreaterEqual(row.findtext("onHoldSince"), decided)

        with sqlite3.connect(DATA / "settings/users.db") as users:  # carl may now read some of what is about no job
            users.execute("INSERT INTO grouppoints SELECT groups.id, points.id FROM groups, points "
                          "WHERE name = 'Visitors' AND elementid = ?", [self.points["Plain"]])
        self.assertEqual(self.push(self.at("Strict", jobId=job_id), {"jobName": "a.pdf"}), 2)  # the log names the missing job
        self.submit("b", {"What?": b""})  # the log tells that it is stored as "What_"
        (ROOT / "Proof/by hand.pdf").write_bytes(b"")  # each look finds a file that is no job
        looks = 50
        for _ in range(looks):
            anna.call("GetCheckpointJobs", **self.at())
        log = anna.call("GetLogData07", lastTime="")
        self.assertIn("".join(log.itertext()).count("without unique name prefix"), range(1, looks))
        self.assertEqual(log[0].findtext("timeStamp"), log[-1].findtext("timeStamp"))
        self.assertIn(job_id, anna.call("GetLogData09", inLogId={"requestType": 0, "queryStr": job_id}).findtext("recList/message"))
        self.assertEqual(anna.call("GetLogData09", inLogId={"requestType": 2, "queryStr": "' OR 1 --"}).findtext("totalNum"), "0")
        for name in ("a.pdf", "What?"):
            self.assertIn(name, "".join(log.itertext()))
        for operation in ("GetLogData", "GetLogData07"):
            answer = "".join(carl.call(operation, lastTime="").itertext())
            self.assertNotIn("a.pdf", answer)
            self.assertNotIn("What?", answer)
            self.assertNotIn("No mail server specified", answer)  # an element that fetches mails may name their senders
            self.assertNotIn("travel unencrypted", answer)  # what the server itself tells may name anybody's jobs
        self.assertFalse(carl.call("GetLogData09", inLogId={"requestType": 0, "queryStr": job_id}).findall("recList"))

        with sqlite3.connect(DATA / "logs/logmessages.db") as messages:  # logged before the clock went back
            messages.execute("INSERT INTO logmessages(itemtime, type, file, ticket) VALUES(?, 'info', 'early.pdf', ?)",
                             [(datetime.now() + timedelta(hours=1)).isoformat(timespec="milliseconds") + "Z", job_id])
        for operation in ("GetLogData", "GetLogData07"):
            since = ""
            files = []
            for _ in range(4):
                answer = anna.call(operation, lastTime=since)
                since = answer[0].findtext("timeStamp")
                files += [record.findtext("jobName") for record in answer]
            self.assertEqual(files.count("early.pdf"), 1, operation)

        with sqlite3.connect(DATA / "settings/users.db") as users:
            users.execute("UPDATE users SET role = 2 WHERE name = 'carl'")  # an administrator
        self.assertIn("travel unencrypted", "".join(carl.call("GetLogData", lastTime="").itertext()))


class RightsAreChecked(Scenario):
    def runTest(self):
        job = self.job("a.txt")
        decision = self.decision(job, "Approved")
        wsdl = ET.parse(os.environ["QUILLON_WSDL"])
        operations = {item.get("name") for item in wsdl.iter("{http://schemas.xmlsoap.org/wsdl/}operation")}
        for operation in operations - {"CheckConnect", "GetStatus"}:
            with self.subTest(operation):
                self.assertFault(43, Client(PORT, "", "").call, operation)
        self.assertEqual(stranger.text("CheckConnect", unknown={"member": "is skipped"}), "1")
        self.assertEqual(stranger.call("GetStatus").findtext("res/mStatus"), "Wrong user or password")

        for client, code in ((stranger, 43), (carl, 23)):
            self.assertFault(code, self.submit, "b.txt", {"b.txt": b""}, client)
            self.assertFault(code, self.replace, job, "b.txt", {"b.txt": b""}, decision, client)
            self.assertFault(code, client.call, "SetJobLockStatus", **job, lockStatus=1)
            for operation in ("GetJobLockStatus", "DownloadFile", "DownloadFile07", "DownloadFile08", "DownloadFile09"):
                self.assertFault(code, client.call, operation, **job)
        self.assertEqual(self.push(job, decision, carl), 1)
        for operation in ("GetSubmitPoints", "GetCheckPoints", "GetCheckpointJobs", "GetUserJobs", "GetProgressData"):
            self.assertEqual(len(carl.call(operation, **job)), 0, operation)

        strict = self.job("c.txt", point="Plain", checkpoint="Strict", metadata={"mtfLabel": "a"})
        self.assertFault(23, self.replace, strict, "c.txt", {"c.txt": b""}, self.decision(strict, "Approved"))
        self.assertFault(23, anna.call, "DownloadFile08", **strict, downloadType=1)
        self.assertEqual(self.push(strict, self.decision(strict, "Approved", "Rejected")), 2)
        self.assertEqual(self.push({**job, "jobId": strict["jobId"]}, decision), 2)
        big = zipped({"big": bytes(200 * MEGABYTE)})
        for operation, entry, point in (("ReplaceFile", {**job, "fileName": "big"}, "Proof"), ("SubmitFile", self.entry("big"), "Ads")):
            with ThreadPoolExecutor(1) as pool:  # the right ends while the archive is unpacked
                upload = pool.submit(anna.upload, operation, "data/bin", big, inEntry=entry, jobInfo=decision)
                wait_for(lambda: list((DATA / "temp").glob("*/content/.unpacking-*")))
                with sqlite3.connect(DATA / "settings/users.db") as users:
                    users.execute("DELETE FROM points WHERE elementid=?", [self.points[point]])
                self.assertFault(23, upload.result)
        self.assertEqual((jobs_in("Proof"), jobs_in("Strict")), ({"a.txt": b"first"}, {"c.txt": b"first"}))
        self.assertNothingTemporary()


class BadUploadsLeaveNothing(Scenario):
    def is_lockable(self, job):
        try:
            return ben.text("SetJobLockStatus", **job, lockStatus=1)
        except Fault:
            return None

    def runTest(self):
        job = self.job("a.txt")
        good = stream({"x": b"content"})
        link = zipfile.ZipInfo("x")
        link.external_attr = 0o120777 << 16
        cases = {
            "stream leads out": (32, "streamer", stream({"x": None, "x/../../out": b""}), 0),
            "absolute name": (32, "streamer", stream({str(ROOT / "out"): b""}), 0),
            "stream too deep": (32, "streamer", stream({"x" + "/x" * depth: None for depth in range(101)}), 0),
            "name too long": (32, "streamer", stream({"x": None, "x/" + "*" * 60000: b""}), 0),
            "archive too deep": (23, "data/bin", zipped({"x" + "/x" * 100: b""}), None),
            "stream cut off": (-1, "streamer", good[:-3], 0),
            "size differs": (-1, "streamer", good, 1),
            "unknown type": (32, "Streamer", good, 0),
            "other kind": (-1, "data/bin", good, 0),
            "archive leads out": (23, "data/bin", zipped({"x": b"", "../../out": b""}), None),
            "archive with link": (23, "data/bin", zipped({link: "/etc/passwd"}), None),
            "job not in archive": (23, "data/bin", zipped({"y": b""}), None),
            "no archive": (23, "data/bin", b"text", None),
        }
        for name, (code, dime_type, data, size_error) in cases.items():
            with self.subTest(name):
                form, size = ("", {}) if size_error is None else ("08", {"fullSubmitSize": len(data) + size_error})
                self.assertFault(code, anna.upload, "SubmitFile" + form, dime_type, data, inEntry=self.entry("x"), **size)
                self.assertFault(code, anna.upload, "ReplaceFile" + form, dime_type, data, inEntry={**job, "fileName": "x"}, **size)
        self.assertFault(23, self.submit, "..", {"x": b""})
        self.assertFault(23, self.replace, job, "../x", {"x": b""}, {})
        self.assertFault(-1, anna.call, "SubmitFile", inEntry=self.entry("x"), inSubmitData="QUJD")
        start = envelope_record("SubmitFile", {"inEntry": self.entry("x")})
        two = record(0, MEDIA_TYPE, b"job", b"data/bin", zipped({"x": b""})) + record(LAST, MEDIA_TYPE, b"2", b"data/bin", b"2")
        self.assertFault(32, anna.post, start + two, "application/dime")
        other = record(LAST, MEDIA_TYPE, b"another", b"data/bin", zipped({"x": b""}))
        self.assertFault("DIME href to missing attachment", anna.post, start + other, "application/dime")
        pieces = record(CONTINUED, MEDIA_TYPE, b"job", b"streamer", b"no stream" * 9) + record(LAST, UNCHANGED_TYPE, b"", b"", b"2")
        self.assertFault(32, anna.post, start + pieces, "application/dime")

        for status in (1, 3):
            anna.call("SetJobLockStatus", **job, lockStatus=status)
        with socket.create_connection((anna.host, anna.port)) as broken:
            start = envelope_record("ReplaceFile", {"inEntry": job}) + record_head(LAST, MEDIA_TYPE, b"job", b"data/bin", 9)
            broken.sendall(f"POST / HTTP/1.1\r\nAuthorization: {anna.login}\r\nContent-Type: application/dime\r\n"
                           f"Content-Length: {len(start) + 12}\r\n\r\n".encode() + start)
        wait_for(lambda: self.is_lockable(job))

        self.assertEqual(list(self.waiting()), ["a.txt"])
        escaped = [folder for folder, _, files in os.walk(ROOT) if "out" in files]  # os.walk skips folders that vanish meanwhile
        self.assertEqual((jobs_in("Proof"), jobs_in("Ads"), escaped), ({"a.txt": b"first"}, {}, []))
        self.assertEqual(len(anna.call("GetProgressData", lastHours=1)), 1)
        self.assertNothingTemporary()


class ValuesAndEnvelopes(Scenario):
    def runTest(self):
        def typed(name, type_name, text):
            return (f'<{name} xmlns:i="http://www.w3.org/2001/XMLSchema-instance" xmlns:s="http://www.w3.org/2001/XMLSchema" '
                    f'i:type="s:{type_name}">{text}</{name}>')

        def heavy(content):
            return envelope("GetJobsHeavyInfo", f"<jobsId>{content}<jobId>last member</jobId></jobsId>")

        upload = envelope("SubmitFile", members({"inEntry": self.entry("x")}) + '<inSubmitData href="cid:none"/>')
        cases = [
            (heavy("<thumbnailSize/><retrievePages></retrievePages>"), "last member"),
            (heavy("<thumbnailSize></thumbnailSize><retrievePages/>"), "last member"),
            (heavy(typed("retrievePages", "bool", 1) + typed("retrieveDimHor", "boolean", 0)), "last member"),
            (heavy("<thumbnailSize>3a</thumbnailSize>"), "Validation constraint violation"),
            (heavy("<retrievePages>TRUE</retrievePages>"), "Validation constraint violation"),
            (heavy('<unknown e:mustUnderstand="1"/>'), "must be understood"),
            (heavy("").replace(ENVELOPE.encode(), b"http://www.w3.org/2003/05/soap-envelope"), "last member"),
            (heavy("").replace(ENVELOPE.encode(), b"urn:another"), "SOAP version mismatch"),
            (envelope("SubmitFile08", typed("fullSubmitSize", "int64", 3)), "nil not allowed"),
            (upload, "End of file or no input"),
            *self.references(),
        ]
        for body, expected in cases:
            for sent in (body, iter([body[:200], body[200:]])):
                with self.subTest(body), anna.request(sent) as response:
                    self.assertIn(expected, response.read().decode())

    def references(self):
        def question(content, *values):
            return envelope("GetJobsHeavyInfo", content, "".join(values))

        flow = f'<v id="a">{FLOW}</v>'
        record = '<m id="1" xmlns:i="http://www.w3.org/2001/XMLSchema-instance" i:type="q:GetHeavyInfo"><jobId href="#2"/></m>'
        return [
            (envelope("GetFlowName", '<flowId href="#a"/>', flow), "Prepress"),
            (envelope("GetFlowName", '<flowId href="#b"/>', flow), "missing id for ref"),
            (envelope("GetFlowName", '<flowId href="#c"/>', '<v id="c" href="#c"/>'), "missing id for ref"),
            (envelope("GetFlowName", '<flowId href="#a"/>', flow + "<another/>"), "Validation constraint violation"),
            (question('<jobsId href="#1"/>', record, '<m id="2">a &amp; b</m>'), "a &amp; b"),
            (question('<jobsId><unknown id="2">a &amp; b</unknown><jobId href="#2"/></jobsId>'), "a &amp; b"),
        ]


class NobodyFillsTheMemory(Scenario):
    def runTest(self):
        before = peak_memory()
        blanks = [b" " * (MEGABYTE // 32)] * 32 * 200
        start = envelope_record("SubmitFile", {"inEntry": self.entry("x")})
        attachment = [start, record_head(LAST, MEDIA_TYPE, b"job", b"data/bin", 200 * MEGABYTE), *blanks]
        text = [envelope("GetFlowName", "<flowId>|</flowId>").split(b"|")[0], *blanks]
        nobody = Client(PORT, "", "")
        for body, content_type in ((attachment, "application/dime"), (text, "text/xml")):
            self.assertFault(43, nobody.post, iter(body), content_type)
            self.assertFault(43, nobody.post, iter(body), content_type, **{"Content-Length": sum(map(len, body))})
        self.assertEqual(list((DATA / "temp").iterdir()), [])

        self.assertRaises(Fault, anna.post, iter(text))
        self.assertFault(413, anna.post, iter(text), **{"Content-Length": sum(map(len, text))})
        self.assertFault(415, anna.post, b"--a", "Multipart/Related; boundary=a")
        self.assertFault(415, anna.post, gzip.compress(envelope("CheckConnect", "")), **{"Content-Encoding": "gzip"})
        for references, size in ((1, MEGABYTE), (1000, 50_000)):
            self.assertFault(413, anna.post, envelope("GetCheckPoints07", '<flowIds href="#a"/>' * references,
                                                      f'<v id="a">{"x" * size}</v>'))
        for name, client in (("a", nobody), ("a", anna), ("xmlns:a", anna)):  # gSOAP would need minutes for 2 MB of these
            self.assertRaises(Fault, client.post, envelope("CheckConnect", "<x " + "".join(f'{name}{i}="u" ' for i in range(2000)) + "/>"))
        continuation = record(CONTINUED, UNCHANGED_TYPE, b"an id, which gSOAP would keep", b"", b"x")
        self.assertFault(32, anna.post, start + record(CONTINUED, MEDIA_TYPE, b"job", b"data/bin", b"x") + continuation
                         + record(LAST, UNCHANGED_TYPE, b"", b"", b"x"), "application/dime")
        with socket.create_connection(("127.0.0.1", PORT)) as bare:
            bare.sendall(gzip.compress(envelope("CheckConnect", "")))
            bare.shutdown(socket.SHUT_WR)
            self.assertNotIn(b"CheckConnectResponse", bare.recv(4096))

        self.submit("one record", {"x": bytes(10 * MEGABYTE)})
        job = self.submit_blanks("big", 100)
        self.assertGreater(self.download_size("DownloadFile", job), 100 * MEGABYTE)
        self.assertLess(peak_memory() - before, 80 * MEGABYTE)  # less than any of the above

        os.truncate(next((ROOT / "Proof").glob("*big")), 1 << 31)
        self.assertEqual(anna.call("GetCheckpointJobInfo", **job).findtext("jobInfo/jobSize"), "2147483647")
        for operation in ("DownloadFile", "DownloadFile07", "DownloadFile08", "DownloadFile09"):
            self.assertFault(23, anna.call, operation, **job)
        self.assertIn("has 2 GiB or more", "".join(anna.call("GetLogData07", lastTime="").itertext()))


class OfTwoUsersOneWins(Scenario):
    def runTest(self):
        jobs = [self.job(f"{number}.txt") for number in range(10)]
        ways = [(self.decision(jobs[0], "Approved"), anna), (self.decision(jobs[0], "Rejected"), ben)]
        ben.call("CheckUserNameAndPass")
        with ThreadPoolExecutor(2) as pool:
            for job in jobs:
                self.assertEqual(sorted(pool.map(lambda way: self.push(job, *way), ways)), [0, 2])
        wait_for(lambda: not os.listdir(ROOT / "Proof"))
        self.assertEqual(len(os.listdir(ROOT / "Approved") + os.listdir(ROOT / "Rejected")), len(jobs))

        of_anna = self.deliver(b"anna's", anna)
        self.deliver(b"ben's", ben)
        self.assertFault(23, anna.call, "DownloadFile09", jobId=of_anna)

        names = ["1?.txt", "1*.txt", "Ж" * 130 + "1.txt", "Ж" * 130 + "2.txt"]  # these can't become the names of files
        for name in names:
            self.submit(name, {"x": name.encode()})
            (job_id,) = wait_for(lambda: list(self.waiting().values()))
            job = self.at(jobId=job_id)
            self.assertEqual(self.push(job, self.decision(job, "Delivered")), 0)
            wait_for(lambda: not os.listdir(ROOT / "Proof"))
        delivered = {file.read_text() for file in (ROOT / "Delivered").iterdir()}
        self.assertEqual(delivered - {"ben's"}, set(names))

    def deliver(self, content, client):
        """Sends a job to the folder where it replaces the one before."""
        self.submit("same.txt", {"same.txt": content}, client)
        job = self.arrived("same.txt")
        self.assertEqual(self.push(job, self.decision(job, "Delivered")), 0)
        file = ROOT / "Delivered/same.txt"
        wait_for(lambda: file.exists() and file.read_bytes() == content)
        wait_for(lambda: self.fetched(job["jobId"], client) == [content])
        return job["jobId"]

    def fetched(self, job_id, client):
        """None until the server has let go of the job."""
        try:
            return list(unstream(client.download("DownloadFile09", jobId=job_id)[1]).values())
        except Fault:
            return None


class MutatedRequests(Scenario):
    def runTest(self):
        job = self.job("a.txt")
        files = stream({"x": None, "x/a": b"one", "x/b": b"two"})
        seeds = [
            ("text/xml", envelope("GetCheckPoints07", members({"flowIds": [FLOW, "8"], "withJobs": 1}))),
            ("text/xml", envelope("GetJobsHeavyInfo", '<jobsId href="#a"/>', f'<v id="a">{members({"jobId": job["jobId"]})}</v>')),
            ("text/xml", envelope("SendClientRequest", members({"requestStr": '<RequestList><Request Type="30" Id="1">'
                                                                '<Request Type="101" Id="2"/></Request></RequestList>'}))),
            ("application/dime", envelope_record("SubmitFile", {"inEntry": self.entry("x")})
             + record(LAST, MEDIA_TYPE, b"job", b"data/bin", zipped({"x/a": b"one"}))),
            ("application/dime", envelope_record("SubmitFile08", {"inEntry": self.entry("x"), "fullSubmitSize": len(files)})
             + record(CONTINUED, MEDIA_TYPE, b"job", b"streamer", files[:20]) + record(LAST, UNCHANGED_TYPE, b"", b"", files[20:])),
        ]
        dice = random.Random(int(os.environ.get("MUTATION_SEED", 1)))
        for _ in range(int(os.environ.get("MUTATIONS", 500))):
            content_type, body = dice.choice(seeds)
            body = bytearray(body)
            for _ in range(dice.randint(1, 3)):
                at = dice.choice([dice.randrange(len(body)), dice.randrange(len(body) * 3 // 4, len(body)), dice.randrange(12)])
                source = dice.randrange(len(body))
                body[at:at + dice.choice([0, 1, 1, 1, 9])] = dice.choice([dice.randbytes(1), b"\xff", b"\0", body[source:source + 20]])
            try:
                with anna.request(bytes(body), content_type) as response:
                    response.read()
            except (OSError, http.client.HTTPException):
                pass
        self.assertIn("a.txt", self.waiting())
        self.assertNothingTemporary()


class WhileTheServerIsKilled(Scenario):
    """Submits jobs, and pushes or replaces each along two connections, until the file "enough" appears."""

    def setUp(self):
        super().setUp()
        self.both = self.decision(self.job("first"), "Approved", "Rejected")
        (ROOT / "ready").touch()

    def decide(self, name, job_id):
        job = self.at(jobId=job_id)
        if name.endswith("push"):
            self.assertIn(self.push(job, self.both), (0, 2))
        else:
            self.replace(job, "x", {"x": None, "x/new": b"new"} if name.endswith("folder") else {"x": b"new"}, self.both)

    def runTest(self):
        accepted, number = set(), 0
        while not (ROOT / "enough").exists() or holds_jobs("Ads") or holds_jobs("Proof"):
            try:
                if not (ROOT / "enough").exists():
                    number += 1
                    name = f"{number} " + ("push", "file", "folder")[number % 3]
                    self.submit(name, {"x": None, "x/old": b"old"} if name.endswith("folder") else {"x": b"old"})
                    accepted.add(name)
                for name, job_id in self.waiting().items():
                    self.decide(name, job_id)
            except (OSError, http.client.HTTPException, ET.ParseError):
                time.sleep(0.02)
        approved = jobs_in("Approved")
        self.assertEqual(approved, jobs_in("Rejected"))
        self.assertEqual([len(os.listdir(ROOT / folder)) for folder in ("Approved", "Rejected")], [len(approved)] * 2)
        self.assertTrue(accepted)
        self.assertEqual(accepted - set(approved), set())
        for name, content in approved.items():
            self.assertEqual(content, {"push": b"old", "folder": {"new": b"new"}}.get(name.split()[-1], b"new"), name)
        wait_for(lambda: os.listdir(ROOT / "Ads") == os.listdir(ROOT / "Proof") == [])  # hidden copies are removed after a start
        self.assertNothingTemporary()


class Speed(Scenario):
    """Prints figures and checks nothing."""

    def timed(self, what, work):
        def processor_seconds():
            fields = Path(f"/proc/{os.environ['SERVER_PID']}/stat").read_text().rsplit(")", 1)[1].split()
            return (int(fields[11]) + int(fields[12])) / os.sysconf("SC_CLK_TCK")
        start, used = time.monotonic(), processor_seconds()
        result = work()
        print(f"{what}: {time.monotonic() - start:.2f} s, of the server's processor {processor_seconds() - used:.2f} s, "
              f"its peak memory {peak_memory() // MEGABYTE} MB", flush=True)
        return result

    def runTest(self):
        self.timed("nothing", lambda: None)
        job = self.timed("upload of 1 GB", lambda: self.submit_blanks("big", 1024))
        for operation in ("DownloadFile", "DownloadFile08"):
            self.timed(operation + " of 1 GB", lambda: self.download_size(operation, job))
        next((ROOT / "Proof").iterdir()).unlink()

        with ProcessPoolExecutor(8) as clients:
            self.timed("4,000 small calls of eight clients", lambda: list(clients.map(small_calls, [500] * 8)))
        slow = [socket.create_connection(("127.0.0.1", PORT)) for _ in range(280)]
        for connection in slow:
            connection.send(b"P")
        self.timed("CheckConnect beside 280 slow connections", lambda: Client(PORT, "", "").call("CheckConnect"))
        for connection in slow:
            connection.close()

        with ThreadPoolExecutor(8) as clients:
            self.timed("1,000 submissions", lambda: list(clients.map(lambda i: self.submit(f"{i}.txt", {"x": b""}), range(1000))))
        wait_for(lambda: anna.text("GetCheckpointJobsCount", **self.at()) == "1000")
        self.timed("1,000 waiting jobs with details", self.waiting)
        self.timed("1,000 jobs of a user", lambda: anna.call("GetUserJobs", hours=1, flags=0))


def small_calls(count):
    for _ in range(count):
        with anna.request(envelope("GetFlowList", "")) as response:
            assert response.status == 200 and response.read()


class TheWsdlIsUnderstood(Scenario):
    def runTest(self):
        import requests  # these two take long to load, and only this scenario needs them
        import zeep
        session = requests.Session()
        session.trust_env = False
        session.headers["Authorization"] = anna.login
        client = zeep.Client(os.environ["QUILLON_WSDL"], transport=zeep.Transport(session=session))
        (name, binding), = client.wsdl.bindings.items()
        self.assertEqual(len(binding.all()), 41)
        service = client.create_service(name, f"http://127.0.0.1:{PORT}")
        self.assertEqual(service.GetFlowName(FLOW), "Prepress")
        self.assertGreater(service.GetLogData09({"requestType": 2, "queryStr": ""}).totalNum, 0)
        fields = service.GetSubmitPoints07([FLOW])[0].submitPoints[0].spData.metadata
        self.assertIn(None, [field.mtfDataFormat for field in fields])
        client.create_message(service, "SubmitFile08", metadata=fields)  # also takes back what is empty
        header = subprocess.run(["wsdl2h", "-o", "/dev/stdout", os.environ["QUILLON_WSDL"]], capture_output=True, text=True).stdout
        self.assertEqual(sum(line.startswith("int ") for line in header.splitlines()), 41)


if __name__ == "__main__":
    unittest.main()
