// PDF, PostScript and EPS are rasterized as the element says. $open_resolution is -1 for such a file that holds pixels.
step(function () {
    var extension = $extension.toLowerCase();
    var isPdf = /^(pdf|pdp|ai)$/.test(extension);
    var isPostScript = /^(ps|eps|epsf|epsp|ai[3-8])$/.test(extension);
    if ($open_resolution == -1 || !(isPdf || isPostScript)) {
        $doc = app.open(fileAt($infile));
        return;
    }
    var modes = { Gray: "GRAYSCALE", RGB: "RGB", CMYK: "CMYK", Lab: "LAB" };
    var options = isPdf ? new PDFOpenOptions() : new EPSOpenOptions();
    options.resolution = Number($open_resolution);
    options.mode = OpenDocumentMode[modes[$openauto_colorspace]];
    options.antiAlias = $openauto_antialiased;
    $doc = app.open(fileAt($infile), options);
});
