import { expect, test } from 'vitest'
import { LAB_SAMPLE_FIELDS } from '#records/laboratory-fields'
import type { SvrSample } from '#records/laboratory-samples'
import { faultsOf } from '#utils/documents/declared'
import { changesOf, testsForGrade, checkLotOverlaps, checksFor, runOf } from './batch'
import { receiveBook } from './receive-book'
import { bookLines, countBooks, liquidationDates, nextLotNumber, searchedBook } from './sample-book'
import { LotBook } from '#chatluong/terms/core/lot-identity'
import { sourcesOf } from '#chatluong/terms/core/source-ids'

const lot = (batchNM: string, more: Partial<SvrSample> = {}): SvrSample => ({
  id: `${more.grade ?? ''}${batchNM}`,
  factory: 'A1',
  grade: 'SVR 10',
  batchNM,
  sampleDate: '2026-03-05',
  prepDate: '2026-03-07',
  ...more,
})

test('numbers begin again each production year; hidden samples keep theirs', () => {
  const book = [
    lot('1', { batchPKN: '7' }),
    lot('2', { batchPKN: '12A', deletedAt: 'x' }),
    lot('3', { batchPKN: '90', sampleDate: '2025-12-30' }),
    lot('4', { batchPKN: 'x' }),
  ]
  for (const next of [(year: number) => nextLotNumber(book, year), new LotBook(book).nextNumber])
    expect([2025, 2026, 2027].map(next)).toEqual([91, 13, 1])
})

test.each([false, true])('the book is searched as it stands on paper; entered ahead: %s', async (isAhead) => {
  const of = (batchPKN: string, prepDate: string | undefined, preparer: string, more = {}) =>
    lot('1', { batchPKN, prepDate, preparer, ...more })
  const book = searchedBook(
    [
      of('31', undefined, 'Lê Hà'),
      of('10', '2026-03-07', 'Lê Hà'),
      of('9', '2026-03-07', 'ĐỖ AN', { deletedAt: 'x' }),
      of('3', '2026-03-08', 'Đỗ An', { status: 'testing', grade: 'SVR CV60' }),
    ],
    (code) => (code === 'A1' ? 'Nhà máy Veloa' : ''),
  )
  if (isAhead) await book.enter()
  const found = (search: string, more = {}) =>
    book.find({ prepDate: '', sampleDate: '', status: '', search, ...more }).map(({ batchPKN }) => batchPKN)
  expect([found(''), found(' đỗ '), found('3'), found('1a')]).toEqual([
    ['3', '9', '10', '31'],
    ['3', '9'],
    ['3', '31'],
    [],
  ])
  expect([found('veloa').length, found('máy').length]).toEqual([4, 0])
  expect([found('cv60'), found('10')]).toEqual([['3'], ['10']]) // a number is that of a lot
  expect([found('', { status: 'testing' }), found('hà', { prepDate: '2026-03-07' })]).toEqual([['3'], ['10']])
  const judged = { prepDate: '', sampleDate: '', status: 'testing', search: '' }
  expect(book.find(judged, new Map([['2026/3', 'A']]))).toEqual([]) // whatever was stored on it before
})

test('a lot that lay in store for longer than its sample is kept can be entered', () => {
  const faults = (sampleDate: string, more = {}) =>
    faultsOf(
      LAB_SAMPLE_FIELDS,
      { sampleDate, prepDate: '2026-12-24', ...liquidationDates(sampleDate), ...more },
      '2026-12-25',
    )
  expect(faults('2026-02-10')).toEqual([])
  expect(faults('2026-12-20', { liquidDate6: '2026-06-20' })).toMatchObject([{ field: 'liquidDate6' }])
})

test('the receive book joins numbers that follow each other', () => {
  const book = [
    ...['101', '103', '102', '105'].map((number) => lot(number)),
    ...['5', '5', '6'].map((number) => lot(number, { grade: 'SVR 3L' })),
    lot('7', { materialSuffix: 'TM' }),
    lot('8', { deletedAt: 'x' }),
    lot('?', { prepDate: '', factory: 'A3' }),
  ]
  const day = { receiveDate: '2026-03-07', factory: 'A1' }
  // Two clerks, each without a network.
  const deliveries = [{ ...day, id: 'd', deliveredBy: 'Ba' }, { ...day, id: 'e', deliveredBy: '', receiveBy: 'Tư' }] // prettier-ignore
  const lines = receiveBook(book, deliveries).map(({ id, gradeRows, totalLots, deliveredBy, receiveBy }) => [
    id,
    gradeRows.map(({ grade, from, to, suffix }) => `${grade} ${from}-${to}${suffix}`).join(', '),
    totalLots,
    `${deliveredBy} ${receiveBy}`,
  ])
  const ranges = 'SVR 10 101-103, SVR 10 105-105, SVR 3L 5-5, SVR 3L 5-6, SVR 10 7-7TM'
  expect(lines).toEqual([
    ['2026-03-07|A1', ranges, 8, 'Ba Tư'],
    ['2026-03-05|A3', '', 0, ' '],
  ])
})

test('a production lot is in the book once for each factory, grade, suffix and year', () => {
  expect([['120', ''], ['120', '118'], ['12A', ' 14 '], ['', '5'], ['9O0', ''], ['1.200', '']].map(([from, to]) => runOf({ from: from!, to: to! }).qty)).toEqual([1, 0, 3, 0, 0, 0]) // prettier-ignore
  const run = (from: number, to: number, grade = 'SVR 10', materialSuffix = '') => {
    return { grade, from, to, qty: to - from + 1, materialSuffix }
  }
  const book = [lot('104', { id: 'mine' }), lot('200', { deletedAt: 'x' }), lot('300', { factory: 'NMVALT' })]
  const check = (runs: ReturnType<typeof run>[], { year = '2026', edited = '', factory = 'A1' } = {}) =>
    checkLotOverlaps(runs, year, edited, factory, book)
  expect(check([run(100, 105, 'SVR 5'), run(104, 110, 'SVR 5')])).toBe('Lô NM 104 bị trùng trong cấp hạng SVR 5')
  expect(check([run(103, 104)])).toBe('Lô NM 104 hạng SVR 10 đã tồn tại trong nhà máy này (năm 2026)')
  expect(check([run(300, 300)])).toContain('Lô NM 300') // an older sample that names the site
  expect(check([run(9011, 90119013)])).toBeUndefined() // two numbers in one field: refused by their count
  const free = [
    check([run(104, 104, 'SVR 3L'), run(104, 104, 'SVR 10', 'TM'), run(200, 200)]),
    check([run(104, 104)], { year: '2025' }),
    check([run(104, 104)], { factory: 'A3' }),
    check([run(104, 104)], { edited: 'mine' }),
  ]
  expect(free).toEqual([undefined, undefined, undefined, undefined])
})

test('the boxes show what any grade needs, each sample gets what its own grade needs', () => {
  const on = (checks: object) => Object.entries(checks).flatMap(([flag, yes]) => (yes ? flag.slice(3) : []))
  const boxes = checksFor(['SVR 3L', 'SVR CV60'], '2026-03-05')
  expect(on(boxes)).toEqual(['CB', 'TRO', 'BH', 'NITO', 'PRI', 'MAU', 'ML'])
  expect(on(testsForGrade('SVR 3L', boxes, '2026-03-05'))).not.toContain('ML')
  expect(on(testsForGrade('SVR 20*', boxes, '2026-03-05'))).toContain('ML')
})

test('a material source keeps its id when it is renamed; new ones are named once', () => {
  const ids = (...rows: [name: string, suffix?: string, id?: string][]) =>
    sourcesOf(rows.map(([name, suffix, id]) => ({ name, suffix, id }))).map(({ id }) => id)
  expect(ids(['Công ty Dorvan', '', 'cty'], ['Công ty'], ['  '], ['Đồ'])).toEqual(['cty', 'cngty', 'src3'])
  expect(ids(['Thu mua', 'TM'], ['Thu mua'])).toEqual(['thumua', 'thumua1'])
  expect(ids(['Thu mua'], ['Thu mua', 'TM'])).toEqual(['thumua', 'thumuatm'])
  expect(ids(['Thu mua'], ['Mua cũ', '', 'thumua'])).toEqual(['thumua0', 'thumua'])
})

test('cards follow the verdict on a lot, not what the sample says', () => {
  const samples = [
    lot('1', { batchPKN: '1', status: 'pending' }),
    lot('2', { batchPKN: '2', status: 'completed' }),
    lot('3', { batchPKN: '3' }),
    lot('4', { batchPKN: '1', sampleDate: '2025-03-05' }),
  ]
  const results = new Map([['2026/1', 'B'], ['2026/3', 'pending']]) // prettier-ignore
  const books = { samples, latexSamples: [{ id: 'x' }], received: { svr: 4, latex: 2 } }
  const counted = [countBooks({ ...books, results }), countBooks(books)]
  expect(counted.map((one) => [one.svrPending, one.svrTesting, one.svrCompleted, one.latexPending])).toEqual([
    [2, 1, 1, 0],
    [3, 0, 1, 0],
  ])
})

test('lots that follow each other in both numbers share a line of the printed book', () => {
  const of = (nm: string, batchPKN: string, more = {}) => lot(nm, { batchPKN, ...more })
  const book = [of('12', '8'), of('10', '6'), of('11', '7'), of('13', '10'), of('14', '11', { preparer: 'Lộc' })]
  const lines = bookLines(book, () => '').map(({ nm, pkn, count }) => [nm, pkn, count].join(' | '))
  expect(lines).toEqual(['10 - 12 | 6 - 8 | 3', '13 | 10 | 1', '14 | 11 | 1'])
})

test.each<[what: string, typed: Partial<SvrSample>, changes: Partial<SvrSample>]>([
  ['nothing; empty fields say what missing ones do', { preparer: 'Lộc', qtyML: 0, wrapTypeId: '' }, {}],
  ['a name that the catalog has corrected since', { baleTypeId: 'b', baleTypeName: 'Bành 35', baleWeight: 35 }, {}],
  ['another entry of the catalog', { baleTypeId: 'c', baleWeight: 35 }, { baleTypeId: 'c', baleWeight: 35 }],
  ['a field that was emptied', { preparer: '' }, { preparer: '' }],
])('what was changed in a sample: %s', (_what, typed, changes) => {
  const sample = lot('1', { preparer: 'Lộc', baleTypeId: 'b', baleTypeName: 'Bành', baleWeight: 33.3 })
  expect(changesOf(sample, typed)).toEqual(changes)
})
