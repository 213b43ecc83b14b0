/*
 * Checks the rules behind the table of jobs with small literal data: assignments become rows, an
 * issued table is picked by day, a number is counted on, and free text is tied to a test key. The
 * last test joins two of these steps, since `masteredTests` reads its texts through `testKeyOf`
 * and its result decides what `shortfalls` says. The cases share only `personOf`, which falls back
 * to the assignment's id when no account is named.
 */
import { expect, test } from 'vitest'
import type { LabAssignment } from '#records/laboratory'
import type { IssuedJobTable } from '#records/laboratory-jobs'
import { jobRows, masteredTests, nextTableNumber, onePerPerson, shortfalls, testKeyOf, versionOn } from './job-table'

const personOf = ({ userId, id }: LabAssignment) => userId || id

test('one row for each person who has an assignment today, with the higher level', () => {
  // Past ends the day before and Next starts the day after, so neither gets a row. TRO is false
  // and xyz is no known job, so `given` drops both; pH is read as PH.
  const list: LabAssignment[] = [
    { id: '1', userId: 'lan', name: 'Lan', svrIndicators: { CB: 'C', TRO: false }, latexIndicators: { pH: true } },
    { id: '2', userId: 'lan', name: 'Lan', svrIndicators: { CB: 'R' }, validFrom: '2026-05-04' },
    { id: '3', userId: 'an', name: 'Ân', svrIndicators: { CB: true }, congViec: { nhanMau: 'G', xyz: 'R' } },
    { id: '4', userId: 'past', name: 'Past', validTo: '2026-05-03' },
    { id: '5', userId: 'next', name: 'Next', validFrom: '2026-05-05' },
    { id: '6', userId: 'gone', name: 'Gone', deleted: true },
  ]
  expect(jobRows(onePerPerson('2026-05-04', list, personOf))).toEqual([
    { name: 'Ân', position: '', svr: { CB: 'chinh' }, ltx: {}, cv: { nhanMau: 'G' } },
    { name: 'Lan', position: '', svr: { CB: 'R' }, ltx: { PH: 'chinh' }, cv: {} },
  ])
})

test("next year's table, issued in December, is not in force yet", () => {
  // The order matters: `versionOn` takes the first day that is not after the one asked. For
  // 2026-12-30 it passes over 2027-01-01 and stops at 2026-07-01.
  const issued = ['2027-01-01', '2026-07-01', '2026-01-01'].map((ngayApDung) => ({ ngayApDung }) as IssuedJobTable)
  const on = (day: string) => versionOn(day, issued)?.ngayApDung
  expect(['2025-12-31', '2026-12-30', '2027-01-01'].map(on)).toEqual([undefined, '2026-07-01', '2027-01-01'])
})

test.each([
  ['09/26', '10/26'],
  ['99/26', '100/26'],
  ['A1/26', ''],
  ['', ''],
])('after number %j comes %j', (previous, next) => expect(nextTableNumber(previous)).toBe(next))

// NFKC turns P₀ into P0. Mooney keeps "Độ nhớt" from also counting as Viscosity, and "béo" keeps
// VFA from also counting as BH; two matches would give undefined, as for TSC và DRC.
test.each([
  ['pH', 'PH'],
  ['P₀', 'PRI'],
  ['P30', 'PRI'],
  ['Độ nhớt Mooney', 'ML'],
  ['Độ nhớt', 'Viscosity'],
  ['Axit béo bay hơi', 'VFA'],
  ['Chất bay hơi', 'BH'],
  ['Độ kiềm NH₃', 'NH3'],
  ['TSC và DRC', undefined],
  ['Mẫu số 5', undefined],
])('%j names the test %j', (text, key) => expect(testKeyOf(text)).toBe(key))

test('competence is shown by what was passed and signed; without that knowledge nothing is said about it', () => {
  const evaluation = { performerId: 'lan', overallResult: 'pass', status: 'signed' } as const
  // Only PRI, from Po, and TRO come out as mastered. CB is left out twice: its evaluation is a
  // draft, and a record with an `evalId` does not count by itself.
  const mastered = masteredTests(
    [
      { ...evaluation, indicator: 'Po' },
      { ...evaluation, indicator: 'CB', status: 'draft' },
    ],
    [
      {
        id: 'lan',
        accuracyTestRecords: [
          { chiTieu: 'Tro', dat: true } as never,
          { chiTieu: 'ML', dat: false } as never,
          { chiTieu: 'CB', dat: true, evalId: 'draft' } as never,
        ],
      },
    ],
  )
  const lan = {
    id: '1',
    userId: 'lan',
    name: 'Lan',
    svrIndicators: { PRI: 'chinh', TRO: 'R', CB: 'C', ML: 'G' },
  } as const
  const said = shortfalls([lan], personOf, mastered)
  expect(said).toContain('SVR PRI: chưa có người thay thế')
  // ML is missing from the message because level G is not asked for proof.
  expect(said.filter((text) => text.startsWith('Lan'))).toEqual(['Lan: chưa có đánh giá năng lực Đạt cho CB'])
  expect(shortfalls([lan], personOf).filter((text) => text.startsWith('Lan'))).toEqual([])
})
