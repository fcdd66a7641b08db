step(function () {
    $doc.saveAs({ cPath: outputPath("pdf") });
    $outfiles.push(outputPath("pdf"));
});
