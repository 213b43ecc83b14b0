// Every screen test file starts on an empty page with empty storage, in a window of its own.
import { drawNow } from '#components/screens'

document.body.replaceWith(document.createElement('body'))
localStorage.clear()
sessionStorage.clear()
drawNow() // a frame that was planned in a closed window never comes, and nothing else would be drawn
