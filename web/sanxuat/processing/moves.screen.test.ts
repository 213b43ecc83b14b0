/*
 * Drives deletions, restores and stage moves of batches and line records through the functions the
 * page calls, and checks the stored documents and the messages shown. Each test first calls
 * `store`, which fills a backend and copies its rows into the shared lists `batches` and
 * `lineRecords`; the moves then run on both. User, toast and confirmation are replaced before
 * every test, and the confirmation answers yes. The reloads of both lists are replaced too, so the
 * page's rows grow stale after a write unless a test copies the stored document back.
 */
import { afterAll, beforeEach, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import type { LineRecord } from '#records/line-records'
import type { ProductionBatch } from '#records/production-batches'
import { restoreSxItem } from '#sanxuat/administration/trash'
import * as batchList from '#sanxuat/batches/batch-list'
import { storeBatch } from '#sanxuat/batches/batch-save'
import * as dayRecords from '#sanxuat/lines/day-records'
import { LineRecordProcessor } from '#sanxuat/lines/line-record-processor'
import { batches, lineRecords, processing } from './processing-state'
import '#sanxuat/page'
import { TabMES } from './processing'
import { modules, publish } from '#utils/modules'
import { advanceBatch, revertBatch, revertTaodongDone } from '#sanxuat/batches/batch-moves'
import * as dialog from '#components/dialog'

/**
 * The batches are coagulated on `day`, and the page has `next` in view, so a record of another
 * date is stored without being in `lineRecords`.
 */
const day = '2026-03-05'
const next = '2026-03-06'
/**
 * The 120 in `paramKLBotDayHo` is the amount by which the froth totals below move: 500 less 120 is
 * 380.
 */
const batch = (id: string, muong: number): ProductionBatch => ({
  id,
  batchNo: `H0${muong}`,
  date: day,
  product: 'SVR3L',
  factory: 'A1',
  lineGroup: 'muNuoc',
  processStage: 'taodong',
  status: 'taodong_done',
  stageData: { taodong: { params: { channels: [{ muong }], paramKLBotDayHo: 120 } } },
})
/**
 * Rolling has a parameter and drying a trolley, while `taohat` is empty: the question before a
 * deletion therefore names two stages and leaves out the third.
 */
const record = (id: string, date: string, linked: string[]): LineRecord => ({
  id,
  recordCode: id.toUpperCase(),
  factory: 'A1',
  productionLine: 'MN1',
  date,
  taodongDate: day,
  linkedBatches: linked.map((batchId) => ({ batchId, batchNo: batchId, muongs: [] })),
  currentStage: 'canmu',
  status: 'processing',
  stageData: {
    canmu: { params: { paramDayCanKeo: 60 } },
    taohat: { params: {} },
    say: { trolleyDrying: [{ trolleyNo: 1, timeIn: '07:00' }] }, // the tables enter no parameters
  },
})

const said = vi.fn<(text: string, kind?: string) => void>()
const asked = vi.fn<(question: string) => Promise<boolean>>()
/**
 * Read while the file loads, before `beforeEach` publishes its own values, so that `afterAll` can
 * put the former ones back.
 */
const before = {
  currentFactory: modules.currentFactory,
  currentUser: modules.currentUser,
  showToast: (modules as Record<string, unknown>).showToast,
}
const lastSaid = () => said.mock.lastCall?.[0]

/**
 * Call it before any move. The lists are refilled in place because other modules hold the same
 * arrays; a new array would not reach them.
 */
async function store(documents: Record<string, object>) {
  const backend = await withBackend(documents)
  const rows = <Row>(name: string) =>
    backend.documents.list<Row>(name).map(({ id, data }) => ({ ...data, id })) as (Row & { id: string })[]
  batches.splice(0, batches.length, ...rows<ProductionBatch>('productionBatches'))
  // The list of a day: records of other days are not in it.
  lineRecords.splice(
    0,
    lineRecords.length,
    ...rows<LineRecord>('productionLineRecords').filter(({ date }) => date === next),
  )
  return backend.documents
}

beforeEach(() => {
  said.mockReset()
  // `mockReset` drops the answer together with the calls, so the yes has to be set again for each
  // test.
  asked.mockReset().mockResolvedValue(true)
  publish({
    currentFactory: 'A1',
    currentUser: { id: 'tester', role: 'admin', hoTen: 'Nguyễn Thị Ca' },
    showToast: said,
  })
  // Only the question is handed on, which lets the tests compare the call with a single argument.
  vi.spyOn(dialog, 'showConfirm').mockImplementation((question) => asked(question))
  // The rows stay as the page last read them.
  vi.spyOn(batchList, 'loadBatches').mockResolvedValue()
  vi.spyOn(dayRecords, 'loadLineRecords').mockResolvedValue()
  processing.date = next
})
afterAll(() => {
  batches.length = lineRecords.length = 0
  processing.date = ''
  publish(before)
})

// The linking record is dated 2026-03-09 and so is not among the rows in view: the refusal has to
// come from what is stored.
test('a batch is kept while a record of any day links it, or while that cannot be known; its froth goes with it', async () => {
  const documents = await store({
    'productionBatches/a': batch('a', 1),
    'productionLineRecords/old': record('old', '2026-03-09', ['a']),
    'coagulumStorage/A1_muNuoc': { factory: 'A1', lineGroup: 'muNuoc', totalKl: 500 },
  })
  await TabMES.deleteBatch('a')
  expect(lastSaid()).toContain('phiếu DC) còn liên kết — OLD.')

  // Fails one read only. The deletion must then stop before it asks anything, as after the first
  // refusal.
  vi.spyOn(LineRecordProcessor, 'loadRecords').mockRejectedValueOnce(new Error('offline'))
  await TabMES.deleteBatch('a')
  expect(lastSaid()).toContain('TẠM DỪNG xóa')
  expect(asked).not.toHaveBeenCalled()
  expect(documents.get('productionBatches/a')?.deletedAt).toBeUndefined()

  documents.commit([{ delete: 'productionLineRecords/old' }])
  await TabMES.deleteBatch('a')
  await TabMES.deleteBatch('a') // a second press takes nothing more back
  expect(documents.get('productionBatches/a')?.deletedAt).toBeTruthy()
  // 500 - 120 = 380. Had the second press counted as well, 260 would be left.
  expect(documents.get('coagulumStorage/A1_muNuoc')?.totalKl).toBe(380)
})

test('a batch that was in the bin takes its froth out once, and gives it again when its coagulation is saved', async () => {
  const documents = await store({
    'productionBatches/a': batch('a', 1),
    'coagulumStorage/A1_muNuoc': { factory: 'A1', lineGroup: 'muNuoc', totalKl: 500 },
  })
  const froth = () => documents.get('coagulumStorage/A1_muNuoc')?.totalKl
  // The first round takes 500 to 380, and restoring leaves it there. The second round must again
  // end at 380, not at 260.
  for (let time = 0; time < 2; time++) {
    await TabMES.deleteBatch('a')
    await restoreSxItem('productionBatches', 'a')
    expect([documents.get('productionBatches/a')?.deletedAt, froth()]).toEqual([undefined, 380])
  }
  const params = { paramKLBotDayHo: 100 }
  const opened = { paramKLBotDayHo: 120 }
  await storeBatch('a', {}, { stage: 'taodong', params, opened, beside: {} })
  // The whole new amount is added, 380 + 100 = 480. Counting only the difference to the opened 120
  // would give 360.
  expect(froth()).toBe(480)
  await TabMES.deleteBatch('a')
  expect(froth()).toBe(380)
})

test('froth that a batch was made of goes back when the batch does, and is taken again with it', async () => {
  // Without `stageData` the batch brings no froth of its own, so only its input of 3700 moves: 50
  // + 3700 = 3750, and back to 50 on restoring.
  const made = { ...batch('a', 1), stageData: {}, inputWeight: 3700, sourceCoagAccumId: 'A1_muNuoc' }
  const documents = await store({
    'productionBatches/a': made,
    'coagulumStorage/A1_muNuoc': { factory: 'A1', lineGroup: 'muNuoc', totalKl: 50 },
  })
  const froth = () => documents.get('coagulumStorage/A1_muNuoc')?.totalKl
  await TabMES.deleteBatch('a')
  expect(froth()).toBe(3750)
  await restoreSxItem('productionBatches', 'a')
  expect(froth()).toBe(50)
})

test('a record that a lot of whatever factory names stays; a deleted one frees the batches that nobody else links', async () => {
  const documents = await store({
    'productionBatches/a': { ...batch('a', 1), status: 'completed' },
    'productionBatches/b': { ...batch('b', 2), status: 'completed' },
    'productionLineRecords/one': record('one', next, ['a', 'b']),
    'productionLineRecords/other': record('other', '2026-03-08', ['b']),
    'eudrFinishedLots/l': { code: '121K', sourceLineRecordIds: ['one'] },
  })
  await TabMES.deleteLineRecord('one')
  expect(lastSaid()).toContain('lô thành phẩm (bước sau) còn liên kết — 121K.')

  // A lot that is itself deleted no longer holds the record.
  documents.commit([
    { set: 'eudrFinishedLots/l', data: { code: '121K', sourceLineRecordIds: ['one'], deletedAt: day } },
  ])
  await TabMES.deleteLineRecord('one')
  // Exactly one call for two attempts: the refused one never got as far as the question.
  expect(asked).toHaveBeenCalledExactlyOnceWith(
    'Xóa phiếu "ONE" — phiếu CÓ dữ liệu ở: Cán mủ, Sấy. Xóa sẽ MẤT các số liệu này! Bạn chắc chắn?',
  )
  expect(documents.get('productionLineRecords/one')?.deletedAt).toBeTruthy()
  // Batch `b` stays completed because the record of 2026-03-08 still links it; `a` has no other
  // link and falls back to `taodong_done`.
  expect(['a', 'b'].map((id) => documents.get(`productionBatches/${id}`)?.status)).toEqual([
    'taodong_done',
    'completed',
  ])
})

test('a compartment is full again when the last record that works it is gone', async () => {
  // Both records name the same compartment and link no batches, so the compartment's status
  // depends on them alone.
  const scrap = (id: string) => ({ ...record(id, next, []), storageCompartment: 'bin' })
  const documents = await store({
    'eudrBlending/bin': { materialType: 'coagulum', status: 'processing', date: day },
    'productionLineRecords/one': scrap('one'),
    'productionLineRecords/two': scrap('two'),
  })
  const status = () => documents.get('eudrBlending/bin')?.status
  await TabMES.deleteLineRecord('one')
  expect(status()).toBe('processing')
  await TabMES.deleteLineRecord('two')
  expect(status()).toBe('full')
})

test('a batch goes on and back; a finished coagulation is not reopened once its troughs are rolled on any day', async () => {
  const documents = await store({
    'productionBatches/a': { ...batch('a', 7), processStage: 'xulymu', status: 'processing' },
  })
  const stored = () => ({ ...documents.get('productionBatches/a'), id: 'a' }) as ProductionBatch
  // Does by hand what the replaced reload would do: the page's row becomes the stored batch.
  const follow = () => void (batches[0] = stored())

  // Two presses at once move one step. If both counted, the status would already be
  // `taodong_done`.
  await Promise.all([advanceBatch('a'), advanceBatch('a')]) // one at a time
  expect(asked).toHaveBeenCalledWith('Chuyển sang bước "Tạo đông"?')
  expect(stored()).toMatchObject({ processStage: 'taodong', status: 'processing' })
  await advanceBatch('a') // the page still shows the stage before
  expect(lastSaid()).toContain('đã được chuyển bước trên máy khác')
  follow()
  // This step stays in the same stage and changes the status only, from `processing` to
  // `taodong_done`.
  await advanceBatch('a')
  follow()
  expect(stored()).toMatchObject({
    processStage: 'taodong',
    status: 'taodong_done',
    stageData: { taodong: { completedByName: 'Nguyễn Thị Ca' } },
  })

  // An older record knows its troughs only by their numbers.
  documents.commit([
    {
      set: 'productionLineRecords/late',
      data: { factory: 'A1', productionLine: 'MN2', date: '2026-03-20', taodongDate: day, muongNumbers: [7] },
    },
  ])
  // The record of 2026-03-20 has no `linkedBatches`; trough 7 and the coagulation day tie it to
  // the batch, and either way back is refused.
  for (const move of [revertTaodongDone, revertBatch]) {
    await move('a')
    expect(lastSaid()).toBe('Không thể quay lại — đã có phiếu DC liên kết: MN2')
  }
  documents.commit([{ delete: 'productionLineRecords/late' }])
  await revertTaodongDone('a')
  expect(stored()).toMatchObject({ processStage: 'taodong', status: 'processing' })
  // Three entries for three moves that went through; the doubled press, the stale one and both
  // refusals left none.
  expect(stored().timeline?.map(({ action }) => action)).toEqual(['batch_advanced', 'batch_advanced', 'batch_reverted'])
})

test('a line record moves one stage at a time, with its history', async () => {
  const documents = await store({ 'productionLineRecords/one': record('one', next, []) })
  await TabMES.revertLineRecord('one')
  expect(lastSaid()).toBe('Đã ở bước đầu tiên')
  await TabMES.advanceLineRecord('one')
  expect(asked).toHaveBeenLastCalledWith('Chuyển phiếu sang: Tạo hạt?')
  // The timeline must hold this single entry, so the refused step back wrote nothing.
  expect(documents.get('productionLineRecords/one')).toMatchObject({
    currentStage: 'taohat',
    timeline: [{ action: 'record_advanced', details: { fromStage: 'canmu', toStage: 'taohat' } }],
  })
})
