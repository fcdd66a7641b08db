}

// The brace above closes main(), whose body the steps are. The functions below serve them.

function describeError(error)
{
    return String(error.message || error);
}

// Does the work unless an earlier step has failed. An exception becomes the job's error.
function step(work)
{
    if ($error != null)
        return;
    try {
        work();
    } catch (error) {
        $error = describeError(error);
    }
}

function outputPath(extension, nameSuffix)
{
    return $outfolder + "/" + $filename + (nameSuffix || "") + "." + extension;
}

// The number with as many digits as the document's page count has.
function pageNumber(number)
{
    var text = String(number);
    while (text.length < String($doc.numPages).length)
        text = "0" + text;
    return text;
}

function convert(extension, conversion)
{
    $doc.saveAs({ cPath: outputPath(extension), cConvID: "com.adobe.acrobat." + conversion });
}

function saveAsOneFile(extension, conversion)
{
    convert(extension, conversion);
    $outfiles.push(outputPath(extension));
}

// The markup refers to files in a folder "images" beside it, so the two travel together.
function saveAsMarkup(extension, conversion)
{
    saveAsOneFile(extension, conversion);
    $outfiles.push($outfolder + "/images");
    $jobfolder = $filename;
}

function fileExists(path)
{
    try {
        return util.readFileIntoStream(path) != null;
    } catch (error) {
        return false;
    }
}

// Acrobat writes one file for each page and adds the page's number to the name. Some versions leave it out for a single page.
function saveAsImages(extension, conversion)
{
    convert(extension, conversion);
    if ($doc.numPages == 1 && fileExists(outputPath(extension))) {
        $outfiles.push(outputPath(extension));
    } else {
        for (var page = 1; page <= $doc.numPages; page++)
            $outfiles.push(outputPath(extension, "_Page_" + pageNumber(page)));
    }
    if ($make_jobfolder)
        $jobfolder = $filename;
}

// A script can write no file but a form's data, so the outcome goes into the fields of a new document.
function writeResultFile()
{
    var files = $outfiles.length == 0 && $outfile != null ? [$outfile] : $outfiles;
    var form = app.newDoc();
    function put(name, value)
    {
        form.addField(name, "text", 0, [36, 36, 72, 144]).value = String(value);
    }
    put("Outfolder", $jobfolder);
    for (var i = 0; i < files.length; i++)
        put("Outfile_" + i, files[i]);
    put("Error", $error == null ? "" : String($error) || "unknown error");
    form.exportAsXFDF({ bAllFields: true, cPath: $resfile });
    form.closeDoc(true);
}

function runJob()
{
    step(main);
    step(function () {
        if ($doc != null)
            $doc.closeDoc(true);
    });
    writeResultFile();
}

if (app.viewerVersion < 8) {
    // The job runs once Acrobat has finished starting. A timer that no variable holds may be collected before it fires.
    var $startTimer = app.setTimeOut("runJob(); app.execMenuItem('Quit');", 1000);
} else {
    app.addMenuItem({ cName: "Dawnlit", cParent: "File", nPos: 0, cExec: "runJob();" });
    app.hideMenuItem("Dawnlit");
}
