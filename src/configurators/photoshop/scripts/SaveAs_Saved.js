// The action has saved the document. If it has also closed it, the job's own file is the result.
step(function () {
    if ($doc != null && !$doc.saved)
        throw new Error("The action did not save the document");
    $outfiles.push($doc == null ? $infile : $doc.fullName.fsName);
});
