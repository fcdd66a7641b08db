// The functions below serve the steps above: JavaScript knows a function in the whole script, wherever it is declared.

function describeError(error)
{
    return String(error.description || error.message || error);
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

// The applications take a path as a URI, in which a percent sign starts an escape.
function fileAt(path)
{
    return new File(path.replace(/%/g, "%25"));
}

// The file to save to. It is reported as a result of the job.
function resultFile(extension, nameSuffix)
{
    var path = $outfolder + "/" + $filename + (nameSuffix || "") + "." + extension;
    $outfiles.push(path);
    return fileAt(path);
}

// Calls the function with the name of the PDF preset. Applications in other languages have other names for the presets that come with
// them; where the expected one is wrong, the English one may be right.
function saveWithPreset(save)
{
    var names = $pdf_preset == $english_preset ? [$pdf_preset] : [$pdf_preset, $english_preset];
    var reason = null;
    for (var i = 0; i < names.length; i++) {
        try {
            save(names[i]);
            return;
        } catch (error) {
            reason = reason || describeError(error);
        }
    }
    throw new Error("Can't save with the PDF preset '" + names.join("' or '") + "': " + reason);
}

function answerLine(name, value)
{
    return name + "=" + String(value).replace(/%/g, "%25").replace(/\n/g, "%0A").replace(/\r/g, "%0D") + "\n";
}

// The value of the whole script. A user's script names its results in $outfiles, or a single one in $outfile.
function answer()
{
    var files = $outfiles.length == 0 && $outfile != null ? [$outfile] : $outfiles;
    var text = answerLine("Outfolder", $jobfolder);
    for (var i = 0; i < files.length; i++)
        text += answerLine("Outfile_" + i, files[i].fsName || files[i]);
    return text + answerLine("Error", $error == null ? "" : String($error) || "unknown error");
}

// Closes the document whatever has happened before, and keeps the first error.
function closeDocument(withoutSaving)
{
    try {
        if ($doc != null && app.documents.length > 0)
            $doc.close(withoutSaving);
    } catch (error) {
        if ($error == null)
            $error = describeError(error);
    }
}
