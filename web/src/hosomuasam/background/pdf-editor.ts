// The PDF page editor: loaded when it is first opened.
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { on } from '#hosomuasam/events'

on('click', '#btnSuaPdf', async () => {
  try {
    await (await import('#hosomuasam/pdf-editor/pdf-editor')).moSuaPdf()
  } catch (error) {
    showToast(reasonOf(error), 'error')
  }
})
redraw()
