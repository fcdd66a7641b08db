// Find unavailable fonts
checkDocument(function (doc) {
    for (var i = 0; i < doc.fonts.length; i++) {
        if (doc.fonts[i].status != FontStatus.installed)
            return "Unavailable fonts were found in the document";
    }
});
