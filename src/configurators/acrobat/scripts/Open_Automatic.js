step(function () { $doc = app.openDoc({ cPath: $infile, bUseConv: true }); });
