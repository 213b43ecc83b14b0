/*
 * Runs the processors of batches and line records against a test backend and compares the stored
 * documents with what the calls return. Each test seeds a backend of its own; where a record is
 * created, the id from the first save is handed to the later calls. The tank test also swaps a
 * global store and has to clear the tank cache, which outlives a single call.
 */
import { expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { BatchProcessor } from './batches/batch-processor'
import { LineRecordProcessor } from './lines/line-record-processor'

/**
 * The id comes back as createdBy, updatedBy and completedBy, hoTen as completedByName.
 */
const user = { id: 'tester', hoTen: 'Nguyễn Thị Ca' }
/**
 * Stage data with one channel for each trough number, in the order given.
 */
const taodong = (...numbers: number[]) => ({ taodong: { params: { channels: numbers.map((muong) => ({ muong })) } } })

test('a batch keeps the entries of its other stages and its day', async () => {
  const { documents } = await withBackend({ 'eudrBlending/t1': { factory: 'A1', date: '2026-07-19' } })
  const values = { batchNo: 'H03/02', date: '2026-07-19', product: 'SVR3L', factory: 'A1', sourceTankId: 't1' }
  const id = await BatchProcessor.saveBatch(
    { ...values, processStage: 'xulymu', techParams: { paramDRCSau: 22 } },
    null,
    user,
  )
  // The first save passed null and created the batch; this one passes its id. techParams are filed
  // under the stage named by processStage, so paramSoMuong goes to taodong and paramDRCSau must
  // survive under xulymu.
  await BatchProcessor.saveBatch({ ...values, processStage: 'taodong', techParams: { paramSoMuong: 8 } }, id, user)
  expect(documents.get(`productionBatches/${id}`)).toMatchObject({
    status: 'processing',
    sourceTankId: 't1',
    createdBy: 'tester',
    stageData: {
      xulymu: { params: { paramDRCSau: 22 } },
      taodong: { params: { paramSoMuong: 8 }, updatedBy: 'tester' },
    },
  })
  // The saved values name no production line, yet the filter for tccs101 has to keep the batch.
  const [batch] = await BatchProcessor.loadBatches('A1')
  expect(
    BatchProcessor.filterBatches([batch!], { date: '2026-07-19', productionLineId: 'tccs101', factoryId: 'A1' }),
  ).toHaveLength(1)
  await BatchProcessor.deleteBatch(id)
  expect(await BatchProcessor.loadBatches('A1')).toEqual([])
})

test('tanks of a day come through the tank store, after a write past it anew; without it from the documents', async () => {
  const tank = {
    date: '2026-07-19',
    factory: 'A1',
    code: 'H3/2-19/07/26',
    tankNo: '3',
    vehicleRefs: [{ deliveryId: 'x' }],
  }
  // Of these five, a is found by its day and c, a coagulum bin, although it dates from June. The
  // other three must stay out: b and e are tanks of other days, d is a bin that is done.
  const { documents } = await withBackend({
    'eudrBlending/a': { ...tank, status: 'full' },
    'eudrBlending/b': { ...tank, date: '2026-07-18', code: 'H1' },
    'eudrBlending/c': { date: '2026-06-01', factory: 'A1', materialType: 'coagulum', binNumber: 28, status: 'full' },
    'eudrBlending/d': { date: '2026-07-19', materialType: 'coagulum', binNumber: 29, status: 'done' },
    'eudrBlending/e': { ...tank, date: '2026-06-01' },
  })
  // Keeps the order of the result, so the expectations below also check that the bin comes before
  // the tank.
  const found = async () =>
    (await BatchProcessor.loadBlendingTanks('2026-07-19', 'A1')).map(({ id, status }) => `${id} ${status}`)
  vi.stubGlobal('currentFactory', 'A1')
  try {
    const { EudrBlending } = await import('#eudr/blending/blending')
    // The same steps run with the tank store and without it, and both ways must give the same
    // answers.
    for (const store of [EudrBlending, undefined]) {
      // Sets back what the previous round wrote, and the cache is emptied so that this is seen.
      documents.update('eudrBlending/a', { status: 'full' })
      BatchProcessor.invalidateBlendingCache()
      vi.stubGlobal('EudrBlending', store)
      expect(await found()).toEqual(['c full', 'a full'])
      documents.update('eudrBlending/a', { status: 'processing' })
      // Still full: the write went past the cache, which answers until it is invalidated.
      expect(await found()).toEqual(['c full', 'a full'])
      BatchProcessor.invalidateBlendingCache()
      expect(await found()).toEqual(['c full', 'a processing'])
      if (store) expect(store.getItems().some(({ id }) => id === 'e')).toBe(false) // no other days
    }
    // Tank a comes second, after the bin. Its tankNo was stored as the text '3' and is returned as
    // a number, and the deliveries in vehicleRefs become sourceReceipts.
    expect((await BatchProcessor.loadBlendingTanks('2026-07-19', 'A1'))[1]).toMatchObject({
      tankNo: 3,
      sourceReceipts: ['x'],
    })
  } finally {
    // Runs on failure too, so that neither the stubbed globals nor cached tanks reach the next
    // test.
    vi.unstubAllGlobals()
    BatchProcessor.invalidateBlendingCache()
  }
})

test('troughs find their batches in whichever form the day is stored', async () => {
  const batch = { factory: 'A1', status: 'taodong_done' }
  await withBackend({
    'productionBatches/text': { ...batch, batchNo: 'BDH', date: '2026-07-19', stageData: taodong(9) },
    'productionBatches/time': { ...batch, batchNo: 'H01', date: new Date('2026-07-19'), stageData: taodong(3, 1, 2) },
    'productionBatches/bin': { ...batch, date: '2026-07-19', stageData: taodong(1), deletedAt: new Date() },
    'productionBatches/next': { ...batch, date: new Date('2026-07-20'), stageData: taodong(1) },
    'productionBatches/other': { ...batch, factory: 'A3', date: new Date('2026-07-19'), stageData: taodong(1) },
  })
  // Trough 1 also occurs in a deleted batch, in one of the next day and in one of another factory;
  // none of these may be linked. The numbers come back sorted, 2 is missing because it wasn't
  // asked for, and 20 has no batch and is dropped.
  expect(await LineRecordProcessor.autoLinkMuongsToBatches([3, 1, 9, 20], '2026-07-19', 'A1')).toEqual([
    { batchId: 'text', batchNo: 'BDH', muongs: [9] },
    { batchId: 'time', batchNo: 'H01', muongs: [1, 3] },
  ])
})

test('a record goes through its stages, back again, and not on from an old copy', async () => {
  const { documents } = await withBackend()
  // Reads `id`, which is declared further down; that works because the function is first called
  // after the save.
  const stored = () => documents.get(`productionLineRecords/${id}`)
  const recordCode = LineRecordProcessor.generateRecordCode('MN1', 'SX-1', '2026-02-14')
  expect(recordCode).toBe('MN1-SX1-20260214')
  const start = { recordCode, factory: 'A1', date: '2026-02-14', currentStage: 'epbanh', status: 'processing' } as const
  const id = await LineRecordProcessor.saveRecord({ ...start, stageData: { say: { ovenId: 'LO1' } } }, null, user)
  // The dotted key sets this one field, so the ovenId saved beside it stays.
  await LineRecordProcessor.saveRecord({ 'stageData.say.trolleyDrying': [{ trolleyNo: 1 }] }, id, user)

  // The second argument is the record as the caller last saw it. The repeat below passes the same
  // copy, still at epbanh while the stored one is at baogoi, and is refused.
  expect(await LineRecordProcessor.advanceRecord(id, start, user)).toBe('baogoi')
  await expect(LineRecordProcessor.advanceRecord(id, start, user)).rejects.toThrow('máy khác')
  // After baogoi there is no further stage: the result is null and the record becomes completed.
  expect(await LineRecordProcessor.advanceRecord(id, { currentStage: 'baogoi' }, user)).toBeNull()
  expect(stored()).toMatchObject({ status: 'completed', currentStage: 'baogoi' })
  expect(await LineRecordProcessor.revertRecord(id, { currentStage: 'baogoi', status: 'completed' }, user)).toBe(
    'epbanh',
  )
  // Going back reopens the record, but who completed baogoi stays on file.
  expect(stored()).toMatchObject({
    status: 'processing',
    currentStage: 'epbanh',
    stageData: {
      say: { ovenId: 'LO1', trolleyDrying: [{ trolleyNo: 1 }] },
      baogoi: { completedBy: 'tester', completedByName: 'Nguyễn Thị Ca' },
    },
  })
  expect(await LineRecordProcessor.revertRecord(id, { currentStage: 'canmu' }, user)).toBeNull()

  // Found by stage say although the record stands at epbanh.
  expect(await LineRecordProcessor.loadRecords('A1', null, { stage: 'say' })).toHaveLength(1)
  await LineRecordProcessor.deleteRecord(id)
  expect(await LineRecordProcessor.loadRecords('A1')).toEqual([])
})

test('records that may not be read are an error, not an empty factory', async () => {
  // A record for A1 does exist, so an empty list would be a wrong answer here.
  await withBackend({ 'productionLineRecords/a': { factory: 'A1' } }, { as: null })
  vi.spyOn(console, 'error').mockImplementation(() => {})
  await expect(LineRecordProcessor.loadRecords('A1')).rejects.toThrow()
})
