/*
 * Sends one absent path and one stored two-page PDF through `ghepPdf` inside `whileButtonBusy`,
 * then checks the merged pages, the failed names and what the button said. A second call, in which
 * no file can be read, has to reject.
 */
import { expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { ref, storage, uploadBytes } from '#utils/server/files'
import { ghepPdf, whileButtonBusy } from './merge-pdf'

test('stored files become one PDF in their order; those that are missing are named', async () => {
  const low = { uid: 'an', role: 'user', department: 'kh' } as const
  await withBackend(
    {
      'appPermissions/hosomuasam_department_access': { departments: ['kh'] },
      'hsms_bang_ke/b': { tao_boi: 'an', _ver: 1 },
    },
    { as: low },
  )
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const { PDFDocument } = await import('@cantoo/pdf-lib')
  const pdf = await PDFDocument.create()
  // The widths tell the pages apart: 100 before 200 in the result shows that their order was kept.
  for (const width of [100, 200]) pdf.addPage([width, 300])
  await uploadBytes(ref(storage, 'hsmsbk/b/1-a.pdf'), await pdf.save())
  const button = document.createElement('button')
  button.textContent = 'Ghép'
  const said: string[] = []
  // An observer hears of changes in batches and reads the text as it stands then, so the check
  // below asks for one label among those heard, not for an exact list.
  new MutationObserver(() => said.push(button.textContent)).observe(button, { childList: true })
  const file = (path: string) => ({ ten: path, path: `hsmsbk/b/${path}` })
  const { merged, failed } = await whileButtonBusy(button, () => ghepPdf([file('gone.pdf'), file('1-a.pdf')], button))
  expect(merged.getPages().map((page) => page.getWidth())).toEqual([100, 200])
  expect(failed).toEqual(['gone.pdf'])
  expect([button.textContent, button.disabled, said]).toEqual(['Ghép', false, expect.arrayContaining(['⏳ Ghép 2/2…'])])
  await expect(ghepPdf([file('gone.pdf')], button)).rejects.toThrow('không ghép được file nào')
})
