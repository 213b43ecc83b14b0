/*
 * Pins down with small made-up samples and rows what the rules for laboratory sheets and form
 * codes must give: which lot a number means on a given day, what a row's readings result in, how
 * edits of several testers join, how a day is gathered from more than one sheet, and which code a
 * form carried when it was signed. Dates are ISO days held as strings. Many cases feed the answer
 * of one call into the next, so the order of the steps inside a test matters.
 */
import { expect, test } from 'vitest'
import { gatherSheets } from './gathering'
import { computeRow, SVR_INDICATORS } from '#chatluong/terms/core/indicators'
import { documentCode, columnsOf, earlierOf, fieldOf, marksOf } from '#chatluong/frame/core/form-templates-rules'
import { lotKey, LotBook } from '#chatluong/terms/core/lot-identity'
import { rowChange, joinChanges, mergeRows, mergeRuns, type RowChange } from './sheet-merge'

/**
 * The id is the sampling day, so two samples of one day share it; the tests therefore compare the
 * objects themselves. `more` comes last and can overwrite any field.
 */
const sample = (sampleDate: string, prepDate: string, more = {}) => ({
  id: sampleDate,
  batchPKN: '57',
  sampleDate,
  prepDate,
  ...more,
})

test('numbers begin again each year: a row belongs to the lot of its days', () => {
  const [older, hidden, newer] = [
    sample('2026-02-10', '2026-02-12'),
    sample('2026-02-10', '2026-02-12', { deletedAt: 'x' }),
    sample('2027-02-01', '2027-02-02'),
  ]
  // Newest first, with the deleted twin of `older` in between: neither the order given nor the
  // deleted sample may change an answer.
  const book = new LotBook([newer, hidden, older])
  expect([older, newer].map(lotKey)).toEqual(['2026/57', '2027/57'])
  expect(book.ofRow('2026-02-12', '57')).toBe(older)
  expect(book.ofRow('2027-02-02', 57)).toBe(newer)
  expect(book.ofRow('2026-02-20', '57')).toBe(older) // prepared again on another day
  // No sample fits this day, yet the next line still gets a key, made of the day's own year and
  // the number.
  expect(book.ofRow('2025-03-01', '57')).toBeUndefined()
  expect(book.keyOfRow('2025-03-01', '57')).toBe('2025/57')
  expect(book.get('2026/57')).toBe(older)
  expect(book.latest('57')).toBe(newer)
  // `newer` was sampled on 2027-02-01, after the day given, so it cannot be the one meant.
  expect(book.latest('57', '2027-01-20')).toBe(older) // named by an older certificate
  const late = sample('2025-12-31', '2026-02-12') // of another year, prepared on the same day
  expect(new LotBook([late, older]).ofRow('2026-02-12', '57')).toBe(older)
  const lastYear = sample('2025-01-05', '2026-02-13')
  // The year of sampling outranks an exact match of the preparation day; only when no sample of
  // that year exists does the one from the year before answer.
  expect(new LotBook([lastYear, older]).ofRow('2026-02-13', '57')).toBe(older)
  expect(new LotBook([lastYear]).ofRow('2026-02-13', '57')).toBe(lastYear)
})

test.each([
  ['PRI', { Po1: 40, Po2: 42, Po3: 41, P30_1: 30, P30_2: 31, P30_3: 29 }, 73.1707],
  ['PRI', { Po1: 40, Po2: 42, Po3: null, P30_1: 30, P30_2: 31, P30_3: 29 }, null],
  ['PRI', { Po1: 0, Po2: 0, Po3: 0, P30_1: 30, P30_2: 31, P30_3: 29 }, null],
  ['CB', { m0: 10, m1: 20, m2: 20.002 }, 0.02],
  ['NITO', { N: 0.01, m: 0.1, Vmt: 2.6, Vmtr: 0.1 }, 0.35],
  ['BH', { m7: 250, m8: 249, m9: 10, m10: 9.99 }, 0.4996],
  ['MAU', { Lov1: 2.5, Lov2: 3 }, 2.75],
] as const)('%s of %o', (key, readings, result) => {
  const row = { lot: '1', sampleNo: 1, ...readings }
  computeRow(SVR_INDICATORS[key], row)
  // The property must exist even when it is null, so a row that cannot be computed has to say so
  // explicitly.
  expect(row).toHaveProperty('result', result)
})

test('what several testers typed stands side by side; nobody overwrites unseen', () => {
  const definition = SVR_INDICATORS.CB
  const row = (sampleNo: number, more = {}) => ({ lot: '57', sampleNo, ...more })
  const stored = [row(1, { m0: 10, m1: 20 }), row(2, { archived: true })]
  const mine = [
    rowChange(definition, stored[0], { ...stored[0]!, m2: 20.002, result: 0.02 })!,
    rowChange(definition, undefined, row(2, { m0: 5 }))!,
    rowChange(definition, undefined, row(3))!,
  ]
  // Meanwhile m0 of sample 1 became 8, so its result is worked out anew: 0.002 / 8 × 100 = 0.025,
  // not the 0.02 that was sent. In sample 2 the stored 7 stays and the typed 5 is reported as a
  // conflict. Sample 3, although empty, is added at the end.
  const theirs = [row(1, { m0: 8, m1: 20 }), row(2, { m0: 7 }), row(4, { m0: 1 })]
  const merged = mergeRows(definition, theirs, mine)
  expect(merged.rows).toEqual([
    row(1, { m0: 8, m1: 20, m2: 20.002, result: 0.025 }),
    row(2, { m0: 7, result: null }),
    row(4, { m0: 1 }),
    row(3),
  ])
  expect(merged.conflicts).toEqual([{ lot: '57', sampleNo: 2, field: 'm0', mine: 5, theirs: 7 }])
  expect(mergeRows(definition, merged.rows, mine).rows).toEqual(merged.rows) // sent twice
  // A tester corrects himself before the first number has arrived, or after.
  const corrected = joinChanges(mine, [rowChange(definition, row(2, { m0: 5 }), row(2, { m0: 6 }))!])
  // The empty list stands for the first number not yet arrived, the other for the tester's own 5
  // already stored; that 5 must give way to 6 and not count as somebody else's reading.
  for (const there of [[], [row(2, { m0: 5 })]])
    expect(mergeRows(definition, there, corrected).rows).toContainEqual(row(2, { m0: 6, result: null }))

  // Sample 3 becomes number 5, and a new one that was begun in its place number 4.
  const [moved, begun] = [
    rowChange(definition, row(3, { m0: 5 }), row(5, { m0: 5 })),
    rowChange(definition, undefined, row(3, { m0: 7 })),
  ]
  // The last change names sample 3, which by now is the newly begun one; it must attach to `begun`
  // and leave the move from 3 to 5 alone.
  const both = joinChanges([moved!, begun!], [rowChange(definition, row(3, { m0: 7 }), row(4, { m0: 7 }))!])
  expect(mergeRows(definition, [row(3, { m0: 5 })], both)).toMatchObject({
    rows: [row(5, { m0: 5 }), row(4, { m0: 7 })],
    conflicts: [],
  })

  // Sample 3 was number 1 all along, and the real sample 3 comes after it: each keeps its own readings.
  const renumbered = [
    rowChange(definition, undefined, row(3, { m2: 7 })),
    rowChange(definition, row(3, { m0: 5 }), row(1, { m0: 5, m1: 6 })),
  ]
  // The change for the new sample 3 stands first in the list. Applied simply in turn, its m2 would
  // land on the stored row 3 and then travel with it to number 1.
  const sent = mergeRows(definition, [row(3, { m0: 5 })], renumbered as RowChange[])
  expect(sent.conflicts).toEqual([])
  expect(sent.rows).toMatchObject([row(1, { m0: 5, m1: 6 }), row(3, { m2: 7 })])
  // Needed beside the match above, because toMatchObject ignores additional properties.
  expect(sent.rows[0]).not.toHaveProperty('m2')

  const [a, b, c] = ['a', 'b', 'c'].map((name) => ({ lots: [name], equipNames: [name] })) as [object, object, object]
  // The tester saw `a` and replaced it with `b`, so `a` goes; `c` was never shown to him, so it
  // stays.
  expect(mergeRuns({ shown: [a], mine: [b], stored: [a, c] })).toEqual([c, b])
})

test('a day is gathered from the sheets of both its dates', () => {
  const samples = [sample('2026-02-10', '2026-02-12'), sample('2025-02-12', '2025-02-13')]
  const sheet = (id: string, testDate: string, rows: object[], more = {}) =>
    ({ id, indicator: 'PRI', testDate, rows: rows.map((row) => ({ lot: '57', ...row })), ...more }) as never
  const sheets = [
    sheet('merged', '2026-02-12', [{ sampleNo: 1, result: 1 }], { deletedAt: 'x' }),
    sheet('day', '2026-02-12', [
      { sampleNo: 1, result: null },
      { sampleNo: 2, result: 0 },
      { sampleNo: 3, archived: true },
    ]),
    sheet('old', '2026-02-10', [
      { sampleNo: 1, result: 70 },
      { sampleNo: 2, result: 71 },
      { lot: '9', sampleNo: 1 },
    ]),
  ]
  // Sample 1 is empty on the day's sheet and takes 70 from the older one; sample 2 keeps its 0,
  // which is a result. The archived row, the lot without a sample and the deleted sheet stay out.
  const { PRI } = gatherSheets('SVR', sheets, samples, 'prepDate', '2026-02-12')
  expect(PRI!.rows.map(({ sampleNo, result }) => [sampleNo, result])).toEqual([
    [1, 70],
    [2, 0],
  ])
  expect(PRI).toMatchObject({ docId: 'day', docIds: { '2026-02-10': 'old' } })
  // Asked by sampling day, both rows come again, but no sheet is named as the day's own.
  expect(gatherSheets('SVR', sheets, samples, 'sampleDate', '2026-02-10').PRI).toMatchObject({
    docId: null,
    rows: [{}, {}],
  })
})

test('a form without a code of its own is known by procedure and revision; an emptied label stays empty', () => {
  expect(documentCode([], 'KT-NCC')).toBe('TT-QLCL-11/05')
  const own = { id: '1', code: 'KT-NCC', name: 'x', procedure: 'TT-1', revision: 3, status: 'active', fields: {} }
  expect(documentCode([own], 'KT-NCC')).toBe('TT-1/03')
  expect(documentCode([{ ...own, fields: { docCode: 'A/1' } }], 'KT-NCC')).toBe('A/1')
  // A revision may arrive as text: digits are padded to two places, anything else leaves the
  // procedure alone.
  const revised = (revision: unknown) => documentCode([{ ...own, revision: revision as number }], 'KT-NCC')
  expect([revised('5'), revised('A')]).toEqual(['TT-1/05', 'TT-1'])
  expect(documentCode([{ ...own, status: 'inactive' }], 'KT-NCC')).toBe('TT-QLCL-11/05')
  expect(fieldOf([{ ...own, code: 'PL1', fields: { title: '' } }], 'PL1', 'title')).toBe('')
  // Shortening the returned list must not touch the defaults, so the next call has to give all
  // seven columns again.
  columnsOf([], 'new').pop()
  expect(columnsOf([], 'new')).toHaveLength(7)
})

test('what was signed keeps the code that its form had on that day, through several issues', () => {
  const issue = (revision: number, more = {}) => ({
    id: '1',
    code: 'KT-KHN',
    name: 'x',
    procedure: 'TT-QLCL-14',
    revision,
    status: 'active',
    ...more,
  })
  // Nothing is stored yet, so the built-in code, revision 06, becomes the earlier one. `until` is
  // the first day on which it no longer holds: 2026-03-01 already gives 07.
  const second = issue(7, { earlier: earlierOf([], issue(7), '2026-03-01') })
  const third = issue(8, { earlier: earlierOf([second], issue(8), '2026-09-01') })
  const codes = ['2026-02-28', '2026-03-01', '2026-08-31', '2026-09-01', ''].map(
    (day) => marksOf([third], 'KT-KHN', day)[1],
  )
  expect(codes).toEqual(['06', '07', '07', '08', '08'].map((revision) => `TT-QLCL-14/${revision}`))
  // Only the name differs, so the code stays the same and there is nothing to keep.
  expect(earlierOf([third], issue(8, { name: 'y' }), '2026-10-01')).toBeUndefined()

  // Entered in December for January, corrected the day after, then taken back.
  const ahead = issue(19, { earlier: earlierOf([third], issue(19), '2026-12-30', '2027-01-01') })
  // Revision 19 was not yet in force on 2026-12-31, so 9 takes its place and inherits its starting
  // day: 08 still holds on that day, 09 from 2027-01-01.
  const righted = issue(9, { earlier: earlierOf([ahead], issue(9), '2026-12-31') })
  expect(['2026-12-30', '2026-12-31', '2027-01-01'].map((day) => marksOf([righted], 'KT-KHN', day)[1])).toEqual(
    ['08', '08', '09'].map((revision) => `TT-QLCL-14/${revision}`),
  )
  // Going back to 8 before the new year drops the planned step, and the list ends where it did for
  // `third`.
  expect(earlierOf([righted], issue(8), '2026-12-31')?.at(-1)?.until).toBe('2026-09-01')
})
