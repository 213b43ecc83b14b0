// Every screen test file starts on an empty page with empty storage, in a window of its own.
import { drawNow, forget } from '#components/screens'
import { showToast, toastRules } from '#components/toast'
import { publish } from '#utils/modules'
import { beforeEach } from 'vitest'

document.body.replaceWith(document.createElement('body'))
localStorage.clear()
sessionStorage.clear()
forget('page') // an earlier file's frame would be drawn over all that a test puts there
drawNow() // a frame that was planned in a closed window never comes, and nothing else would be drawn
toastRules({ ms: { success: 4000, info: 4000, warning: 0, error: 0 } }) // another page's
publish({ showToast }) // an earlier file may have left a listener of its own in its place
beforeEach(() => toastRules({})) // the pages of other files show one message at a time
