// Every screen test file starts on an empty page with empty storage, in a window of its own.
import { drawNow } from '#components/screens'
import { showToast } from '#components/toast'
import { publish } from '#utils/modules'

document.body.replaceWith(document.createElement('body'))
localStorage.clear()
sessionStorage.clear()
drawNow() // a frame that was planned in a closed window never comes, and nothing else would be drawn
publish({ showToast }) // an earlier file may have left a listener of its own in its place
