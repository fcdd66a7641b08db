step(function () { saveAsImages("jpg", "jpeg"); });
