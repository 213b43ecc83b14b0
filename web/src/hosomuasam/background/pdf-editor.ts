// The PDF page editor: loaded when it is first opened.
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { on } from '#hosomuasam/events'
import { toast } from '#hosomuasam/messages'

on('click', '#btnSuaPdf', async () => {
  try {
    await (await import('#hosomuasam/pdf-editor/pdf-editor')).moSuaPdf()
  } catch (error) {
    toast(reasonOf(error), 'loi')
  }
})
redraw()
