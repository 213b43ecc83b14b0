// Every screen test file starts on an empty page with empty storage, in a window of its own.
import { afterAll } from 'vitest'
import { dialogStack } from '#components/dialog-stack'
import { forget } from '#components/page/drawing'
import { drawNow } from '#components/screens'
import { showToast } from '#components/toast'
import { unsavedChecks } from '#utils/page/leaving'
import { publish } from '#utils/modules'

document.body.replaceWith(document.createElement('body'))
localStorage.clear()
sessionStorage.clear()
forget('page') // an earlier file's frame would be drawn over all that a test puts there
drawNow() // a frame that was planned in a closed window never comes, and nothing else would be drawn
publish({ showToast }) // an earlier file may have left a listener of its own in its place
for (const holds of unsavedChecks) if (holds()) unsavedChecks.delete(holds) // what was typed into an earlier file's sheet went with its window
afterAll(() => {
  for (const dialog of [...dialogStack].reverse()) dialog.close() // one that stays open shows its record to the next file
  document.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape' })) // a preview would take the next file's Esc
})
