/*
 * Runs the sample book's saving code against a backend that withBackend fills with documents, and
 * then compares what is stored there with what the page believes. Tests seed documents, load the
 * lists they need, save through the same functions as the form, and read the result back. Lists
 * such as samples and materialSources belong to their modules and not to a test, so a test that
 * depends on their contents empties or refills them first. Where the network is missing, the order
 * matters: load, cut it, save, restore it, let a colleague's document appear, and only then send.
 */
import { expect, test, vi } from 'vitest'
import { countSamples } from '#backend/chatluong/functions/sample-figures'
import { cutNetwork, withBackend } from '#backend/testing'
import { FINISHED_LOTS } from '#records/finished-lots'
import { QTY_RULES } from '#records/laboratory-plan'
import { LAB_ASSIGNMENTS, LATEX_SAMPLES, SAMPLES, TESTS_SVR } from '#records/laboratory'
import type { LatexSample, SvrSample } from '#records/laboratory-samples'
import type { TestSheet } from '#records/laboratory-sheets'
import '#utils/documents/change-stamps'
import { checksFor } from '#chatluong/samples/core/batch'
import { refill } from '#chatluong/frame/page'
import { syncLocalToFirestore } from '#chatluong/frame/lists'
import { loadTestsLatex } from '#chatluong/sheets/sheets'
import { saveLatexSample } from './latex-entry'
import { latexSampleList, loadSamples, sampleList, samples } from './samples'
import { loadSampleQtyRules } from '#chatluong/sampling/sampling-quantities'
import { rowChange } from '#chatluong/sheets/core/sheet-merge'
import { SVR_INDICATORS } from '#chatluong/terms/core/indicators'
import { saveSheets, sendSheets } from '#chatluong/sheets/sheet-sending'
import { addEntryRow, type RowsForm, takeFinishedLots, takeSources } from './sample-entry-rows'
import { materialSources } from './sources'
import { collectGradeRows, type Common, finishedLots, saveBatch, saveSample } from './sample-entry'

const sampleDate = '2026-01-04'
const common: Common = {
  factory: 'A1',
  prepDate: '2026-01-06',
  sampleDate,
  liquidDate6: '2026-07-04',
  liquidDate9: '2026-10-04',
  preparer: 'Nghiệm',
}
/**
 * The defaults give a lot of 2026, because the year is taken from sampleDate and not from
 * prepDate. Fields in `more` win, and a caller has to give batchNM and batchPKN itself.
 */
const stored = (more: Partial<SvrSample>) => ({
  factory: 'A1',
  grade: 'SVR 3L',
  sampleDate: '2026-01-02',
  prepDate: '2026-01-04',
  createdAt: new Date('2026-01-04'),
  _syncAt: new Date('2026-01-04'),
  ...more,
})
/**
 * Goes through collectGradeRows as the form does, so typed text becomes a run of numbers: '10' to
 * '12' is three lots, and an empty `to` means the single lot `from`. No `start` is set, so
 * saveBatch looks for the next free laboratory numbers.
 */
const batch = (from: string, to = '') => {
  const empty = { materialSource: 'congty', baleTypeId: '', wrapTypeId: '', palletTypeId: '' }
  const rows = collectGradeRows([{ idx: 1, grade: 'SVR 3L', from, to, ...empty }])
  return { common, rows, boxes: checksFor(['SVR 3L'], sampleDate) }
}

test('numbers and lots are looked up where others store them; a change leaves the agreed quantities', async () => {
  // Number 900 belongs to 2025 and must not push the numbers of 2026, which go on behind 4.
  const backend = await withBackend({
    [`${SAMPLES}/a`]: stored({ batchNM: '1', batchPKN: '4' }),
    [`${SAMPLES}/before`]: stored({ batchNM: '50', batchPKN: '900', sampleDate: '2025-12-30' }),
    [`${QTY_RULES}/r`]: {
      factory: 'A1',
      grade: 'SVR 3L',
      materialSource: 'congty',
      indicator: 'chkCB',
      qty: 6,
      fromBatchNM: 0,
      fromDate: '2026-01-01',
      createdAt: '2026-01-01T00:00:00Z',
    },
    // Begun in December, and filled up in January.
    [`${FINISHED_LOTS}/old`]: {
      factory: 'A1',
      product: 'SVR3L',
      materialSource: 'congty',
      batchNM: '119',
      fromBatchNM: '118',
      year: 2025,
      productionDate: sampleDate,
      packDate: sampleDate,
    },
  })
  const book = () =>
    backend.documents
      .list<SvrSample>(SAMPLES)
      .map(({ data }) => `${data.batchNM}: ${data.batchPKN}`)
      .sort()
  samples.length = 0
  // Both ways of knowing the highest number are closed: the book is empty and not fresh, and
  // loading it fails. The spies have to be gone before the real load below.
  const unread = vi.spyOn(sampleList, 'load').mockResolvedValue(false)
  const notYet = vi.spyOn(sampleList, 'fresh', 'get').mockReturnValue(false)
  await expect(saveBatch(batch('10', '11'))).rejects.toThrow('Chưa đọc được sổ mẫu') // the number 1 would look free
  unread.mockRestore()
  notYet.mockRestore()
  await Promise.all([loadSamples(), loadSampleQtyRules()])
  // Meanwhile a colleague has entered a lot.
  backend.documents.set(`${SAMPLES}/b`, stored({ batchNM: '2', batchPKN: '5' }))

  // Lot 1 is already in the loaded book, so it is refused before a transaction begins. Lot 2 was
  // stored after the load and is looked up at the server by refuseDouble.
  await expect(saveBatch(batch('1', '3'))).rejects.toThrow('Lô NM 1 hạng SVR 3L đã tồn tại')
  await expect(saveBatch(batch('2', '3'))).rejects.toThrow('Lô NM 2 hạng SVR 3L đã tồn tại')
  // A chosen start is never moved: 5 is the colleague's number, so the save fails instead of going
  // on to 6.
  await expect(saveBatch({ ...batch('10', '11'), start: 5 })).rejects.toThrow('Số P.KN 5 đã có trong năm 2026')
  await expect(saveBatch(batch('118', '120'))).rejects.toThrow(
    'Lô 119 mang số của năm 2025: soạn riêng, với ngày sản xuất 31/12/2025',
  )
  // On the last day of a year finishedLots also reads lots of that year with a later production
  // date. The lot has no isRange, so its fromBatchNM of 118 is dropped and 119 alone remains.
  const { lots } = await finishedLots('A1', '2025-12-31')
  expect(lots.map(({ fromBatchNM, batchNM }) => fromBatchNM || batchNM)).toEqual(['119'])
  // Two windows save at the same moment.
  const both = await Promise.all([saveBatch(batch('10', '12')), saveBatch(batch('20', '21'))])
  expect(both.map(({ count }) => count)).toEqual([3, 2])
  const numbers = book().map((line) => Number(line.split(': ')[1]))
  // The page would begin at 5, finds it taken by the colleague and goes on at 6. The two saves of
  // a year run one after the other, so five lots fill 6 to 10 without a gap or a double. The sort
  // needs a comparison, since as text 10 would come before 4.
  expect(numbers.sort((one, other) => one - other)).toEqual([4, 5, 6, 7, 8, 9, 10, 900])

  const sample = samples.find(({ batchNM }) => batchNM === '10')!
  expect(sample).toMatchObject({ chkCB: true, qtyCB: 6, chkML: false, qtyML: 0, chkMAU: true, status: 'pending' })
  // 13 stands for a quantity agreed by hand. The grade stays the same in the change that follows,
  // so the rule's 6 must not come back.
  await sampleList.save({ qtyCB: 13 }, sample.id)
  await saveSample(sample, { ...batch('15'), common: { ...common, preparer: 'Lộc' } })
  expect(backend.documents.get(`${SAMPLES}/${sample.id}`)).toMatchObject({ batchNM: '15', qtyCB: 13, preparer: 'Lộc' })
  // A sample is not compared with itself, but lot 11 belongs to another one of the same batch.
  await expect(saveSample(sample, batch('11'))).rejects.toThrow('đã tồn tại')
  // Three seeded or colleague's samples and five saved ones: the refused saves left nothing
  // behind. Those stored without a status count as pending.
  expect(await countSamples(backend, undefined)).toMatchObject({ totalSVRLots: 8, svrPending: 8 })
})

test('a lot of the last night that was packed after midnight gets the next number of the new year, which goes on behind it', async () => {
  const assigned = { userId: 'nghiem', permissions: { canInput: true }, validFrom: '2026-01-01' }
  const backend = await withBackend(
    {
      'appPermissions/chatluong_department_access': { allowAll: false, departments: ['lab'] },
      [`${LAB_ASSIGNMENTS}/a`]: assigned,
      [`${SAMPLES}/first`]: stored({ batchNM: '1', batchPKN: '1' }),
      [`${SAMPLES}/late`]: stored({
        batchNM: '121',
        batchPKN: '669',
        sampleDate: '2025-12-31',
        prepDate: '2026-01-01',
      }),
    },
    { as: { uid: 'nghiem', role: 'user', department: 'lab' } },
  )
  await loadSamples()
  const change = { ...batch('121'), common: { ...common, sampleDate: '2026-01-01', prepDate: '2026-01-01' } }
  await saveSample({ ...sampleList.byId('late')! }, change)
  // 669 is far above the next number of 2026, which is 2. Had the sample kept it, the new year
  // would go on at 670.
  expect(backend.documents.get(`${SAMPLES}/late`)).toMatchObject({ batchPKN: '2', sampleDate: '2026-01-01' })
  expect(await saveBatch(batch('122'))).toMatchObject({ first: 3 })
})

test('without a network the batch waits on the device, under the next numbers', async () => {
  const backend = await withBackend({ [`${SAMPLES}/a`]: stored({ batchNM: '1', batchPKN: '4' }) })
  await loadSamples()
  vi.spyOn(navigator, 'onLine', 'get').mockReturnValue(false)
  // Nothing is really kept on the device here; the spy only catches what would be handed over.
  const add = vi.spyOn(sampleList, 'add').mockResolvedValue([])
  expect(await saveBatch(batch('10', '11'))).toMatchObject({ first: 5, count: 2 })
  const [records] = add.mock.calls[0]!
  expect(records).toMatchObject([{ batchNM: '10', batchPKN: '5' }, { batchNM: '11', batchPKN: '6' }]) // prettier-ignore
  expect((records[0] as SvrSample).id).toMatch(/^local_/)
  expect(backend.documents.list(SAMPLES)).toHaveLength(1)
})

test('a batch from a time without a network takes other numbers where a colleague has got its own; readings go along', async () => {
  const backend = await withBackend({ [`${SAMPLES}/a`]: stored({ batchNM: '1', batchPKN: '4' }) })
  await loadSamples()
  cutNetwork()
  await saveBatch(batch('10', '11'))
  // `lot` on a sheet is the laboratory number, so this reading belongs to factory lot 11, which
  // waits under number 6.
  const reading = rowChange(SVR_INDICATORS.CB, undefined, { lot: '6', sampleNo: 1, m0: 10 })!
  await saveSheets([{ kind: 'SVR', indicator: 'CB', testDate: common.prepDate, rows: [reading] }])
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
  const { sampleDate, prepDate } = common
  // The colleague's sample has the same days as the waiting ones, so by number and day alone the
  // reading of 6 would fit it as well.
  backend.documents.set(`${SAMPLES}/b`, stored({ batchNM: '20', batchPKN: '6', sampleDate, prepDate }))
  await sendSheets()
  const book = backend.documents.list<SvrSample>(SAMPLES).map(({ data }) => `${data.batchNM}: ${data.batchPKN}`)
  expect(book.sort()).toEqual(['10: 5', '11: 7', '1: 4', '20: 6'].sort())
  const [sheet] = backend.documents.list<TestSheet>(TESTS_SVR)
  // Lot 10 keeps 5, lot 11 moves from 6 to 7, and its reading has to follow, or it would count for
  // the colleague's lot 20.
  expect(sheet!.data.rows).toMatchObject([{ lot: '7', sampleNo: 1, m0: 10 }])
})

test('a latex sample from a time without a network gets the next free number of its day', async () => {
  const backend = await withBackend()
  await Promise.all([latexSampleList.load(), loadTestsLatex()])
  cutNetwork()
  const sample = { sampleDate, batchNM: 'Bồn 7,1', batchPKN: 'LTX260104-009', grade: 'Zudor AD' }
  // The number is typed with a letter O in place of a zero, and the tank with a word and a comma.
  // Both are stored in their plain form, else 009 would not be seen as taken.
  await saveLatexSample({ ...sample, batchPKN: 'LTX26O104-009' })
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
  backend.documents.set(`${LATEX_SAMPLES}/b`, { ...sample, batchNM: 'AD8' })
  await syncLocalToFirestore()
  const book = backend.documents.list<LatexSample>(LATEX_SAMPLES).map(({ data }) => `${data.batchNM}: ${data.batchPKN}`)
  expect(book.sort()).toEqual(['7.1: LTX260104-010', 'AD8: LTX260104-009'])
})

test('on a slow network the form shows the usual sources; what is stored names the one of the company', () => {
  const usual = [{ id: 'company', name: 'Công ty' }]
  refill(materialSources, usual as typeof materialSources)
  // Rows are enough, since addEntryRow and takeSources touch no other field of the form.
  const form = { rows: [] as { materialSource: string }[] } as unknown as RowsForm
  addEntryRow(form)
  // The company now comes second and under another id, so neither the old id nor the first place
  // leads to it: only the name does.
  refill(materialSources, [
    { id: 'hung-thinh', name: 'Hưng Thịnh', suffix: 'HT' },
    { id: 'congty', name: 'Công ty', suffix: '' },
  ])
  takeSources(form)
  expect(form.rows[0]!.materialSource).toBe('congty')
})

test('lots that have their sample already are not taken from the factory once more', async () => {
  const lot = { factory: 'A1', product: 'SVR3L', materialSource: 'congty', year: 2026, productionDate: sampleDate }
  await withBackend({
    [`${SAMPLES}/a`]: stored({ batchNM: '7', batchPKN: '4', sampleDate }),
    [`${FINISHED_LOTS}/a`]: { ...lot, batchNM: '7' }, // sampled while it was being filled
    [`${FINISHED_LOTS}/b`]: { ...lot, batchNM: '8' },
    [`${FINISHED_LOTS}/c`]: { ...lot, batchNM: '9' },
  })
  // Samples left by earlier tests could make lots 8 or 9 look taken.
  samples.length = 0
  await loadSamples()
  const form: RowsForm = { rows: [], factory: 'A1', sampleDate, typed: () => {}, regraded: () => {} }
  await takeFinishedLots(form)
  // Lot 7 has the same grade in the book and at the factory, so it does not count as regraded; its
  // row is added and removed again by isSampled.
  expect(form.rows.map(({ from }) => from)).toEqual(['8', '9'])
})
