/*
 * Checks how a correction in one record travels to those that depend on it: from lots to the
 * batch, from the blending tank to its batches, and from a batch on to its troughs, quality tests
 * and line records. A test starts a backend with a few records, changes one and reads the others
 * straight after the write, so the jobs must be done by then. Most cases rest on one rule: a value
 * follows while it still agrees with the former one, and stays where somebody gave it another.
 * That is why many tests keep a second batch that must not change.
 */
import { expect, test } from 'vitest'
import { withBackend } from '#backend/testing'
import { dayOf } from '#utils/dates'
import { db, doc, updateDoc } from '#utils/db'

test('a batch is finished once its tank is closed and its bales are in lots; its output follows them', async () => {
  const { documents } = await withBackend({
    'productionBatches/ho-1.2': {
      product: 'SVR 10',
      status: 'taodong_done',
      outputWeight: 0,
      soBanhByCa: { '2026-03-02|SX-1': 100 },
    },
  })
  // hoBanh says how many bales of which batch are in the lot; through it the job finds the batch
  // to settle.
  const lot = (bales: number, more = {}) => ({
    hoBanh: { 'ho-1.2': bales },
    grade: 'SVR 10',
    baleWeight: 33.33,
    ...more,
  })
  const state = () => {
    const { status, outputWeight } = documents.get<any>('productionBatches/ho-1.2')
    return `${status} ${outputWeight}`
  }
  documents.commit([{ set: 'eudrFinishedLots/a', data: lot(60) }])
  // 60 × 33.33 = 1999.8, rounded to 2000. The batch counted 100 bales, so 40 remain, and its tank
  // is still open.
  expect(state()).toBe('taodong_done 2000')
  // Closing the tank settles the batch again but does not finish it while those 40 bales are in no
  // lot.
  documents.update('productionBatches/ho-1.2', { hoChot: true })
  documents.commit([{ set: 'eudrFinishedLots/b', data: lot(40) }])
  // 1999.8 + 1333.2 = 3333: the rounding comes after the sum, not lot by lot.
  expect(state()).toBe('completed 3333')
  // A deleted lot keeps its hoBanh but no longer counts, so 40 bales remain again and the status
  // steps back from completed. Any value in deletedAt that is not empty does.
  documents.update('eudrFinishedLots/b', { deletedAt: 'now' })
  expect(state()).toBe('taodong_done 2000')
})

test('the input of a batch follows its blending tank, unless somebody typed another one', async () => {
  const { documents } = await withBackend({
    'eudrBlending/t': { totalWeight: 16_693 },
    'productionBatches/a': { sourceTankId: 't', inputWeight: 16_693 },
    'productionBatches/b': { sourceTankId: 't', inputWeight: 9000 },
  })
  // Batch a still has the tank's former 16,693 and follows; b differs from it by more than 0.01
  // and keeps its 9000.
  documents.update('eudrBlending/t', { totalWeight: 9795.9 })
  const input = (id: string) => documents.get<{ inputWeight: number }>(`productionBatches/${id}`)!.inputWeight
  expect([input('a'), input('b')]).toEqual([9795.9, 9000])
})

test('a truck that is entered late leaves what people typed for the batch, and its history names it', async () => {
  // These figures agree with the tank as it was: 8000 at 30 hold 2400 dry, and with 2000 of water
  // that makes 10,000 at 24.
  const stageData = {
    xulymu: { params: { paramKLHoThucTe: 8000, paramDRCTruoc: 30, paramNuocPhaLoang: 2000, paramDRCSau: 24 } },
    taodong: { params: { paramKLPhaLoang_TD: 10_000, channels: [{ muong: 1, klTuoi: 10_000, klKho: 2400 }] } },
  }
  const { documents } = await withBackend({
    'eudrBlending/t': { factory: 'A1', date: '2026-12-30', totalWeight: 8000, drc: 30 },
    'productionBatches/a': { sourceTankId: 't', inputWeight: 8000, stageData },
  })
  // Written as a signed-in person and not through documents, so that the job learns whose
  // correction it is and can put the name in the timeline.
  await updateDoc(doc(db, 'eudrBlending/t'), { totalWeight: 9000, drc: 31 })
  const details = { fromStatus: '8.000 kg', toStatus: '9.000 kg' }
  const timeline = [expect.objectContaining({ action: 'tank_corrected', userId: 'tester', details })]
  // The same stageData as before: 8000 and 30 stay there although the tank now says 9000 and 31.
  // What the job writes is the input and one entry in the timeline.
  expect(documents.get('productionBatches/a')).toMatchObject({ inputWeight: 9000, stageData, timeline })
})

test('a treatment that is corrected after the coagulation is followed by the troughs, unless they were weighed', async () => {
  // Without a dry weight the key is left out altogether, as in a trough for which none was
  // reckoned yet.
  const trough = (muong: number, klTuoi: number, klKho?: number) => ({ muong, klTuoi, ...(klKho && { klKho }) })
  const stages = (channels: object[], paramDRCSau?: number) => ({
    xulymu: { params: { paramKLSauPhaLoang: 10_000, ...(paramDRCSau && { paramDRCSau }) } },
    taodong: { params: { paramKLPhaLoang_TD: 10_000, paramKLMoiMuong: 5000, channels } },
  })
  // In shared both troughs hold exactly the 5000 of paramKLMoiMuong, an even part of 10,000; in
  // weighed they differ from it, which marks them as measured.
  const { documents } = await withBackend({
    'productionBatches/shared': { stageData: stages([trough(1, 5000, 1200), trough(2, 5000, 1200)], 24) },
    'productionBatches/weighed': { stageData: stages([trough(1, 5100, 1224), trough(2, 4700, 1128)], 24) },
    'productionBatches/without': { stageData: stages([trough(1, 5000), trough(2, 5000)]) },
  })
  const corrected = (id: string, kg: number, drc: number) => {
    const path = `productionBatches/${id}`
    // Both values go in one update, so the job sees the new weight and the new share together. The
    // dotted paths leave the rest of the stage as it is.
    documents.update(path, {
      'stageData.xulymu.params.paramKLSauPhaLoang': kg,
      'stageData.xulymu.params.paramDRCSau': drc,
    })
    const { paramKLPhaLoang_TD: poured, channels } = documents.get<any>(path).stageData.taodong.params
    return [poured, ...channels]
  }
  // Even parts are divided anew: 9000 / 2 = 4500 each, of which 20 % are 900 dry.
  expect(corrected('shared', 9000, 20)).toEqual([9000, trough(1, 4500, 900), trough(2, 4500, 900)])
  // Weighed troughs keep their fresh weight and get a new dry one: 5100 × 20 % = 1020 and 4700 ×
  // 20 % = 940. The total poured follows the treatment all the same.
  expect(corrected('weighed', 9000, 20)).toEqual([9000, trough(1, 5100, 1020), trough(2, 4700, 940)])
  // The weight is unchanged here, but the share is entered for the first time, and so the missing
  // dry weights are filled in: 5000 × 24 % = 1200.
  expect(corrected('without', 10_000, 24)).toEqual([10_000, trough(1, 5000, 1200), trough(2, 5000, 1200)])
})

test('a tank whose source or grade is corrected takes its batch along: its bales went into lots of the former ones', async () => {
  const { documents } = await withBackend({
    'eudrBlending/t': { totalWeight: 8000, sourceType: 'cty', grade: 'SVR3L' },
    'productionBatches/a': { sourceTankId: 't', materialSource: 'cty', product: 'SVR3L', date: '2026-12-31' },
    'productionBatches/chosen': { sourceTankId: 't', materialSource: 'tm', product: 'SVRL' },
    'productionLineRecords/r': { taodongDate: '2026-12-31', linkedBatches: [{ batchId: 'a' }], product: 'SVR3L' },
  })
  const batches = () =>
    ['a', 'chosen'].map((id) => {
      const { materialSource, product } = documents.get<any>(`productionBatches/${id}`)
      return [materialSource, product]
    })
  // Source and grade are corrected one after the other, and neither may undo the other. The batch
  // named chosen differs from the tank in both, so it matches neither correction.
  documents.update('eudrBlending/t', { sourceType: 'ht' })
  documents.update('eudrBlending/t', { grade: 'SVR5' })
  expect(batches()).toEqual([
    ['ht', 'SVR5'],
    ['tm', 'SVRL'],
  ])
  // Two steps away from the tank: the change of the batch's product sets off the job for the
  // sheet. It follows because a is the one batch linked there and the sheet still had the former
  // product.
  expect(documents.get('productionLineRecords/r')).toMatchObject({ product: 'SVR5' })
})

test('a tank that gets another number takes its batch along: the next latex in the former tank had a batch of the same number', async () => {
  // The number is made from tank, run and day: tank 5, run 1 on 31/12/26 gives H05/01_31/12/26. A
  // batch whose number equals that is renamed with its tank.
  const batch = { sourceTankId: 't', sourceTankCode: 'H5/1-31/12/26', sourceTankNo: 5, date: '2026-12-31' }
  const { documents } = await withBackend({
    'eudrBlending/t': { code: 'H5/1-31/12/26', tankNo: 5 },
    'productionBatches/a': { ...batch, batchNo: 'H05/01_31/12/26' },
    'productionBatches/named': { ...batch, batchNo: 'Thử 3' },
    'qualityTests/q': { batchId: 'a', batchNo: 'H05/01_31/12/26' },
    'productionLineRecords/r': { taodongDate: '2026-12-31', linkedBatches: [{ batchId: 'a', muongs: [1] }] },
  })
  documents.update('eudrBlending/t', { code: 'H8/2-31/12/26', tankNo: 8 })
  const now = { sourceTankCode: 'H8/2-31/12/26', sourceTankNo: 8 }
  expect(documents.get('productionBatches/a')).toMatchObject({ ...now, batchNo: 'H08/02_31/12/26' })
  // The typed name stays, while the code and number of the source tank follow, for these still
  // agreed with it.
  expect(documents.get('productionBatches/named')).toMatchObject({ ...now, batchNo: 'Thử 3' })
  expect(documents.get('qualityTests/q')).toMatchObject({ batchNo: 'H08/02_31/12/26' })
  // The link had no batchNo before. It gets one because it is found by the batch's id, and its
  // troughs are kept.
  const linkedBatches = [{ batchId: 'a', batchNo: 'H08/02_31/12/26', muongs: [1] }]
  expect(documents.get('productionLineRecords/r')).toMatchObject({ linkedBatches })

  // A storage bin is known by its number and cycle instead. The campaign carries that label in two
  // places, and both must change while the drc beside one of them stays.
  documents.set('eudrBlending/bin', { code: '1/1', binNumber: 1, binCycle: 1, binYear: 2026 })
  const label = 'Ngăn 1 · Lần 1'
  const campaign = { storageCompartment: 'bin', storageBinLabel: label, storageInfo: { binLabel: label, drc: 52 } }
  documents.set('productionLineRecords/c', campaign)
  documents.update('eudrBlending/bin', { code: '5/1', binNumber: 5 })
  const corrected = { storageBinLabel: 'Ngăn 5 · Lần 1', storageInfo: { binLabel: 'Ngăn 5 · Lần 1', drc: 52 } }
  expect(documents.get('productionLineRecords/c')).toMatchObject(corrected)
})

test('a tank that is moved to its true day takes its batch along until that is rolled: latex of 1 January had coagulated in December', async () => {
  const batch = (sourceTankId: string, more = {}) => ({
    sourceTankId,
    date: new Date('2026-12-31'),
    factory: 'A01',
    ...more,
  })
  const troughs = (...numbers: number[]) => ({
    stageData: { taodong: { params: { channels: numbers.map((muong) => ({ muong })) } } },
  })
  // Four batches of one tank, of which one may move. The sheet r has rolled the second; trough 7
  // of the third is taken by the batch named there, on the new day in the same factory; the fourth
  // already has a day other than the tank's.
  const { documents } = await withBackend({
    'eudrBlending/t': { code: 'H5/2-31/12/26', tankNo: 5, date: '2026-12-31' },
    'productionBatches/free': batch('t', { batchNo: 'H05/02_31/12/26', ...troughs(1, 2) }),
    'productionBatches/rolled': batch('t', { batchNo: 'R' }),
    'productionBatches/full': batch('t', { batchNo: 'F', ...troughs(7) }),
    'productionBatches/later': batch('t', { batchNo: 'L', date: new Date('2027-01-02') }),
    'productionBatches/there': { date: new Date('2027-01-01'), factory: 'A01', ...troughs(7) },
    'productionLineRecords/r': { taodongDate: '2026-12-31', linkedBatches: [{ batchId: 'rolled', muongs: [3] }] },
  })
  // Code and date change in one update, so the new number is made from the new run and the new day
  // at once: run 1 of 01/01/27.
  documents.update('eudrBlending/t', { code: 'H5/1-01/01/27', date: '2027-01-01' })
  const days = ['free', 'rolled', 'full', 'later'].map((id) =>
    dayOf(documents.get<any>(`productionBatches/${id}`).date),
  )
  expect(days).toEqual(['2027-01-01', '2026-12-31', '2026-12-31', '2027-01-02'])
  expect(documents.get('productionBatches/free')).toMatchObject({ batchNo: 'H05/01_01/01/27' })
})
