#!/usr/bin/python3
"""flight_check.py ::CONF.CFG

Takes the place of FlightCheck. Each line of the main file that begins with "X" or "!" is a finding; in a PDF, each font that is
not embedded is one. A job's name can ask for trouble.
"""
import os
import signal
import subprocess
import sys
import time

folder = os.path.dirname(os.path.abspath(sys.argv[0]))
command_file = sys.argv[1].removeprefix("::")
header, *lines = open(command_file, encoding="cp1252", newline="").read().splitlines()
command = dict(line.split("=", 1) for line in lines)
assert header == "[FlightCheck]" and command["FileCount"] == command["SaveResults"] == command["AutoClose"] == "1"
main_file = os.path.join(folder, command["File-1"])
name = os.path.basename(main_file)
outputs = os.path.dirname(command_file)

if "hang" in name:
    time.sleep(600)
if "nothing" in name:
    sys.exit()

if name.endswith(".pdf"):
    fonts = subprocess.run(["pdffonts", main_file], capture_output=True, text=True).stdout.splitlines()[2:]
    findings = ["Fonts"] + [f"X {font.split()[0]} is not embedded  Error" for font in fonts if font.split()[-5] == "no"]
else:
    findings = open(main_file, encoding="utf-8").read().splitlines()
with open(outputs + ".res.txt", "w", encoding="cp1252", newline="\r\n") as result:
    result.write("\n".join(findings))

if "half" in name:
    sys.exit("No space left")
if "crash" in name:
    subprocess.Popen(["sleep", "600"])
    os.kill(os.getpid(), signal.SIGKILL)
if "SaveReport" in command:
    rules = open(os.path.join(folder, command["GroundControlsFile"])).read() if "GroundControlsFile" in command else "installed"
    with open(outputs + ".rep.txt", "w", encoding="utf-8") as report:
        report.write(f"{name} checked with {command['GroundControlsSet']} from {rules}")
open(command["Finished"], "w").close()
