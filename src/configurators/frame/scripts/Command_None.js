// The document goes on as it was opened.
