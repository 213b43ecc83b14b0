/*
 * Runs the row operations and the day listener against a test backend, with one day document of
 * factory A2 as the shared record. Each step reads `TabLyTam`, which the listener fills, so a day
 * must be listened to and known before a row can be looked up in it.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { WORKBOOK_DAYS, type WorkbookDay } from '#records/latex-workbook'
import { modules, publish } from '#utils/modules'
import { saveRow, deleteRow, changesOf } from './rows'
import { listenToDay, findRow, TabLyTam } from './workbook'

const day = '2026-03-02'
const path = `${WORKBOOK_DAYS}/A2_${day}`

// `listenToDay` returns at once for a day that already has a listener, so a leftover `_unDay`
// would tie the next test to this one's backend.
afterEach(() => {
  TabLyTam._unDay?.stop()
  TabLyTam._unDay = null
  modules.currentUser = null
})

test('two people work on the same row and on others, and nothing of either is lost', async () => {
  const backend = await withBackend({
    [path]: { factory: 'A2', ngay: day, xe: { x1: { xe: '12A', can1: 9000, wex: { id: 'w' }, ghiChu: null } } },
  })
  publish({ currentUser: { id: 'tester', uid: 'tester', role: 'admin', name: 'tester' } })
  TabLyTam._ngay = day
  listenToDay(day)
  await vi.waitFor(() => expect(TabLyTam._docOk).toBe(true))
  const stored = () => backend.documents.get<WorkbookDay>(path)!

  const shown = findRow('xe', 'x1')!
  // Comes after `shown` was taken, so the save works from an older row. `ghiChu` is null both
  // there and in the edit, hence unchanged and not written.
  backend.documents.update(path, { 'xe.x1.ghiChu': 'của người khác', 'xe.x2': { xe: '7B' } })
  await saveRow('xe', 'x1', { xe: '12A', can1: 9100, ghiChu: null }, day, shown)
  expect(stored().xe).toMatchObject({
    x1: { xe: '12A', can1: 9100, wex: { id: 'w' }, ghiChu: 'của người khác' },
    x2: { xe: '7B' },
  })

  await deleteRow('xe', 'x1')
  expect(Object.keys(stored().xe!)).toEqual(['x2'])
  // Somebody still had it open: an edit does not bring back half a row.
  await vi.waitFor(() => expect(findRow('xe', 'x1')).toBeUndefined())
  await expect(saveRow('xe', 'x1', { can1: 1 }, day, shown)).rejects.toThrow('người khác xoá')

  listenToDay('2026-03-03')
  expect(TabLyTam).toMatchObject({ _doc: {}, _docOk: false })
  await vi.waitFor(() => expect(TabLyTam._docOk).toBe(true)) // known to be empty
  expect(TabLyTam._doc).toEqual({})
})

test('of nested readings only those that were changed are written', () => {
  const shown = { tl: { drc: 30, mg: null }, cyc: [{ bd: '06:00' }], kg: 5 }
  const now = { tl: { mg: 40, drc: 30 }, cyc: [{ bd: '06:00' }, { bd: '07:00' }], kg: 5, moi: null }
  // `moi` is null now and absent before, which is no change; the list `cyc` is written whole.
  expect(changesOf(now, shown)).toEqual({ tl: { mg: 40 }, cyc: now.cyc })
})
