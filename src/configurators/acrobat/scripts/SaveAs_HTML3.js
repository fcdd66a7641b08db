step(function () { saveAsMarkup("html", "html-3-20"); });
