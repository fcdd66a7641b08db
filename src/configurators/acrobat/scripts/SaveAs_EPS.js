// The element collects the files itself.
step(function () { convert("eps", "eps"); });
