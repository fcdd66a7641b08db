"""Turns PostScript and EPS into PDF with Ghostscript, for the bridges beside it.

Ghostscript gives quotes, percent signs and more a meaning in file names, so it gets open files instead of names.
"""
import collections
import contextlib
import mmap
import os
import re
import signal
import subprocess
import tempfile

HEADER = 8192

# A job may print without end. Only its last messages are kept, and a long one comes in pieces.
MOST_MESSAGES = 1000
LONGEST_MESSAGE = 1000


def convert(source, target, settings):
    """Returns whether it has made the file "target", and Ghostscript's messages, as lines of bytes.

    "settings" is the absolute path of a ".joboptions" file, which is PostScript that runs in front of the job, or a name that chooses
    among Ghostscript's own settings. After a failure there is no "target".
    """
    try:
        settings_file = open_settings(settings) if settings.startswith("/") else contextlib.nullcontext()
        with settings_file as profile, open(source, "rb") as job, open(target, "w+b") as pdf:
            preset = "/default" if profile else preset_for(settings)
            succeeded, messages = run(job, pdf, preset, profile, os.path.dirname(target))
            if succeeded:
                restore_letters(pdf)
    except OSError as error:
        succeeded, messages = False, [b"Error: " + os.fsencode(str(error))]
    if not succeeded and os.path.exists(target):
        os.unlink(target)
    return succeeded, messages


def run(job, pdf, preset, profile, folder):
    content = mmap.mmap(job.fileno(), 0, access=mmap.ACCESS_READ) if os.fstat(job.fileno()).st_size else b""
    needed_pages, complaint, messages = expected_pages(content)
    files = [job.fileno(), pdf.fileno()]
    options, run_profile = options_against_changes(preset, content), []
    if profile:
        files.append(profile.fileno())
        run_profile = [f"/dev/fd/{profile.fileno()}"]
        needed_options, warnings = read_settings(profile.read())
        options += needed_options
        messages = warnings + messages
    # Ghostscript would leave out the fonts that every printer has. Only a settings file may name fonts that are not to be embedded.
    options += ["-c", "<< /NeverEmbed [] >> setdistillerparams", "-f", *run_profile, *crop_to_bounding_box(content)]

    # Left alone, Ghostscript says nothing when it replaces a font, and gives the other one the name of the missing one.
    report_fonts = "$error /SubstituteFont { (Warning: Font ) print dup =only ( is missing, and was replaced.) = flush } put"
    # Left alone, it makes one blank page of a file that prints none, and a PDF of the pages that are left of a file that was cut off.
    # The undefined name makes it fail instead.
    require_pages = (f"currentpagedevice /PageCount get {needed_pages} lt "
                     f"{{ (Error: {complaint}. No PDF file produced.\\n) print flush NoPage }} if")
    command = ["gs", "-q", "-dSAFER", "-dBATCH", "-dNOPAUSE", "-dEPSCrop", "-sDEVICE=pdfwrite", "-dPDFSETTINGS=" + preset,
               f"-sOutputFile=/dev/fd/{pdf.fileno()}", *options, "-c", report_fonts, "-f", f"/dev/fd/{job.fileno()}", "-c", require_pages]
    # A job may read and write in Ghostscript's temporary folder, so that must be the job's own folder and not /tmp.
    printed, has_error = collections.deque(maxlen=MOST_MESSAGES), False
    with subprocess.Popen(command, env={**os.environ, "TMPDIR": folder}, pass_fds=files, stdin=subprocess.DEVNULL, stdout=subprocess.PIPE,
                          stderr=subprocess.STDOUT) as gs:
        for text in iter(lambda: gs.stdout.readline(LONGEST_MESSAGE), b""):
            printed.extend(text.splitlines())
            # Ghostscript ends as if all were well when a job catches its own errors, and lacks what they have cost, and when the disk
            # gets full on the last bytes.
            has_error = has_error or re.search(rb"Error: |: ERROR: |OffendingCommand: ", text) is not None
    # The system does that for lack of memory. Our caller then learns it as if it had started Ghostscript itself.
    if gs.returncode == -signal.SIGKILL:
        os.kill(os.getpid(), signal.SIGKILL)
    return gs.returncode == 0 and not has_error, messages + list(printed)


def restore_letters(pdf):
    """Ghostscript 10.00 puts U+FFFD into the metadata for each letter above U+07FF, which takes as many bytes. The document's
    properties, further on in the file, have the right ones."""
    content = mmap.mmap(pdf.fileno(), 0)
    metadata = content.rfind(b"<x:xmpmeta")
    if metadata < 0:
        return
    escapes = {b"n": b"\n", b"r": b"\r", b"t": b"\t", b"b": b"\b", b"f": b"\f"}
    for name, element in ((b"Title", b"dc:title"), (b"Author", b"dc:creator"), (b"Subject", b"dc:description"),
                          (b"Keywords", b"pdf:Keywords"), (b"Creator", b"xmp:CreatorTool")):
        place, end = (content.find(tag + element + b">", metadata) for tag in (b"<", b"</"))
        value = re.compile(rb"/" + name + rb"\(\\376\\377((?:\\.|[^\\)])*)\)", re.DOTALL).search(content, metadata)
        if place < 0 or not value:
            continue
        text = re.sub(rb"\\([0-7]{3}|.)", lambda code: bytes([int(code[1], 8)]) if len(code[1]) == 3 else escapes.get(code[1], code[1]),
                      value[1])
        for letter in re.findall("[\u0800-\uffff]", text.decode("utf-16-be", "replace")):
            place = content.find(b"\xef\xbf\xbd", place, end)
            if place < 0:
                break
            content[place:place + 3] = letter.encode()
            place += 3


def preset_for(settings):
    for preset, names in (("/prepress", "[Pp]ress"), ("/screen", "[Ss]creen|[Ss]mallest"), ("/printer", "[Pp]rint")):
        if re.search(names, settings):
            return preset
    return "/default"


def options_against_changes(preset, content):
    """What Ghostscript's own settings would do beside compressing pictures."""
    options = []
    # These would mark all colours with profiles of Ghostscript's. A press that has another one then prints black text in all four colours.
    if preset == "/printer":
        options.append("-sColorConversionStrategy=LeaveColorUnchanged")
    # An EPS file is placed as it is. A chart whose labels run upwards would lie on its side.
    if is_eps(content):
        options.append("-dAutoRotatePages=/None")
    return options


def open_settings(path):
    """A copy that asks for JPEG in place of JPEG 2000. Ghostscript can't write that, and would refuse the whole file."""
    copy = tempfile.TemporaryFile()
    with open(path, "rb") as settings:
        copy.write(settings.read().replace(b"/JPXEncode", b"/DCTEncode"))
    copy.seek(0)
    return copy


def read_settings(text):
    """The options that the settings file needs beside it, and warnings about what it asks for in vain."""
    text = re.sub(rb"[\r\n\t]", b" ", text)
    options = []
    # A settings file also sets a page size. After that, a "restore" to the page size before the job's own fails, unless these two had
    # their values from the start.
    for name in ("CompatibilityLevel", "ColorConversionStrategy"):
        values = re.findall(rb"/" + name.encode() + rb" *(/*[A-Za-z0-9.]*)", text)
        if values and values[-1]:
            options.append(f"-d{name}={values[-1].decode()}")
    if re.search(rb"/CheckCompliance *\[ */PDF|/PDFX(1a|3)Check +true", text):
        return options, [b"Warning: The settings ask for PDF/X or PDF/A, but this is an ordinary PDF."]
    return options, []


def last_comment(content, name, value=rb""):
    """The match of the value in the last line that begins with this comment and has such a value. Lines end with CR, LF or both."""
    place = content.rfind(name)
    while place >= 0:
        match = re.compile(rb" *" + value).match(content, place + len(name))
        if match and (place == 0 or content[place - 1] in b"\r\n"):
            return match
        place = content.rfind(name, 0, place)
    return None


def is_eps(content):
    return b" EPSF-" in content[:64]


def crop_to_bounding_box(content):
    """Ghostscript makes the page as large as an EPS file only when the header gives the size. When that stands at the end, whatever
    lies outside a usual page would be missing."""
    if not is_eps(content) or not last_comment(content[:HEADER], b"%%BoundingBox:", rb"\(atend\)"):
        return []
    box = last_comment(content, b"%%BoundingBox:", rb" +".join([rb"(-?[0-9.]+)"] * 4))
    if not box:
        return []
    left, bottom, right, top = (number.decode() for number in box.groups())
    return ["-c", f"<< /PageSize [{right} {left} sub {top} {bottom} sub] >> setpagedevice {left} neg {bottom} neg translate", "-f"]


def has_end_mark(content):
    """An EPS file that is placed in the job brings an end mark, and a number of pages, that are not the job's."""
    end = last_comment(content, b"%%EOF")
    return end is not None and content.find(b"%%EndDocument", end.end()) < 0


def expected_pages(content):
    """How many pages there must be, what to say when there are fewer, and a warning when the file's end is missing."""
    # Printer drivers put commands for the printer in front.
    first_line = re.search(rb"%!(PS-Adobe-)?", content[:HEADER])
    if not first_line or not first_line[1] or has_end_mark(content):
        return 1, "Empty job", []
    warnings = [b"Warning: The file has no end mark, and may have been cut off."]
    header = content[:HEADER].partition(b"%%BeginDocument")[0]
    trailer = content[-HEADER:].rpartition(b"%%EndDocument")[2].partition(b"%%BeginDocument")[0]
    announced = last_comment(header + b"\n" + trailer, b"%%Pages:", rb"([1-9][0-9]*|\(atend\))?")
    if not announced or not announced[1]:
        return 1, "Empty job", warnings
    if announced[1] == b"(atend)":
        return 10**9, "Pages are missing", warnings
    pages = int(announced[1])
    return pages, "Empty job" if pages == 1 else "Pages are missing", warnings
