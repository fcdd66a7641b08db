step(function () { saveAsImages("png", "png"); });
