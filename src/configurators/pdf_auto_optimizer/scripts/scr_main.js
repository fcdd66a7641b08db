function isInList(value, list)
{
    for (var i = 0; i < list.length; i++) {
        if (list[i] == value)
            return true;
    }
    return false;
}

function fail(text)
{
    $error = text;
    console.println("ERROR: " + text);
    return false;
}

function checkParameters()
{
    if ($colorSpace != "" && !isInList($colorSpace, pdfAutoOptimizer.getColorSpaceList()))
        return fail("Invalid colorspace '" + $colorSpace + "'");
    if (!isInList($optimizerSetting, pdfAutoOptimizer.getOptimizerSettingList()))
        return fail("Invalid optimizer setting '" + $optimizerSetting + "'");
    return true;
}

function openDoc()
{
    try {
        $doc = app.openDoc({ cPath: $infile, bUseConv: true });
    } catch (error) {
        return fail("Unable to open document: " + error);
    }
    try {
        if ($doc == null)
            $doc = app.activeDocs[0];
    } catch (error) {
        return fail("Unable to assign active document: " + error);
    }
    return $doc != null;
}

function optimize()
{
    var methods = {
        "Extended Fast": "optimizeExtended_fast",
        "Extended Medium": "optimizeExtended_medium",
        "Extended Best": "optimizeExtended_best"
    };
    var method = methods.hasOwnProperty($optimizationMethod) ? methods[$optimizationMethod] : "optimize";
    var header = "ERROR while setting blend colorspace: ";
    try {
        if ($colorSpace != "")
            pdfAutoOptimizer.setBlendColorSpace($doc, $colorSpace);
        header = "ERROR during flattening: ";
        pdfAutoOptimizer[method]($doc, $optimizerSetting, false);
    } catch (error) {
        var lastMessage = pdfAutoOptimizer.getLastErrorMessage();
        console.println(header + error);
        console.println("pdfAutoOptimizer last error message:");
        console.println(lastMessage);
        $error = error + " (pdfAutoOptimizer:" + lastMessage + ")";
    }
}

function saveAndClose()
{
    try {
        if ($error == null) {
            console.println("entering saveAs section, error = " + $error);
            $doc.saveAs($outfile);
        }
    } catch (error) {
        $error = error;
    }
    try {
        $doc.closeDoc({ bNoSave: true });
    } catch (error) {
        if ($error == null)
            $error = error;
    }
}

// Answers with the path of the optimized file, or with a text that begins with "ERROR:".
function main()
{
    prologue();
    var answer = "ERROR: unknown error";
    if (checkParameters() && openDoc()) {
        optimize();
        saveAndClose();
        answer = $outfile;
    }
    return $error == null ? answer : "ERROR: " + $error;
}
