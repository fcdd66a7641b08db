#!/usr/bin/python3
"""VelmoraServerCLI -version | -config CONFIG.XML

Takes the place of the newest preflight engine. A PDF that qpdf can't read fails, each font that is not embedded is an error,
and each action list is a fix. A job's name can ask for a warning, for slowness or for trouble. The profiles are the files in
"profiles" and "actions" beside this program, where it also leaves its last task and notes which helpers it has served.
"""
import os
import shutil
import signal
import subprocess
import sys
import time
import xml.etree.ElementTree as tree
from xml.sax.saxutils import escape

folder = os.path.dirname(os.path.abspath(sys.argv[0]))
if sys.argv[1] == "-version":
    print(open(folder + "/version.txt").read())
    sys.exit()
assert sys.argv[1] == "-config"
task = tree.parse(sys.argv[2]).getroot()
shutil.copy(sys.argv[2], folder + "/last-task.xml")


def write(path, text):
    with open(path, "w", encoding="utf-8") as file:
        file.write(text)


def finish(exit_code=0, body="", **values):
    body += "".join(f"<tr:{name}>{escape(str(value))}</tr:{name}>" for name, value in values.items())
    write(task.findtext("TaskReport/TaskReportPath"), f'<tr:TaskReport xmlns:tr="urn:task-report">{body}</tr:TaskReport>')
    sys.exit(exit_code)


def answer_query():
    kind = "profiles" if task.find("TaskReport/QueryLocalProfileDB") is not None else "actions"
    finish(body="".join(f"<tr:MutatorInfo><tr:Name>{escape(name)}</tr:Name><tr:MutatorPath>{escape(folder)}/{kind}/{escape(name)}"
                        "</tr:MutatorPath></tr:MutatorInfo>" for name in os.listdir(f"{folder}/{kind}")))


def entry(kind, level, action, count, message):
    return (f'<PreflightResultEntry type="{kind}" level="{level}"><Message>{escape(message)}</Message><Constants>'
            "<Constant><ConstantName>Other</ConstantName><ConstantValue>0</ConstantValue></Constant>"
            f"<Constant><ConstantName>ActionID</ConstantName><ConstantValue>{action}</ConstantValue></Constant></Constants>"
            f"<Occurences>{'<Occurence/>' * count}</Occurences></PreflightResultEntry>")


def make_trouble(name):
    if "slow" in name:
        with open(folder + "/helpers.txt", "a") as helpers:
            print(os.getppid(), file=helpers)
        time.sleep(1)
    if "hang" in name:
        subprocess.run(["sleep", "600"])
    if "crash" in name:
        os.kill(os.getppid() if "helper" in name else os.getpid(), signal.SIGKILL)
        time.sleep(600)
    if "nothing" in name:
        sys.exit()


def preflight(job):
    source = job.findtext("InputPDF/InputPath")
    name = os.path.basename(source)
    make_trouble(name)
    if subprocess.run(["qpdf", "--check", source], capture_output=True).returncode == 2:
        finish(1, ErrorCode=2004, ErrorMessage="Cannot open: not a PDF")
    for mutator in job.findall("Mutators/*"):
        if not os.path.isfile(mutator.text):
            finish(1, ErrorCode=12, ErrorMessage="No such profile: " + mutator.text)
    fonts = subprocess.run(["pdffonts", source], capture_output=True, text=True).stdout.splitlines()[2:]
    errors = [entry("Check", "error", 17, 3, font.split()[0] + " is not embedded") for font in fonts if font.split()[-5] == "no"]
    warnings = [entry("Check", "warning", 5, 1, 'Low: "72"\n< 300')] if "warning" in name else []
    fixes = [entry("Fix", "", 8, 2, os.path.basename(action.text)) for action in job.findall("Mutators/ActionList")]
    content = open(source, "rb").read()
    with open(job.findtext("OutputPDF/OutputPath"), "wb") as output:
        output.write(content[:200] if "half" in name else content)
    entries = "" if "unlisted" in name else "".join(fixes + warnings + errors)
    write(job.findtext("Reports/ReportXML/ReportPath"), f"<Report>{entries}</Report>")
    if job.find("Reports/ReportPDF") is not None:
        write(job.findtext("Reports/ReportPDF/ReportPath"), "Report on " + name)
    finish(Warnings=len(warnings), Errors=len(errors), Fixes=len(fixes))


if task.find("Process") is None:
    answer_query()
preflight(task.find("Process"))
