// Every screen test file starts on an empty page with empty storage: files of one worker share the window.
document.body.replaceWith(document.createElement('body'))
localStorage.clear()
sessionStorage.clear()
