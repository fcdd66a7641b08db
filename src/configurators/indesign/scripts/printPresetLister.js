// Answers with the names of the print presets, one a line.
(function () {
    var names = [];
    for (var i = 0; i < app.printerPresets.length; i++)
        names.push(app.printerPresets[i].name);
    return names.join("\n");
})();
