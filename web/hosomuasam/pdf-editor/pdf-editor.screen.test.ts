/*
 * Runs the editor's commands on a made-up document of three pages and reads the result from the
 * shared `editor` state, mostly as the order of page ids. The steps build on one another: moving,
 * duplicating and deleting fill the undo history that is then walked back and forth, and the
 * saving at the end works on the pages that this leaves.
 */
import { afterAll, expect, test, vi } from 'vitest'
import { savePdf } from '#utils/papers/pdf-changing'
import { reorderPages, runCommand } from './pdf-editor'
import { editor, type EditedPage } from './state'

const before = { ...editor }
afterAll(() => Object.assign(editor, before))

const ids = () => editor.pages.map(({ id }) => id).join(' ')

test('pages are moved, copied and removed, each with a way back; only the whole document counts as saved', async () => {
  const { PDFDocument } = await import('@cantoo/pdf-lib')
  const source = await PDFDocument.create()
  for (let n = 0; n < 3; n++) source.addPage()
  const page = (pageOfSource: number): EditedPage => ({
    id: -1 - pageOfSource,
    source: 0,
    pageOfSource,
    rotation: 0,
    annotations: [],
    isTicked: false,
  })
  const shown = { rotate: 0, getViewport: () => ({ rotation: 0, width: 595, height: 842 }) }
  editor.sources = [
    { name: 'a', bytes: await savePdf(source), document: {} as never, pages: [shown, shown, shown] as never },
  ]
  editor.pages = [page(0), page(1), page(2)]

  for (const at of [1, 2]) reorderPages(1, at) // before and behind itself
  expect([ids(), editor.undoSteps.length]).toEqual(['-1 -2 -3', 0])
  reorderPages(0, 3)
  expect(ids()).toBe('-2 -3 -1')
  reorderPages(2, 1)
  expect(ids()).toBe('-2 -1 -3')
  editor.pages[1]!.isTicked = true
  await runCommand('duplicate')
  // The copy gets a new id and no tick, so the deletion that follows takes the original, -1, and
  // leaves the copy.
  expect(ids()).toMatch(/^-2 -1 \d+ -3$/)
  await runCommand('deletePages')
  expect(ids()).toMatch(/^-2 \d+ -3$/)
  // Four steps: two moves, the copy and the deletion. Ticking a page made none.
  for (let n = 0; n < 4; n++) await runCommand('undo')
  expect(ids()).toBe('-1 -2 -3')
  await runCommand('redo')
  expect(ids()).toBe('-2 -3 -1')

  const names: string[] = []
  // Records the file names instead of letting the links download.
  vi.spyOn(HTMLAnchorElement.prototype, 'click').mockImplementation(function (this: HTMLAnchorElement) {
    names.push(this.download)
  })
  editor.pages[0]!.isTicked = true
  await runCommand('split')
  expect(editor.unsaved).toBe(true)
  await runCommand('save')
  expect([editor.unsaved, names]).toEqual([false, ['tai-lieu-tach-1-trang.pdf', 'tai-lieu-da-sua.pdf']])
  for (const one of editor.pages) one.isTicked = true
  await runCommand('deletePages') // refused: no page would be left
  expect(editor.pages).toHaveLength(3)
  vi.restoreAllMocks()
})
