/*
 * Drives the form of a line record through the page-wide `modules` and compares the stored
 * document after each of two saves. The stage's real rows are replaced by a stub whose array the
 * test edits directly, while a commit from outside changes the same document under the open form.
 * The factory, the person, the day, the record list and the stage tables are shared by the whole
 * page, so they are set up first and put back afterwards.
 */
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import { withBackend } from '#backend/testing'
import type { LineRecord } from '#records/line-records'
import { plugRows, stageRows } from '#src/sanxuat/form/rows'
import { clearForm, put, text } from '#src/sanxuat/form/state'
import { stageParts } from '#src/sanxuat/form/fields'
import { lineRecords, mes } from '#src/sanxuat/mes/state'
import '#src/sanxuat/mes/tab'
import '#sanxuat/page'
import '#sanxuat/stages'
import { modules, publish } from '#utils/modules'
import './form'

const day = '2026-03-06'
const before = { currentFactory: modules.currentFactory, currentUser: modules.currentUser }
const record = {
  factory: 'A1',
  productionLine: 'MN1',
  date: day,
  taodongDate: '2026-03-05',
  shift: 'SX-1',
  recordCode: 'MN1-SX1-20260306',
  currentStage: 'say',
  status: 'processing',
  muongNumbers: [1, 2],
}

beforeAll(() => {
  publish({ currentFactory: 'A1', currentUser: { id: 'tester', role: 'admin', hoTen: 'Nguyễn Thị Ca' } })
  Object.assign(mes, { date: day, workspace: 'muNuoc' })
})
afterEach(() => {
  document.querySelector<HTMLElement>('#batchModal .btn-close')?.click()
  clearForm()
  // Emptied in place, because the form holds the same array by import.
  lineRecords.length = 0
})
afterAll(() => {
  Object.assign(mes, { date: '', workspace: '' })
  publish(before)
})

test('the rows of a stage come out of the record and go back into it, beside what another machine wrote', async () => {
  const trolleys = [{ trolleyNo: 1 }, { trolleyNo: 2 }]
  const stored = { ...record, stageData: { say: { params: { paramNhietDoSay: 110 }, trolleyDrying: trolleys } } }
  const { documents } = await withBackend({ 'productionLineRecords/r': stored })
  // The form looks a record up in `lineRecords` and saves to the backend, so the test needs it in
  // both.
  lineRecords.push({ ...stored, id: 'r' } as unknown as LineRecord)
  const [rows, part] = [stageRows.say, stageParts.say]
  // `load` fills this with a copy of the stored trolleys and `collect` hands it over at saving;
  // replacing an element here is what typing into a row would be.
  let held: unknown[] = []
  // Emptied before the stub is plugged in, so that only the stub loads and collects for this
  // stage; the real rows come back at the end.
  stageRows.say = []
  plugRows('say', {
    view: () => '',
    load: (entry) => (held = [...((entry?.trolleyDrying as unknown[]) ?? [])]),
    collect: () => ({ trolleyDrying: held }),
    shared: { trolleyDrying: ({ trolleyNo }) => trolleyNo },
  })
  await modules.editLineRecordAtStage!('r', 'say')
  expect(text('batchStage')).toBe('say')
  held[0] = { trolleyNo: 1, timeOut: '10:00' }
  // Without `merge` this replaces the whole document, its `params` included; the 112 expected
  // below can therefore only come from the form.
  documents.commit([
    {
      set: 'productionLineRecords/r',
      data: { ...stored, stageData: { say: { trolleyDrying: [...trolleys, { trolleyNo: 3 }] } } },
    },
  ])
  put('paramNhietDoSay', 112)
  await modules.TabMES!.saveLineRecord()
  expect(documents.get('productionLineRecords/r')).toMatchObject({
    stageData: {
      say: {
        params: { paramNhietDoSay: 112 },
        trolleyDrying: [{ trolleyNo: 1, timeOut: '10:00' }, { trolleyNo: 2 }, { trolleyNo: 3 }],
      },
    },
    timeline: [{ action: 'stage_saved', stage: 'say' }],
  })
  // The open form knows nothing of the third trolley, and does not take it out.
  held[1] = { trolleyNo: 2, timeOut: '10:10' }
  await modules.TabMES!.saveLineRecord()
  expect(documents.get('productionLineRecords/r')).toMatchObject({
    stageData: {
      say: { trolleyDrying: [{ timeOut: '10:00' }, { trolleyNo: 2, timeOut: '10:10' }, { trolleyNo: 3 }] },
    },
  })
  Object.assign(stageRows, { say: rows })
  Object.assign(stageParts, { say: part })
})
