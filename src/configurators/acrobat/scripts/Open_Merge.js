// $infile lists the files in the order of the merge.
step(function () {
    if ($infile.length == 0)
        throw new Error("The job folder holds no PDF file");
    $doc = app.openDoc({ cPath: $infile[0] });
    for (var i = 1; i < $infile.length; i++)
        $doc.insertPages({ nPage: $doc.numPages - 1, cPath: $infile[i] });
});
