// Every screen test file starts as a freshly loaded page. Files of one worker share modules and their state, each in a
// window of its own: what an earlier file planned to draw, replaced or read would reach into this one.
import { afterAll, vi } from 'vitest'
import { drawNow } from '#components/screens'
import { modules } from '#utils/modules'
import { QCache } from '#utils/qcache'

document.body.replaceWith(document.createElement('body'))
localStorage.clear()
sessionStorage.clear()
drawNow() // a frame that was planned in a closed window never comes, and nothing else would be drawn
QCache.drop()
modules._invalidateSchedDoc?.()
afterAll(() => void vi.unstubAllGlobals()) // later it would put the old window's own into the next one
