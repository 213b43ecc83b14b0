/*
 * Plays through making, correcting and saving batches against a test backend whose documents can
 * be changed behind the form's back. The tests that use the form put tanks or batches into the
 * shared lists, open it, type, save, and read the documents or the dialog afterwards. Others call
 * storeBatch, the queues for late work or the trough functions directly, to bring about
 * overlapping edits that one form cannot. Form fields, batches and mesTankData are module state
 * shared by all tests: they are emptied after each one, so a test has to fill them before it opens
 * anything.
 */
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import type { ProductionBatch } from '#records/production-batches'
import { BatchProcessor } from './batch-processor'
import {
  clearForm,
  fieldNumber,
  setField,
  leaveField,
  fieldText,
  typeInField,
  typedSince,
} from '#sanxuat/processing/form-state'
import { batches, processing, mesTankData } from '#sanxuat/processing/processing-state'
import '#sanxuat/processing/processing'
import '#sanxuat/page'
import { storeBatch } from './batch-save'
import { BATCH_MOVED, BATCH_SAVED, lateWork, olderBatches, olderMoves } from '#sanxuat/late-entry'
import { modules, publish } from '#utils/modules'
import {
  clearBoSung,
  collectMuongData,
  getMuongRanges,
  loadMuongData,
  takeBackBatch,
  troughsByRow,
  validateMuongDuplicate,
} from './coagulation-channels'
import { closeBatchModal, createBatchFromTank, editBatch, editBatchAtStage, offerTanks, saveBatch } from './batch-form'
import * as dialogs from '#components/dialog'
import { drawNow } from '#components/screens'

const day = '2026-03-05'
/**
 * The figures belong together: 30 % of 10,000 kg are the 3,000 kg of dry rubber. A test that
 * changes one without the others describes a different tank.
 */
const tank = {
  date: day,
  factory: 'A1',
  code: 'H3/2-05/03/26',
  tankNo: 3,
  grade: 'SVR3L',
  status: 'full',
  totalWeight: 10_000,
  drc: 30,
  inputDryKg: 3000,
}
/**
 * Types as a person does, one character more each time, then leaves the field: 25 arrives as 2 and
 * then 25. Whatever is reckoned from the half-typed value must be gone again at the end.
 */
const fill = (fields: Record<string, string>) => {
  for (const [id, value] of Object.entries(fields)) {
    for (let at = 1; at <= value.length; at++) typeInField(id, value.slice(0, at))
    leaveField(id)
  }
}
/**
 * Kept because publish changes these for the whole window; afterAll puts them back.
 */
const before = { currentFactory: modules.currentFactory, currentUser: modules.currentUser }
const dialog = () => document.querySelector('#batchModal')

beforeAll(() => {
  publish({ currentFactory: 'A1', currentUser: { id: 'tester', role: 'admin', hoTen: 'Nguyễn Thị Ca' } })
  // The line group set here is what later makes A1_muNuoc the id of the froth store.
  Object.assign(processing, { date: day, workspace: 'muNuoc' })
})
afterEach(() => {
  clearForm()
  // Emptied in place, because the code under test holds the same two arrays; a new array would not
  // reach it.
  batches.length = mesTankData.length = 0
  vi.restoreAllMocks()
})
afterAll(async () => {
  await modules.TabMES!.loadTscDrcFactors() // what a form began to read ends before the window does
  Object.assign(processing, { date: '', workspace: '' })
  publish(before)
})

test('a truck that goes out of the tank while its batch is written down goes out of the batch, too', async () => {
  const { documents } = await withBackend({ 'eudrBlending/t': tank })
  // Loaded tanks are cached; a test that writes its own has to drop the cache first or it may get
  // those of an earlier test.
  BatchProcessor.invalidateBlendingCache()
  mesTankData.push(...(await BatchProcessor.loadBlendingTanks(day, 'A1')))
  await createBatchFromTank('t')
  fill({ paramNuocPhaLoang: '2000' })
  // Changed after the form was filled, with the DRC still at 30 %: 1,800 kg of 6,000. The form
  // goes on showing 10,000.
  documents.update('eudrBlending/t', { totalWeight: 6000, inputDryKg: 1800 })
  await saveBatch() // this machine has not heard of it yet
  const batch = documents.list<ProductionBatch>('productionBatches')[0]?.data
  // The weight must come from the tank as it is at the moment of saving, not from the form's copy.
  expect(batch?.inputWeight).toBe(6000)
})

test('nobody doses by the DRC of a tank one of whose trucks is not tested yet', async () => {
  const truck = (drc: number) => ({ deliveryId: `d${drc}`, allocatedKg: 5000, drc })
  // The untested truck counts as zero in the average: 5,000 kg at 30 % and 5,000 at 0 give 1,500
  // kg dry, or 15 % of 10,000. That looks like a real DRC but is only half of one.
  const half = { ...tank, drc: 15, inputDryKg: 1500, allocations: [truck(30), truck(0)] }
  const { documents } = await withBackend({ 'eudrBlending/t': half })
  BatchProcessor.invalidateBlendingCache()
  mesTankData.push(...(await BatchProcessor.loadBlendingTanks(day, 'A1')))
  await createBatchFromTank('t')
  // The weight is known and is filled in, written with a dot for thousands; the DRC and the dose
  // that hangs on it stay empty.
  expect([fieldText('paramKLHoThucTe'), fieldText('paramDRCTruoc'), fieldText('paramNa2S2O5')]).toEqual([
    '10.000',
    '',
    '',
  ])
  const tested = [truck(30), { ...truck(0), drc: 30 }]
  documents.update('eudrBlending/t', { drc: 30, inputDryKg: 3000, allocations: tested })
  BatchProcessor.invalidateBlendingCache()
  // The choice is taken away and made again, so that the fields are filled from the tank's new
  // figures.
  await offerTanks('')
  await offerTanks('t')
  expect(fieldNumber('paramDRCTruoc')).toBe(30)
  expect(fieldNumber('paramNa2S2O5')).toBeGreaterThan(0)
})

test('the weight of the first tank does not stay when another one is chosen', async () => {
  await withBackend({ 'eudrBlending/t': tank, 'eudrBlending/u': { ...tank, code: 'H4/1-05/03/26', totalWeight: 6000 } })
  BatchProcessor.invalidateBlendingCache()
  mesTankData.push(...(await BatchProcessor.loadBlendingTanks(day, 'A1')))
  await createBatchFromTank('t')
  expect(fieldNumber('paramKLHoThucTe')).toBe(10_000)
  await offerTanks('u')
  // No water was added, so the weight after dilution has to follow the new tank as well.
  expect([fieldNumber('paramKLHoThucTe'), fieldNumber('paramKLSauPhaLoang')]).toEqual([6000, 6000])
  // From here on the weight is typed, no longer offered, and going back to the 10,000 kg tank must
  // not replace it.
  fill({ paramKLHoThucTe: '5900' })
  await offerTanks('t')
  expect(fieldNumber('paramKLHoThucTe')).toBe(5900) // somebody measured it
})

test('from a tank to a treated and coagulated batch; its froth goes to the line group once', async () => {
  const { documents } = await withBackend({ 'eudrBlending/t': tank })
  // Read from the documents each time it is called, so the steps below see what was really saved.
  const stored = () => {
    const [found] = documents.list<ProductionBatch>('productionBatches')
    return { ...found!.data, id: found!.id }
  }
  const froth = () => documents.get('coagulumStorage/A1_muNuoc')?.totalKl
  BatchProcessor.invalidateBlendingCache()
  mesTankData.push(...(await BatchProcessor.loadBlendingTanks(day, 'A1')))

  await createBatchFromTank('t')
  // Tank 3, filling 2: the code H3/2-05/03/26 becomes a batch number with both figures padded to
  // two digits.
  expect(fieldText('batchNo')).toBe('H03/02_05/03/26')
  fill({ paramDRCSau: '25' }) // the 2 on the way to 25 leaves no water behind
  // 3,000 kg dry at 25 % make 12,000 kg, so 2,000 of water. At the 2 typed on the way it would
  // have been 150,000 kg, and 140,000 of water.
  expect(['paramNuocPhaLoang', 'paramKLSauPhaLoang', 'paramNa2S2O5'].map(fieldNumber)).toEqual([2000, 12_000, 3.6])
  await saveBatch()
  expect(dialog()).toBeNull()
  expect(stored()).toMatchObject({
    batchNo: 'H03/02_05/03/26',
    sourceTankId: 't',
    sourceTankNo: 3,
    lineGroup: 'muNuoc',
    inputWeight: 10_000,
    status: 'processing',
    stageData: { xulymu: { params: { paramDRCSau: 25, paramMeshLoc: 40 } } },
    timeline: [{ action: 'batch_created', userName: 'Nguyễn Thị Ca' }],
  })

  // Moved on by writing the document directly; this test is about the form, not about advancing.
  documents.commit([{ set: `productionBatches/${stored().id}`, data: { ...stored(), processStage: 'taodong' } }])
  // The list has to hold the stored batch before the form is opened by its id.
  batches.push(stored())
  await editBatchAtStage(stored().id, 'taodong')
  // The weight after dilution, reckoned at the treatment, is offered as the start of the
  // coagulation.
  expect(fieldNumber('paramKLPhaLoang_TD')).toBe(12_000)
  fill({ paramKLBotDayHo: '100', paramSoMuong: '12', phMuong_2: '5,4' })
  expect(getMuongRanges()).toEqual([{ from: 1, to: 12 }])
  // 12,000 kg less 100 of froth, over 12 troughs, are 991.7 each; a quarter of that, at 25 %, is
  // 247.9 dry.
  expect(collectMuongData()[1]).toEqual({ muong: 2, ph: 5.4, klTuoi: 991.7, klKho: 247.9 })
  // Twelve times 991.7 would be 11,900.4, so the rounding has to be made up within the troughs for
  // the sum to hold.
  expect(collectMuongData().reduce((sum, { klTuoi }) => sum + klTuoi!, 0)).toBeCloseTo(11_900)
  await saveBatch()
  expect(froth()).toBe(100)
  expect(stored().stageData?.taodong?.params).not.toHaveProperty('paramMeshLoc') // that is the treatment's

  // Replaced by what was just saved, so that the form opens with 100 kg as the froth already
  // given.
  batches.splice(0, 1, stored())
  await editBatchAtStage(stored().id, 'taodong')
  fill({ paramKLBotDayHo: '120' })
  await saveBatch()
  // Only the difference of 20 goes to the store; adding the whole amount again would make 220.
  expect(froth()).toBe(120)

  // Correcting the treatment leaves the batch where it is.
  batches.splice(0, 1, stored())
  await editBatchAtStage(stored().id, 'xulymu')
  // A slip for 32,4 or the like: the save is refused and the form stays open with the count of
  // fields to correct.
  fill({ paramDRCTruoc: '324' })
  await saveBatch()
  await vi.waitFor(() => expect(dialog()!.querySelector('.k-problem')!.textContent).toContain('1 ô cần sửa'))
  fill({ paramPHTruocPL: '6,8', paramDRCTruoc: '31' })
  // 3.72 is to 3.6 as 31 is to 30: the dose follows the corrected DRC because nobody typed over
  // it.
  expect(fieldNumber('paramNa2S2O5')).toBe(3.72) // it was reckoned, not weighed
  await saveBatch()
  const { processStage, stageData, techParams } = stored()
  expect([processStage, stageData?.xulymu?.params?.paramPHTruocPL]).toEqual(['taodong', 6.8])
  // Saving the treatment must not wipe what the coagulation wrote: its 120 kg of froth and its 12
  // troughs are still there.
  expect([techParams?.paramKLBotDayHo, stageData?.taodong?.params?.channels?.length]).toEqual([120, 12])
})

test('a failed save keeps the form; a tank that another machine took makes no second batch', async () => {
  const { documents } = await withBackend({ 'eudrBlending/t': tank, 'eudrBlending/u': tank })
  // The refused save is expected here, so its log is kept out of the test output.
  vi.spyOn(console, 'error').mockImplementation(() => {})
  BatchProcessor.invalidateBlendingCache()
  mesTankData.push(...(await BatchProcessor.loadBlendingTanks(day, 'A1')))
  await createBatchFromTank('t')
  // Appears after the form was opened for the same tank, so only a check made while saving can
  // find it.
  documents.commit([{ set: 'productionBatches/other', data: { sourceTankId: 't', batchNo: 'H03/02', factory: 'A1' } }])
  await saveBatch()
  await vi.waitFor(() => expect(dialog()!.querySelector('.k-problem')!.textContent).toContain('đã có lô H03/02'))
  // The one batch is the other machine's; the form has written none, and is still open until it is
  // closed below.
  expect(documents.list('productionBatches')).toHaveLength(1)
  closeBatchModal()

  const head = { sourceTankId: 'u', batchNo: 'H04/01', factory: 'A1' }
  const sheet = { stage: 'xulymu', params: {}, opened: {}, beside: {} }
  // No id means a new batch. The second call starts two milliseconds after the first, with the
  // same tank.
  const later = new Promise((done) => setTimeout(done, 2)).then(() => storeBatch('', head, sheet))
  const both = await Promise.allSettled([storeBatch('', head, sheet), later])
  // Sorted because it does not matter which of the two wins, only that exactly one does.
  expect(both.map(({ status }) => status).sort()).toEqual(['fulfilled', 'rejected'])
})

test('two people measure the troughs of one batch', async () => {
  const troughs = [1, 2].map((muong) => ({ muong, ph: null as number | null, klTuoi: 900 }))
  // Both people opened the batch in this state; save hands it over as opened each time, so that a
  // change can be told from a value that was merely left alone.
  const params = { channels: troughs, muongRanges: [{ from: 1, to: 2 }] }
  const { documents } = await withBackend({
    'productionBatches/b': { factory: 'A1', processStage: 'taodong', stageData: { taodong: { params } } },
  })
  const save = (channels: typeof troughs) =>
    storeBatch('b', {}, { stage: 'taodong', params: { ...params, channels }, opened: params, beside: {} })
  await save([{ ...troughs[0]!, ph: 5.4 }, troughs[1]!, { muong: 3, ph: null, klTuoi: 800 }])
  // Sent from the old state: trough 1 still without pH and no trough 3. Neither may undo what the
  // first person saved.
  await save([troughs[0]!, { ...troughs[1]!, ph: 5.3 }])
  const stored = documents.get<ProductionBatch>('productionBatches/b')!.stageData!.taodong!.params!
  expect(stored.channels?.map(({ muong, ph }) => [muong, ph])).toEqual([
    [1, 5.4],
    [2, 5.3],
    [3, null],
  ])
  // Both sent 1 to 2; the ranges have to be made from the merged troughs.
  expect(stored.muongRanges).toEqual([{ from: 1, to: 3 }])
  // Taken out, its latex is with the others: it does not stay for what a colleague has measured in it.
  await save([{ ...troughs[0]!, klTuoi: 1800 }])
  // Trough 2 was in the opened state and is missing now, so it was taken out, and its 900 kg are
  // in the 1,800 of trough 1. Trough 3 was never seen by this person and therefore stays.
  const left = documents.get<ProductionBatch>('productionBatches/b')!.stageData!.taodong!.params!
  expect(left.channels?.map(({ muong, klTuoi }) => [muong, klTuoi])).toEqual([
    [1, 1800],
    [3, 800],
  ])
  expect(left.muongRanges).toEqual([
    { from: 1, to: 1 },
    { from: 3, to: 3 },
  ])
  batches.push({ ...documents.get<ProductionBatch>('productionBatches/b')!, id: 'b' })
  vi.spyOn(navigator, 'onLine', 'get').mockReturnValue(false) // it arrives hours later
  // Trough 1 had no pH when opened, 5.4 is stored and 5.6 arrives: two measurements that
  // contradict each other are refused, and the message names both.
  await expect(save([{ ...troughs[0]!, ph: 5.6 }, troughs[1]!])).rejects.toThrow('pH mương 1: 5,4 (bạn nhập 5,6)')
})

test('a tank that was treated and coagulated without a network becomes one batch, with its froth once', async () => {
  const { documents } = await withBackend({ 'eudrBlending/t': tank })
  const head = { batchNo: 'H01/01', factory: 'A1', lineGroup: 'muNuoc', sourceTankId: 't', date: day }
  const entry = (action: string, at: number) => ({ action, userId: 'tester', timestamp: `${day}T01:00:0${at}.000Z` })
  const sheet = (stage: string, params: object) => ({ stage, params: { ...params }, opened: {}, beside: {} })
  const [from, froth] = [{ processStage: 'xulymu', status: 'processing' }, { paramKLBotDayHo: 90 }]
  // The first work has no id, yet the next two speak of ho-t: the id of the new batch has to
  // follow from tank t, or work done offline could not refer to it.
  const works = [
    [BATCH_SAVED, { id: '', head, sheet: sheet('xulymu', {}), entry: entry('batch_created', 1) }],
    [BATCH_MOVED, { id: 'ho-t', from, to: { processStage: 'taodong' }, entry: entry('batch_advanced', 2) }],
    [BATCH_SAVED, { id: 'ho-t', head: {}, sheet: sheet('taodong', froth), entry: entry('stage_saved', 3) }],
  ] as const
  // An older build has left them on the device, and an answer got lost.
  for (const [work, args] of works) await (work === BATCH_SAVED ? olderBatches : olderMoves).save(args, { title: '' })
  const stamps = { suaLuc: '', suaBoi: '' }
  // The same three works once more, by the other queue, as when a device repeats what was already
  // received.
  for (const [work, args] of works) await lateWork.save({ work, args, stamps, shows: {} }, { title: '' })
  const [batch, ...others] = documents.list<ProductionBatch>('productionBatches')
  expect(others).toEqual([])
  expect(batch!.data).toMatchObject({ processStage: 'taodong', stageData: { taodong: { params: froth } } })
  // Three entries and not six, and below 90 kg of froth and not 180: the repeat has added nothing.
  expect(batch!.data.timeline).toHaveLength(3)
  expect(documents.list('coagulumStorage').map(({ data }) => data.totalKl)).toEqual([90])
})

test('troughs: twice in the batch, or in another batch of the day', () => {
  // Both batches hold trough 3, but H02/01 is from the day before and must not be named in the
  // warning.
  const taodong = { params: { channels: [{ muong: 3, klTuoi: 500 }] } }
  batches.push(
    { id: 'b', batchNo: 'H01/01', date: day, stageData: { taodong } } as unknown as ProductionBatch,
    { id: 'c', batchNo: 'H02/01', date: '2026-03-04', stageData: { taodong } } as unknown as ProductionBatch,
  )
  setField('batchDate', day)
  setField('muongRows', 3)
  // entries counts from 0 and the rows from 1, so 7, 3 and 7 land in muongNo_1 to muongNo_3.
  for (const [at, trough] of [7, 3, 7].entries()) setField(`muongNo_${at + 1}`, trough)
  expect(validateMuongDuplicate().warning).toBe('⚠️ Trùng trong hồ: mương 7 · Trùng với hồ khác: mương 3 (H01/01)')
})

test("the day's second tank is offered the troughs behind those of the first", async () => {
  const coagulating = { date: day, product: 'SVR3L', processStage: 'taodong' }
  const taodong = { params: { channels: [1, 2, 3].map((muong) => ({ muong, klTuoi: 2000 })) } }
  batches.push(
    { ...coagulating, id: 'a', batchNo: 'H01/01', stageData: { taodong } } as unknown as ProductionBatch,
    { ...coagulating, id: 'b', stageData: {} } as unknown as ProductionBatch,
  )
  await editBatchAtStage('b', 'taodong')
  // The count is changed once after the first offer: the numbers must still begin at 4, not behind
  // the 4 and 5 that this batch was offered itself.
  for (const count of ['2', '4']) fill({ paramKLPhaLoang_TD: '8000', paramSoMuong: count })
  expect(collectMuongData().map(({ muong }) => muong)).toEqual([4, 5, 6, 7])
  expect(validateMuongDuplicate().warning).toBe('')
  closeBatchModal()
})

test('troughs get other numbers: their weights stay, whichever end is typed first', async () => {
  // Two inputs for a range: 0 is its beginning, 1 its end.
  const ranges = () => document.querySelectorAll<HTMLInputElement>('#muongRangeBuilder input')
  const retype = (at: number, value: string) => {
    ranges()[at]!.value = value
    ranges()[at]!.dispatchEvent(new Event('change'))
    // Drawn at once, because the next retype looks the inputs up again.
    drawNow()
  }
  const weights = () => collectMuongData().map(({ muong, klTuoi, klKho }) => [muong, klTuoi, klKho])
  batches.push({
    id: 'b',
    date: day,
    product: 'SVR3L',
    processStage: 'taodong',
    stageData: { xulymu: { params: { paramDRCSau: 25 } } },
  } as unknown as ProductionBatch)
  await editBatchAtStage('b', 'taodong')
  fill({ paramKLPhaLoang_TD: '5850', paramSoMuong: '3', paramKLMoiMuong: '2000' })
  drawNow()
  // 5,850 kg at 2,000 a trough: two full ones and 1,850 left for the last.
  const shares = [2000, 2000, 1850]
  // With the end typed first, the range is 1 to 9 for a moment; once 7 is typed it is three
  // troughs again, and their weights must have survived.
  retype(1, '9')
  retype(0, '7')
  // Dry weight is a quarter of the fresh, from the 25 % of the treatment.
  expect(weights()).toEqual(shares.map((kg, at) => [7 + at, kg, kg / 4]))
  fill({ klTuoi_1: '1.950', phMuong_2: '5,4' })
  retype(1, '12')
  retype(0, '10')
  expect(weights().map(([, kg]) => kg)).toEqual([1950, 2000, 1850])
  expect(fieldNumber('phMuong_2')).toBe(5.4)

  // Typed in the rows, they stay when a weight is corrected, also after the batch was stored.
  fill({ muongNo_1: '20', muongNo_2: '21', muongNo_3: '25' })
  fill({ paramKLBotDayHo: '50' })
  expect(weights().map(([trough]) => trough)).toEqual([20, 21, 25])
  // The range says 1 to 2 but the troughs are 13 and 14: the numbers stored with the troughs win,
  // also after the weights are shared out anew.
  loadMuongData(
    [13, 14].map((muong) => ({ muong })),
    [{ from: 1, to: 2 }],
  )
  fill({ paramSoMuong: '2', paramKLBotDayHo: '60' })
  expect(weights().map(([trough]) => trough)).toEqual([13, 14])
  closeBatchModal()
})

test('what was typed for a trough comes back to it, also when a colleague has taken out another one', () => {
  const troughs = [4, 5, 6].map((muong) => ({ muong, ph: 5, klTuoi: 1000, klKho: 250 }))
  const phs = () => collectMuongData().map(({ muong, ph }) => [muong, ph])
  loadMuongData(troughs)
  // Taken before anything is typed: since will tell what was typed after this point, and rows
  // remembers which trough stood in which row.
  const [since, rows] = [typedSince(), troughsByRow()]
  fill({ phMuong_3: '5,3' })
  const kept = { ...since(), troughs: rows }
  clearForm()
  loadMuongData([{ ...troughs[0]!, ph: 5.1 }, troughs[2]!])
  // Typed in row 3, which was trough 6; with 5 gone, 6 stands in row 2, and the pH has to follow
  // the trough and not the row. Trough 4 keeps the colleague's 5.1, as nothing was typed there.
  takeBackBatch(kept)
  expect(phs()).toEqual([
    [4, 5.1],
    [6, 5.3],
  ])
})

test('what another batch added to the last trough is counted once, whatever is changed later', () => {
  const boSung = { batchId: 'x', batchNo: 'H02/01', kl: 200 }
  const troughs = [4, 5, 6, 9].map((muong) => ({ muong, ph: null, klTuoi: 1000, klKho: null }))
  // Trough 9 holds 1,000 kg of its own and 200 from batch x; klTuoi is the sum of both.
  const channels = [...troughs.slice(0, 3), { ...troughs[3]!, klTuoi: 1200, boSung }]
  batches.push({ id: 'x', batchNo: 'H02/01', date: day } as ProductionBatch)
  setField('paramKLPhaLoang_TD', 4000)
  loadMuongData(channels)
  expect(getMuongRanges()).toEqual([
    { from: 4, to: 6 },
    { from: 9, to: 9 },
  ])
  expect(collectMuongData()).toEqual(channels)
  fill({ paramKLBotDayHo: '400' })
  // 3,600 kg over four troughs are 900 each, and the 200 are put on top of the last one once:
  // 1,100.
  expect(collectMuongData().map(({ klTuoi }) => klTuoi)).toEqual([900, 900, 900, 1100])
  clearBoSung()
  // Without the addition trough 9 is back at its own 900; taking the 200 off twice would give 700.
  expect(collectMuongData()[3]).toEqual({ muong: 9, ph: null, klTuoi: 900, klKho: null })
})

test('who edits a batch that line records rest on is warned, and may leave', async () => {
  const link = { batchId: 'b', batchNo: 'H01/01', muongs: [1] }
  await withBackend({
    'productionLineRecords/r': { factory: 'A1', taodongDate: day, recordCode: 'MN1-SX1', linkedBatches: [link] },
  })
  batches.push({ id: 'b', batchNo: 'H01/01', date: day, product: 'SVR3L', processStage: 'taodong' } as ProductionBatch)
  // Answers no to the question, which means leaving the batch alone.
  const asked = vi.fn<(text: string) => Promise<boolean>>().mockResolvedValue(false)
  vi.spyOn(dialogs, 'showConfirm').mockImplementation(asked)
  await editBatch('b')
  expect(asked.mock.calls[0]![0]).toContain('1 phiếu DC/lô liên kết (MN1-SX1)')
  // The question comes before the form, so after a no there is no dialog at all.
  expect(dialog()).toBeNull()
})

test('fewer troughs share the same latex, and those that were rolled stay', async () => {
  const channels = [1, 2, 3, 4].map((muong) => ({ muong, klTuoi: 1000 }))
  const params = { paramKLPhaLoang_TD: 4000, paramSoMuong: 4, paramKLMoiMuong: 1000, channels }
  const batch = {
    batchNo: 'H01/01',
    date: day,
    factory: 'A1',
    processStage: 'taodong',
    stageData: { taodong: { params } },
  }
  // Only trough 3 was rolled; that decides which counts are allowed below.
  const link = { batchId: 'b', batchNo: 'H01/01', muongs: [3] }
  const record = { factory: 'A1', taodongDate: day, recordCode: 'MN1-SX1', muongNumbers: [3], linkedBatches: [link] }
  const { documents } = await withBackend({ 'productionBatches/b': batch, 'productionLineRecords/r': record })
  const stored = () =>
    documents
      .get<ProductionBatch>('productionBatches/b')!
      .stageData!.taodong!.params!.channels!.map(({ muong, klTuoi }) => [muong, klTuoi])
  batches.push({ ...batch, id: 'b' } as unknown as ProductionBatch)
  await editBatchAtStage('b', 'taodong')
  // Two troughs would leave only 1 and 2, so the rolled trough 3 would be lost and the save is
  // refused.
  fill({ paramSoMuong: '2' })
  await saveBatch()
  await vi.waitFor(() =>
    expect(dialog()!.querySelector('.k-problem')!.textContent).toContain('Mương 3 đã cán ở phiếu MN1-SX1'),
  )
  expect(stored()).toHaveLength(4)
  fill({ paramSoMuong: '3' })
  await saveBatch()
  // 4,000 kg over three: 1,333.3 twice, and the last takes the 0.1 that rounding left.
  expect(stored()).toEqual([
    [1, 1333.3],
    [2, 1333.3],
    [3, 1333.4],
  ])
})

test('an older batch that was rolled itself gets its times back, and keeps them', async () => {
  // The rolling times lie in techParams, and only for trough 7; trough 8 is known from the
  // coagulation alone.
  const old = {
    batchNo: 'H01/01',
    date: day,
    factory: 'A1',
    product: 'SVR3L',
    processStage: 'say',
    stageData: { taodong: { params: { channels: [{ muong: 7 }, { muong: 8 }] } } },
    techParams: { canmuChannels: [{ idx: 0, muong: 7, tgBatDau: '06:00', tgKetThuc: null }] },
  }
  const { documents } = await withBackend({ 'productionBatches/b': old })
  batches.push({ ...old, id: 'b' } as unknown as ProductionBatch)
  await editBatchAtStage('b', 'canmu')
  expect(fieldText('canBD_0')).toBe('06:00')
  fill({ canBD_1: '06:40' })
  await saveBatch()
  // The start of trough 8 closes trough 7, which had no end; both now stand under the stage
  // itself.
  expect(documents.get('productionBatches/b')).toMatchObject({
    stageData: {
      canmu: {
        params: {
          canmuChannels: [
            { muong: 7, tgKetThuc: '06:40' },
            { muong: 8, tgBatDau: '06:40' },
          ],
        },
      },
    },
  })
})

test('troughs that two tanks got by a slip leave the wrong one, also after they were rolled', async () => {
  const troughs = (...numbers: number[]) => numbers.map((muong) => ({ muong, klTuoi: 900 }))
  const batch = (batchNo: string, ...numbers: number[]) => ({
    factory: 'A1',
    batchNo,
    date: day,
    product: 'SVR3L',
    processStage: 'taodong',
    status: 'taodong_done',
    stageData: { taodong: { params: { paramSoMuong: numbers.length, channels: troughs(...numbers) } } },
  })
  // The record names troughs 1 and 2 but is linked only to the batch called right, which is what
  // tells the two batches apart.
  const rolled = { factory: 'A1', recordCode: 'MN1', taodongDate: day, muongNumbers: [1, 2] }
  const { documents } = await withBackend({
    'productionBatches/right': batch('H01', 1, 2),
    'productionBatches/slip': batch('H02', 1, 2),
    'productionLineRecords/r': { ...rolled, linkedBatches: [{ batchId: 'right', batchNo: 'H01', muongs: [1, 2] }] },
  })
  for (const { id, data } of documents.list<ProductionBatch>('productionBatches')) batches.push({ ...data, id })
  // Gives back the first trough number in the stored document, so a refused save shows as the old
  // number.
  const renumber = async (id: string, ...numbers: number[]) => {
    await editBatchAtStage(id, 'taodong')
    loadMuongData(troughs(...numbers), [])
    await saveBatch()
    return documents.get<ProductionBatch>(`productionBatches/${id}`)!.stageData!.taodong!.params!.channels![0]!.muong
  }
  // The same numbers were rolled, but not from this batch, so it may let go of them.
  expect(await renumber('slip', 13, 14)).toBe(13)
  batches.splice(
    batches.findIndex(({ id }) => id === 'slip'),
    1,
  )
  // This batch was the one that was rolled: the save is refused and the document still begins with
  // trough 1.
  expect(await renumber('right', 15, 16)).toBe(1)
  await vi.waitFor(() => expect(dialog()!.textContent).toContain('Mương 1 đã cán ở phiếu MN1'))
})
