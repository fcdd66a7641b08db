step(function () { saveAsMarkup("html", "html-4-01-css-1-00"); });
